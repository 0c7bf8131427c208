// How a project's agents test. The settings stand in the project's main chat, from which new chats and runs take them.
import type { LayoutPreset, MobileConfig, ProjectRecord } from '@zorvanta/shared-types';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { askWebService, getWebClient } from '../bridge/webClient.ts';
import { chatRepo } from '../records/index.ts';
import { appStore } from '../state/appStore.ts';
import { defaultProjectSessionConfig, findProject } from './chatSessionConfig.ts';
import { upsertProjectAction } from './projects.ts';

export interface AgentSettings {
  /** "provider:model name" */
  model: string;
  screen: { layoutPreset: LayoutPreset; screenWidth: number; screenHeight: number };
  headless: boolean;
  maxIterationsPerTurn: number;
  /** Sessions begin signed in as the project's last one ended. */
  persistBrowserProfile: boolean;
}

/** They hold from the next message on in every chat. Rejects when something of it could not be done. */
export async function saveAgentSettings(
  projectId: string,
  { screen, ...others }: Partial<AgentSettings>,
): Promise<void> {
  const changes = { ...screen, ...others };
  const sessions = await chatRepo.listSessions(projectId);
  if (!sessions.some(({ kind, isArchived }) => kind === 'main' && !isArchived)) {
    const config = await defaultProjectSessionConfig(projectId);
    await chatRepo.createSession(projectId, config, { kind: 'main', title: 'Main' });
  }
  await chatRepo.changeConfigs(projectId, changes);

  const { persistBrowserProfile } = changes;
  const project = await findProject(projectId);
  if (persistBrowserProfile === undefined || !project) return;
  // First the setting: an agent that is at work, here or elsewhere, would store its sign-in anew.
  await appStore.set(upsertProjectAction, {
    project: { ...project, persistBrowserProfile, updatedAt: Date.now() },
    awaitCloud: !persistBrowserProfile,
  });
  if (!persistBrowserProfile) await forgetSignIn(projectId);
}

/** On which device the agents of a mobile project test, which app, and how. It holds in every chat, as the others do. */
export async function changeMobileConfig(
  projectId: string,
  edit: (stored: MobileConfig | undefined) => MobileConfig,
): Promise<void> {
  const { mobileConfig } = await changeTarget(projectId, project => ({
    mobileConfig: edit(project.mobileConfig),
  }));
  await chatRepo.changeConfigs(projectId, { platform: 'mobile', mobileConfig });
}

/** The folder of the extension that the agents' browser has; nothing for none. It holds in every chat, as the others do. */
export async function changeExtension(projectId: string, extensionPath: string | undefined): Promise<void> {
  await changeTarget(projectId, () => ({ extensionPath }));
  await chatRepo.changeConfigs(projectId, { extensionPath });
}

async function changeTarget(
  projectId: string,
  edit: (stored: ProjectRecord) => Partial<ProjectRecord>,
): Promise<ProjectRecord> {
  const stored = await findProject(projectId);
  if (!stored) throw new Error('This project has been deleted.');
  const project = { ...stored, ...edit(stored), updatedAt: Date.now() };
  await appStore.set(upsertProjectAction, { project });
  return project;
}

async function forgetSignIn(projectId: string): Promise<void> {
  const path = `/api/projects/${encodeURIComponent(projectId)}/browser-profile`;
  const deletions = await Promise.allSettled([
    getWebClient() && askWebService(path, { method: 'DELETE' }),
    getDesktopApi()?.computerUse.clearProjectProfile(projectId),
  ]);
  const failure = deletions.find(deletion => deletion.status === 'rejected');
  if (failure)
    throw new Error('The saved sign-in could not be deleted. Please try again.', { cause: failure.reason });
}
