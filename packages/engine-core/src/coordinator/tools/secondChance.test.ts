/*
 * Drives whole conversations with a scripted model, to see that a claim without a deed does not
 * pass for a result. `chat.script` lines up the model's answers, `question` answers side questions
 * such as the label of a message, and `sendMessage` runs a turn; the checks then read stored
 * messages, plans and findings cards. Where the model at first only talks, its next scripted
 * answer is the reply to a reminder from secondChance.ts. Tests that interrupt work send a second
 * message from `atMoment`, while an explorer is at work, and have to await both turns.
 */
import { expect, test, vi } from 'vitest';
import type { Answer } from '../../runtime/runtime.fixture.ts';
import { callTool, newCoordinator, say } from '../coordinator.fixture.ts';
import { findingsIn } from '../findings/card.fixture.ts';

// Set once, when the module loads, to keep the engine's output out of the test report; no test
// here checks the console.
for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();

/**
 * The plan before a change. The number of steps tells whether a save got through: 2 with these, 3
 * with `more`.
 */
const steps = [
  { type: 'action', text: 'Open the cart' },
  { type: 'verify', text: 'Look at it', criteria: [{ check: 'The lamp is listed', strict: true }] },
];
const more = [
  ...steps,
  { type: 'verify', text: 'Look below', criteria: [{ check: 'The total is right', strict: true }] },
];
/**
 * The id is the key under which the tests store their plan, so this call revises that one; the
 * call without an id, further down, makes a new plan.
 */
const save = (wanted: typeof steps) =>
  callTool('save_test_plan', { id: 'plan', title: 'Cart', steps: wanted });

/**
 * Word for word the notice in `DUTIES`, since the last message is compared with `toBe`: a new
 * wording there has to be copied here.
 */
const NOTHING = 'No saved plan, issue or note was changed.';
// In the third row the model does call the tool, but with the very steps that are stored. That
// counts as no change, so the first "Done." brings the reminder and the second the notice, with 2
// steps as before.
test.each([
  ['speaks of it first', 'QA_RECORDS', [say('Done.'), save(more), say('Now it does.')], 'Now it does.', 3],
  ['never does it', 'CONVERSATION', [say('Done.'), say('It is done.')], NOTHING, 2],
  ['saves what stood there', 'QA_TASK_SPECIFIC', [save(steps), say('Done.'), say('Done.')], NOTHING, 2],
])('a model that %s leaves nobody with a false "done" (%s)', async (_, label, answers, lastWord, count) => {
  const chat = newCoordinator({
    // The request to label a message is known by "exactly one token" in its prompt. CHANGE stands
    // after three different labels, as the duty to change a record hangs on none of them.
    question: prompt => (prompt.includes('exactly one token') ? say(`${label} CHANGE`) : undefined),
  });
  const plan = { id: 'plan', projectId: chat.session.projectId, title: 'Cart', steps };
  chat.store.plans.set('plan', { ...plan, createdAt: 1, updatedAt: 1 } as never);
  chat.script(...answers);
  await chat.runtime.sendMessage(chat.session, 'make the cart plan check the total too');
  expect(chat.store.messages.at(-1)?.text).toBe(lastWord);
  expect(chat.store.plans.get('plan')?.steps).toHaveLength(count);
});

// With SAVE_PLAN, no agent sent out and no findings card, nothing would be left to save at the end
// of the turn. So the reminder has to bring the save: 1 plan in the first row, none and a notice
// in the second.
test.each([
  [
    'first claims',
    [callTool('save_test_plan', { title: 'Cart', steps }), say('Now they are.')],
    1,
    'Now they are.',
  ],
  ['only claims', [say('They are saved.')], 0, 'No test plan was saved.'],
])('a list becomes plans when a model %s that it has', async (_, answers, count, lastWord) => {
  const chat = newCoordinator({
    question: prompt => (prompt.includes('exactly one token') ? say('QA_RECORDS SAVE_PLAN') : undefined),
  });
  chat.script(say('I have saved them.'), ...answers);
  await chat.runtime.sendMessage(chat.session, 'Make test plans of this: the cart lists the lamp');
  expect(chat.store.plans.size).toBe(count);
  expect(chat.store.messages.at(-1)?.text).toBe(lastWord);
});

