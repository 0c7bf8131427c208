import { ensureUrlProtocol } from '@zorvanta/engine-core';
import { DEFAULT_MODEL, type ProjectRecord, type SessionConfig } from '@zorvanta/shared-types';
import { chatRepo } from '../records/index.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { projectByIdAtom } from './projects.ts';

/** What every new chat starts from. */
export const DEFAULT_SESSION_CONFIG = {
  screenWidth: 1440,
  screenHeight: 900,
  model: DEFAULT_MODEL,
  layoutPreset: 'big_laptop',
  initialUrl: 'about:blank',
  searchEngineUrl: 'https://duckduckgo.com',
  highlightMouse: true,
  headless: true,
  happyPathOnly: true,
  maxIterationsPerTurn: 300,
} as const satisfies SessionConfig;

/** The configuration of the project's main chat, with the project's own target over it. */
export async function defaultProjectSessionConfig(projectId: string): Promise<SessionConfig> {
  const [sessions, project] = await Promise.all([chatRepo.listSessions(projectId), findProject(projectId)]);
  const main = sessions.find(session => session.kind === 'main' && !session.isArchived);
  const config: SessionConfig = { ...DEFAULT_SESSION_CONFIG, ...main?.config };
  return {
    ...config,
    ...(project?.targetType === 'mobile' &&
      project.mobileConfig && { platform: 'mobile', mobileConfig: project.mobileConfig }),
    ...(project?.extensionPath && { extensionPath: project.extensionPath }),
    initialUrl: initialUrlFor(project?.defaultUrl, config.initialUrl),
    persistBrowserProfile: project?.persistBrowserProfile ?? true,
  };
}

export async function findProject(projectId: string): Promise<ProjectRecord | null> {
  return appStore.get(projectByIdAtom)(projectId) ?? (await getPlatform().data.projects.get(projectId));
}

export function initialUrlFor(
  defaultUrl: string | null | undefined,
  fallback: string | undefined,
): string | undefined {
  return defaultUrl ? ensureUrlProtocol(defaultUrl) : fallback;
}
