/*
 * Carries out one plan three times in a real browser on the stand's shop, to show how a sign-in is
 * learnt, reused and repeated. The runs share a store and a map of browser profiles, and their
 * order matters: the first signs in and leaves a profile and a plan with marked steps, the second
 * begins with both, and the third finds the cookies spoiled. After each run the password is
 * searched for in the model's requests, the events, the run records and the messages.
 */
import type { PlanStep, TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { beforeEach, expect, test, vi } from 'vitest';
import { openAgentBrowser } from '../../../../tests/stand/browserService.ts';
import { DEMO_ACCOUNT } from '../../../../tests/stand/site/index.ts';
import type {
  BrowserActionRequest,
  IComputerUseService,
  ProjectProfile,
} from '../contracts/browserService.ts';
import { textOf } from '../runtime/runtime.fixture.ts';
import { type Answer, callTool, newPlan, newRunner, type StoredWorld } from './runner.fixture.ts';

const stand = openAgentBrowser();

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

const STEPS: PlanStep[] = [
  { type: 'action', text: 'Open the sign-in page' },
  { type: 'action', text: "Sign in as 'Buyer'" },
  { type: 'action', text: 'Click "Cart"' },
  { type: 'verify', text: 'Check the account', criteria: [{ check: 'The page greets Ada Moss' }] },
];
/**
 * The first answer belongs to step 1 and the other two to step 2; `scriptFor` splits them there.
 * The password is given by the credential's name only, as the model must never hold its text.
 */
const SIGN_IN: Answer[] = [
  callTool('click_at', { label: 'Sign in', intent: 'Open the sign-in page' }),
  callTool('type_text_at', { label: 'E-mail', text: DEMO_ACCOUNT.email, intent: 'Enter the login' }),
  callTool('type_project_credential_at', {
    label: 'Password',
    credentialName: 'Buyer',
    pressEnter: true,
    intent: 'Sign in',
  }),
];
const GREETING = { passed: true, note: 'Observed "Hello, Ada Moss"', observed: 'Hello, Ada Moss' };

/** Carries out the last two steps; those before them as given. */
function scriptFor(steps: readonly PlanStep[], signIn: Answer[]): Answer[] {
  // Steps count from 1, so the length is also the number of the last step: with four steps the
  // greeting is step 4 and the cart step 3.
  const greeting = steps.length;
  const signal = (stepIndex: number) => callTool('signal_step', { stepIndex });
  const [open, ...enter] = signIn;
  // Without sign-in answers the script starts right at step 3. A plan that has learnt its roles
  // has a probe as step 1, which the Runner leaves out, so opening the page is then signalled as
  // step 2 instead of 1.
  return [
    ...(open ? [signal(steps[0]!.authRole ? 2 : 1), open, signal(2), ...enter] : []),
    signal(greeting - 1),
    callTool('click_at', { label: 'Cart', intent: 'Open the cart' }),
    signal(greeting),
    callTool('screenshot', { intent: 'Look at the account' }),
    callTool('run_complete', {
      status: 'passed',
      summary: 'Done.',
      reflection: '',
      stepResults: steps.map((_step, position) => ({
        stepIndex: position + 1,
        status: 'passed',
        note: 'Done.',
        ...(position + 1 === greeting && {
          criteriaResults: [{ ...GREETING, stepIndex: greeting, criterionIndex: 1, check: 'Greeting' }],
        }),
      })),
    }),
  ];
}

/** What only the user's own machine has: kept profiles, and passwords that it types by name. */
function onDesktop(profiles: Map<string, ProjectProfile>): IComputerUseService {
  const { service } = stand;
  // Inherits from the stand's service, so that calls not replaced here still reach it while the
  // shared object itself stays unchanged.
  return Object.assign(Object.create(service), {
    getProjectProfile: async (projectId: string) => profiles.get(projectId) ?? null,
    saveProjectProfile: async (projectId: string, profile: ProjectProfile) =>
      void profiles.set(projectId, profile),
    invoke(request: BrowserActionRequest, signal?: AbortSignal) {
      if (request.action !== 'type_project_credential_at') return service.invoke(request, signal);
      // Swaps the name for the password kept for this session and passes the action on as plain
      // typing. This happens below the Runner, so its own copy of the request still holds the name
      // only.
      const { credentialName, ...args } = request.args;
      const text = service
        .credentialsOf(request.sessionId)
        .find(({ name }) => name === credentialName)?.secret;
      return service.invoke({ ...request, action: 'type_text_at', args: { ...args, text } }, signal);
    },
  });
}

test('a run signs in with a stored credential, and the next one begins signed in', async () => {
  const profiles = new Map<string, ProjectProfile>();
  const secret = DEMO_ACCOUNT.password;
  // Empty for the first run, which brings its own store; the later ones get that store and with it
  // the plan as the first run left it.
  let store: StoredWorld | undefined;
  const runPlan = async (plan: TestPlanRecord, signIn: Answer[]) => {
    const runner = newRunner({
      store,
      plan,
      config: { initialUrl: stand.site.url, persistBrowserProfile: true },
      deps: { computerUseService: onDesktop(profiles) },
      // Answers the question about the sign-in as if the model had judged it. For other prompts it
      // returns undefined.
      question: ({ prompt }) =>
        textOf(prompt).includes('Who has to sit')
          ? callTool('return_answer', { begins: 'passing' })
          : undefined,
    });
    store = runner.store;
    store.plans.set(plan.id, plan);
    store.credentials.set('Buyer', { secret, login: DEMO_ACCOUNT.email });
    runner.script(scriptFor(plan.steps, signIn));
    const record = await runner.run();
    // Serialised as a whole, so that the password is found at whatever depth it might have slipped
    // in.
    expect(
      JSON.stringify([runner.requests, runner.sinkEvents, [...store.runs], store.messages]),
    ).not.toContain(secret);
    return record;
  };

  const first = await runPlan(newPlan(STEPS), SIGN_IN);
  expect(first).toMatchObject({ status: 'passed' });
  expect(profiles.get('p1')?.account).toBe('Buyer');

  // Read back from the store, because the roles are written to the saved plan and not expected on
  // the one passed in.
  const taught = store!.plans.get('plan')!;
  expect(taught.steps.map(({ authRole }) => authRole)).toEqual(['probe', 'login', undefined, undefined]);
  // No sign-in answers are scripted, so this run can pass only if the kept profile already signs
  // it in.
  const second = await runPlan(taught, []);
  expect(statusesOf(second)).toEqual(['passed', 'skipped', 'skipped', 'passed', 'passed']);

  const { cookies } = profiles.get('p1')!;
  // The profile still exists and still names its account, but the site no longer knows the
  // cookies. The run must notice this by itself and sign in again.
  for (const cookie of cookies as { value: string }[]) cookie.value = 'long forgotten';
  const third = await runPlan(taught, SIGN_IN);
  // The first entry is the status of the run. The probe stays skipped although it failed, as it is
  // never the agent's to do; the login step is carried out this time.
  expect(statusesOf(third)).toEqual(['passed', 'skipped', 'passed', 'passed', 'passed']);
});

const statusesOf = ({ status, stepResults = [] }: TestPlanV2Run) => [
  status,
  ...stepResults.map(step => step.status),
];
