import { actionsOf, INPUTS } from '../contracts/actionKinds.ts';
import type { ToolCall, ToolCallResult } from '../contracts/loop.ts';
import { answer } from '../runtime/toolAnswer.ts';
import { claimsCompletion } from './reportArguments.ts';
import type { ReportGate } from './reportGates.ts';

const DEEDS = actionsOf(...INPUTS);

/** Whether the agent has used the app. Who opens a page and scrolls has only looked at it. */
export const isDeed = ({ name }: ToolCall, { isMetaTool, response }: ToolCallResult): boolean =>
  !isMetaTool && response.status === 'ok' && !response.error && DEEDS.has(name);

/** Such a step needs no more than a look at the page. */
const MOVES = /https?:\/\/|^(?:navigate|visit|go (?:to|back|forward)|reload|refresh|scroll)\b/i;

/**
 * Careless models describe a test that they have not run. Only the user may want a plan without one, so the report is
 * sent back once, and passes then as what it is.
 */
export const requireDeeds: ReportGate = (runtime, report) => {
  const hasActions = report.draft?.steps.some(({ type, text }) => type === 'action' && !MOVES.test(text));
  if (!claimsCompletion(report) || !hasActions || runtime.hasActedOnApp) return undefined;
  const { turn } = runtime;
  if (turn._untestedPlanRejections === 0) {
    turn._untestedPlanRejections += 1;
    return answer({
      status: 'nothing_tested',
      instruction:
        'The draftTestCase has action steps, but you have carried out no action in this session, so nothing is tested yet. Carry the steps out now, and report what really happened. Only when the user asked for a plan and not for a test, call assistant_v2_report again as it is.',
    });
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
