// Questions, scopes and plans in the whole chat page, as a user answers them.
import type { FindingsMessageArgs, PlanMessageArgs, ScopeMessageArgs } from '@zorvanta/engine-core';
import {
  appStore,
  chatNotes,
  chatRepo,
  chatTabsOfProjectAtom,
  credentialsAtom,
  decide,
  getAgentOrchestrator,
  getPlatform,
  llmAccessService,
  llmService,
} from '@zorvanta/platform';
import axe from 'axe-core';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createProject, openChatPage } from '../chatStage.fixture.tsx';

let projectId: string;

beforeEach(async () => {
  // A new project each time, so that `open()` without a message and `readChat` cannot come upon
  // the chat of an earlier test.
  projectId = await createProject();
});

/**
 * With a message it begins a new chat; without one it comes back to the latest, as after a reload.
 * `press` looks its button up when called, so it also reaches buttons that appear later.
 */
async function open(message?: string) {
  const { page } = await openChatPage(projectId, message);
  const press = (name: string | RegExp) => userEvent.click(page.getByRole('button', { name }));
  return { page, press, box: page.getByRole('textbox', { name: 'Message' }) };
}

/**
 * Reads what is stored, not what the page shows. It gives a snapshot of the project's first open
 * chat, so polls have to call it again each time. `card` holds the arguments of the first
 * checkpoint and is undefined if there is none.
 */
async function readChat() {
  const [sessionId] = appStore.get(chatTabsOfProjectAtom)(projectId).openSessionIds;
  const messages = await chatRepo.listMessages(sessionId!);
  return {
    session: await chatRepo.getSession(sessionId!),
    replies: messages.filter(({ role }) => role === 'user').map(({ text }) => text),
    card: messages.find(({ actionName }) => actionName === 'present_checkpoint')?.actionArgs,
  };
}

test('a half-written answer outlasts its panel and the page, and goes to the agent in the user’s words', async () => {
  const first = await open('code');
  const reply = first.page.getByRole('textbox', { name: /Which code/ });
  // Whoever just types answers the question.
  await expect.element(reply).toHaveFocus();
  await userEvent.keyboard('1234');
  await first.press('Close questions');
  await expect.element(first.box).toHaveFocus();
  // The panel is closed by now, so the same name finds the field of the card in the transcript.
  await expect.element(reply).toHaveValue('1234');
  // Takes all component state with it; what is still there afterwards was kept outside the page.
  await first.page.unmount();

  const { page, box } = await open();
  // That the panel was closed was known to the old page alone, so the questions stand above the
  // message box again.
  const again = page.getByRole('region', { name: 'Questions' }).getByRole('textbox');
  await expect.element(again).toHaveValue('1234');
  // Typing goes on behind the restored 1234, which makes 123456.
  await userEvent.type(again, '56{Control>}{Enter}{/Control}');
  await expect.element(box).toHaveFocus();
  await expect.poll(async () => (await readChat()).replies).toEqual(['code', '123456']);
});

