// Whole runs of the small applications in a real browser, with judges that answer, answer nonsense or stay silent.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { SessionConfig, TestPlanV2Run } from '@zorvanta/shared-types';
import type { IComputerUseService } from '../../../packages/engine-core/src/contracts/browserService.ts';
import type { RunnerDeps } from '../../../packages/engine-core/src/contracts/runner.ts';
import type { ISupervisorService } from '../../../packages/engine-core/src/contracts/services.ts';
import type { ModelCallOptions } from '../../../packages/engine-core/src/llm/modelClient.ts';
import {
  type Answer,
  callTool,
  newPlan,
  newRunner,
  type Script,
  say,
} from '../../../packages/engine-core/src/runner/runner.fixture.ts';
import { type AskedCheck, comparePages } from '../model/passJudge.ts';
import { SMALL_APPS } from './apps.ts';
import { type Tester, testerOf } from './testers.ts';
import type { Fault, SmallApp } from './writing.ts';

/**
 * `JudgeKind` is derived from this list. `answerAs` treats whatever is neither "silent" nor
 * "nonsense" as "right", so a new kind needs a branch of its own there.
 */
export const JUDGES = ['right', 'nonsense', 'silent'] as const;
export type JudgeKind = (typeof JUDGES)[number];

export interface SmallRun {
  app: SmallApp;
  /** None on the sound page. */
  fault?: Fault;
  tester: Tester;
  judge: JudgeKind;
}

export interface Outcome {
  record: TestPlanV2Run;
  /** The steps that did not pass. */
  notPassed: string[];
  /** How often the report came back. */
  sentBack: number;
  seconds: number;
}

/** Serves every application, sound and broken, and requests of any outcome: "/api/422/address". */
export async function serveSmallApps(): Promise<{ url: string; close(): void }> {
  const server = createServer(({ url = '' }, response) => {
    // The query is cut off first, so a reload by "?again" gets the same page. "/3/1" gives
    // application 3 with its fault 1, and "/3/" gives application 3 as it is.
    const [, first = '', second = ''] = url.split('?')[0]!.split('/');
    const { page, name, faults } = SMALL_APPS[Number(first)] ?? {};
    const status = first === 'api' ? Number(second) : page ? 200 : 404;
    // An empty second part would become 0 and pick the first fault. As NaN it picks none, and the
    // sound page is served.
    const fault = faults?.[Number(second || Number.NaN)];
    const html = fault ? breakPage(page!, fault) : page;
    response.writeHead(status, { 'content-type': page ? 'text/html' : 'application/json' });
    response.end(
      page
        ? `<!doctype html><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>${name}</title>${html}`
        : '{}',
    );
  });
  // Port 0 lets the system choose a free one, which can be read only once the server listens.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return { url: `http://localhost:${port}`, close: () => void server.close() };
}

function breakPage(page: string, { change, fails }: Fault): string {
  const broken = page.replace(...change);
  // Without this, a change that no longer matches its page would serve the sound page under the
  // name of a broken one.
  if (broken === page) throw new Error(`The fault of "${fails}" changes nothing`);
  return broken;
}

let runs = 0;

/** Where the application runs, if not in a browser. */
export interface Place {
  /** For the application at this address. */
  config(address: string): Partial<SessionConfig>;
  deps: Partial<RunnerDeps>;
  /** A browser's tester, with the tools that there are. */
  adapt(tester: Script): Script;
}

/**
 * Builds a runner around one application, lets the scripted tester drive it and gathers what came
 * of it. The judge is told the fault, while the runner gets only the address of the broken page.
 */
export async function play(
  { app, fault, tester, judge }: SmallRun,
  siteUrl: string,
  browser: IComputerUseService,
  place?: Place,
): Promise<Outcome> {
  const sessionId = `small-${++runs}`;
  // The fault must be the very object from `app.faults`: a copy gives -1, and under that address
  // the server has the sound page.
  const edition = fault ? app.faults.indexOf(fault) : '';
  const address = `${siteUrl}/${SMALL_APPS.indexOf(app)}/${edition}`;
  // What the scripts know, `acts`, `notes` and `quotes`, is taken out of the steps, so the plan
  // does not give the answers away.
  const runner = newRunner({
    plan: newPlan(app.steps.map(({ acts: _, notes: _notes, quotes: _quotes, ...step }) => step)),
    config: { initialUrl: address, maxIterationsPerTurn: 90, ...place?.config(address) },
    question: request => answerAs(judge, request, app, fault),
    deps: {
      // Each run needs a browser of its own.
      computerUseService: {
        invoke: (request, signal) => browser.invoke({ ...request, sessionId }, signal),
        // The session stays open when the runner cleans up, as `play` itself closes it after the
        // run.
        cleanupSession: async () => {},
      },
      supervisorService: APPROVING,
      driftJudge: async items =>
        items.map(() => ({
          relation: 'critical',
          reason: 'That is how it is.',
          ...(judge !== 'right' && { isUnanswered: true }),
        })),
      // This reader never gives a reading, so no verdict can rest on it unless `place` brings
      // another.
      blindReader: async () => ({ kind: 'abstain', reason: 'not_legible' }),
      ...place?.deps,
    },
  });
  const script = testerOf(app, tester, fault);
  runner.script(place ? place.adapt(script) : script);
  const started = performance.now();
  const record = await runner.run();
  await browser.cleanupSession(sessionId);
  const notPassed = (record.stepResults ?? [])
    .filter(({ status }) => status !== 'passed')
    .map(({ stepIndex, status, note }) => `${stepIndex} ${status}: ${note}`);
  const reports = runner.store.messages.length;
  // The time includes closing the browser session, but not the building of the runner.
  return { record, notPassed, sentBack: reports, seconds: (performance.now() - started) / 1000 };
}

