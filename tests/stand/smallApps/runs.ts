// Whole runs of the small applications in a real browser, with judges that answer, answer nonsense or stay silent.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { TestPlanV2Run } from '@zorvanta/shared-types';
import type { IComputerUseService } from '../../../packages/engine-core/src/contracts/browserService.ts';
import type { ISupervisorService } from '../../../packages/engine-core/src/contracts/services.ts';
import type { ModelCallOptions } from '../../../packages/engine-core/src/llm/modelClient.ts';
import {
  type Answer,
  callTool,
  newPlan,
  newRunner,
  say,
} from '../../../packages/engine-core/src/runner/runner.fixture.ts';
import { type Fault, SMALL_APPS, type SmallApp } from './apps.ts';
import { type Tester, testerOf } from './testers.ts';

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
    const [, first = '', second = ''] = url.split('/');
    const { page, name, faults } = SMALL_APPS[Number(first)] ?? {};
    const status = first === 'api' ? Number(second) : page ? 200 : 404;
    const fault = faults?.[Number(second || Number.NaN)];
    const html = fault ? page!.replace(...fault.change) : page;
    response.writeHead(status, { 'content-type': page ? 'text/html' : 'application/json' });
    response.end(page ? `<!doctype html><meta charset="utf-8"><title>${name}</title>${html}` : '{}');
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return { url: `http://localhost:${port}`, close: () => void server.close() };
}

let runs = 0;

export async function play(
  { app, fault, tester, judge }: SmallRun,
  siteUrl: string,
  browser: IComputerUseService,
): Promise<Outcome> {
  const sessionId = `small-${++runs}`;
  const edition = fault ? app.faults.indexOf(fault) : '';
  const runner = newRunner({
    plan: newPlan(app.steps.map(({ acts: _, notes: _notes, quotes: _quotes, ...step }) => step)),
    config: { initialUrl: `${siteUrl}/${SMALL_APPS.indexOf(app)}/${edition}`, maxIterationsPerTurn: 40 },
    question: request => answerAs(judge, request, fault),
    deps: {
      // Each run needs a browser of its own.
      computerUseService: {
        invoke: (request, signal) => browser.invoke({ ...request, sessionId }, signal),
        cleanupSession: async () => {},
      },
      supervisorService: APPROVING,
      driftJudge: async items =>
        items.map(({ checkText, provenance }) =>
          judge === 'right'
            ? {
                relation:
                  (fault && checkText.includes(fault.fails)) || provenance.kind !== 'pinned'
                    ? 'critical'
                    : 'cosmetic',
                reason: 'That is how it is.',
              }
            : { relation: 'critical', reason: 'No answer.', isUnanswered: true },
        ),
      blindReader: async () => ({ kind: 'abstain', reason: 'not_legible' }),
    },
  });
  runner.script(testerOf(app, tester, fault));
  const started = performance.now();
  const record = await runner.run();
  await browser.cleanupSession(sessionId);
  const notPassed = (record.stepResults ?? [])
    .filter(({ status }) => status !== 'passed')
    .map(({ stepIndex, status, note }) => `${stepIndex} ${status}: ${note}`);
  const reports = runner.store.messages.length;
  return { record, notPassed, sentBack: reports, seconds: (performance.now() - started) / 1000 };
}

const APPROVING: ISupervisorService = {
  evaluate: async () => ({ action: 'continue' }),
  evaluateLoopBreaker: async () => ({ decision: 'continue', progress: null }),
};

/** A judge who is right goes by nothing but what the question shows. */
function answerAs(judge: JudgeKind, { prompt }: ModelCallOptions, fault: Fault | undefined): Answer {
  if (judge === 'silent') throw new Error('The model is overloaded.');
  if (judge === 'nonsense') return say('All of this looks really nice.');
  const parts = prompt.flatMap(({ content }) => (typeof content === 'string' ? [] : [...content]));
  const text = parts.map(part => (part.type === 'text' ? part.text : '')).join('\n');
  const [pages = '', checks = ''] = text.split('<checks>');
  const doubts = checks.split(/\n(?=\d+\. )/).flatMap(check => {
    if (!fault || !check.includes(fault.fails)) return [];
    const lines = pages.split('\n').filter(line => !/^(?:<\/?page|Address: )/.test(line));
    const fact = fault.tells && lines.find(line => line.includes(fault.tells!));
    const isSeen = fault.tells
      ? fact || check.includes(fault.tells)
      : parts.some(({ type }) => type === 'file');
    const doubt = {
      fact: fact ?? '',
      defence: 'None.',
      reason: 'The page shows it.',
      verdict: 'contradicted',
    };
    return isSeen ? { check: Number.parseInt(check.trim(), 10), ...doubt } : [];
  });
  return callTool('return_answer', { doubts });
}
