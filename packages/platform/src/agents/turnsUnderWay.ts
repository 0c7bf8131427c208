// Agents run in this page and end with it. Each turn is noted while it lasts, so that the chat can tell afterwards that
// its last one was cut off.
import { type AttachmentMeta, newId } from '@zorvanta/shared-types';
import { appStore } from '../store/appStore.ts';
import { durableRecordsAtom } from '../store/durableRecords.ts';

export interface TurnUnderWay {
  id: string;
  /** What the user sent with the message; its text is in the chat. */
  attachments: AttachmentMeta[];
}

/** By session: its latest turn, unless that has ended. */
const turnsUnderWayAtom = durableRecordsAtom<TurnUnderWay>('turnsUnderWay');

/** Notes a turn for as long as `work` takes. */
export async function duringTurn(
  sessionId: string,
  attachments: AttachmentMeta[],
  work: () => Promise<void>,
): Promise<void> {
  const turn = { id: newId('turn'), attachments };
  appStore.set(turnsUnderWayAtom, turns => ({ ...turns, [sessionId]: turn }));
  try {
    // The browser takes the lock from a page that goes away.
    await navigator.locks.request(lockOf(turn), work);
  } finally {
    // A message that interrupts a turn begins the next one before this one has ended.
    if (appStore.get(turnsUnderWayAtom)[sessionId]?.id === turn.id) forgetTurn(sessionId);
  }
}

/** The chat's last turn if it ended only because its page went away. It stays until the next turn begins. */
export async function cutOffTurn(sessionId: string): Promise<TurnUnderWay | undefined> {
  const turn = appStore.get(turnsUnderWayAtom)[sessionId];
  if (!turn) return undefined;
  return navigator.locks.request(lockOf(turn), { ifAvailable: true }, lock => (lock ? turn : undefined));
}

export function forgetTurn(sessionId: string): void {
  appStore.set(turnsUnderWayAtom, ({ [sessionId]: _ended, ...others }) => others);
}

const lockOf = ({ id }: TurnUnderWay): string => `zorvanta:${id}`;
