// One plan, and a run of it for each way to end.
import type { ChatMessage, PlanStep, TestPlanV2Run } from '@zorvanta/shared-types';
import { sampleResults, sampleRun } from './sampleRuns.ts';

const START = Date.UTC(2026, 6, 3, 9, 46);

export const SAMPLE_TITLE = 'Login flow verification';

/**
 * The order is tied to the list of action names in buildSample, which are matched to these steps
 * by place.
 */
const STEPS: PlanStep[] = [
  { type: 'setup', text: 'Open the page "/login"' },
  { type: 'action', text: 'Enter a valid email address in the email field' },
  { type: 'action', text: 'Enter the password and click "Sign In"' },
  {
    type: 'verify',
    text: 'Verify the user lands on the dashboard',
    criteria: [
      { check: 'URL contains /dashboard', strict: true },
      { check: 'A welcome message shows the user name', strict: false },
    ],
  },
];

export interface RunSample {
  label: string;
  run: TestPlanV2Run;
  messages: ChatMessage[];
  /** By message. */
  screenshots: Record<string, string>;
}

/**
 * The label has to be unique: it becomes the id of the run and the start of each message id, by
 * which the screenshots of all samples are later merged into one record. "Stopped" gives
 * "sample-stopped" and messages from "sample-stopped-0" on.
 */
const buildSample = (label: string, seconds: number, fields: Partial<TestPlanV2Run>): RunSample => {
  const id = `sample-${label.toLowerCase()}`;
  const run = sampleRun({
    ...{ id, testPlanId: 'sample-login', createdAt: START, endedAt: START + seconds * 1000 },
    ...fields,
  });
  // The place gives both the id and the time, one second per message, so ids are unique within a
  // run and the times follow the order.
  const message = (
    place: number,
    message: Pick<ChatMessage, 'role'> & Partial<ChatMessage>,
  ): ChatMessage => ({
    ...{ id: `${id}-${place}`, sessionId: run.sessionId, runId: id, timestamp: START + place * 1000 },
    ...message,
  });
  // A run has actions only for the steps it has results for: four in "Passed", two in "Stopped",
  // one in "Error".
  const reached = run.stepResults?.length ?? 0;
  // Place 0 belongs to the user's message, so the first step gets place 1, which is also its
  // planStepIndex.
  const actions = STEPS.slice(0, reached).map(({ text }, place) =>
    message(place + 1, {
      role: 'system',
      actionName: ['navigate', 'type_text_at', 'click_at', 'screenshot'][place],
      actionArgs: { intent: text, stepText: text, planStepIndex: place + 1 },
      hasScreenshot: true,
    }),
  );
  // Only a passed or failed run closes with a message of the model. "Passed" has it at place 5,
  // after four actions, while "Stopped" and "Error" end with their last action.
  const isJudged = run.status === 'passed' || run.status === 'failed';
  const end = { actionName: 'run_complete', actionArgs: { status: run.status }, text: run.summary };
  return {
    label,
    run,
    messages: [
      message(0, { role: 'user', text: 'Run test plan', actionName: 'run_test_plan' }),
      ...actions,
      ...(isJudged ? [message(reached + 1, { role: 'model', ...end })] : []),
    ],
    screenshots: Object.fromEntries(actions.map(action => [action.id, drawPage(action.actionName ?? '')])),
  };
};

export const RUN_SAMPLES: readonly RunSample[] = [
  buildSample('Passed', 42, { stepResults: sampleResults(STEPS) }),
  buildSample('Failed', 55, {
    status: 'failed',
    stepResults: sampleResults(STEPS, 'failed', 'The page stayed on "/login" and shows an error.'),
  }),
  buildSample('Stopped', 30, {
    status: 'cancelled',
    terminationReason: 'user_stopped',
    stepResults: sampleResults(STEPS.slice(0, 2)),
  }),
  buildSample('Error', 12, {
    status: 'error',
    terminationReason: 'error',
    errorMessage: 'The browser session crashed before the run could finish.',
    stepResults: sampleResults(STEPS.slice(0, 1)),
  }),
];

/**
 * A function declaration, because RUN_SAMPLES needs it while the module is still loading, before
 * this line is reached.
 */
function drawPage(label: string): string {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 400"><rect width="640" height="400" fill="#f5f5f0"/><rect width="640" height="44" fill="#d8d8d0"/><rect x="40" y="84" width="300" height="26" fill="#99998f"/><path d="M40 143h560M40 169h520M40 195h480" stroke="#c8c8c0" stroke-width="14"/><text x="40" y="270" font-family="sans-serif" font-size="18">${label}</text></svg>`;
  // Without the encoding, the "#" of the first color would start a fragment and cut the picture
  // off there.
  return `data:image/svg+xml,${encodeURIComponent(svg)}`;
}
