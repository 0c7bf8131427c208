// In a browser, the same chat may be open in two tabs. Only the one that has sent a message hears its agent.
import type { ChatMessage } from '@zorvanta/shared-types';
import { type Atom, atom } from 'jotai';
import { chatRepo } from '../../records/index.ts';
import { appStore } from '../../state/appStore.ts';
import { chatActivityOf } from './chatActivity.ts';
import { turnsUnderWayAtom } from './turnsUnderWay.ts';

const PERIOD_MS = 1000;
/** More than agents write in that time. */
const NEWEST = 200;

/** Calls `show` with the latest messages while an agent of another window works in the chat, and when it has ended. */
export function followOtherWindows(
  sessionId: string,
  closed: AbortSignal,
  show: (messages: ChatMessage[]) => void,
  isUnderWay: Atom<boolean> = atom(get => get(turnsUnderWayAtom)[sessionId] !== undefined),
): void {
  let timer: ReturnType<typeof setInterval> | undefined;
  const read = async () => {
    if (appStore.get(chatActivityOf(sessionId)).isRunning) return;
    // What cannot be read now is there at the next time.
    const messages = await chatRepo
      .listMessages(sessionId, { withOutlines: false, newest: NEWEST })
      .catch(() => []);
    if (!closed.aborted) show(messages);
  };
  const look = () => {
    if (appStore.get(isUnderWay)) {
      timer ??= setInterval(() => void read(), PERIOD_MS);
    } else if (timer !== undefined) {
      end();
      void read();
    }
  };
  const end = () => {
    clearInterval(timer);
    timer = undefined;
  };
  const stopWatching = appStore.sub(isUnderWay, look);
  closed.addEventListener('abort', () => {
    stopWatching();
    end();
  });
  look();
}