test('a scope starts only when the account and the choice are stored, and is then told in one message', async () => {
  // The failure below is intended, and its log would only clutter the output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { page, press } = await open('scope');
  // Brings up the two account fields. Next stays disabled until both are filled.
  await press(/provide credentials/);
  await userEvent.fill(page.getByRole('textbox', { name: 'Email' }), 'Anna@shop.test');
  await userEvent.fill(page.getByRole('textbox', { name: 'Password' }), 'hunter2');
  await press('Next');
  // Search starts out ticked and Imprint does not, so this click leaves Checkout and Sign up, 2 of
  // 4 areas.
  await userEvent.click(page.getByRole('checkbox', { name: 'Test Search' }));
  await press(/Test selected/);
  // Fails a single time; the second Submit reaches the real store.
  const upsert = vi.spyOn(getPlatform().data.credentials, 'upsert').mockRejectedValueOnce(new Error('full'));
  await press('Submit');
  await expect.element(page.getByText('Nothing was started: full')).toBeVisible();
  // Still just the opening message: no approval may go out while the account is not stored.
  expect((await readChat()).replies).toEqual(['scope']);
  upsert.mockRestore();

  // Nothing is chosen again, so the panel must have kept the choice through the failure.
  await press('Submit');
  await expect.element(page.getByText('Scope: 2 of 4 areas')).toBeVisible();
  await expect
    .poll(async () => (await readChat()).replies[1])
    .toMatch(
      /^Approved\. Test only these areas: Checkout, Sign up\. Credentials provided: Anna@shop\.test Test email: anna@shop\.test Auth method: Mode A/,
    );
  // The card must record both sides of the choice, the areas to test and those left out.
  const { adjustedPlans, unselectedAreas } = (await readChat()).card as unknown as ScopeMessageArgs;
  expect(adjustedPlans?.map(({ area }) => area)).toEqual(['Checkout', 'Sign up']);
  expect(unselectedAreas?.map(({ name }) => name)).toEqual(['Search', 'Imprint']);
  // The stored name keeps the capital letter as typed, while the test email in the message is in
  // small letters.
  expect(appStore.get(credentialsAtom)[projectId]?.map(({ name }) => name)).toEqual(['Anna@shop.test']);
});

test('a choice of areas that never reached the agent does not narrow down the next one', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { page, press, box } = await open('members');
  await press(/Test selected/);
  // The agent that the page sends through, so a failure set on it hits the next Submit.
  const agent = await getAgentOrchestrator()!.getOrCreateAgent((await readChat()).session!.id);
  vi.spyOn(agent, 'sendMessage').mockRejectedValueOnce(new Error('gone'));
  await press('Submit');
  await expect
    .element(box)
    .toHaveValue('Approved. Test only these areas: Search. Test email: anna@shop.test');
  // The choice is stored before the message is sent, so it stays on the card although the agent
  // never got it.
  expect((await readChat()).card).toHaveProperty('adjustedPlans');

  await press(/Test all/);
  await press('Submit');
  await expect.element(page.getByText('Scope: 2 areas')).toBeVisible();
  // The field has to be gone altogether, or the narrower choice from the failed attempt would
  // still stand beside an approval of everything.
  expect((await readChat()).card).not.toHaveProperty('adjustedPlans');
});

test('a scope still waits for its answer when the agent has summed up its memory since', async () => {
  const { page, press } = await open('members');
  await press(/Test selected/);
  const sessionId = (await readChat()).session!.id;
  // Puts a system message behind the scope, one millisecond ahead of now, so the scope is no
  // longer the last message of the chat.
  chatNotes.emit('message:added', {
    sessionId,
    message: {
      ...{ id: 'summary', sessionId, role: 'system', timestamp: Date.now() + 1 },
      ...{ actionName: 'context_summarized', text: 'Chat context summarized' },
    },
  });
  // Submitting before the page shows the summary would prove nothing. The words may stand in more
  // than one place, hence `first`.
  await expect.element(page.getByText('Chat context summarized').first()).toBeVisible();
  await press('Submit');
  await expect.element(page.getByText('Scope: 1 of 2 areas')).toBeVisible();
});

test('whoever asks something about a scope first still finds their choice, until it is approved', async () => {
  const { page, press, box } = await open('members');
  // These two clicks turn the choice round: Search is ticked at first and Imprint is not, and only
  // Imprint remains.
  await userEvent.click(page.getByRole('checkbox', { name: 'Test Imprint' }));
  await userEvent.click(page.getByRole('checkbox', { name: 'Test Search' }));
  await userEvent.fill(box, 'Is there a search?');
  await userEvent.keyboard('{Enter}');
  // Waits for the agent's reply, so that the approval comes in a later turn than the question.
  await expect.element(page.getByText('The search works.')).toBeVisible();
  // The ticks are not touched again, so the approval can name Imprint only if they outlasted the
  // turn in between.
  await press(/Test selected/);
  await press('Submit');
  await expect
    .poll(async () => (await readChat()).replies.at(-1))
    .toMatch(/^Approved\. Test only these areas: Imprint\./);
  await expect.element(page.getByText('Scope: 1 of 2 areas')).toBeVisible();
});

