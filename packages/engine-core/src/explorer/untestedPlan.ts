// What an agent says to have tested counts when it has used the app, or when looking is all that it takes.
import { z } from 'zod';
import { MISSED } from '../actions/phoneScreen.ts';
import { actionsOf, INPUTS } from '../contracts/actionKinds.ts';
import type { ToolCall, ToolCallResult } from '../contracts/loop.ts';
import { messageOf } from '../errors/errorText.ts';
import { LOST_MEANWHILE } from '../errors/lostPage.ts';
import { askForAnswer, quoteForModel } from '../llm/askForAnswer.ts';
import { textOf } from '../reading/words.ts';
import { answer } from '../runtime/toolAnswer.ts';
import { claimsCompletion, type ExplorerReport } from './reportArguments.ts';
import type { ReportGate } from './reportGates.ts';
import type { Explorer } from './types.ts';

const DEEDS = actionsOf(...INPUTS);
const MOVES = actionsOf(
  ...(['navigate', 'tab', 'resize', 'scroll', 'swipe', 'hover', 'wait', 'launch', 'install', 'ask'] as const),
);

/** Whether the agent has used the app. Who opens a page and scrolls has only looked at it. */
export const isDeed = ({ name }: ToolCall, result: ToolCallResult): boolean =>
  DEEDS.has(name) && hasWorked(result);

/** No use of the app by itself, but all that it takes to see what outlasts a reload, or shows under the pointer. */
export const isMove = ({ name }: ToolCall, result: ToolCallResult): boolean =>
  MOVES.has(name) && hasWorked(result);

const hasWorked = ({ isMetaTool, response }: ToolCallResult): boolean =>
  response.error === LOST_MEANWHILE ||
  (!isMetaTool && response.status === 'ok' && !response.error && !textOf(response.note).includes(MISSED));

/**
 * Careless models describe a test that they have not run. Only the user may want a plan without one, so the report is
 * sent back once, and passes then as what it is.
 */
export const requireDeeds: ReportGate = async (runtime, report) => {
  const { turn, deeds, moves, baseDeps } = runtime;
  const isExempt = baseDeps.isDiscoveryRun || deeds.size > 0;
  if (!claimsCompletion(report) || isExempt || turn.isLookEnough) return undefined;
  if (baseDeps.takesOverPage) {
    // It may have to do no more than look at what came of another agent's work.
    if (moves.size > 0 || turn.isLookEnough === false) return undefined;
    turn.isLookEnough = false;
    return answer({ status: 'nothing_tested', instruction: NOTHING_SINCE });
  }
  if (turn.isLookEnough === undefined) {
    turn.isLookEnough = await isLookEnough(runtime, report);
    return turn.isLookEnough ? undefined : answer({ status: 'nothing_tested', instruction: NOTHING_TESTED });
  }
  runtime.log('warn', 'ExplorerRuntime', 'untested_plan: reported without any action');
  report.summary = `This plan was not run: nothing was tested. ${report.summary}`.trim();
  report.coverage = report.coverage.map(({ area, tested, notTested = [] }) => ({
    area,
    tested: [],
    notTested: [...tested, ...notTested],
  }));
  return undefined;
};

const NOTHING_TESTED =
  'You have clicked and typed nothing in this session, so nothing is tested yet. Carry out now what the task asks for, and report what really happened. Only when the user asked for a plan and not for a test, call assistant_v2_report again as it is.';

const NOTHING_SINCE =
  'You have done nothing in the app since you took over. If the task needs anything more, do that now, and report what really happened. If it does not, make this call again.';

const ANSWER = z.object({
  reason: z.string().describe('What it would take to find that out. One sentence'),
  verdict: z.enum(['looking is enough', 'takes more']),
});

/** Texts, prices and pictures can be tested so. Without an answer nobody knows, and then nothing counts as tested. */
async function isLookEnough(runtime: Explorer, report: ExplorerReport): Promise<boolean> {
  // Whoever runs agents without judges wants none here either.
  if (!runtime.baseDeps.supervisorService) return false;
  const steps = report.draft?.steps.map(({ text }) => text) ?? [];
  const tested = report.coverage.flatMap(entry => entry.tested);
  try {
    const written = await askForAnswer({
      model: runtime.model,
      prompt: `An agent was sent to test an application. It has opened pages and read them, but it has clicked nothing and typed nothing. Can all that it says to have tested be told from looking at a page, and from what else it did? What a page does when somebody uses it cannot.

Its task: ${quoteForModel(runtime._currentTaskDescription ?? '', MOST_CHARS)}
What it did: ${quoteForModel([...runtime.moves].join('; '), MOST_CHARS) || 'nothing else'}
Its report: ${quoteForModel([report.summary, ...tested, ...steps].join(' / '), MOST_CHARS)}`,
      schema: ANSWER,
      timeoutMs: 8000,
      maxRetries: 1,
      abortSignal: runtime.runAbortSignal,
      meter: runtime.sessionAuxMeter(),
    });
    return ANSWER.partial().safeParse(written).data?.verdict === 'looking is enough';
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', 'ExplorerRuntime', 'Whether looking was enough could not be found out', details);
    return false;
  }
}

const MOST_CHARS = 2000;
