import type { PlanStep } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import { openSecretStage } from '../../browser/fields/secretPlaces.fixture.ts';
import { callTool, newRunner } from '../runner.fixture.ts';

const stage = openSecretStage();

test('where a browser types no password into a page that the app only links, a pass is none', async () => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  const steps: PlanStep[] = [
    { type: 'action', text: 'Sign in as Shop' },
    { type: 'verify', text: 'Look at the page', criteria: [{ check: 'A password can be entered' }] },
  ];
  const runner = newRunner({
    steps,
    config: { initialUrl: stage.at('/links') },
    deps: { computerUseService: stage.service },
  });
  runner.store.credentials.set('Shop', { secret: 'hunter-2024' });
  const status = 'passed';
  const stepResults = [
    { stepIndex: 1, status },
    { stepIndex: 2, status, criteriaResults: [{ stepIndex: 2, criterionIndex: 1, check: '', passed: true }] },
  ];
  runner.script([
    callTool('signal_step', { stepIndex: 1 }),
    callTool('click_at', { label: 'Go', intent: 'Sign in' }),
    callTool('type_project_credential_at', { credentialName: 'Shop', intent: 'Sign in' }),
    callTool('signal_step', { stepIndex: 2 }),
    callTool('screenshot', { intent: 'Look at the page' }),
    callTool('run_complete', { status, summary: 'Done.', reflection: '', stepResults }),
  ]);
  const run = await runner.run();
  expect(run.status).toBe('error');
  expect(run.summary).toMatch(/^Step 1 has no verdict.* keys\.localhost.* say so with that address/);
});
