/*
 * Plays server answers into a run as though they came with clicks on the first step, then hands in
 * a report that passes both steps. Each write goes through `recordClick` and `recordServerErrors`,
 * which leave the open errors that `checkServerErrors` reads once the report arrives. What is
 * compared is the list of answers the report got and the status each step ended with.
 */
import type { PlanStep, StepStatus } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { observed } from '../../actions/observed.fixture.ts';
import type { PageChange } from '../../contracts/browserService.ts';
import type { ToolCallContext } from '../../contracts/loop.ts';
import type { PlanRun } from '../planRun.ts';
import { beginStep } from '../runRecord.ts';
import { recordClick } from '../steps/clicks.ts';
import { insist, LAMP, row, verify } from './reports.fixture.ts';
import { recordServerErrors } from './serverErrors.ts';

const VOUCHER = 'https://shop.test/api/voucher';
/**
 * From nothing to a text: this counts as an answer of the page, so the failed write is no longer
 * silent and costs a warning at most.
 */
const MESSAGE = { what: 'text' as const, before: '', after: 'Something went wrong' };
const COUNTER = { what: 'text' as const, before: 'Basket: 0', after: 'Basket: 1' };
/**
 * Unlike the counter, a clock goes on by itself. The write beside it stays silent, and the report
 * is sent back.
 */
const CLOCK = { what: 'text' as const, before: '10:41', after: '10:42' };

// Without `by` the agent clicked. Two clicks with 503 and then 200 leave an error noted at deed 1
// and answered at deed 2, so it stays as repaired: a warning. With `itself` both answers arrive
// under deed 1, the error is dropped, and the step passes. The query `?again` is cut off before
// requests are compared.
test.each<
  [
    string,
    [url: string, status: number, by?: 'script' | 'itself'][],
    Partial<PageChange>[],
    string[],
    StepStatus,
  ]
>([
  ['has failed without a word', [[VOUCHER, 500]], [], ['server_failed'], 'failed'],
  ['has failed with a message', [[VOUCHER, 500]], [MESSAGE], [], 'warning'],
  ['has failed beside a counter that went on', [[VOUCHER, 500]], [COUNTER], [], 'warning'],
  ['has failed beside a clock', [[VOUCHER, 500]], [CLOCK], ['server_failed'], 'failed'],
  [
    'has only worked when it was done again',
    [
      [VOUCHER, 503],
      [`${VOUCHER}?again`, 200],
    ],
    [],
    [],
    'warning',
  ],
  [
    'has worked at the second try of the app itself',
    [
      [VOUCHER, 503, 'itself'],
      [VOUCHER, 200],
    ],
    [],
    [],
    'passed',
  ],
  [
    'has only worked for a script of the agent',
    [
      [VOUCHER, 500],
      [VOUCHER, 200, 'script'],
    ],
    [],
    ['server_failed'],
    'failed',
  ],
  ['has refused', [[VOUCHER, 422]], [], [], 'passed'],
  ['has failed to count the click', [['https://shop.test/api/telemetry', 500]], [], [], 'warning'],
  [
    'has failed to count a click that worked',
    [['https://shop.test/track/event', 500]],
    [MESSAGE],
    [],
    'passed',
  ],
  ['has failed to keep an event', [['https://shop.test/api/events', 500]], [], ['server_failed'], 'failed'],
  ['belongs to somebody else', [['https://numbers.example/count', 500]], [], [], 'passed'],
])('a step passes without any check, but the server %s', async (_, writes, changes, sentBack, expected) => {
  const during = (run: PlanRun) => {
    beginStep(run, run.steps[0]!);
    // Answers wait here until an action is recorded, so a retry of the app arrives together with
    // the answer before it.
    const answers: object[] = [];
    for (const [url, status, by] of writes) {
      answers.push({ method: 'POST', url, status, durationMs: 9 });
      // It tries again before the action ends.
      if (by === 'itself') continue;
      const click = by
        ? { name: 'run_js', args: { code: `fetch('${url}', { method: 'POST' })` } }
        : { name: 'click_at', args: { label: 'Redeem' } };
      const recentWrites = answers.splice(0) as never;
      const response = { status: 'ok', url: 'https://shop.test/cart', events: { recentWrites } };
      // `recordClick` has to come first: an error is noted under the step of the last deed, and
      // without a deed it is dropped.
      for (const record of [recordClick, recordServerErrors]) {
        record(run, click, {} as ToolCallContext, {
          response,
          ...observed({ changes: changes as PageChange[] }),
        });
      }
    }
  };
  const steps: PlanStep[] = [{ type: 'action', text: 'Redeem the voucher' }, verify(LAMP)];
  const rows = [row(1), row(2, { criterionIndex: 1, check: '', passed: true, note: 'Listed' })];
  const { statuses, answers } = await insist({ steps }, rows, { during });
  // A silent failure is sent back once. When the report comes again, `server_failed` is already
  // among the reasons used, so the step is ruled down to failed and the report gets its `ok`.
  expect(answers).toEqual([...sentBack, 'ok']);
  expect(statuses).toEqual([expected, 'passed']);
});
