/*
 * Runs the stage on a report cut down to the fields that this case needs, and reads the note that
 * it leaves on the step. The stage returns nothing and changes the step in place.
 */
import { chooseReinstall, type MobileConfig } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { tellKeptData } from './keptData.ts';
import type { Report } from './report.ts';

const own: MobileConfig = { deviceMode: 'connected', deviceId: 'R5CT', appIdentifier: 'com.shop' };

test.each<[string, MobileConfig, string, boolean]>([
  ["a failure on a person's own phone", own, 'failed', true],
  ['a failure of an app that no project names, and nobody empties', { deviceMode: 'avd' }, 'failed', true],
  ['a pass', own, 'passed', false],
  [
    'a failure where each run begins with an empty app',
    { ...own, ...chooseReinstall(own, true) },
    'failed',
    false,
  ],
])('earlier entries are named as a reason for %s', async (_, mobileConfig, reported, isNamed) => {
  // Most agents write beside the check what they have seen.
  const grades = [{ result: { check: 'One stamp', passed: false, note: 'There are 2 stamps.' } }];
  // The grade has failed in all rows, also in that of the pass: it is `reported` that decides. As
  // the note is empty, the words of the grade must come first, before the hint about earlier
  // entries; otherwise it stays empty.
  const step = { facts: { isVerify: true }, reported, note: '', grades };
  const run = { session: { config: { platform: 'mobile', mobileConfig } } };
  await tellKeptData({ run, steps: [step] } as unknown as Report);
  expect(step.note).toMatch(isNamed ? /There are 2 stamps\..*earlier entry/ : /^$/);
});
