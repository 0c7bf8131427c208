// Several windows may show the same records, each with its own agents. What one of them leaves behind when it goes away is
// for those that stay, and not only for the next start.
import { turnsUnderWayAtom } from '../chats/turns/turnsUnderWay.ts';
import { type ActiveBatchRun, batchRunAtom, runsUnderWayAtom } from '../runs/whatRuns.ts';
import { appStore } from '../state/appStore.ts';

/** A window tells of its work a moment before it holds the lock, and lets go a moment before it tells of the end. */
const NEWS_MS = 1000;

/** `takeOver` is called for work that begins from now on and whose window has gone away. */
export function whenWindowsGo(takeOver: () => void): void {
  const known = new Set(workUnderWay());
  const follow = async (id: string) => {
    await pause();
    // The browser takes the lock from a page that goes away.
    await navigator.locks.request(`zorvanta:${id}`, () => {});
    await pause();
    if (workUnderWay().includes(id)) takeOver();
  };
  const look = () => {
    for (const id of workUnderWay()) {
      if (known.has(id)) continue;
      known.add(id);
      void follow(id);
    }
  };
  appStore.sub(runsUnderWayAtom, look);
  appStore.sub(turnsUnderWayAtom, look);
  appStore.sub(batchRunAtom, look);
}

const workUnderWay = (): string[] => [
  ...idsOf(appStore.get(batchRunAtom)),
  ...Object.keys(appStore.get(runsUnderWayAtom)),
  ...Object.values(appStore.get(turnsUnderWayAtom)).flatMap(turn => turn?.id ?? []),
];

const idsOf = (batch: ActiveBatchRun | null): string[] =>
  batch?.status === 'running' ? [batch.batchRunId] : [];

const pause = () => new Promise(resolve => setTimeout(resolve, NEWS_MS));
