import {
  appStore,
  cacheChatSessionAction,
  chatRepo,
  chatTabsAtom,
  DEFAULT_SESSION_CONFIG,
  deleteProjectAction,
  getDesktopApi,
  projectsAtom,
  upsertProjectAction,
} from '@zorvanta/platform';
import type { SiteSignIn } from '@zorvanta/shared/records';
import { type ChatRoutingContext, type ChatSession, newId, type ProjectRecord } from '@zorvanta/shared-types';
import { projectNameFromUrl, uniqueProjectName } from './projectName.ts';
import type { Target } from './targetUrl.ts';

/** How the first chat begins: the agent looks around by itself, or does what the user asks for. */
export type StartMode = 'discovery' | 'specificTask';

/** Makes a project for an address, with its first chat open. */
export async function createStartProject(target: Target, mode: StartMode): Promise<ProjectRecord> {
  const { url } = target;
  const now = Date.now();
  const project: ProjectRecord = {
    id: newId('proj'),
    name: uniqueProjectName(projectNameFromUrl(url), appStore.get(projectsAtom)),
    targetType: 'web',
    defaultUrl: url,
    createdAt: now,
    updatedAt: now,
  };
  await createWhole(project, target.signIn, () => createFirstChats(project, url, mode));
  return project;
}

/** Stores a project with all that belongs to it. Fails as a whole: nothing half-made stays behind. */
export async function createWhole(
  project: ProjectRecord,
  signIn: SiteSignIn | undefined,
  addBelongings: () => Promise<void>,
): Promise<void> {
  await appStore.set(upsertProjectAction, { project, awaitCloud: true });
  try {
    if (signIn) await getDesktopApi()?.secrets.setSiteSignIn(project.id, signIn);
    await addBelongings();
  } catch (error) {
    await appStore.set(deleteProjectAction, project.id).catch(() => {});
    throw error;
  }
}

async function createFirstChats(project: ProjectRecord, url: string, mode: StartMode): Promise<void> {
  const routingContext: ChatRoutingContext = {
    ...(mode === 'discovery' && { bootstrapSource: 'welcome_url_form' }),
    routingMode: 'mapper_then_coordinator',
  };
  const create = async (fields: Pick<ChatSession, 'title' | 'kind'>): Promise<ChatSession> => {
    const created = await chatRepo.createSession(project.id, { ...DEFAULT_SESSION_CONFIG, initialUrl: url });
    const session = { ...created, ...fields, routingContext, updatedAt: Date.now() };
    await chatRepo.upsertSession(session);
    return session;
  };

  const exploring = await create({ title: `Explore ${project.name}`, kind: 'assistant_v2' });
  // Holds the settings that later chats of the project start from.
  await create({ title: 'Main', kind: 'main' });

  appStore.set(cacheChatSessionAction, exploring);
  appStore.set(chatTabsAtom, tabs => ({
    ...tabs,
    [project.id]: { openSessionIds: [exploring.id], activeSessionId: exploring.id, draftSessionIds: [] },
  }));
}
