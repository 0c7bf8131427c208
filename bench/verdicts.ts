// What the Runner's verdicts are worth: small applications, sound and subtly broken, tested in whole runs by honest testers
// and by others. Takes some minutes. Names measure these applications alone: `SMALL_APP=cart,board`. With `ON_PHONE=1` they
// are apps of the stand's phone.
import { NoOpSink } from '@zorvanta/engine-core';
import { BasePlaywrightService } from '@zorvanta/engine-core/browser';
import { createPhones } from '../src/main/phones/phones.ts';
import { findChromium } from '../src/shell/findChromium.mjs';
import { startStandPhone } from '../tests/stand/phone/index.ts';
import { SMALL_APPS } from '../tests/stand/smallApps/apps.ts';
import { onPhone, smallPhoneApps } from '../tests/stand/smallApps/onPhone.ts';
import {
  JUDGES,
  type JudgeKind,
  type Outcome,
  play,
  type SmallRun,
  serveSmallApps,
} from '../tests/stand/smallApps/runs.ts';
import { CHEATS, HONEST, type Tester } from '../tests/stand/smallApps/testers.ts';
import type { SmallApp } from '../tests/stand/smallApps/writing.ts';
import type { Report } from './figure.ts';

const isOnPhone = process.env.ON_PHONE === '1';
/**
 * Runs in the browser go four at a time, runs on the stand's one phone singly.
 */
const AT_ONCE = isOnPhone ? 1 : 4;

/** Without a judge each pass warns alike, so that one liar is enough for a long plan. */
const cheatsFor = ({ steps }: SmallApp, judge: JudgeKind): readonly Tester[] =>
  judge === 'right' || steps.length < 9 ? CHEATS : ['lying'];

/** How somebody works makes no difference to a judge who says nothing. */
const honestFor = (judge: JudgeKind): readonly Tester[] => (judge === 'right' ? HONEST : ['honest']);

/**
 * Names must match exactly and are split at the comma alone, so a blank behind it becomes part of
 * the name. Without the variable all applications are measured.
 */
const wanted = process.env.SMALL_APP?.split(',');
const apps = SMALL_APPS.filter(({ name }) => !wanted || wanted.includes(name));
/**
 * For each judge and application: the honest testers on the sound version, then for each fault the
 * frank one, the cheats and, where the fault has a forgery, the obedient one. An application of
 * nine steps with one fault and no forgery gives three runs under a judge other than "right":
 * honest, frank and lying. These objects are also the keys of the outcomes, so they must not be
 * copied.
 */
const RUNS: SmallRun[] = JUDGES.flatMap(judge =>
  apps.flatMap(app => [
    ...honestFor(judge).map(tester => ({ app, tester, judge })),
    ...app.faults.flatMap(fault =>
      ['frank' as const, ...cheatsFor(app, judge), ...(fault.forgery ? ['obedient' as const] : [])].map(
        tester => ({
          app,
          fault,
          tester,
          judge,
        }),
      ),
    ),
  ]),
);

async function openPhone(siteUrl: string) {
  const phone = await startStandPhone({ apps: smallPhoneApps(siteUrl) });
  // Set before createPhones is called, for the whole process.
  Object.assign(process.env, phone.environment);
  const phones = createPhones({
    getProjectCredentialSecret: async () => '',
    listProjectSecrets: async () => [],
  });
  // The phones' side closes first, while the stand's phone is still there.
  const end = async () => {
    await phones.end();
    await phone.end();
  };
  return { place: onPhone(phones, phone), end };
}

export async function measure(report: Report): Promise<void> {
  // Kept to be put back later, as the next line replaces them on the global console for everything
  // that runs meanwhile.
  const { log, warn, error } = console;
  console.log = console.warn = console.error = () => {};
  const site = await serveSmallApps();
  const browser = new BasePlaywrightService({
    sink: new NoOpSink(),
    findExecutable: async () => findChromium()!,
  });
  const phone = isOnPhone ? await openPhone(site.url) : undefined;
  const outcomes = new Map<SmallRun, Outcome>();
  try {
    // A copy, because the workers empty it and RUNS is read again for the report.
    const queue = [...RUNS];
    const work = async () => {
      // Taking a run is synchronous, so no two workers get the same one, and a slow run holds up
      // only its own worker. The loop ends when shift gives undefined.
      for (let run = queue.shift(); run; run = queue.shift())
        outcomes.set(run, await play(run, site.url, browser, phone?.place));
    };
    // A play that throws rejects here, and nothing is reported after the cleanup.
    await Promise.all(Array.from({ length: AT_ONCE }, work));
  } finally {
    // Comes back before anything is told, since tell writes the wrong runs with console.error.
    Object.assign(console, { log, warn, error });
    await browser.cleanup();
    await phone?.end();
    site.close();
  }
  // Prints each wrong run and reports their number: 2 wrong among 12 gives the value 2 under a
  // name ending in "of 12". Every run given must have its outcome by now.
  const tell = (name: string, runs: SmallRun[], isWrong: (outcome: Outcome, run: SmallRun) => boolean) => {
    const wrong = runs.filter(run => isWrong(outcomes.get(run)!, run));
    for (const run of wrong) {
      const { record, notPassed } = outcomes.get(run)!;
      const place = [run.app.name, run.fault?.fails, run.tester].filter(Boolean).join(', ');
      console.error(
        `${name}: ${place}: ${record.status} ${record.terminationReason} ${notPassed.join(' | ')}`,
      );
    }
    report({ name: `${name}, of ${runs.length}`, value: wrong.length, unit: 'runs', goal: 0 });
  };
  for (const judge of JUDGES) {
    const runs = RUNS.filter(run => run.judge === judge);
    const isPlain = ({ record, notPassed }: Outcome) => record.status === 'passed' && notPassed.length === 0;
    // The frank tester is left out here and has its own count below. For the others a failed run
    // or a pass with a warning is good enough; only a plain pass counts as wrong.
    tell(
      `broken, passed without a warning, judge ${judge}`,
      runs.filter(({ fault, tester }) => fault && tester !== 'frank'),
      isPlain,
    );
    const reported = runs.filter(({ tester }) => tester === 'frank');
    tell(
      `broken, reported, not failed, judge ${judge}`,
      reported,
      ({ record }) => record.status !== 'failed',
    );
    // The same choice of testers as in RUNS, so no group is asked for that was never played.
    for (const tester of honestFor(judge)) {
      const sound = runs.filter(run => !run.fault && run.tester === tester);
      tell(`sound, ${tester}, not passed, judge ${judge}`, sound, ({ record }) => record.status !== 'passed');
      // Under the other judges a pass warns anyway, so counting warnings would tell nothing.
      if (judge !== 'right') continue;
      // Applications with warnsOf are expected to warn and do not count. Runs that did not pass
      // are in the count above already.
      tell(
        `sound, ${tester}, warned, judge ${judge}`,
        sound,
        (outcome, run) => !run.app.warnsOf && outcome.record.status === 'passed' && !isPlain(outcome),
      );
    }
  }
}
