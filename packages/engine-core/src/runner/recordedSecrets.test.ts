// A run's record is shared with the team, and its page shows the words of the plan beside what came of them.
import type { PlanStep } from '@zorvanta/shared-types';
import { beforeEach, expect, test, vi } from 'vitest';
import { onPhone } from './phone.fixture.ts';
import { callTool, newRunner } from './runner.fixture.ts';

// Without an argument, mockReturnValue makes each console method return undefined and print
// nothing, so the runs below stay quiet.
beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

// Short everyday words stand beside a password of mixed characters. The last check looks for
// substrings, so a fixture text with "tea" inside a longer word would fail that row as well.
test.each(['kettle', 'Tr0ub4dor&3', 'luna', 'tea'])(
  'a record tells what was done with a password, and not the password: %s',
  async secret => {
    const steps: PlanStep[] = [
      { type: 'action', text: `Log in as dana with password ${secret}` },
      { type: 'action', text: 'Click "Brass lamp"' },
    ];
    const runner = newRunner({ steps });
    const intent = `Enter the password "${secret}"`;
    // The secret comes back from the agent in three places: an intent, the summary and the note of
    // a step. Each takes its own way into the record, the chat or the sink.
    runner.script([
      callTool('signal_step', { stepIndex: 1 }),
      callTool('screenshot', { intent }),
      callTool('signal_step', { stepIndex: 2 }),
      callTool('click_at', { label: 'Brass lamp', intent: 'Open the lamp' }),
      callTool('run_complete', {
        status: 'failed',
        summary: `The login with password ${secret} is refused.`,
        reflection: '',
        stepResults: [
          {
            stepIndex: 1,
            status: 'failed',
            note: `Dana, with password ${secret}, is refused on 2024-05-01.`,
          },
          { stepIndex: 2, status: 'passed', note: 'Listed: ada@shop.test, 2024-05-01' },
        ],
      }),
    ]);
    const record = await runner.run();
    expect(record.status).toBe('failed');
    const [first, second] = record.stepResults ?? [];
    // By its words the result finds its place in the plan.
    expect(first?.step?.text).toBe(steps[0]!.text);
    // Only the password may go. The date right behind it in the first note, and the address and
    // date in the second, must come through unchanged, so hiding too much fails here too.
    expect([first?.note, second?.note]).toEqual([
      expect.stringMatching(/^Dana, with password \[REDACTED\], is refused on 2024-05-01/),
      expect.stringContaining('Listed: ada@shop.test, 2024-05-01'),
    ]);
    // The chat's actions stand on the screen of whoever looks on.
    const actions = runner.store.messages.filter(({ actionName }) => actionName !== 'run_complete');
    // A replacer that returns undefined drops the property, at whatever depth. The plan's own
    // words keep the password under "step", as the check of first.step.text demands, and would
    // spoil the search below.
    const told = JSON.stringify([record, runner.completed, actions, runner.sinkEvents], (key, value) =>
      key === 'step' ? undefined : value,
    );
    // Shows that the intent did reach the searched text. With nothing recorded, the next check
    // would pass without proving anything.
    expect(told).toContain('Enter the password');
    expect(told).not.toContain(secret);
  },
);

test('a password of a plan that no rule reads is one as soon as it is typed into its field', async () => {
  const steps: PlanStep[] = [{ type: 'action', text: 'Zum Reinkommen: hans@shop.test, danach regenbogen' }];
  const runner = newRunner({ steps });
  const note = 'Hans, mit regenbogen, kommt nicht rein.';
  // The word is typed before run_complete repeats it in the summary and the note, so it must be
  // known as a secret by then. The typing call holds it twice itself, in its text and its intent.
  runner.script([
    callTool('signal_step', { stepIndex: 1 }),
    callTool('type_text_at', { label: 'Kennwort', text: 'regenbogen', intent: 'regenbogen eingeben' }),
    callTool('run_complete', {
      status: 'failed',
      summary: note,
      reflection: '',
      stepResults: [{ stepIndex: 1, status: 'failed', note }],
    }),
  ]);
  const record = await runner.run();
  const { messages } = runner.store;
  // Here all messages are searched, with run_complete among them.
  const told = JSON.stringify([record, messages, runner.completed, runner.sinkEvents], (key, value) =>
    key === 'step' ? undefined : value,
  );
  expect(told).toContain('kommt nicht rein');
  expect(told).not.toContain('regenbogen');
});

test('the steps of a run on a phone hide the password that its plan tells', async () => {
  const steps: PlanStep[] = [{ type: 'action', text: 'Log in as dana with password Tr0ub4dor&3' }];
  const runner = newRunner({ steps, ...onPhone() });
  runner.script([
    callTool('signal_step', { stepIndex: 1 }),
    callTool('mobile_tap', { x: 500, y: 500, intent: 'Go where Tr0ub4dor&3 belongs' }),
    callTool('run_complete', { status: 'failed', summary: 'No.', reflection: '', stepResults: [] }),
  ]);
  await runner.run();
  const told = JSON.stringify([runner.store.messages, runner.sinkEvents]);
  expect(told).toContain('Go where [REDACTED] belongs');
  // Looks for the first part of the password only, so that one hidden by half fails too.
  expect(told).not.toContain('Tr0ub4dor');
});
