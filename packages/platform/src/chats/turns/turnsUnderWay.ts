// Agents run in this page and end with it, unless an engine elsewhere runs them. Each turn is noted while it lasts, so that
// its chat can tell afterwards that it was cut off, or follow it to its end.
import { pause } from '@zorvanta/engine-core';
import { type ChatMessage, CUT_OFF, newId } from '@zorvanta/shared-types';
import { chatRepo } from '../../records/index.ts';
import { appStore } from '../../state/appStore.ts';
import { durableRecordsAtom } from '../../state/durableRecords.ts';
import { noteTurnEnding } from './turnEndings.ts';

interface TurnUnderWay {
  id: string;
  startedAt: number;
}

/** By session: its latest turn, unless that has ended. */
export const turnsUnderWayAtom = durableRecordsAtom<TurnUnderWay>('turnsUnderWay');

/** Notes a turn for as long as `work` takes. */
export async function duringTurn(sessionId: string, work: () => Promise<void>): Promise<void> {
  const turn = { id: newId('turn'), startedAt: Date.now() };
  appStore.set(turnsUnderWayAtom, turns => ({ ...turns, [sessionId]: turn }));
  try {
    // The browser takes the lock from a page that goes away.
    await navigator.locks.request(lockOf(turn), work);
  } finally {
    forgetTurn(sessionId, turn);
  }
}

/** Turns go on without any page, so none is ever cut off. */
let doGoOn = false;

/**
 * For turns that go on when their page goes away, now or later. `work` lasts as long as the turn, unless another window
 * follows it.
 */
export function resumeTurns(work: (sessionId: string) => Promise<void>): void {
  doGoOn = true;
  for (const [sessionId, turn] of Object.entries(appStore.get(turnsUnderWayAtom))) {
    if (turn) void resumeTurn(sessionId, turn, work);
  }
}

/** Longer than a page needs that is only loaded anew: its user looks at the turn there. */
const RELOAD_MS = 2000;

async function resumeTurn(
  sessionId: string,
  turn: TurnUnderWay,
  work: (sessionId: string) => Promise<void>,
): Promise<void> {
  const resume = async (lock: Lock | null) => {
    if (!lock) return false;
    await work(sessionId).catch((error: unknown) => console.warn('[chat] A turn was lost:', error));
    forgetTurn(sessionId, turn);
    return true;
  };
  while (appStore.get(turnsUnderWayAtom)[sessionId]?.id === turn.id) {
    if (await navigator.locks.request(lockOf(turn), { ifAvailable: true }, resume)) return;
    await navigator.locks.request(lockOf(turn), () => {});
    await pause(RELOAD_MS);
  }
}

let noting: Promise<void> | undefined;

/** Writes into their chats that turns were cut off, when the page that they ran in has gone away. Never fails. */
export function noteCutOffTurns(): Promise<void> {
  noting ??= noteAll().finally(() => {
    noting = undefined;
  });
  return noting;
}

async function noteAll(): Promise<void> {
  if (doGoOn) return;
  const turns = Object.entries(appStore.get(turnsUnderWayAtom));
  // The user has been told of a chat that cannot be read, and the others have to open all the same.
  await Promise.allSettled(turns.map(([sessionId, turn]) => turn && noteIfCutOff(sessionId, turn)));
}

async function noteIfCutOff(sessionId: string, turn: TurnUnderWay): Promise<void> {
  await navigator.locks.request(lockOf(turn), { ifAvailable: true }, async lock => {
    if (!lock) return;
    const messages = await chatRepo.listMessages(sessionId, { withOutlines: false });
    const ofTurn = messages.filter(({ timestamp }) => timestamp >= turn.startedAt);
    // Without a word of it the turn never began: its message is sent anew.
    if (ofTurn.length > 0 && !hasFindings(ofTurn))
      await noteTurnEnding(`${turn.id}_end`, sessionId, { endKind: CUT_OFF });
    forgetTurn(sessionId, turn);
  });
}

/** They are the end of the work. What the agent still puts away afterwards, nobody misses. */
function hasFindings(ofTurn: readonly ChatMessage[]): boolean {
  const latest = ofTurn.findLast(({ actionName, childAgent }) => actionName || childAgent);
  return latest?.actionName === 'present_checkpoint' && latest.actionArgs?.type === 'findings';
}

/** What the agent still has to put away afterwards is no reason to call its turn cut off. */
export function noteResult(sessionId: string): void {
  // An engine elsewhere may tell so of one turn when the next one is noted already, and other windows follow that.
  if (!doGoOn) forgetTurn(sessionId);
}

/** Without `turn` whichever it is. */
export function forgetTurn(sessionId: string, turn?: TurnUnderWay): void {
  // A message that interrupts a turn begins the next one before this one has ended.
  if (turn && appStore.get(turnsUnderWayAtom)[sessionId]?.id !== turn.id) return;
  appStore.set(turnsUnderWayAtom, ({ [sessionId]: _ended, ...others }) => others);
}

const lockOf = ({ id }: TurnUnderWay): string => `zorvanta:${id}`;
