// How turns end, other than as they should: in words for the user, with what can be done about it.
import { friendlyLlmErrorText, textOf } from '@zorvanta/engine-core';
import { type ChatMessage, CUT_OFF } from '@zorvanta/shared-types';

export interface Ending {
  words: string;
  /** "stopped" is as it should be. */
  outcome: 'stopped' | 'needsUser' | 'failed';
  /** What helps: the same once more, or to go on. */
  resume?: 'again' | 'onward';
}

const failed = (words: string): Ending => ({ words, outcome: 'failed', resume: 'again' });

const ERROR = failed('Stopped by an error');

const ENDINGS: Readonly<Record<string, Ending | undefined>> = {
  user_stopped: { words: 'Stopped', outcome: 'stopped' },
  idle_expired: { words: 'Session paused — send a message to resume.', outcome: 'stopped' },
  max_iterations: { words: 'Paused — step limit reached', outcome: 'needsUser', resume: 'onward' },
  agent_blocked: { words: 'Stopped — the agent hit a blocking obstacle', outcome: 'needsUser' },
  // The agent knows how far it had come: the same request once more would begin anew, and leave its findings out.
  [CUT_OFF]: { ...failed('Interrupted — the window was closed or reloaded'), resume: 'onward' },
  engine_lost: failed('Engine connection lost — session ended unexpectedly'),
  loop_block: failed('Stopped — no visible progress (loop guard)'),
  supervisor_halted: failed('Stopped by the progress supervisor'),
  run_backstop: failed('Stopped — no progress toward the objective'),
};

export const endingOf = (endKind: string): Ending => ENDINGS[endKind] ?? ERROR;

/** The ending that a "turn_ended" message tells of. */
export function readEnding({ actionArgs }: ChatMessage): Ending & { detail: string } {
  const error = textOf(actionArgs?.error);
  return { ...endingOf(textOf(actionArgs?.endKind)), detail: error && friendlyLlmErrorText(error) };
}
