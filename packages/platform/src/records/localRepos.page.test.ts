/*
 * Runs the repositories of this machine against IndexedDB itself, starting each test from deleted
 * databases. The first two tests go through `localRepos.ts` and the last two through
 * `createLocalEntityRepositories`; both work on the same stores. The one between them concerns
 * local storage alone.
 */
import type { IssueRecord } from '@zorvanta/shared-types';
import { beforeEach, expect, test } from 'vitest';
import { clearCachedLocalStorage, deleteLocalDatabase } from './localDatabase.ts';
import { createLocalEntityRepositories } from './localEntityRepository.ts';
import { issueLocalRepo, memoryLocalRepo } from './localRepos.ts';

// This does not reach local storage, so the test that writes there removes its own leftover key.
beforeEach(deleteLocalDatabase);

const issue = (title: string, severity: string): Omit<IssueRecord, 'id' | 'createdAt' | 'updatedAt'> => ({
  projectId: 'p1',
  status: 'pending',
  title,
  description: '',
  severity: severity as IssueRecord['severity'],
  category: 'logical',
  confidence: 1,
  reproSteps: [],
  hasScreenshot: false,
  url: '',
  detectedAt: 1,
  detectedInSessionId: 'chat_1',
});

test('issues come worst first, and a reopened one remembers when it was resolved', async () => {
  // The mildest is made first and the worst second, so neither the order of creation nor its
  // reverse gives the expected list.
  const { id } = await issueLocalRepo.create(issue('small', 'low'));
  await issueLocalRepo.create(issue('bad', 'high'));
  await issueLocalRepo.create(issue('middling', 'medium'));
  expect((await issueLocalRepo.list('p1')).map(({ title }) => title)).toEqual(['bad', 'middling', 'small']);

  const resolved = await issueLocalRepo.updateStatus(id, 'resolved');
  const reopened = await issueLocalRepo.updateStatus(id, 'confirmed');
  expect(reopened).toMatchObject({ status: 'confirmed', resolvedAt: resolved!.resolvedAt });
  // Two issues are still pending and drop out. No issue is `resolved` any more, so the one that
  // was reopened is all that matches.
  expect(await issueLocalRepo.list('p1', { status: ['confirmed', 'resolved'] })).toEqual([reopened]);
  expect(await issueLocalRepo.countByStatus('p1')).toEqual({ pending: 2, confirmed: 1, resolved: 0 });
});

test('agents that learn the same fact at once store it once', async () => {
  // All three start before any is awaited. Their transactions write to the same store and so run
  // one after another: the first stores the fact, and the others find it, also the one with spaces
  // around it.
  const learned = ['Login needs a code', ' Login needs a code ', 'Login needs a code'].map(text =>
    memoryLocalRepo.upsertUnique('p1', text, 'agent'),
  );
  const ids = (await Promise.all(learned)).map(({ id }) => id);
  expect(new Set(ids).size).toBe(1);
  expect(await memoryLocalRepo.list('p1')).toHaveLength(1);
  await expect(memoryLocalRepo.upsertUnique('p1', ' ', 'agent')).rejects.toThrow(
    'projectId and text are required',
  );
});

test('clearing what screens keep leaves other keys alone', () => {
  for (const key of ['zorvanta:a', 'cache:b', 'feedback:c']) localStorage.setItem(key, '1');
  clearCachedLocalStorage();
  // Keys that something else keeps in local storage are left out of the comparison.
  expect(Object.keys(localStorage).filter(key => /^(zorvanta|cache|feedback):/.test(key))).toEqual([
    'feedback:c',
  ]);
  localStorage.removeItem('feedback:c');
});

test('without a web service everything is kept here, except secrets', async () => {
  const data = createLocalEntityRepositories();
  const times = (createdAt: number) => ({ createdAt, updatedAt: createdAt });
  const label = (id: string, projectId: string, age: number) => ({
    id,
    projectId,
    name: id,
    color: '#4ade80',
    ...times(age),
  });
  await data.projects.upsert({ id: 'p1', name: 'Shop', defaultUrl: null, ...times(1) });
  await data.labels.bulkUpsert([
    label('a', 'p1', 1),
    label('b', 'p1', 3),
    label('c', 'p1', 2),
    label('d', 'p2', 4),
  ]);
  await data.credentials.upsert({ id: 'c1', projectId: 'p1', name: 'ADMIN', secret: 'hunter2', ...times(1) });

  // Newest first, p1 has b (3), c (2) and a (1). Skipping one and taking two leaves c and a.
  const page = await data.labels.list({ projectId: 'p1', limit: '2', offset: '1' });
  expect(page.map(({ id }) => id)).toEqual(['c', 'a']);
  expect(await data.credentials.get('c1')).toMatchObject({ name: 'ADMIN', secret: '' });

  // Labels and credentials lie in different databases, so this covers both transactions of the
  // deletion.
  await data.projects.delete('p1');
  expect(await data.labels.list()).toEqual([label('d', 'p2', 4)]);
  expect(await data.credentials.list()).toEqual([]);
});

test('a test plan keeps its place in every list it was moved in', async () => {
  const { testPlans } = createLocalEntityRepositories();
  const plan = (id: string) => ({ id, projectId: 'p1', title: id, steps: [], createdAt: 1, updatedAt: 1 });
  await testPlans.bulkUpsert([plan('a'), plan('b')]);
  // `gone` was not stored. It uses up position 2, which is why a ends at 3 below.
  await testPlans.rebalanceOrder('_global', ['b', 'gone', 'a']);
  await testPlans.patchOrder('a', 'lbl_1', -0.5);
  expect((await testPlans.get('a'))?.sortIndices).toEqual({ _global: 3, lbl_1: -0.5 });
  expect((await testPlans.get('b'))?.sortIndices).toEqual({ _global: 1 });
});
