import type { ChatSession } from '@zorvanta/shared-types';
import { projectByIdAtom } from '../../projects/projects.ts';
import { chatRepo, isUnnamedChat } from '../../records/index.ts';
import { appStore } from '../../state/appStore.ts';
import { notificationService } from '../../state/notifications.ts';
import { chatNotes } from '../messages/chatNotes.ts';
import { chatSessionCacheAtom } from '../tabs/chatSessions.ts';
import { chatTabsOfProjectAtom } from '../tabs/chatTabs.ts';
import { chatTitleOverridesAtom } from '../titles/chatTitles.ts';
import { chatNewsAtom } from '../turns/turnEndings.ts';
import { turnResult } from './turnResult.ts';

/** A guard or a limit has ended the turn: the work is not done, and the user decides how it goes on. */
const GUARDED_ENDS = new Set([
  'loop_block',
  'supervisor_halted',
  'agent_blocked',
  'max_iterations',
  'run_backstop',
]);

/** Tells the user, wherever they are, when an agent is done or needs them. */
export function startAgentNotifications(): void {
  chatNotes.on('turn:ended', ({ sessionId, endKind }) => {
    const needsUser = GUARDED_ENDS.has(endKind) || appStore.get(chatNewsAtom)[sessionId]?.isAsking === true;
    if (endKind !== 'completed' && !GUARDED_ENDS.has(endKind)) return;
    notify(sessionId, needsUser).catch((error: unknown) => console.warn('[notifications]', error));
  });
}

async function notify(sessionId: string, needsUser: boolean): Promise<void> {
  const session = appStore.get(chatSessionCacheAtom)[sessionId] ?? (await chatRepo.getSession(sessionId));
  if (!session || session.kind === 'self_test') return;
  const project = appStore.get(projectByIdAtom)(session.projectId);
  if (!project) return;
  const chat = titleAmongOthers(session);
  if (needsUser) return notificationService.showAgentBlocked(sessionId, project.name, project.id, chat);
  const result = await readResult(sessionId);
  notificationService.showAgentTurnComplete(sessionId, project.name, project.id, { chat, result });
}

/** Nothing where the project's name says enough. */
function titleAmongOthers({ id, projectId, title: stored }: ChatSession): string | undefined {
  const title = appStore.get(chatTitleOverridesAtom)[id] ?? stored;
  const hasOthers = appStore
    .get(chatTabsOfProjectAtom)(projectId)
    .openSessionIds.some(other => other !== id);
  return hasOthers && !isUnnamedChat({ title }) ? title : undefined;
}

/** The card of the findings is among the last things said in a turn. */
const LAST_MESSAGES = 20;

async function readResult(sessionId: string): Promise<string | undefined> {
  try {
    return turnResult(await chatRepo.listMessages(sessionId, { withOutlines: false, newest: LAST_MESSAGES }));
  } catch (error) {
    // That it is done can be told without it.
    console.warn('[notifications] What a chat has found could not be read:', error);
    return undefined;
  }
}
