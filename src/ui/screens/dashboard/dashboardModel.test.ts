/*
 * Checks the model without a browser: small builders make plans, runs and step results, runPoints
 * turns the runs into points, and the functions of the model group and judge them. Most cases are
 * tables whose rows differ in one respect, so a failing row names the rule that broke. Times are
 * offsets from a fixed noon, except where the time zone itself is tested. That test changes
 * process.env.TZ, which is put back after each test.
 */
import type { RunVerdict, StepStatus, TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { afterEach, expect, test } from 'vitest';
import { runPoints } from '../../parts/run/runHistory.ts';
import {
  brokenPlans,
  dayStart,
  entriesOfDay,
  inSidebarOrder,
  planHistories,
  runsPerDay,
} from './dashboardModel.ts';

const HOUR = 3_600_000;
/**
 * Read when the module loads, before a test can change it.
 */
const { TZ } = process.env;
// Assigning undefined would store the text "undefined", so a variable that was not set has to be
// deleted.
afterEach(() => {
  if (TZ === undefined) delete process.env.TZ;
  else process.env.TZ = TZ;
});

/**
 * `_global` is the index that the sidebar's order is compared by.
 */
const plan = (id: string, position: number): TestPlanRecord => ({
  ...{ id, title: `Plan ${id}`, projectId: 'p', steps: [], createdAt: 0, updatedAt: 0 },
  sortIndices: { _global: position },
});
/**
 * b comes before a in the sidebar although a stands first here, so the two orders cannot be
 * confused.
 */
const PLANS = [plan('a', 2), plan('b', 1)];

/**
 * Counts on through the whole module, so runs without an explicit id never share one.
 */
let lastId = 0;
/**
 * `fields` is spread last and wins over the defaults, even with an explicit undefined.
 */
const run = (createdAt: number, fields: Partial<TestPlanV2Run> = {}): TestPlanV2Run => ({
  ...{ id: `run-${++lastId}`, testPlanId: 'a', projectId: 'p', sessionId: '', status: 'passed' },
  ...{ createdAt, updatedAt: createdAt, ...fields },
});
/**
 * The keys become the steps in the order they are written, with stepIndex counting from 1.
 */
const results = (steps: Record<string, StepStatus>) =>
  Object.entries(steps).map(([text, status], place) => ({
    ...{ stepIndex: place + 1, status, step: { text, type: 'verify' as const } },
  }));

/**
 * Months count from 0, so 5 is June. Noon in local time leaves room for offsets of some hours
 * within the same day.
 */
const NOW = new Date(2026, 5, 15, 12).getTime();

// Status alone does not decide: a blocked run depends on its terminationReason, and a running one
// on whether it is lost.
test.each<[TestPlanV2Run['status'], Partial<TestPlanV2Run>, RunVerdict]>([
  ['passed', {}, 'pass'],
  ['failed', {}, 'fail'],
  ['blocked', { terminationReason: 'blocked_by_issue' }, 'fail'],
  ['blocked', { terminationReason: 'supervisor_halted' }, 'inconclusive'],
  ['error', {}, 'infra'],
  ['cancelled', {}, 'excluded'],
  ['running', {}, 'running'],
  ['running', { id: 'lost' }, 'infra'],
])('a run that is %s %o counts as %s', (status, fields, verdict) => {
  // The second argument tells which runs are lost; here that is the one with the id from the last
  // row.
  const [point] = runPoints([run(NOW, { status, ...fields })], ({ id }) => id === 'lost');
  expect(point?.verdict).toBe(verdict);
});

/** One letter a run, an hour apart: passed, failed, error, blocked. `since` counts from 0. */
test.each([
  { runs: 'pf', since: 1, passRate: 0.5, isFlaky: false },
  { runs: 'pffe', since: 1, passRate: 1 / 3, isFlaky: false },
  { runs: 'ff', since: 0, passRate: 0, isFlaky: false },
  { runs: 'pfp', since: undefined, passRate: 2 / 3, isFlaky: true },
  { runs: 'fpbf', since: 3, passRate: 1 / 3, isFlaky: true },
  { runs: 'eeb', since: undefined, passRate: undefined, isFlaky: false },
])('runs that end $runs', ({ runs, since, passRate, isFlaky }) => {
  const statuses = { p: 'passed', f: 'failed', e: 'error', b: 'blocked' } as const;
  // The position of a letter is both its hour and its index in `all`, which is how `since` finds
  // its run.
  const all = Array.from(runs, (letter, hour) => {
    const status = statuses[letter as keyof typeof statuses];
    const stepResults = status === 'passed' ? results({ Pay: 'passed' }) : [];
    return run(NOW + hour * HOUR, { status, stepResults });
  });
  // Handed over newest first; planHistories sorts by age itself. The runs after NOW count too,
  // because the window has no end.
  const [history] = planHistories(runPoints(all.toReversed()), PLANS, NOW, 7);
  // Errors and these blocked runs are left out of the rate: in 'pffe' one of three judged runs
  // passed, which gives 1/3.
  expect(history).toMatchObject({ passRate, isFlaky });
  // The first failure after the last pass: in 'pffe' that is index 1, in 'fpbf' index 3, and after
  // 'pfp' nothing is broken.
  expect(history?.broken?.since.run).toBe(since === undefined ? undefined : all[since]);
});

test.each<[string, Partial<TestPlanV2Run>, number, string?, string?]>([
  ['the same place', {}, 0],
  ['staging', { place: 'https://staging.shop.test/' }, 1],
  [
    'staging, where the project is',
    { place: 'https://staging.shop.test/' },
    0,
    undefined,
    'https://staging.shop.test/',
  ],
  ['the size of a phone', { layout: 'mobile' }, 1],
  ['production, after a preview', { place: 'https://shop.test/' }, 0, 'https://preview-1.shop.test/'],
  // Older runs, and those that a web service has cut short.
  ['an unknown place', { place: undefined, layout: undefined }, 0],
])(
  'a plan that has failed passes in %s',
  (_, fields, count, place = 'https://shop.test/', appUrl = 'https://shop.test/') => {
    // Where the failing run took place; the last run shares it except for what `fields` replaces.
    const usual = { place, layout: 'big_laptop' } as const;
    const plans = PLANS.map(plan => ({
      ...plan,
      steps: [{ type: 'setup' as const, text: 'Open https://shop.test/' }],
    }));
    // A pass, a failure and a pass again. The last decides the case, if it counts as the same
    // place and layout.
    const runs = [
      run(NOW - HOUR),
      run(NOW, { ...usual, status: 'failed', stepResults: results({ Pay: 'failed' }) }),
      run(NOW + HOUR, { ...usual, stepResults: results({ Pay: 'passed' }), ...fields }),
    ];
    // 0 means the later pass mended the plan. 1 means it did not: a pass on 'mobile' says nothing
    // about a failure on 'big_laptop'.
    expect(brokenPlans(planHistories(runPoints(runs), plans, NOW, 7, { appUrl }))).toHaveLength(count);
  },
);

test('what broke is told with the steps that passed before, however the plan was edited since', () => {
  // Differs from the later run in case and spacing, which must not make it another step. Pay had
  // only a warning, so its failure is not new.
  const before = results({ 'Open  the Cart': 'passed', Pay: 'warning', 'Old step': 'passed' });
  const after = results({ 'New step': 'failed', 'open the cart': 'failed', Pay: 'failed' });
  // The third run fails too, but its plan is not in PLANS, so brokenPlans leaves it out.
  const runs = [
    run(NOW, { status: 'failed', stepResults: after }),
    run(NOW - HOUR, { stepResults: before }),
    run(NOW, { status: 'failed', testPlanId: 'gone' }),
  ];
  const broken = brokenPlans(planHistories(runPoints(runs), PLANS, NOW, 7));
  // 'New step' is missing because it never passed before; the step that is named has the wording
  // of the failed run.
  expect(broken.map(({ planId, broken: { failedSteps } }) => [planId, failedSteps])).toEqual([
    ['a', ['open the cart']],
  ]);
});

test.each<[string, Record<string, StepStatus>, string[]]>([
  ['only warns of what had failed', { 'Open the cart': 'passed', Pay: 'warning' }, ['a']],
  ['skips what had failed', { 'Open the cart': 'passed', Pay: 'skipped' }, ['a']],
  ['has judged nothing', {}, ['a']],
  ['passes what had failed, and warns of something else', { Pay: 'passed', Search: 'warning' }, []],
  ['no longer has the step', { 'Open the cart': 'passed' }, []],
])('after a failure, a run that %s', (_, steps, expected) => {
  // The newer run has the status 'passed' in every row, so its step results alone decide whether
  // the failure of Pay is settled.
  const runs = [
    run(NOW, { stepResults: results(steps) }),
    run(NOW - HOUR, { status: 'failed', stepResults: results({ 'Open the cart': 'passed', Pay: 'failed' }) }),
  ];
  const broken = brokenPlans(planHistories(runPoints(runs), PLANS, NOW, 7));
  expect(broken.map(({ planId }) => planId)).toEqual(expected);
});

// In Berlin, New York and Auckland a clock change falls within the seven days; Kolkata is half an
// hour off the full hours. 04:59Z is 23:59 in New York, so a run one minute later belongs to the
// next day there.
test.each([
  ['Europe/Berlin', '2026-03-31T08:00Z'],
  ['America/New_York', '2026-11-03T04:59Z'],
  ['Asia/Kolkata', '2026-01-02T18:29:59Z'],
  ['Pacific/Auckland', '2026-04-08T11:00Z'],
])('in %s at %s, each day begins at midnight, and a run belongs to the day of its clock', (zone, time) => {
  // Has to come before the first local date is made, since dayStart reads the calendar of this
  // zone.
  process.env.TZ = zone;
  const now = Date.parse(time);
  const first = dayStart(now, 6);
  // One run just ahead of `now`, one at the very first midnight of the window, and one a
  // millisecond too early.
  const points = runPoints([
    run(now + HOUR / 60),
    run(first, { status: 'failed' }),
    run(first - 1, { status: 'error' }),
  ]);
  const days = runsPerDay(points, now, 7);
  expect(days.map(({ start }) => new Date(start).toTimeString().slice(0, 5))).toEqual(Array(7).fill('00:00'));
  // Seven different dates: steps of 24 hours could repeat or skip one at a clock change.
  expect(new Set(days.map(({ start }) => new Date(start).getDate())).size).toBe(7);
  // The first midnight belongs to the window, the millisecond before it does not.
  expect(days[0]).toMatchObject({ fail: 1, infra: 0 });
  const counted = planHistories(points, PLANS, now, 7)[0]?.points.map(({ verdict }) => verdict);
  // Oldest first, without the error. The run ahead of `now` stays, even where it falls on
  // tomorrow.
  expect(counted).toEqual(['fail', 'pass']);
});

test('a day lists batches in their order and plans by themselves; of a repeated attempt only the last', () => {
  const batch = { batchRunId: 'batch' };
  // 'retry' began after 'second' but has the lower batchSeq, so sorting by time alone would swap
  // them.
  const runs = [
    run(NOW, { id: 'second', ...batch, batchSeq: 1 }),
    run(NOW + 1, { id: 'retry', ...batch, batchSeq: 0 }),
    run(NOW - 1, { id: 'dead', ...batch, batchSeq: 0, supersededByRunId: 'retry' }),
    run(NOW + 2, { id: 'alone', testPlanId: 'gone' }),
    run(NOW - 24 * HOUR, { id: 'yesterday' }),
  ];
  const entries = entriesOfDay(runPoints(runs), PLANS, dayStart(NOW));
  // 'alone' is newest and leads. The batch takes the title of its first run, and 'dead' gives way
  // to the run that superseded it.
  expect(entries.map(({ title, points }) => [title, points.map(point => point.run.id)])).toEqual([
    ['Deleted test plan', ['alone']],
    ['Plan a', ['retry', 'second']],
  ]);
  // With a remembered title the deleted plan is called by it; before, the general words stood in.
  const named = entriesOfDay(runPoints(runs), PLANS, dayStart(NOW), { gone: 'Checkout' });
  expect(named.map(({ title }) => title)).toEqual(['Checkout (deleted)', 'Plan a']);
});

test('the order of the sidebar, with deleted plans at the end', () => {
  // Each a millisecond older than the one before, so 'gone' has the newest run.
  const runs = ['gone', 'a', 'b'].map((testPlanId, age) => run(NOW - age, { testPlanId }));
  const histories = planHistories(runPoints(runs), PLANS, NOW, 7);
  expect(histories.map(({ planId }) => planId)).toEqual(['gone', 'a', 'b']);
  // Last in spite of the newest run, because it has no plan and so no place in the sidebar.
  expect(inSidebarOrder(histories).map(({ planId }) => planId)).toEqual(['b', 'a', 'gone']);
});
