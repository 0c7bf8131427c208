// How a project's agents test. The settings stand in the project's main chat, from which new chats and runs take them.
import type { LayoutPreset, MobileConfig } from '@zorvanta/shared-types';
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
  // First the setting: an agent that is at work would store its sign-in anew.
  await appStore.set(upsertProjectAction, {
    project: { ...project, persistBrowserProfile, updatedAt: Date.now() },
    awaitCloud: true,
  });
  if (!persistBrowserProfile) await forgetSignIn(projectId);
}

/** On which device the agents of a mobile project test, which app, and how. It holds in every chat, as the others do. */
export async function changeMobileConfig(
  projectId: string,
  edit: (stored: MobileConfig | undefined) => MobileConfig,
): Promise<void> {
  const project = await findProject(projectId);
  if (!project) throw new Error('This project has been deleted.');
  const mobileConfig = edit(project.mobileConfig);
  await appStore.set(upsertProjectAction, {
    project: { ...project, mobileConfig, updatedAt: Date.now() },
    awaitCloud: true,
  });
  await chatRepo.changeConfigs(projectId, { platform: 'mobile', mobileConfig });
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
