import { expect, test } from 'vitest';
import { describeClosedApp } from '../../errors/lostPage.ts';
import type { PlanRun } from '../planRun.ts';
import { beginStep } from '../runRecord.ts';
import { recordClick } from '../steps/clicks.ts';
import { insist, LAMP, row, verify } from './reports.fixture.ts';

test('an app that has crashed does not pass without a word, though it worked when somebody did it again', async () => {
  const during = (run: PlanRun) => {
    beginStep(run, run.steps[0]!);
    for (const note of [describeClosedApp('com.shop'), undefined]) {
      const tap = { name: 'mobile_tap', args: { x: 1, y: 1 } };
      const result = { response: { status: 'ok', note } };
      run.runtime.loopEvidence.record(tap, result);
      recordClick(run, tap, {} as never, result);
    }
  };
  const steps = [{ type: 'action' as const, text: 'Put the lamp into the cart' }, verify(LAMP)];
  const rows = [row(1), row(2, { criterionIndex: 1, check: '', passed: true, note: 'Listed' })];
  expect((await insist({ steps }, rows, { during })).statuses).toEqual(['warning', 'passed']);
});
