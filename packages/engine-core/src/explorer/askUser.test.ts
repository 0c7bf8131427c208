/*
 * Runs the tools with which an Explorer stops for the user, against the explorer of the fixture,
 * and reads the outcome from three places: the tool's answer, the posted messages and
 * runtime.getResult(). The cases follow a question through its kinds of pause: input the user must
 * supply, a general wait and a wait for an email. Later ones check that empty calls leave nothing
 * behind and that a discovery run still hands over its pages.
 */
import type { TestingEmailPolicy } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import { newExplorer } from './explorer.fixture.ts';

vi.spyOn(console, 'log').mockImplementation(() => {});

const testingEmailPolicy: TestingEmailPolicy = {
  enabled: true,
  canCheckInbox: true,
  canonicalEmail: 'qa+1@zorvanta.test',
  inboxEmail: 'qa@zorvanta.test',
  source: 'environment',
};
/**
 * Expected wherever a wait comes without options of the agent's own.
 */
const WAIT_CHOICES = ['Stop the run', 'Wait another 3 minutes and check again'];

test('a question to the user tells the lead agent what to take up again', async () => {
  const { runtime, call, messages } = newExplorer();
  // Neither "none" nor 4 has the right type; both are ignored and the question is asked all the
  // same.
  const answer = await call('ask_user', {
    question: 'Please upload the invoice PDF',
    options: 'none',
    context: 4,
  });
  expect(answer).toMatchObject({ response: { status: 'awaiting_user_reply' }, done: true });
  expect(messages).toMatchObject([{ actionName: 'ask_user', text: 'Please upload the invoice PDF' }]);
  expect(runtime.getResult()).toMatchObject({
    status: 'blocked',
    summary: 'ask_user: Please upload the invoice PDF',
    userPause: { kind: 'input_wait', needsSuppliedInput: true },
  });

  // The marker is itself set in square brackets, so those inside the awaited thing are dropped.
  await call('ask_user', { question: 'Ready?', waiting_for: 'the [big] export' });
  expect(runtime.getResult()).toMatchObject({
    summary: 'ask_user: [wait: the big export] Ready?',
    userPause: { kind: 'generic_wait', options: WAIT_CHOICES },
  });

  // Without an inbox nobody but the user can look for the mail.
  await call('ask_user', { question: 'Nothing yet.', waiting_for: 'the verification email' });
  const { userPause } = runtime.getResult();
  expect(userPause).toMatchObject({
    kind: 'input_wait',
    question: expect.stringContaining('send me the link'),
  });
  // Wait choices would offer to check again, which makes no sense for an inbox that no agent can
  // open.
  expect(userPause?.options).toBeUndefined();
});

test('whoever waits for an email says how long, and never names the inbox', async () => {
  const { runtime, call } = newExplorer({ config: { testingEmailPolicy } });
  // The first two values, with the policy, make this an email wait; the other two supply the "2
  // inbox checks" and the "45 seconds" of the note.
  runtime.emailState._emailVerificationExpected = true;
  runtime.emailState._lastCheckEmailCount = 0;
  runtime.emailState._checkEmailCallCount = 2;
  runtime.emailState._firstCheckEmailAt = Date.now() - 45_000;
  const ask = async (question: string, options?: string[]) => {
    const context = 'I wrote to qa+1@zorvanta.test';
    await call('ask_user', { question, options, context, waiting_for: 'mail' });
    return runtime.getResult().userPause;
  };
  // The note goes before the closing question, which also gains its question mark, and the agent's
  // "mail" gives way to a fixed name.
  expect(await ask('Nothing came to qa+1@zorvanta.test. What would you like to do')).toEqual({
    kind: 'email_wait',
    waitingFor: 'the verification email',
    question:
      'Nothing came to the testing inbox. The verification email has not arrived after about 45 seconds (2 inbox checks). What would you like to do?',
    options: WAIT_CHOICES,
  });
  expect(runtime.getResult().summary).toMatch(/^ask_user: \[email-wait\] Nothing/);
  // The question names a duration already, so no note is added, and the agent's own option
  // replaces the standard choices.
  expect(await ask('Nothing after 2 minutes.', ['Look at qa+1@zorvanta.test'])).toMatchObject({
    question: 'Nothing after 2 minutes.',
    options: ['Look at the testing inbox'],
  });
});

test('the user is never bothered with nothing', async () => {
  const { runtime, call, messages } = newExplorer();
  for (const [name, args] of [
    ['ask_user', { question: ' ' }],
    ['ask_user', { question: ['Which?'] }],
    ['exploration_blocked', {}],
  ] as const) {
    const { response, done } = await call(name, args);
    expect(response.error).toContain(`${name} needs`);
    expect(done).toBeUndefined();
  }
  expect(messages).toEqual([]);
  // A refused call must not look like a finished turn, so no result may be set.
  expect(runtime.turn.lastResult).toBeNull();
});

test.each<[string, Record<string, unknown>]>([
  ['ask_user', { question: 'Which account?' }],
  ['exploration_blocked', { obstacle: 'The login' }],
  ['assistant_v2_report', { status: 'needs_user', question: 'Which account?' }],
])('a mapping agent that stops for the user with %s hands back the pages it found', async (tool, args) => {
  const { runtime, call } = newExplorer({ deps: { isDiscoveryRun: true } });
  // The start page is all that this run has seen, and the expected area "Prices" comes from it.
  runtime.turn.startPage = { url: 'https://shop.test/prices' };
  await call(tool, args);
  expect(runtime.getResult()).toMatchObject({ status: 'blocked', discoveredAreas: [{ name: 'Prices' }] });
});
