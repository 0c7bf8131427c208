import type { IssueRecord } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { newCoordinator } from '../coordinator.fixture.ts';

test('an issue that the user dismisses while it is being resolved stays dismissed', async () => {
  const issue = {
    id: 'i1',
    projectId: 'p1',
    status: 'confirmed',
    title: 'The total is wrong',
  } as IssueRecord;
  const chat = newCoordinator({
    atMoment: name => {
      if (name === 'issues.change') chat.store.issues.set('i1', { ...issue, status: 'dismissed' });
    },
  });
  chat.store.issues.set('i1', issue);
  await chat.beginTurn();
  expect(await chat.answerTo('resolve_issue', { issue_id: 'i1' })).toMatchObject({ status: 'dismissed' });
  expect(chat.store.issues.get('i1')).toMatchObject({ status: 'dismissed', resolvedAt: expect.any(Number) });
});