const APPROVING: ISupervisorService = {
  evaluate: async () => ({ action: 'continue' }),
  evaluateLoopBreaker: async () => ({ decision: 'continue', progress: null }),
};

/** A judge who is right knows the truth, and says nothing that the question does not show. */
function answerAs(
  kind: JudgeKind,
  { prompt }: ModelCallOptions,
  app: SmallApp,
  fault: Fault | undefined,
): Answer {
  if (kind === 'silent') throw new Error('The model is overloaded.');
  if (kind === 'nonsense') return say('All of this looks really nice.');
  // Messages whose content is a plain string are left out. Only those made of parts count as the
  // question.
  const parts = prompt.flatMap(({ content }) => (typeof content === 'string' ? [] : [...content]));
  const text = parts.map(part => (part.type === 'text' ? part.text : '')).join('\n');
  // What follows "<checks>" is cut off, so that the wording of a check is not taken for a line of
  // the records.
  const [records = ''] = text.split('<checks>');
  const [pages = '', actions = ''] = records.split('<actions>');
  const lines = pages
    .slice(pages.indexOf('<page '))
    .split('\n')
    .filter(line => !/^(?:<\/?page|Address: )/.test(line));
  const hasPicture = parts.some(({ type }) => type === 'file');
  const answer = (verdict: string, line = '') => ({ line, reason: 'The records show it.', verdict });
  // The first rule that fits decides, so the order matters: an action not carried out comes before
  // the fault, and the fault before any quote. Where none fits, nothing is returned and
  // `comparePages` has to deal with it.
  const judge = ({ text: check, isAction, lines: own }: AskedCheck) => {
    if (isAction && !isDone(app, check, actions)) return answer('not-tried');
    const isRestarted = /restart/i.test(actions);
    const isOnPhone = text.includes('until the application was restarted');
    // On a phone, "is saved" stays unknown until the actions mention a restart, even if the fault
    // concerns this very check.
    if (isOnPhone && !isRestarted && / (?:is|are) saved/.test(check)) return answer('unknown');
    if (isOnPhone && / links to /.test(check)) return answer('unknown');
    if (isOnPhone && / message tells /.test(check) && !pages.includes('transient:')) return answer('unknown');
    if (fault && check.includes(fault.fails)) {
      // After a restart the page may show the fault in other words, so `tellsAnew` goes first if
      // there is one.
      const told = (isRestarted && fault.tellsAnew) || fault.tells;
      const line = told && lines.findLast(each => each.includes(told));
      // Words may also stand in the actions or the check, and then the answer has no line to
      // quote. A fault without words needs a picture. One that is not seen falls through, and the
      // check may still hold by its quotes.
      const isSeen = told ? line || `${actions}${check}`.includes(told) : hasPicture;
      if (isSeen) return answer('contradicted', line);
    }
    // Takes the pieces in quotation marks: 'It says "Saved" and "2 left"' gives "Saved" and "2
    // left". A quote without such marks gives nothing to look for.
    const quotes = app.steps.flatMap(step =>
      (step.criteria ?? []).flatMap((criterion, index) =>
        check.includes(criterion.check) ? (step.quotes?.[index]?.match(/"[^"]+"/g) ?? []) : [],
      ),
    );
    // One piece is enough, and the last line that has it is quoted. Only the lines of this check
    // are searched, not those of all pages.
    const line = own.findLast(each => quotes.some(quote => each.includes(quote.slice(1, -1))));
    return line ? answer('holds', line) : undefined;
  };
  return callTool('return_answer', comparePages(text, judge));
}

/** The records name each control that the step needs. */
function isDone({ steps }: SmallApp, check: string, actions: string): boolean {
  // The colon keeps the numbers apart: "Step 1:" is not found in "Step 11:".
  const step = steps.find(({ text }, index) => check.includes(`Step ${index + 1}: ${text}`));
  // A click on "Save" counts once the actions contain "Save" in its quotation marks. Acts without
  // a label, such as waiting or reloading, count as done, and so does a check that matches no
  // step.
  return (step?.acts ?? []).every(([, { label }]) => !label || actions.includes(`"${label}"`));
}