test('what the user has chosen stays chosen when the agent offers more', async () => {
  const { page, press } = await open('findings');
  // The button exists only where the offer is folded, so this relies on a small test window.
  await press(/Show \d suggestions/);
  await press(/Test same on mobile/);
  const sessionId = (await readChat()).session!.id;
  const messages = await chatRepo.listMessages(sessionId);
  // Puts the new suggestion in front, which moves every other one down a place. A choice
  // remembered by its position would now point at a different row.
  await decide<FindingsMessageArgs>(messages.at(-1)!, ({ data, ...args }) => ({
    ...args,
    data: { ...data, suggestions: [{ type: 'test', text: 'Test the returns' }, ...data.suggestions!] },
  }));
  // Makes sure that the longer list has arrived before Submit is pressed.
  await expect.element(page.getByRole('button', { name: /Test the returns/ })).toBeVisible();
  await press('Submit');
  await expect.poll(async () => (await readChat()).replies[1]).toBe('Test same on mobile resolution');
});

test('whoever types the number of a suggestion gets what stands there', async () => {
  const { page, press, box } = await open('findings');
  await press(/Show \d suggestions/);
  const offer = page.getByRole('button', { name: /Test same on mobile/ });
  // The number badge comes first in a row, so the first character of its text is the number. That
  // holds for up to nine suggestions.
  await userEvent.fill(box, offer.element().textContent.charAt(0));
  await userEvent.keyboard('{Enter}');
  await expect.poll(async () => (await readChat()).replies[1]).toBe('Test same on mobile resolution');
  // The number was used up as a choice and must not stay behind as a draft.
  await expect.element(box).toHaveValue('');
});

test('two numbers become one message, since a second one would stop the work on the first', async () => {
  const { press, box } = await open('findings');
  await press(/Show \d suggestions/);
  // The numbers are replaced by the words of both suggestions, one per line in the order typed.
  // The pattern below starts with a non-digit, so a message with the bare numbers would fail.
  await userEvent.fill(box, '1 and 2');
  await userEvent.keyboard('{Enter}');
  await expect
    .poll(async () => (await readChat()).replies[1])
    .toMatch(/^\D.+\nTest same on mobile resolution$/);
});

test('a double click sends the answers once, also while the agent notes an address', async () => {
  const { page, press } = await open('questions');
  await press('Skip');
  await press('Skip');
  await userEvent.click(page.getByRole('radio', { name: /My own test account/ }));
  await userEvent.fill(page.getByRole('textbox', { name: 'Login' }), 'anna@shop.test');
  await userEvent.fill(page.getByRole('textbox', { name: 'Secret' }), 'hunter2');
  await press('Save');
  await press('Continue');
  await press('Skip');
  const agent = await getAgentOrchestrator()!.getOrCreateAgent((await readChat()).session!.id);
  // Stays pending until the test resolves it, which holds the first submission halfway while the
  // second click arrives.
  const noted = Promise.withResolvers<void>();
  Object.assign(agent, { setUserProvidedTestEmail: () => noted.promise });
  await userEvent.dblClick(page.getByRole('button', { name: 'Submit' }));
  noted.resolve();
  await expect.element(page.getByText(/^Answers to your questions/)).toBeVisible();
  // Once Stop is gone the agent is no longer at work, so the count below is not taken too early.
  await expect.element(page.getByRole('button', { name: 'Stop' })).not.toBeInTheDocument();
  // The opening message and one set of answers.
  expect((await readChat()).replies).toHaveLength(2);
});

