/*
 * Checks when watchForBlocks asks a page for signs, and what becomes of answers that come late or
 * not at all. A plain object stands in for the page and its single frame: it counts the questions
 * and answers through a function that each test supplies. The guards are real, so what they
 * remember carries over from one action to the next, and fake timers decide when a delayed answer
 * arrives.
 */
import type { Page } from 'playwright-core';
import { expect, test, vi } from 'vitest';
import type { BrowserActionName } from '../../contracts/browserService.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { SessionGuards } from './sessionGuards.ts';
import { hearLastAnswer, watchForBlocks } from './watchForBlocks.ts';

/** A session whose page answers every question in the same way. */
function openPage(answer: () => Promise<unknown>) {
  // A test can change the url between actions, which is what isAtNewAddress compares with the last
  // look.
  const asked = { times: 0, url: 'https://shop.test/' };
  const frame = {
    url: () => asked.url,
    evaluate: () => {
      asked.times += 1;
      return answer();
    },
  };
  const page = {
    url: () => asked.url,
    isClosed: () => false,
    frames: () => [frame],
    mainFrame: () => frame,
    waitForLoadState: async () => {},
  };
  const session = {
    page: page as unknown as Page,
    context: { on() {} },
    guards: new SessionGuards(),
    host: { credentialsOf: () => [] },
    config: {},
  } as unknown as BrowserSession;
  const act = (action: BrowserActionName) =>
    watchForBlocks(session, { sessionId: 'one', action, args: {}, config: {} as never });
  /** As the service does it: with a look at what the page said to the last attempt. */
  const signIn = async () => {
    // Has to come before credentialTyped, which replaces the open attempt. A refusal heard only
    // afterwards could no longer be counted for the attempt it belongs to.
    await hearLastAnswer(session);
    session.guards.signIn.credentialTyped('shop', 'hunter 2');
    await act('key_combination');
  };
  return { asked, act, signIn };
}

test('a page is asked once when it comes, and not about ordinary actions on it', async () => {
  const { asked, act } = openPage(async () => ({ answer: { complaints: [] } }));
  await act('navigate');
  for (const action of ['click_at', 'type_text_at', 'key_combination', 'screenshot'] as const)
    await act(action);
  // The navigation accounts for the one question. The four actions after it find the same page at
  // the same address and owe no look.
  expect(asked.times).toBe(1);
  asked.url = 'https://shop.test/cart';
  await act('click_at');
  expect(asked.times).toBe(2);
});

test('a page that blocks its thread holds the guard up for a moment only, and not for ever', async () => {
  const { asked, act } = openPage(() => new Promise(() => {}));
  vi.useFakeTimers();
  const start = performance.now();
  const end = (async () => {
    for (let action = 0; action < 8; action++) await act('screenshot');
    return performance.now();
  })();
  await vi.runAllTimersAsync();
  expect((await end) - start).toBeLessThan(3500);
  // Eight actions lead to five questions: the fifth vain look reaches MOST_VAIN_LOOKS and is
  // recorded as a look, so the last three actions owe nothing.
  expect(asked.times).toBe(5);
});

test('a refusal that a busy page told too late still counts at the next look', async () => {
  vi.useFakeTimers();
  const captcha = { provider: 'reCAPTCHA', hasBox: true, isPuzzleOpen: true };
  const refusal = { text: 'Please confirm that you are not a robot.', about: 'captcha' };
  let delay = 0;
  let complaints: object[] = [];
  const { act } = openPage(async () => {
    // Fixed when the question is asked, before the delay, so the change below affects only later
    // answers.
    const answer = { captcha, complaints };
    // Each complaint is told as new only once.
    if (complaints.length > 0) complaints = [{ ...refusal, isNew: false }];
    await new Promise(resolve => setTimeout(resolve, delay));
    return { answer };
  });
  const opened = act('navigate');
  await vi.advanceTimersByTimeAsync(0);
  await opened;

  complaints = [{ ...refusal, isNew: true }];
  // The one answer that calls the refusal new is now also the slow one. The screenshot's own
  // answer says isNew: false, so the block depends on the late answer being heard.
  delay = 5000;
  const clicked = act('click_at');
  await vi.advanceTimersByTimeAsync(10_000);
  await clicked;
  delay = 0;
  const looked = expect(act('screenshot')).rejects.toMatchObject({ name: 'CaptchaBlockError' });
  await vi.advanceTimersByTimeAsync(0);
  await looked;
});

test('two refusals count as two, also when the first came after the look at its page', async () => {
  vi.useFakeTimers();
  const refusal = { text: 'Wrong password.', about: 'credentials', isNew: true };
  // An empty field makes judge forget the attempt after a refusal, but the count stays, and the
  // second signIn opens a new attempt.
  const form = { isFilled: false, editedAt: undefined };
  let delay = 0;
  let complaints: object[] = [];
  const { act, signIn } = openPage(async () => {
    const answer = { signIn: form, complaints };
    await new Promise(resolve => setTimeout(resolve, delay));
    return { answer };
  });
  const opened = act('navigate');
  await vi.runAllTimersAsync();
  await opened;

  complaints = [refusal];
  delay = 5000;
  const first = signIn();
  await vi.runAllTimersAsync();
  await first;
  delay = 0;
  // The first refusal arrives after 5 seconds, when the look at its page is over. Heard at the
  // start of this call it makes 1, and the refusal after the new submission makes 2.
  const second = expect(signIn()).rejects.toMatchObject({ name: 'CredentialRejectedError' });
  await vi.runAllTimersAsync();
  await second;
});
