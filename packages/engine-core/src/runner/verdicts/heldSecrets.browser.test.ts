/*
 * Plays a sign-in where the app merely links to another host, and follows the user's consent from
 * chat to the next run. The scripted agent clicks the link, tries to type the stored secret and
 * reports a pass, which must end as an error. The same store then takes a chat reply, which leaves
 * a memory, and a second runner reads its hosts from that memory.
 */
import type { PlanStep } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import { openSecretStage } from '../../browser/fields/secretPlaces.fixture.ts';
import { callTool, newRunner, type RunnerOptions, say } from '../runner.fixture.ts';

const stage = openSecretStage();

/**
 * Stands in for the model on side questions. Only a prompt that lists the foreign host as its
 * first place gets a tool call; the empty default lets questions without tools reach the other
 * answer.
 */
const question: RunnerOptions['question'] = ({ prompt, tools: [tool] = [] }) =>
  JSON.stringify(prompt).includes('Place 1: keys.localhost')
    ? callTool(tool!.name, { work: [1] })
    : say('explore');

test('where a browser types no password into a page that the app only links, a pass is none, until the user agrees', async () => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  const steps: PlanStep[] = [
    { type: 'action', text: 'Sign in as Shop' },
    { type: 'verify', text: 'Look at the page', criteria: [{ check: 'A password can be entered' }] },
  ];
  const runner = newRunner({
    steps,
    config: { initialUrl: stage.at('/links') },
    deps: { computerUseService: stage.service },
    question,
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
  // Step 1 was current when the secret was held back, so it is the one named, although the report
  // calls it passed.
  expect(run.summary).toMatch(/^Step 1 has no verdict.* keys\.localhost.* say so with that address/);

  const { store } = runner;
  const host = new URL(stage.elsewhere()).host;
  // Whoever merely runs it again has not agreed.
  const again = {
    id: 'again',
    sessionId: store.session.id,
    timestamp: Date.now(),
    actionName: 'run_test_plan',
  };
  store.messages.push({ ...again, role: 'user', text: 'Run test plan' });
  expect((await runner.runtime.readUserPlaces(store.session)).secretHosts).not.toContain(host);
  store.messages.pop();
  const before = [...store.messages];
  // Both replies start from the same messages and an empty memory, so the second cannot succeed
  // through what the first left behind. The first names no host, yet the same memory is expected.
  for (const reply of ['Yes, it does', `The app signs in at http://${host}`]) {
    store.messages.splice(0, Number.POSITIVE_INFINITY, ...before);
    store.memory = [];
    runner.script([say('The next run will.')]);
    await runner.runtime.sendMessage(store.session, runner.plan, reply);
    await expect.poll(() => store.memory.map(({ text }) => text)).toEqual([`The app signs in at ${host}.`]);
    // A new runner under another session id shares nothing but the store, so the consent has to
    // come from there.
    const next = newRunner({ store, id: 'next', question });
    const { secretHosts } = await next.runtime.readUserPlaces({ ...store.session, id: 'next' });
    expect(secretHosts).toContain(host);
  }
});
