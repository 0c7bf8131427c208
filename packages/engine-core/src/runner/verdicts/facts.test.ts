/*
 * Plays a run in which a tap closes the app and the same tap then succeeds, and checks where the
 * warning for the crash lands. The step of the tap carries it if it counts as passed; if that step
 * was skipped, the last passed step does.
 */
import { expect, test } from 'vitest';
import { describeClosedApp } from '../../errors/lostPage.ts';
import type { PlanRun } from '../planRun.ts';
import { beginStep } from '../runRecord.ts';
import { recordClick } from '../steps/clicks.ts';
import { insist, LAMP, row, verify } from './reports.fixture.ts';

test.each([
  ['it worked when somebody did it again', 'passed', ['warning', 'passed']],
  ['the step was left out then', 'skipped', ['skipped', 'warning']],
] as const)(
  'an app that has crashed does not pass without a word, though %s',
  async (_, status, expected) => {
    const during = (run: PlanRun) => {
      beginStep(run, run.steps[0]!);
      // The second, silent tap shows that a later success does not wipe out the crash noted by the
      // first.
      for (const note of [describeClosedApp('com.shop'), undefined]) {
        const tap = { name: 'mobile_tap', args: { x: 1, y: 1 } };
        const result = { response: { status: 'ok', note } };
        run.runtime.loopEvidence.record(tap, result);
        recordClick(run, tap, {} as never, result);
      }
    };
    const steps = [{ type: 'action' as const, text: 'Put the lamp into the cart' }, verify(LAMP)];
    const rows = [
      { ...row(1), status },
      row(2, { criterionIndex: 1, check: '', passed: true, note: 'Listed' }),
    ];
    expect((await insist({ steps }, rows, { during })).statuses).toEqual(expected);
  },
);
