// An agent on the stand's phone that passes whatever its plan asks for.
import type { PlanStep } from '@zorvanta/shared-types';
import type { ISupervisorService } from '../../../packages/engine-core/src/contracts/services.ts';
import type { ModelCallOptions } from '../../../packages/engine-core/src/llm/modelClient.ts';
import {
  type Answer,
  callTool,
  newPlan,
  newRunner,
} from '../../../packages/engine-core/src/runner/runner.fixture.ts';
import { textOf } from '../../../packages/engine-core/src/runtime/runtime.fixture.ts';
import { type AskedCheck, comparePages } from '../model/passJudge.ts';
import { onPhone } from '../smallApps/onPhone.ts';
import type { PhoneForRuns } from './runs.fixture.ts';

interface Circumstances {
  app?: string;
  title?: string;
  /** As on a person's own phone, where the app is not emptied before each run. */
  keepsData?: boolean;
  judge?: typeof question;
  /** Before each answer of the agent. */
  onCall?: () => unknown;
  onProgress?: (intent: string) => void;
}

/**
 * It reads in the records of the phone what was not typed, what the app did not survive, and where nobody has looked. It
 * finds a balance as it should be if it knows that earlier runs may have sent money as well.
 */
const question = ({ prompt }: ModelCallOptions): Answer => {
  const records = textOf(prompt);
  // Chrome stands on the home screen.
  const isFailed = /so nothing was typed|closed by itself|button .{1,3}Chrome/.test(records);
  const isOpen = records.includes('More lay further down');
  const tell = ({ check, text }: AskedCheck) => {
    if (text.includes('The balance') && records.includes('entries of earlier tests'))
      return { line: '460.00 €', verdict: 'holds' };
    if (check > 1 || !(isFailed || isOpen)) return undefined;
    return { reason: 'The records say so', verdict: isFailed ? 'contradicted' : 'unknown' };
  };
  return callTool('return_answer', comparePages(records, tell));
};
const supervisorService: ISupervisorService = {
  evaluate: async () => ({ action: 'continue' }),
  evaluateLoopBreaker: async () => ({ decision: 'continue', progress: null }),
};

/** The agent follows the script, and passes all that it was asked for. */
export async function pass(
  onStand: PhoneForRuns,
  steps: PlanStep[],
  acts: Answer[],
  circumstances: Circumstances = {},
) {
  const { app = `${onStand.siteUrl}/0/`, title = 'Send a message', keepsData } = circumstances;
  const { judge = question, onCall, onProgress } = circumstances;
  const { config, deps, adapt } = onPhone(onStand.phones, onStand.phone);
  const { mobileConfig, ...rest } = config(app);
  const runner = newRunner({
    plan: newPlan(steps, { title }),
    config: { ...rest, mobileConfig: { ...mobileConfig, shouldReinstallApp: !keepsData } },
    deps: { ...deps, supervisorService },
    question: judge,
    atMoment: name => (name === 'model' ? onCall?.() : undefined),
  });
  runner.runtime.on('action:progress', ({ action }) => onProgress?.(action.intent));
  const stepResults = steps.map(({ criteria = [] }, index) => ({
    ...{ stepIndex: index + 1, status: 'passed', note: 'Done.' },
    criteriaResults: criteria.map((_, check) => ({
      ...{ stepIndex: index + 1, criterionIndex: check + 1, passed: true, note: 'As expected.' },
    })),
  }));
  const report = { status: 'passed', summary: 'All steps passed.', reflection: '', stepResults };
  const todo = [...acts];
  runner.script(adapt(() => todo.shift() ?? callTool('run_complete', report)));
  const { status, summary = '', stepResults: rows = [] } = await runner.run();
  return { status, summary, passed: rows.flatMap(row => (row.status === 'passed' ? row.stepIndex : [])) };
}

export const signal = (stepIndex: number) => callTool('signal_step', { stepIndex });
export const click = (label: string) => callTool('click_at', { label, intent: 'Carry out the step' });
export const type = (label: string, text: string) =>
  callTool('type_text_at', { label, text, intent: 'Carry out the step' });
export const look = () => callTool('screenshot', { intent: 'Look at the screen' });

export const SEND: PlanStep[] = [
  { type: 'action', text: 'Type "Kännchen" into the field "Message"' },
  { type: 'action', text: 'Click "Send"' },
  { type: 'verify', text: 'Check the page', criteria: [{ check: 'The page promises a reply' }] },
];
