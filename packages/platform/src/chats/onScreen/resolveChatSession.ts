import type { ChatSession, ProjectRecord, SessionConfig } from '@zorvanta/shared-types';
import { defaultProjectSessionConfig, findProject } from '../../projects/chatSessionConfig.ts';
import { chatRepo } from '../../records/index.ts';
import { storedChat } from '../tabs/newChats.ts';
import { oldestChat } from '../tabs/projectChats.ts';

/** The chat that was asked for, else the project's oldest one, else a new one; ready to test the project's target. */
export async function resolveChatSession(projectId: string, sessionId?: string): Promise<ChatSession> {
  const [project, base, requested] = await Promise.all([
    findProject(projectId),
    defaultProjectSessionConfig(projectId),
    sessionId ? storedChat(projectId, sessionId) : null,
  ]);
  const session =
    requested ?? (await oldestChat(projectId)) ?? (await chatRepo.createSession(projectId, base));

  const changes: Partial<ChatSession> = {};
  if (!session.kind) changes.kind = 'assistant_v2';
  const config = syncSessionConfig(session.config, base, project);
  if (JSON.stringify(config) !== JSON.stringify(session.config)) changes.config = config;
  if (Object.keys(changes).length === 0) return session;
  // These fields alone: an agent may be writing the others.
  await chatRepo.updateSessionFields(session.id, changes);
  return { ...session, ...changes };
}

/**
 * Every chat of a project tests the same target in the same window with the same model, whatever it was created with. Only
 * an address that the user has named in the chat stays, until the project gets another one.
 */
export function syncSessionConfig(
  config: SessionConfig,
  base: SessionConfig,
  project: Pick<ProjectRecord, 'defaultUrl' | 'targetType' | 'mobileConfig'> | null,
): SessionConfig {
  const { platform: _platform, mobileConfig: _mobileConfig, replacedUrl, ...others } = config;
  const hasOwnAddress = replacedUrl !== undefined && replacedUrl === base.initialUrl;
  return {
    ...others,
    model: base.model,
    screenWidth: base.screenWidth,
    screenHeight: base.screenHeight,
    layoutPreset: base.layoutPreset,
    highlightMouse: true,
    parallelChildren: true,
    maxIterationsPerTurn: base.maxIterationsPerTurn,
    initialUrl: project?.defaultUrl && !hasOwnAddress ? base.initialUrl : config.initialUrl,
    ...(hasOwnAddress && { replacedUrl }),
    ...(project?.targetType === 'mobile' && { platform: 'mobile', mobileConfig: project.mobileConfig }),
  };
}
