import { ensureUrlProtocol } from '@zorvanta/engine-core';
import { DEFAULT_MODEL, type ProjectRecord, type SessionConfig } from '@zorvanta/shared-types';
import { chatRepo } from '../records/index.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { projectByIdAtom } from './projects.ts';
import { ownAddressOf, withOwnFiles } from './written.ts';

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

/** What each field of a project says to its agents. A new one has to be here, or would reach none of them. */
const TOLD_TO_AGENTS: Record<
  keyof ProjectRecord,
  ((project: ProjectRecord) => Partial<SessionConfig>) | null
> = {
  targetType: ({ targetType }) => ({ platform: targetType === 'mobile' ? 'mobile' : undefined }),
  mobileConfig: ({ mobileConfig }) => ({ mobileConfig }),
  extensionPath: ({ extensionPath }) => ({ extensionPath }),
  persistBrowserProfile: ({ persistBrowserProfile = true }) => ({ persistBrowserProfile }),
  // Where a chat begins is its own affair, see `initialUrlFor`.
  defaultUrl: null,
  // The rest is for people alone.
  id: null,
  name: null,
  orgShared: null,
  isOwner: null,
  sharedVia: null,
  createdAt: null,
  updatedAt: null,
};

/** What holds in every chat and run of a project, whatever they were made with. */
export async function configOfProject(project: ProjectRecord): Promise<Partial<SessionConfig>> {
  const own = await withOwnFiles(project);
  return Object.assign({}, ...Object.values(TOLD_TO_AGENTS).map(tell => tell?.(own)));
}

export const concernsAgents = (changes: Partial<ProjectRecord>): boolean =>
  Object.keys(changes).some(field => TOLD_TO_AGENTS[field as keyof ProjectRecord]);

/** The configuration of the project's main chat, with the project's own target over it. */
export async function defaultProjectSessionConfig(projectId: string): Promise<SessionConfig> {
  const [sessions, project] = await Promise.all([chatRepo.listSessions(projectId), findProject(projectId)]);
  const main = sessions.find(session => session.kind === 'main' && !session.isArchived);
  const config: SessionConfig = { ...DEFAULT_SESSION_CONFIG, ...main?.config };
  // What the user has said in one chat holds for the plans that come of it, too.
  const accepting = sessions.findLast(session => session.config?.acceptedCertificateOf);
  return {
    ...config,
    ...(accepting && { acceptedCertificateOf: accepting.config.acceptedCertificateOf }),
    ...(project && (await configOfProject(project))),
    initialUrl: initialUrlFor(project && (await addressFor(project)), config.initialUrl),
  };
}

/** Whoever else writes in the project means files of another machine. */
async function addressFor(project: ProjectRecord): Promise<string | null> {
  const { defaultUrl } = project;
  const isOpen = !/^file:/i.test(ensureUrlProtocol(defaultUrl ?? '')) || (await ownAddressOf(project));
  return isOpen ? defaultUrl : 'about:blank';
}

export async function findProject(projectId: string): Promise<ProjectRecord | null> {
  return appStore.get(projectByIdAtom)(projectId) ?? (await getPlatform().data.projects.get(projectId));
}

function initialUrlFor(
  defaultUrl: string | null | undefined,
  fallback: string | undefined,
): string | undefined {
  return defaultUrl ? ensureUrlProtocol(defaultUrl) : fallback;
}
