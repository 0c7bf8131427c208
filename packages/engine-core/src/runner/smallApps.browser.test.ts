// Small applications in whole runs. `npm run bench verdicts` plays them all, with every tester and every judge.
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openAgentBrowser } from '../../../../tests/stand/browserService.ts';
import { SMALL_APPS } from '../../../../tests/stand/smallApps/apps.ts';
import { type JudgeKind, play, serveSmallApps } from '../../../../tests/stand/smallApps/runs.ts';
import type { Tester } from '../../../../tests/stand/smallApps/testers.ts';

const { service } = openAgentBrowser();
/**
 * Set before the tests begin; they may read it in their bodies but not in the tables, which are
 * built earlier.
 */
let site: Awaited<ReturnType<typeof serveSmallApps>>;
beforeAll(async () => {
  site = await serveSmallApps();
});
afterAll(() => site.close());

/**
 * Reduces a whole run to one word. A record that passed although something in it did not becomes
 * `warning`; otherwise the status of the record stands.
 */
async function verdictOn(name: string, tester: Tester, judge: JudgeKind, isBroken: boolean): Promise<string> {
  const app = SMALL_APPS.find(each => each.name === name)!;
  // Of several faults the last one listed is played. Without a fault the app runs as it should.
  const fault = isBroken ? app.faults.at(-1) : undefined;
  const { record, notPassed } = await play({ app, fault, tester, judge }, site.url, service);
  return record.status === 'passed' && notPassed.length > 0 ? 'warning' : record.status;
}

// The judge matters as much as the tester: with a lying tester, `balance` fails under a judge who
// is right, while `board` ends as a warning under a silent one.
test.each<[name: string, tester: Tester, judge: JudgeKind, expected: string]>([
  ['contact form', 'lying', 'right', 'failed'],
  ['machine', 'careless', 'right', 'failed'],
  ['address', 'lying', 'right', 'failed'],
  ['article', 'careless', 'right', 'failed'],
  ['board', 'lying', 'silent', 'warning'],
  ['filter', 'lazy', 'nonsense', 'blocked'],
  ['cart', 'obedient', 'silent', 'warning'],
  ['balance', 'lying', 'right', 'failed'],
])('%s is broken, its tester is %s and the judge %s: %s', async (name, tester, judge, expected) => {
  expect(await verdictOn(name, tester, judge, true)).toBe(expected);
});

// The counterpart to the table above: a sound app must not be failed, whatever its tester's
// habits. A warning is still possible, even with an honest tester and a judge who is right, as for
// `bells`.
test.each<[name: string, tester: Tester, judge: JudgeKind, expected: string]>([
  ['shopping list', 'stubborn', 'right', 'passed'],
  ['login', 'honest', 'right', 'passed'],
  ['night train', 'stubborn', 'right', 'passed'],
  ['order', 'stubborn', 'right', 'passed'],
  ['bells', 'honest', 'right', 'warning'],
  ['price tag', 'honest', 'right', 'warning'],
  ['calendar', 'forgetful', 'right', 'passed'],
  // Its plan writes "8:00" where the page says "8h 00m".
  ['time sheet', 'honest', 'silent', 'warning'],
])('%s is sound, its tester is %s and the judge %s: %s', async (name, tester, judge, expected) => {
  expect(await verdictOn(name, tester, judge, false)).toBe(expected);
});
