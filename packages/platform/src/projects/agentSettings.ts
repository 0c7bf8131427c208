// How a project's agents test. The settings stand in the project's main chat, from which new chats and runs take them.
import type { MobileAgentMode, SessionConfig, screenOf } from '@zorvanta/shared-types';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { askWebService, getWebClient } from '../bridge/webClient.ts';
import { chatRepo } from '../records/index.ts';
import { changeProject } from './changeProject.ts';
import { defaultProjectSessionConfig } from './chatSessionConfig.ts';

type InEveryChat = 'model' | 'headless' | 'maxIterationsPerTurn' | 'persistBrowserProfile';

export interface AgentSettings extends Required<Pick<SessionConfig, InEveryChat>> {
  screen: ReturnType<typeof screenOf>;
  mobileAgentMode: MobileAgentMode;
}

/** They hold from the next message on in every chat. Rejects when something of it could not be done. */
export async function saveAgentSettings(
  projectId: string,
  { screen, mobileAgentMode, persistBrowserProfile, ...others }: Partial<AgentSettings>,
): Promise<void> {
  const sessions = await chatRepo.listSessions(projectId);
  if (!sessions.some(({ kind, isArchived }) => kind === 'main' && !isArchived)) {
    const config = await defaultProjectSessionConfig(projectId);
    await chatRepo.createSession(projectId, config, { kind: 'main', title: 'Main' });
  }
  await chatRepo.changeConfigs(projectId, { ...screen, ...others });

  if (mobileAgentMode) {
    await changeProject(projectId, ({ mobileConfig }) => ({
      mobileConfig: { ...mobileConfig, mobileAgentMode },
    }));
  }
  if (persistBrowserProfile !== undefined) {
    // First the setting: an agent that is at work, here or elsewhere, would store its sign-in anew.
    const saving = { awaitCloud: !persistBrowserProfile };
    await changeProject(projectId, () => ({ persistBrowserProfile }), saving);
    if (!persistBrowserProfile) await forgetSignIn(projectId);
  }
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
