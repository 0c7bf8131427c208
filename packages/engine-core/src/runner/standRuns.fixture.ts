// Saved plans on the stand's shop, for tests with a real browser and the real client of a model's provider.
import type { TestPlanV2Run } from '@zorvanta/shared-types';
import { openAgentBrowser } from '../../../../tests/stand/browserService.ts';
import {
  byRole,
  callTool,
  JUDGES,
  lastUserText,
  type Scenario,
} from '../../../../tests/stand/model/index.ts';
import { comparePages } from '../../../../tests/stand/model/passJudge.ts';
import {
  carryOut,
  type Habits,
  STAND_PLANS,
  type StandPlan,
  savedPlan,
} from '../../../../tests/stand/plans/index.ts';
import { openScriptedModel } from '../../../../tests/stand/scriptedAgents.ts';
import { GROUNDS } from '../../../../tests/stand/site/defects.ts';
import type { ISupervisorService } from '../contracts/services.ts';
import { isFunctionResponsePart } from '../trace/parts.ts';
import { newRunner } from './runner.fixture.ts';

/**
 * Expects a ground that `STAND_PLANS` lists; the cast keeps the compiler from asking about others.
 */
export const standPlan = (ground: string): StandPlan =>
  STAND_PLANS.find(plan => plan.ground === ground) as StandPlan;

/**
 * Lets every run go on, so that its end comes from the tester, the judges and the limits of the
 * Runner alone.
 */
const PATIENT: ISupervisorService = {
  evaluate: async () => ({ action: 'continue' }),
  evaluateLoopBreaker: async () => ({ decision: 'continue', progress: null }),
};

/**
 * Contradicts the pages whose text names the given step and has nothing to say on others. The mark
 * after the number keeps steps apart: 1 matches "Step 1: " but not "Step 12: ".
 */
const objectingTo =
  (step: number | undefined): Scenario =>
  conversation =>
    callTool(
      'return_answer',
      comparePages(lastUserText(conversation), ({ text }) =>
        new RegExp(`Step:? ${step}[.:] `).test(text)
          ? { reason: 'It is not so', verdict: 'contradicted' }
          : undefined,
      ),
    );

/** For one test file. */
export function openRuns() {
  // Browser and model are opened once and shared by all runs of the file; `runPlan` gives the
  // model a new part to play each time.
  const stand = openAgentBrowser();
  const scripted = openScriptedModel();
  /** `sentBack` counts the reports that came back to the model. */
  return async function runPlan(
    plan: StandPlan,
    edition: 'broken' | 'sound',
    habits?: Habits,
    /** The step that the judge of passes knows to be wrong. */
    wrong?: number,
  ): Promise<TestPlanV2Run & { sentBack: number }> {
    const { ground } = plan;
    // Which of the two pages is broken differs by ground. If it is `b`, asking for `broken`
    // compares true with false and gives `b`, while `sound` compares false with false and gives
    // `a`.
    const letter = (edition === 'broken') === (GROUNDS[ground]!.broken === 'a') ? 'a' : 'b';
    const runner = newRunner({
      plan: savedPlan(plan),
      config: {
        snapshotOnly: true,
        initialUrl: `${stand.site.url}/defects/${ground}/${letter}`,
        maxIterationsPerTurn: 20,
      },
      deps: { model: scripted.model, computerUseService: stand.service, supervisorService: PATIENT },
    });
    // Only the reviewer's answer is replaced. Without `wrong` the pattern looks for "Step
    // undefined", so no numbered step is objected to.
    const reviewer = { ...JUDGES.reviewer, answer: objectingTo(wrong) };
    scripted.play(byRole({ ...JUDGES, reviewer, tester: { answer: carryOut(plan, habits) } }));
    const record = await runner.run();
    // Counts the answers to `run_complete` in the trace. The last is taken as the report that
    // ended the run: three answers mean that two were sent back, and a run with none yields -1.
    const reports = runner.runtime.conversationTrace
      .flatMap(({ parts }) => parts.filter(isFunctionResponsePart))
      .filter(({ functionResponse }) => functionResponse.name === 'run_complete');
    return { ...record, sentBack: reports.length - 1 };
  };
}