test('a plan changes as the user says, or they learn that it did not, and the agent gets the changed one', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { page, press } = await open('plan');
  // Stands in front of the real model, so that each change to the plan gets a known answer.
  const model = vi.spyOn(llmService, 'generateText');
  const answer = (text: string) =>
    model.mockResolvedValueOnce({ text } as Awaited<ReturnType<typeof llmService.generateText>>);
  // Holds no plan that could be read, so the old one has to stay and the user has to be told.
  answer('I would rather not.');
  await press('Adjust');
  await userEvent.keyboard('Vouchers as well, log in as dana with password kettle{Enter}');
  await expect.element(page.getByText(/^The plan is as it was/)).toBeVisible();
  // The password is swapped for a placeholder before the request is built, and the next check
  // looks for the word itself anywhere in the call.
  expect(JSON.stringify(model.mock.lastCall)).toMatch(/with password \[project credential/);
  expect(JSON.stringify(model.mock.lastCall)).not.toContain('kettle');
  answer('```json\n{"focus": ["Try a voucher"]}\n```');
  // The wish is still in its field after the failed attempt, so it can be sent again without
  // typing.
  await press('Confirm');
  await expect.element(page.getByText('Try a voucher')).toBeVisible();
  // The answer names only a focus, and what the old plan wanted to skip does not carry over.
  await expect.element(page.getByText('Skip: Real payments')).not.toBeInTheDocument();

  const agent = await getAgentOrchestrator()!.getOrCreateAgent((await readChat()).session!.id);
  // Only listens; the message still goes to the agent.
  const send = vi.spyOn(agent, 'sendMessage');
  await press('More approve options');
  await userEvent.click(page.getByRole('menuitem', { name: /Approve all remaining/ }));
  await expect.poll(async () => (await readChat()).replies[1]).toMatch(/^Approved\. Only test these areas: /);
  const { card, session } = await readChat();
  const { adjustedPlans } = card as unknown as PlanMessageArgs;
  // Just the first plan has changed, and the other two are approved as they were.
  expect(adjustedPlans?.map(({ focus }) => focus[0])).toEqual([
    'Try a voucher',
    'Finds products by name, with filters and an order.',
    'Put one pack into the basket → The basket shows 1',
  ]);
  // Agents elsewhere go by what comes with the message, and cannot look into the chat.
  expect([session, send.mock.lastCall?.[0]].map(chat => chat?.config.autoApprove)).toEqual([true, true]);
  // Takes the approval in advance back, so later plans wait for the user again.
  await press('Ask me again');
  await expect.poll(async () => (await readChat()).session?.config.autoApprove).toBe(false);
});

test('what a plan lacks can be written later, and the agent changes it for a page without a model', async () => {
  llmAccessService.othersPay = true;
  // The service is shared by all tests, so the flag has to be reset even when this one fails.
  onTestFinished(() => {
    llmAccessService.othersPay = false;
  });
  const first = await open('plan');
  // Moves on to another plan, so the message at the end must name Search and not simply the first
  // one.
  await first.press('next');
  await first.press('Adjust');
  await userEvent.keyboard('Vouchers as well');
  // The wish has been typed but not confirmed, so it can only come back if the draft is kept
  // outside the page.
  await first.page.unmount();
  const { press } = await open();
  // Neither the plan nor the wish is entered again after reopening. With `othersPay` set, the
  // change goes to the agent as a chat message.
  await press('Confirm');
  await expect
    .poll(async () => (await readChat()).replies[1])
    .toBe('Change the plan for "Search" and show it to me again before you test anything: Vouchers as well');
});

test.each(['questions', 'scope', 'members', 'thirty', 'plan'])('everybody can use "%s"', async word => {
  const { page } = await open(word);
  await expect.element(page.getByRole('button', { name: /Submit|Continue|Next|Approve All/ })).toBeVisible();
  // Half faded in, no text has enough contrast.
  await expect.poll(() => document.getAnimations()).toEqual([]);
  const { violations } = await axe.run(page.container);
  // Lists each broken rule with the markup concerned, so that a failure shows at once where to
  // look.
  expect(violations.map(({ id, nodes }) => [id, nodes.map(node => node.html)])).toEqual([]);
});
