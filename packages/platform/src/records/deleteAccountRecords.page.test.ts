/*
 * Checks that deleting account records goes by project: what belongs to the listed projects
 * disappears, and the rest stays.
 */
import { expect, test } from 'vitest';
import { deleteAccountRecords, deleteLocalDatabase, LocalDatabase } from './localDatabase.ts';
import { RecordStore } from './recordStore.ts';

test('signing out leaves what somebody made here before there was a web service', async () => {
  await deleteLocalDatabase();
  const store = (name: string) => new RecordStore<{ id: string; projectId?: string }>(LocalDatabase, name);
  const idsIn = async (name: string) => (await store(name).list()).map(({ id }) => id);
  await store('projects').upsert({ id: 'mine' });
  await store('testPlansV2').upsert({ id: 'plan', projectId: 'mine' });
  for (const projectId of ['mine', 'shared'])
    await store('chatSessions').upsert({ id: `chat of ${projectId}`, projectId });
  // `shared` has no record in `projects` here, yet its chat must go.
  await deleteAccountRecords(['shared']);
  expect(await Promise.all(['projects', 'testPlansV2', 'chatSessions'].map(idsIn))).toEqual([
    ['mine'],
    ['plan'],
    ['chat of mine'],
  ]);
  // Now the plan goes too, so it was its project that spared it before, not its store.
  await deleteAccountRecords(['mine']);
  expect(await idsIn('testPlansV2')).toEqual([]);
});
