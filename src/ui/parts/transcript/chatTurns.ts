import { childAgentIdOf, shownAs } from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { isStep } from './steps.ts';

/** What the user asked for and all that came of it. */
export interface ChatTurn {
  /** Turns only ever join at the end, so their place names them, also while a message is still on its way. */
  index: number;
  /** Begins with the user's message, unless the agent spoke first. */
  messages: readonly ChatMessage[];
}

/**
 * A chat's messages, oldest first, as turns. Turns of `known` that have not changed stay the same objects, so that a new
 * message draws only its own turn.
 */
export function readTurns(messages: readonly ChatMessage[], known: readonly ChatTurn[] = []): ChatTurn[] {
  const turns: ChatMessage[][] = [];
  // An agent belongs to the turn that started it: its last words may come when the user has gone on.
  const startedIn = new Map<string, ChatMessage[]>();
  for (const message of messages) {
    if (shownAs(message) === 'request') turns.push([]);
    else if (turns.length === 0 && (isStep(message) || shownAs(message))) turns.push([]);
    const turn = turns.at(-1);
    if (!turn) continue;
    const childId = childAgentIdOf(message);
    if (childId && message.actionName === 'spawn_agent') startedIn.set(childId, turn);
    const home = childId ? startedIn.get(childId) : undefined;
    (home ?? turn).push(message);
  }
  return turns.map((ofTurn, index) => {
    const before = known[index];
    return before && isSameList(before.messages, ofTurn) ? before : { index, messages: ofTurn };
  });
}

const isSameList = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && a.every((item, index) => item === b[index]);

/** The messages whose screenshots the gallery of a turn shows, the lead agent's and those of all its children. */
export const picturesOf = ({ messages }: Pick<ChatTurn, 'messages'>): ChatMessage[] =>
  messages.filter(({ hasScreenshot, actionName }) => hasScreenshot && actionName);
