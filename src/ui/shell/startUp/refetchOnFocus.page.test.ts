/*
 * Drives refetchOnFocus through the sync status alone, without any focus event, and counts the
 * list reads that follow.
 */
import { appStore, getPlatform, startPlatform, syncStatusAtom } from '@zorvanta/platform';
import { expect, test, vi } from 'vitest';
import { refetchOnFocus } from './refetchOnFocus.ts';

test('when the web service is back, the lists of the project on the screen are read anew', async () => {
  await startPlatform();
  location.hash = '/projects/p1/issues';
  const { issues, labels, testPlans } = getPlatform().data;
  const reads = [issues, labels, testPlans].map(records => vi.spyOn(records, 'list'));
  refetchOnFocus();
  const note = (lastSyncedAt: number, pendingCount: number) =>
    appStore.set(syncStatusAtom, status => ({ ...status, lastSyncedAt, pendingCount }));
  // The first note brings a new sync time and starts the reads; the second changes only the
  // pending count and must add none.
  note(1, 0);
  note(1, 2);
  // Those that are confirmed, resolved and dismissed.
  expect(reads.map(read => read.mock.calls.length)).toEqual([3, 1, 1]);
  // A new time also lifts the five-minute pause.
  note(2, 0);
  expect(reads[1]).toHaveBeenCalledTimes(2);
  expect(reads[1]).toHaveBeenLastCalledWith({ projectId: 'p1' });
});
