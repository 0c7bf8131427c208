// What a saved plan's run costs beside the model, the browser and the store: the gates and recorders around each action,
// and the judgement of a report.
import type { PlanStep } from '@zorvanta/shared-types';
import { observed } from '../packages/engine-core/src/actions/observed.fixture.ts';
import type { ISupervisorService } from '../packages/engine-core/src/contracts/services.ts';
import { recordLook } from '../packages/engine-core/src/runner/evidence/observations.ts';
import {
  type Answer,
  callTool,
  type FakePage,
  newRunner,
} from '../packages/engine-core/src/runner/runner.fixture.ts';
import { beginStep } from '../packages/engine-core/src/runner/runRecord.ts';
import { median, type Report } from './figure.ts';
import { outlineOf } from './outline.ts';

const PAGES = 10;
const ROUNDS = 5;
const valueOn = (page: number) => `Product ${page}-298`;

/** Of each page one value is pinned, and a link leads to the next one. */
function planOfPages(round: number) {
  const pages: Record<string, FakePage> = { '/': { outline: '- link "Next"', clicks: { Next: '/1' } } };
  const steps: PlanStep[] = [];
  const answers: Answer[] = [];
  const stepResults: object[] = [];
  for (let page = 1; page <= PAGES; page++) {
    // Pages that were never read before, as in a new run.
    const number = round * PAGES + page;
    const outline = `${outlineOf(number)}- link "Next"`;
    pages[`/${page}`] = { outline, clicks: { Next: `/${page + 1}` } };
    const expectedValue = valueOn(number);
    const check = `The list has "${expectedValue}"`;
    steps.push(
      { type: 'action', text: 'Click "Next"' },
      { type: 'verify', text: 'Check the list', criteria: [{ check, expectedValue }] },
    );
    const stepIndex = 2 * page;
    answers.push(
      callTool('signal_step', { stepIndex: stepIndex - 1 }),
      callTool('click_at', { label: 'Next', intent: `Open page ${page}` }),
      callTool('signal_step', { stepIndex }),
      callTool('screenshot', { intent: `Read page ${page}` }),
    );
    const note = `Observed value "${expectedValue}"`;
    stepResults.push(
      { stepIndex: stepIndex - 1, status: 'passed', note: 'Done.' },
      {
        stepIndex,
        status: 'passed',
        criteriaResults: [{ stepIndex, criterionIndex: 1, check, passed: true, note }],
      },
    );
  }
  const report = { status: 'passed', summary: 'All is there.', reflection: '', stepResults };
  return { pages, steps, answers: [...answers, callTool('run_complete', report)] };
}

/** Milliseconds of one run's actions, without the time that they take themselves, and of its report. */
async function timesOfRun(round: number): Promise<{ actions: number[]; report: number }> {
  const { pages, steps, answers } = planOfPages(round);
  const { runtime, run, script } = newRunner({ pages, steps });
  const actions: number[] = [];
  let report = 0;
  let acting = 0;
  const { actionPaths } = runtime;
  const executeAction = actionPaths.executeAction.bind(actionPaths);
  actionPaths.executeAction = async (...args) => {
    const start = performance.now();
    const result = await executeAction(...args);
    acting += performance.now() - start;
    return result;
  };
  const handleToolCall = runtime.handleToolCall.bind(runtime);
  runtime.handleToolCall = async (call, context) => {
    const start = performance.now();
    acting = 0;
    const result = await handleToolCall(call, context);
    const own = performance.now() - start - acting;
    if (call.name === 'run_complete') report = own;
    else actions.push(own);
    return result;
  };
  script(answers);
  const record = await run();
  if (record.status !== 'passed') throw new Error(`The run ended ${record.status}: ${record.summary}`);
  return { actions, report };
}

const LONG_RUN = { pages: 300, checks: 30, outlineChars: 20_000 };

/** The longest time for which the window stands still while a long run is judged, in milliseconds of this thread's work. */
async function longestPieceOfLongRun(round: number): Promise<number> {
  const { pages, checks, outlineChars } = LONG_RUN;
  const steps = Array.from({ length: checks }, (_, index): PlanStep => {
    return { type: 'verify', text: `Check list ${index}`, criteria: [{ check: 'The list is right' }] };
  });
  // With the judge of passes, who is shown all pages.
  const runner = newRunner({ steps, deps: { supervisorService: {} as ISupervisorService } });
  const run = runner.beginRun();
  for (let page = 0; page < pages; page++) {
    beginStep(run, run.steps[Math.floor((page * checks) / pages)]!);
    const aiSnapshot = outlineOf(round * pages + page).slice(0, outlineChars + 7 * page);
    const shown = observed({ aiSnapshot, snapshotKind: 'full' });
    const result = { response: { status: 'ok' }, ...shown };
    recordLook(run, { name: 'screenshot', args: {} }, runner.context(), result);
  }
  const stepResults = steps.map((_, index) => {
    const note = `It lists "Something like ${index} that nobody has seen"`;
    const grade = { criterionIndex: 1, check: 'The list is right', passed: true, note };
    return { stepIndex: index + 1, status: 'passed', criteriaResults: [grade] };
  });
  const worked = () => process.threadCpuUsage().user / 1000;
  let [longest, last, isOver] = [0, worked(), false];
  const watch = () => {
    const now = worked();
    longest = Math.max(longest, now - last);
    last = now;
    if (!isOver) setImmediate(watch);
  };
  setImmediate(watch);
  const report = { status: 'passed', summary: '', reflection: '', stepResults };
  // It comes back once before the judge is asked.
  for (let times = 0; times < 2; times++) await runner.call('run_complete', report);
  await new Promise(resolve => setImmediate(resolve));
  isOver = true;
  return longest;
}

export async function measure(report: Report): Promise<void> {
  const { log, warn } = console;
  // An agent tells the console what it does; the figures go there too.
  console.log = console.warn = () => {};
  const runs: Awaited<ReturnType<typeof timesOfRun>>[] = [];
  const pieces: number[] = [];
  try {
    for (let round = 0; round < ROUNDS; round++) runs.push(await timesOfRun(round));
    for (let round = 0; round < ROUNDS; round++) pieces.push(await longestPieceOfLongRun(round));
  } finally {
    Object.assign(console, { log, warn });
  }
  const slowest = runs.map(({ actions }) => Math.max(...actions));
  report({ name: "a run's slowest tool call", value: median(slowest), unit: 'ms', goal: 15 });
  const reports = runs.map(run => run.report);
  report({ name: `report on ${PAGES} pinned checks`, value: median(reports), unit: 'ms', goal: 100 });
  const name = `longest piece of work over a run of ${LONG_RUN.pages} pages`;
  report({ name, value: median(pieces), unit: 'ms', goal: 50 });
}
