/*
 * Checks that `refusalText` picks its wording by the `code` in the body, and that the holder's
 * name and start time reach the user.
 */
import { expect, test } from 'vitest';
import { refusalText } from './engineClient.ts';

test('whoever cannot run a plan because a teammate does learns who that is', async () => {
  const holder = { runId: 'r', kind: 'run', startedAt: '10:15', startedByLabel: 'Anna' };
  const answer = Response.json({ error: '', code: 'PROJECT_RUN_IN_PROGRESS', ...holder }, { status: 409 });
  expect(await refusalText(answer, 'Failed to start run')).toMatch(/in progress, started by Anna at 10:15/);
});
