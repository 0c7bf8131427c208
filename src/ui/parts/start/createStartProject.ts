import {
  addOutgoingMessage,
  appStore,
  cacheChatSessionAction,
  chatRepo,
  chatTabsAtom,
  classifyAppBuilderHost,
  createWhole,
  DEFAULT_SESSION_CONFIG,
  projectsAtom,
  trackEvent,
} from '@zorvanta/platform';
import { type ChatRoutingContext, type ChatSession, newId, type ProjectRecord } from '@zorvanta/shared-types';
import { projectNameFromUrl, uniqueProjectName } from './projectName.ts';
import type { Target } from './targetUrl.ts';

/** How the first chat begins: the agent looks around by itself, or does what the user asks for. */
export type StartMode = 'discovery' | 'specificTask';

/** Makes a project for an address, with its first chat open and the task, if any, on its way to the agent. */
export async function createStartProject(
  target: Target,
  mode: StartMode,
  task?: string,
): Promise<ProjectRecord> {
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
  await createWhole(project, target.signIn, () => createFirstChats(project, url, mode, task));
  return project;
}

async function createFirstChats(
  project: ProjectRecord,
  url: string,
  mode: StartMode,
  task?: string,
): Promise<void> {
  const routingContext: ChatRoutingContext = {
    ...(mode === 'discovery' && { bootstrapSource: 'welcome_url_form' }),
    routingMode: 'mapper_then_coordinator',
  };
  const config = { ...DEFAULT_SESSION_CONFIG, initialUrl: url };
  const create = (fields: Partial<ChatSession>) =>
    chatRepo.createSession(project.id, config, { ...fields, routingContext });

  // A task gives the chat its name.
  const title = mode === 'discovery' && { title: `Explore ${project.name}` };
  const exploring = await create({ ...title, kind: 'assistant_v2' });
  // Holds the settings that later chats of the project start from.
  await create({ title: 'Main', kind: 'main' });

  appStore.set(cacheChatSessionAction, exploring);
  appStore.set(chatTabsAtom, tabs => ({
    ...tabs,
    [project.id]: { openSessionIds: [exploring.id], activeSessionId: exploring.id, draftSessionIds: [] },
  }));
  // It does not wait for the chat to be shown: whoever clicks elsewhere before that would lose it.
  if (task) addOutgoingMessage(exploring.id, { text: task, attachments: [] });
  trackEvent('coordinator_started', exploring.id, {
    entry_path: mode === 'discovery' ? 'welcome_full_discovery' : 'welcome_specific_task',
    target_domain: URL.parse(url)?.hostname,
    source_tool: classifyAppBuilderHost(url),
    source_tool_inferred: true,
  });
}