test.each([
  ['names the step', 'Soll "Hover the logo" weg?', 'Fertig.', 2],
  ['does not say which', 'Soll etwas weg?', NOTHING, 3],
])(
  'a "yes" shortens a plan when the question %s, and nobody reads a false "done"',
  async (_, question, lastWord, count) => {
    const chat = newCoordinator({
      question(prompt, tool) {
        if (prompt.includes('exactly one token')) return say('QA_RECORDS CHANGE');
        if (!tool || !prompt.includes('A test plan has these steps')) return undefined;
        // A step is given as meant only if the prompt quotes the question that was put to the
        // user; otherwise the "ja" agrees to nothing in particular.
        const isNamed = prompt.includes(question);
        return callTool(tool, { meant: isNamed ? [{ number: 1, words: 'ja' }] : [] });
      },
    });
    const plan = { id: 'plan', projectId: chat.session.projectId, title: 'Cart' };
    const long = [...steps, { type: 'action', text: 'Hover the logo' }];
    chat.store.plans.set('plan', { ...plan, steps: long, createdAt: 1, updatedAt: 1 } as never);
    // The stored plan has 3 steps and `steps` only 2, so this save would drop "Hover the logo"
    // unasked. It has to be refused, and the model asks instead.
    chat.script(save(steps), callTool('ask_user', { question }));
    await chat.runtime.sendMessage(chat.session, 'da steht zu viel im Plan');
    // With consent the save goes through, and one "Fertig." ends the turn. Without it the save is
    // refused, so the first "Fertig." brings the reminder, the second changes nothing, and the
    // notice comes last.
    chat.script(save(steps), say('Fertig.'), say('Fertig.'));
    await chat.runtime.sendMessage(chat.session, 'ja');
    expect(chat.store.messages.at(-1)?.text).toBe(lastWord);
    expect(chat.store.plans.get('plan')?.steps).toHaveLength(count);
  },
);

