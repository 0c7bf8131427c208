import type { PlanStep } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import type { IMobileMcpService } from '../../contracts/mobileService.ts';
import { type Answer, callTool, newRunner } from '../runner.fixture.ts';

const STEPS: PlanStep[] = [
  { type: 'action', text: 'Open the messages' },
  { type: 'action', text: 'Sign in as the message says' },
  { type: 'verify', text: 'Look at the parcels', criteria: [{ check: 'Two parcels are listed' }] },
];
const REFUSAL =
  'Error: The phone shows parcels.test, for which the secret was not stored, so it was not typed. That is no fault of the app.';

test.each([
  ['the sign-in', [2, 3], 'error'],
  // What was broken before has nothing to do with it.
  ['the messages', [1, 2, 3], 'failed'],
])(
  'where a phone keeps a secret back, a run fails only for what came before: from %s on',
  async (_, failed, status) => {
    for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
    const screen = {
      screenSize: { width: 720, height: 1520 },
      screenshot: { base64: '', mimeType: 'image/png' },
    };
    const phone: Partial<IMobileMcpService> = {
      initializeSession: async () => ({ ...screen, initWarnings: [], appLaunched: true }),
      takeScreenshot: async () => screen.screenshot,
      getScreenSize: async () => screen.screenSize,
      getActiveDevice: async () => ({ deviceId: 'R5', avdName: null, platform: 'android' }),
      async callTool(_id, name) {
        if (name === 'mobile_type_credential') throw new Error(REFUSAL);
        return { content: [{ type: 'text', text: name === 'mobile_list_elements_on_screen' ? '[]' : '' }] };
      },
    };
    const mobileConfig = { platform: 'android', deviceMode: 'connected', deviceId: 'R5' } as const;
    const runner = newRunner({
      steps: STEPS,
      config: { platform: 'mobile', mobileConfig: { ...mobileConfig, appIdentifier: 'test.kitely' } },
      deps: { mobileMcpService: phone as IMobileMcpService },
    });
    const stepResults = STEPS.map((_step, index) => ({
      ...{ stepIndex: index + 1, status: failed.includes(index + 1) ? 'failed' : 'passed' },
      note: 'The app does not let anna in.',
    }));
    const acts: Answer[] = [
      callTool('signal_step', { stepIndex: 1 }),
      callTool('mobile_screenshot', { intent: 'Look at the messages' }),
      callTool('signal_step', { stepIndex: 2 }),
      callTool('mobile_type_credential', { credentialName: 'anna', intent: 'Sign in' }),
      callTool('signal_step', { stepIndex: 3 }),
      callTool('mobile_screenshot', { intent: 'Look at the parcels' }),
    ];
    const report = { status: 'failed', summary: 'Nobody can sign in.', reflection: '', stepResults };
    runner.script((_request, answered) => acts[answered] ?? callTool('run_complete', report));
    const run = await runner.run();
    expect(run.status).toBe(status);
    if (status === 'error')
      expect(run.summary).toMatch(/^Step 2 has no verdict.* parcels\.test, .*in the chat/);
  },
);

test.each([
  ['nobody else signs in', 'failed', []],
  ['somebody else signs in, and all seems well', 'passed', ['shopper']],
])('a plan whose account was deleted gets no verdict where %s', async (_, status, others) => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  const typed: string[] = [];
  const runner = newRunner({
    steps: [
      { type: 'action', text: 'Sign in as ADMIN' },
      { type: 'verify', text: 'Look at the lamps', criteria: [{ check: 'Lamps are listed' }] },
    ],
    atMoment(name) {
      if (name !== 'type_project_credential_at') return;
      typed.push(name);
      if (typed.length === 1) throw new Error('Error: Credential not found: ADMIN');
    },
  });
  runner.store.credentials.set('shopper', { secret: 'slow-mornings-7' });
  const signIn = (credentialName: string) =>
    callTool('type_project_credential_at', { label: 'Password', credentialName, intent: 'Sign in' });
  const stepResults = [1, 2].map(stepIndex => ({ stepIndex, status, note: 'As the page shows.' }));
  runner.script([
    callTool('signal_step', { stepIndex: 1 }),
    ...['ADMIN', ...others].map(signIn),
    callTool('signal_step', { stepIndex: 2 }),
    callTool('screenshot', { intent: 'Look at the lamps' }),
    callTool('run_complete', { status, summary: 'Done.', reflection: '', stepResults }),
  ]);
  const run = await runner.run();
  expect(run.status).toBe('error');
  expect(run.summary).toMatch(/^Step 1 has no verdict.* no account "ADMIN" any more/);
});
