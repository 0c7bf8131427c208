// What the application's own server has failed to carry out. Pages may show it as done all the same.
import type { PageEvents } from '../../contracts/browserService.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../../contracts/loop.ts';
import { mayAnswer } from '../../loop/outcome.ts';
import { registrableDomain } from '../../scope/navigationBoundary.ts';
import { isPassive } from '../evidence/observations.ts';
import { isOwnRequest } from '../evidence/ownChanges.ts';
import { ownNotes, type PlanRun, type StepFacts } from '../planRun.ts';
import { deedsIn } from '../steps/deeds.ts';
import type { SendBack, Stage, StepReport } from './report.ts';
import { runStatusOf, statusOf } from './rulings.ts';

interface ServerError {
  step: StepFacts;
  /** Such as "POST https://shop.test/api/voucher". */
  request: string;
  status: number;
  /** How much had been done by then. What works without another deed, the app has made good itself. */
  deeds: number;
  /** The page did not react either. */
  isSilent: boolean;
  /** It has worked since, when somebody did it again. */
  isRepaired?: true;
  /** By its name, it only counts what people do. A step can be done without it, but names prove nothing. */
  isTelemetry: boolean;
}

/** Whole words only, and none that is also the business of an app: calendars have events, and parcels are tracked. */
const TELEMETRY =
  /(?<![a-z])(?:telemetry|analytics|beacons?|metrics|page-?views?|(?:web-?)?vitals|rum|click-?stream|(?:track|log|collect|client|usage)[-_/](?:events?|errors?|logs?))(?![a-z])/i;

const errorsOf = ownNotes(() => ({ open: [] as ServerError[], late: [] as LateAnswer[] }));

interface LateAnswer {
  step: number;
  /** A clause for a judge. */
  told: string;
}

export function recordServerErrors(
  run: PlanRun,
  call: ToolCall,
  _context: ToolCallContext,
  { response, observation }: ToolCallResult,
): void {
  // Whatever came of it, the app has not done it.
  if (isOwnRequest(call)) return;
  const isSilent = !isPassive(call.name) && !observation?.changes?.some(mayAnswer);
  noteAnswers(run, response.events?.recentWrites ?? [], response.url, isSilent);
  noteLateAnswers(run);
}

/** They came while the runtime itself looked at the page, so nobody can call it silent. */
function noteLateAnswers(run: PlanRun): void {
  const writes = run.runtime.loopEvidence.lateWrites.splice(0);
  noteAnswers(run, writes, run.looks.at(-1)?.url, false);
  const { index: step = 0 } = deedsIn(run).at(-1)?.step ?? {};
  const late = writes.map(({ method, url, status }) => ({
    step,
    told: `${method} ${url} was answered with status ${status}, a little later`,
  }));
  errorsOf(run).late.push(...late);
}

/** No recorded action has them. */
export const lateAnswersUnder = (run: PlanRun, index: number): string[] =>
  errorsOf(run).late.flatMap(({ step, told }) => (step === index ? told : []));

function noteAnswers(
  run: PlanRun,
  writes: NonNullable<PageEvents['recentWrites']>,
  pageUrl: unknown,
  isSilent: boolean,
): void {
  const notes = errorsOf(run);
  // An answer may come while the next step is looked at already. Then nobody can tell what else the action has done.
  const deeds = deedsIn(run);
  const step = deeds.at(-1)?.step;
  for (const { method, url, status } of writes) {
    const request = `${method} ${url.split('?', 1)}`;
    const before = notes.open.find(error => error.request === request);
    notes.open = notes.open.filter(error => error !== before);
    if (before && !before.isTelemetry && before.deeds < deeds.length && status < 500) {
      notes.open.push({ ...before, isSilent: false, isRepaired: true });
    }
    const isOwn = domainOf(url) === domainOf(pageUrl);
    const isTelemetry = TELEMETRY.test(request);
    if (status < 500 || !step || !isOwn || (isTelemetry && !isSilent)) continue;
    notes.open.push({ step, request, status, deeds: deeds.length, isSilent, isTelemetry });
  }
}

const domainOf = (address: unknown): string => registrableDomain(URL.parse(`${address}`)?.hostname ?? '');

export const checkServerErrors: Stage = report => {
  noteLateAnswers(report.run);
  // What the server has failed to do shows in the check that failed.
  if (runStatusOf(report) === 'failed') return undefined;
  const found = errorsOf(report.run).open.flatMap(error => {
    const step = report.step(error.step.index);
    return step && statusOf(step) === 'passed' ? { ...error, step } : [];
  });
  // Where the page did react, it may have been a side matter, and doing it again would do the rest twice.
  const telling = found.filter(({ isTelemetry, isSilent }) => isSilent && !isTelemetry);
  if (telling.length > 0 && report.maySendBack('server_failed')) return askToRepeat(telling);
  const wasAsked = report.run.sentBack.has('server_failed');
  for (const { step, request, status, isSilent, isTelemetry, isRepaired } of found) {
    const silence = isSilent ? ', and nothing changed on the page' : '';
    const repair = isRepaired ? ', and only worked when it was done again' : '';
    step.rulings.push({
      by: 'checkServerErrors',
      atMost: isSilent && wasAsked && !isTelemetry ? 'failed' : 'warning',
      because: `The server answered ${request} with status ${status}${silence}${repair}.`,
    });
  }
  return undefined;
};

function askToRepeat(
  errors: readonly (Pick<ServerError, 'request' | 'status'> & { step: StepReport })[],
): SendBack {
  const places = errors.map(
    ({ step: { facts }, request, status }) =>
      `step ${facts.index} ("${facts.step.text}"), where the server answered ${request} with status ${status}`,
  );
  return {
    reason: 'server_failed',
    response: {
      offendingStepIndexes: [...new Set(errors.map(({ step }) => step.facts.index))],
      instruction: `Your run_complete passes ${places.join(', and ')}. Call signal_step for the step, repeat that action once, and look at what comes of it. If the server fails again, the step has failed: report the defect. Then resubmit run_complete.`,
    },
    returnTo: errors[0]!.step.facts,
  };
}
