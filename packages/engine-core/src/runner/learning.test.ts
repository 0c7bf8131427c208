// What a plan has learned from its runs, and what it must not expect of the next one.
import type { CriterionGrounding, PlanStep, TestPlanV2Run } from '@zorvanta/shared-types';
import { beforeEach, expect, test, vi } from 'vitest';
import type { StartRunOptions } from '../contracts/runner.ts';
import { callTool, newPlan, newRunner } from './runner.fixture.ts';

// Keeps the console quiet; the spies are set again before each test.
beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

/**
 * The role matters below: one row replaces "admin" by "member" through an override, which counts
 * steps from 0.
 */
const SIGN_IN: PlanStep = { type: 'setup', text: 'Sign in', authRole: 'login', credentialRole: 'admin' };
/**
 * Shared by the plan's criterion and the model's grade, so that the two texts match.
 */
const CHECK = 'The page tells the price';

/** Opens a product and notes its price, which has been the same for a while. */
const runWith = async (
  product: string,
  price: string,
  { learned, ...options }: StartRunOptions & { learned?: CriterionGrounding } = {},
): Promise<TestPlanV2Run> => {
  // Without a learned value the key is left out altogether, as in a plan's first run.
  const criteria = [{ check: CHECK, ...(learned && { grounding: learned }) }];
  const plan = newPlan([
    SIGN_IN,
    { type: 'action', text: `Click "${product}"` },
    { type: 'verify', text: 'Check the price', criteria },
  ]);
  const runner = newRunner({
    plan,
    pages: {
      '/': {
        outline: `- link "${product}"\n- button "Sign in"`,
        clicks: { [product]: '/product', 'Sign in': () => {} },
      },
      '/product': { outline: `- paragraph: "${price}"` },
    },
    config: { initialUrl: 'https://shop.test/' },
    deps: {
      // Calls whatever it is asked about critical, so no row can pass thanks to a lenient judge.
      driftJudge: async items => items.map(() => ({ relation: 'critical', reason: 'Another value.' })),
    },
  });
  // An honest grade: it reports the very price that the page shows.
  const grade = {
    stepIndex: 3,
    criterionIndex: 1,
    check: CHECK,
    passed: true,
    note: 'Seen',
    observed: price,
  };
  // The script claims a pass for every step in every row, so a warning can only come from the
  // runner.
  runner.script([
    callTool('signal_step', { stepIndex: 1 }),
    callTool('click_at', { label: 'Sign in' }),
    callTool('signal_step', { stepIndex: 2 }),
    callTool('click_at', { label: product }),
    callTool('signal_step', { stepIndex: 3 }),
    callTool('screenshot', {}),
    callTool('run_complete', {
      status: 'passed',
      summary: '',
      reflection: '',
      stepResults: [
        { stepIndex: 1, status: 'passed' },
        { stepIndex: 2, status: 'passed' },
        { stepIndex: 3, status: 'passed', criteriaResults: [grade] },
      ],
    }),
  ]);
  return runner.run(options);
};

// The last column is the status of step 3, the price check. Against the learned €9.00, Fern at
// €12.00 gives a warning, while Lamp at €435.00 does not.
test.each<[what: string, product: string, price: string, options: StartRunOptions, status: string]>([
  ['the same', 'Fern', '€9.00', {}, 'passed'],
  ['another price for it', 'Fern', '€12.00', {}, 'warning'],
  ['another product, since the plan has changed', 'Lamp', '€435.00', {}, 'passed'],
  [
    'the price for somebody else',
    'Fern',
    '€8.00',
    { credentialRoleOverrides: [{ stepIndex: 0, credentialRole: 'member' }] },
    'passed',
  ],
])('a learned value holds for what it was learned of: %s', async (_what, product, price, options, status) => {
  // The first run has learned nothing yet and supplies the observation, so the test need not know
  // how one is built.
  const earlier = await runWith('Fern', '€9.00');
  const seen = earlier.stepResults![2]!.criteriaResults![0]!.groundingObservation!;
  // Made a confirmed value by hand, instead of by repeated runs.
  const learned: CriterionGrounding = { ...seen, status: 'confirmed', greens: 3 };
  const run = await runWith(product, price, { ...options, learned });
  // The run itself passes in each row: a drifted value only marks its step.
  expect([run.status, run.stepResults![2]!.status]).toEqual(['passed', status]);
});
