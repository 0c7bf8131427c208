import { projectByIdAtom } from '../projects/projects.ts';
import { chatRepo } from '../records/index.ts';
import { appStore } from '../state/appStore.ts';
import { notificationService } from '../state/notifications.ts';
import { chatSessionCacheAtom } from './chatSessions.ts';
import { chatNewsAtom, chatNotes } from './turnEndings.ts';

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
  const show = needsUser ? notificationService.showAgentBlocked : notificationService.showAgentTurnComplete;
  show(sessionId, project.name, project.id);
}