test.each<[remark: string, label: string, ...answers: Answer[]]>([
  ['hands off the export btw', 'QA_TASK_CONTINUATION', say('All right.')],
  [
    'remember that the zip is 10115',
    'QA_RECORDS CHANGE',
    callTool('remember_for_user', { text: 'the zip is 10115' }),
    say('I will.'),
  ],
])('what "%s" has interrupted goes on, whatever the model says', async (remark, label, ...answers) => {
  let hasWritten: Promise<void> | undefined;
  const chat = newCoordinator({
    question: prompt =>
      prompt.includes('exactly one token')
        ? say(prompt.endsWith('the cart') ? 'QA_TASK_SPECIFIC' : label)
        : undefined,
    async atMoment(name) {
      // `hasWritten` is also the guard: the explorer sent out after the remark reaches this moment
      // too, and must not send the remark again.
      if (name !== 'explorer' || hasWritten) return;
      const task = { type: 'explorer', label: 'Cart', prompt: 'Test the cart' };
      chat.script(...answers, callTool('spawn_agent', task));
      hasWritten = chat.runtime.sendMessage(chat.session, remark);
      // Holds the first explorer here until its turn is aborted, so that it cannot finish before
      // the interruption.
      await expect.poll(() => chat.runtime.turn.signal.aborted).toBe(true);
    },
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  // The hook does not await the second message, so its turn may outlast the first; without this
  // line the card could be checked too early.
  await hasWritten;
  expect(findingsIn(chat).at(-1)?.data.tested_areas).toMatchObject([{ name: 'Cart', status: 'clean' }]);
  const lead = chat.requests.find(({ tools }) => tools?.some(({ name }) => name === 'present_checkpoint'));
  expect(JSON.stringify(lead?.prompt.at(-1))).toContain('these agents were stopped');
});

test.each([
  ['QA_TASK_SPECIFIC', 'treat both as one'],
  ['QA_TASK_SPECIFIC INSTEAD', 'do only what it asks'],
])('after an earlier result, %s in the middle of work has the lead agent "%s"', async (label, told) => {
  let hasWritten: Promise<void> | undefined;
  const chat = newCoordinator({
    question: prompt =>
      prompt.includes('exactly one token')
        ? say(prompt.endsWith('voucher work?') ? label : 'QA_TASK_SPECIFIC')
        : undefined,
    async atMoment(name) {
      // "Test the login" sends out an explorer as well. Without the look at the findings cards the
      // question would interrupt that one, and there would be no earlier result.
      if (name !== 'explorer' || hasWritten || findingsIn(chat).length === 0) return;
      hasWritten = chat.runtime.sendMessage(chat.session, 'Does the voucher work?');
      await expect.poll(() => chat.runtime.turn.signal.aborted).toBe(true);
    },
  });
  await chat.runtime.sendMessage(chat.session, 'Test the login');
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test the cart' }));
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  await hasWritten;
  const isLead = ({ tools }: (typeof chat.requests)[number]) =>
    tools?.some(({ name }) => name === 'present_checkpoint');
  // Only the last entry of each prompt is kept, as the new message and the advice on how to take
  // it have to stand there together.
  const heard = chat.requests.filter(isLead).map(({ prompt }) => JSON.stringify(prompt.at(-1)));
  expect(heard.find(text => text.includes('Does the voucher work?'))).toContain(told);
});

test('the areas of a new scope are tested, and nobody is told that they are not', async () => {
  let hasWritten: Promise<void> | undefined;
  const area = { name: 'Cart', url: 'https://shop.test/', reason: '', requires_auth: false, risk: 'high' };
  const plan = { area: area.name, url: area.url, focus: ['Add a lamp'] };
  const data = { areas: [area], needs: [], initial_plans: [plan] };
  const chat = newCoordinator({
    question: prompt => (prompt.includes('exactly one token') ? say('QA_TASK_CONTINUATION') : undefined),
    async atMoment(name) {
      if (name !== 'explorer' || hasWritten) return;
      chat.script(callTool('present_checkpoint', { type: 'scope', title: 'Shop', data }));
      hasWritten = chat.runtime.sendMessage(chat.session, 'leave out the search');
      await expect.poll(() => chat.runtime.turn.signal.aborted).toBe(true);
    },
  });
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Search', prompt: 'Test it' }));
  await chat.runtime.sendMessage(chat.session, 'Test the cart and the search');
  await hasWritten;
  expect(findingsIn(chat).at(-1)?.data.tested_areas).toMatchObject([{ name: 'Cart' }]);
  // This is how the notice for work left lying begins. When the duties are checked, the stopped
  // agent may be the only one there is, and `scopeRun` being due is what keeps the notice away.
  expect(JSON.stringify(chat.store.messages)).not.toContain('No agent works on this');
});

test('a test that the model only promises takes place', async () => {
  // The closure reads this at each call, so the new value below holds from the second message on.
  let label = 'QA_TASK_SPECIFIC';
  const chat = newCoordinator({
    question: prompt => (prompt.includes('exactly one token') ? say(label) : undefined),
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  label = 'QA_TASK_CONTINUATION';
  // The first answer calls no tool and is a mere promise; the spawn is what the reminder gets out
  // of the model.
  chat.script(
    say('I use the other account now.'),
    callTool('spawn_agent', { type: 'explorer', label: 'Orders', prompt: 'Test them' }),
  );
  await chat.runtime.sendMessage(chat.session, 'oh, the account is ada');
  expect(findingsIn(chat).at(-1)?.data.tested_areas).toMatchObject([{ name: 'Orders' }]);
});

test.each([
  ['presents the scope then', true],
  ['only speaks of it once more', false],
])('"All areas work", after a mere look around, is no result: the model %s', async (_, isPresented) => {
  const chat = newCoordinator({
    question: prompt => (prompt.includes('exactly one token') ? say('QA_TASK_BROAD') : undefined),
  });
  const area = { name: 'Cart', url: 'https://shop.test/', reason: '', requires_auth: false, risk: 'high' };
  const data = { areas: [area], needs: [], initial_plans: [{ area: 'Cart', url: area.url, focus: ['Pay'] }] };
  const scope = callTool('present_checkpoint', { type: 'scope', title: 'Shop', data });
  const allFine = say('The shop has two areas, and all of them work.');
  // Both rows begin with the same claim. A scope after the reminder leads to 1 findings card; the
  // claim repeated leads to none, and to the notice instead.
  chat.script(allFine, isPresented ? scope : allFine);
  await chat.runtime.sendMessage(chat.session, 'Test my shop');
  expect(findingsIn(chat)).toHaveLength(isPresented ? 1 : 0);
  const isTold = JSON.stringify(chat.store.messages).includes('Nothing was tested so far');
  expect(isTold).toBe(!isPresented);
});
