// How long agents wait for a verification email, and what the user can say to it.
import { resolvePositiveIntEnv } from '../ground/env.ts';

/** In a child's summary: it waits for a verification email. */
export const EMAIL_WAIT_MARKER = '[email-wait]';

/** The user's ways to answer an agent that waits. A chosen one comes back word for word. */
export const EMAIL_WAIT_QUESTION_OPTIONS: readonly string[] = [
  'Stop the run',
  'Wait another 3 minutes and check again',
];

/** In whole seconds or minutes, at least one. */
export function formatWaitDuration(milliseconds: number): string {
  const [length, unit] = milliseconds < 60_000 ? [1000, 'second'] : [60_000, 'minute'];
  const count = Math.max(1, Math.round(milliseconds / length));
  return `${count} ${unit}${count === 1 ? '' : 's'}`;
}

/** Between two looks into the inbox, and for how many of them the user's "wait" holds. */
export const emailWaitRetryMs = (): number => resolvePositiveIntEnv('EMAIL_WAIT_RETRY_MS', 60_000);
export const emailWaitRetryAttempts = (): number => resolvePositiveIntEnv('EMAIL_WAIT_RETRY_ATTEMPTS', 3);
