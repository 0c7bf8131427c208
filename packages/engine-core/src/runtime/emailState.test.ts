/*
 * Runs EmailState against a scripted inbox and a hand-made host. The tests cover refusals, reading
 * the session's own address, the limits on kept mail, the wait of a replay and the attaching of a
 * policy. newInbox records what the class does to the outside: addresses asked for go to `asked`,
 * stored session fields to `stored`. The replay test runs on fake timers, so its minutes pass at
 * once, and real timers return after each test.
 */
import type { ChatSession, SessionConfig, TestingEmailPolicy } from '@zorvanta/shared-types';
import { afterEach, expect, test, vi } from 'vitest';
import type { ToolCallContext } from '../contracts/loop.ts';
import type { InboxEmail } from '../contracts/services.ts';
import { EmailState, type EmailStateHost } from './emailState.ts';

/**
 * The two addresses differ on purpose: the assertions on `asked` then show which of them was used
 * for the inbox.
 */
const policy: TestingEmailPolicy = {
  enabled: true,
  canonicalEmail: 'qa+1@test.dev',
  inboxEmail: 'qa@test.dev',
  canCheckInbox: true,
  source: 'environment',
};
/**
 * The address here matches neither address of the policy, so it would stand out in `asked` if the
 * handler followed the model's argument.
 */
const call = { name: 'check_email', args: { email: 'made-up@example.com' } };

/**
 * The cast lets a partial session through. Tests give just the settings that matter to them, and
 * those override the defaults.
 */
function sessionWith(config: Partial<SessionConfig>): ChatSession {
  return { id: 's1', config: { model: 'm', screenWidth: 1280, screenHeight: 800, ...config } } as ChatSession;
}

/** An inbox that gives one answer after the other, and stays empty after the last. */
function newInbox(...answers: (InboxEmail[] | Error)[]) {
  const asked: string[] = [];
  const stored: Partial<ChatSession>[] = [];
  const run = new AbortController();
  const chatRepo = {
    updateSessionFields: async (_id: string, fields: Partial<ChatSession>) => void stored.push(fields),
  };
  // EmailState reads `baseDeps` from the host at each call, so a test can replace a resolver or
  // repository method here after the state was built.
  const host = {
    sessionId: 's1',
    runtimeName: 'TestRuntime',
    runAbortSignal: run.signal,
    log: () => {},
    getToolSet: () => ({}),
    baseDeps: {
      chatRepo,
      emailPolicyResolver: async () => policy,
      emailService: {
        async fetchRecentEmails(address: string) {
          // Noted before the answer is chosen, so a fetch that throws counts as asked, too.
          asked.push(address);
          const answer = answers.shift() ?? [];
          if (answer instanceof Error) throw answer;
          return answer;
        },
      },
    },
  };
  const state = new EmailState(host as unknown as EmailStateHost);
  const check = async (config: Partial<SessionConfig>) => {
    const context = { session: sessionWith(config) } as ToolCallContext;
    return (await state.handleCheckEmail(call, context)).response;
  };
  return { state, check, asked, stored, run, host };
}

afterEach(() => {
  vi.useRealTimers();
});

// The inbox would throw in all four rows, but only the last gets that far. The others are refused
// by the session's settings first, which is why their messages do not mention "offline".
test.each<[string, Partial<SessionConfig>, string]>([
  ['no policy', {}, 'not configured for this session'],
  ['an inbox nobody can read', { testingEmailPolicy: { ...policy, canCheckInbox: false } }, 'not configured'],
  [
    "the user's own address",
    { testingEmailPolicy: policy, userProvidedTestEmail: 'me@home.dev' },
    'sent to me@home.dev',
  ],
  ['a failing service', { testingEmailPolicy: policy }, 'Failed to fetch emails: offline'],
])('%s is refused and counts as no check', async (_name, config, error) => {
  const { state, check } = newInbox(new Error('offline'));
  expect(await check(config)).toMatchObject({ status: 'error', error: expect.stringContaining(error) });
  expect([state._checkEmailCallCount, state._firstCheckEmailAt]).toEqual([0, null]);
});

test("only the session's own inbox is read, and what it held can prove a code", async () => {
  // The style sheet's 9 must vanish and the 4711 in the body must stay. Otherwise a number from
  // the markup could pass as a mailed code.
  const mail = { subject: 'Welcome', text: 'Your code', html: '<style>9</style><b>4711</b>' };
  const { state, check, asked } = newInbox([mail]);
  expect(await check({ testingEmailPolicy: policy })).toMatchObject({ status: 'ok', emails: [mail] });
  expect(state._fetchedEmailTexts).toEqual([expect.stringMatching(/Welcome\nYour code\n\s*4711/)]);
  expect(await check({ testingEmailPolicy: policy })).toMatchObject({
    emails: expect.stringContaining('No recent emails found for qa+1@test.dev.'),
  });
  expect(asked).toEqual(['qa+1@test.dev', 'qa+1@test.dev']);
  // The second check found nothing but still succeeded: it raises the call count to 2 and sets the
  // latest mail count to 0.
  expect([state._checkEmailCallCount, state._lastCheckEmailCount]).toEqual([2, 0]);
});

test('old mail makes room for new', () => {
  const { state } = newInbox();
  // Six entries against a limit of five: the first is dropped. The trim below removes the line
  // breaks that the missing subject and HTML leave around the text.
  for (let index = 1; index <= 6; index++) state.retainFetchedEmailContent([{ text: `mail ${index}` }]);
  expect(state._fetchedEmailTexts.map(text => text.trim())).toEqual([2, 3, 4, 5, 6].map(n => `mail ${n}`));
  // One entry of 25,000 characters is cut to 20,000. That alone fills the common limit, so the
  // five older entries go and just this one stays.
  state.retainFetchedEmailContent([{ text: 'x'.repeat(25_000) }]);
  expect(state._fetchedEmailTexts.map(text => text.length)).toEqual([20_000]);
});

test('a replay waits for its mail until the limit or a stop', async () => {
  vi.useFakeTimers();
  const replay = { testingEmailPolicy: policy, isTestPlanReplay: true };
  // The first fetch happens at once, the next after 15 and 30 seconds. The third answer therefore
  // arrives just as the clock reaches 30,000 ms.
  const patient = newInbox([], [], [{ text: 'late' }]);
  const found = patient.check(replay);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(await found).toMatchObject({ emails: [{ text: 'late' }] });

  const hopeless = newInbox();
  const nothing = hopeless.check(replay);
  await vi.advanceTimersByTimeAsync(180_000);
  expect(await nothing).toMatchObject({ emails: expect.stringContaining('No recent emails') });
  // One immediate fetch and twelve polls, since 180,000 / 15,000 = 12.
  expect(hopeless.asked).toHaveLength(13);

  const stopped = newInbox();
  const ended = stopped.check(replay);
  // By now the inbox was asked at 0 and 15 seconds, so the stop falls into the second pause.
  // Another minute must not add a third request.
  await vi.advanceTimersByTimeAsync(20_000);
  stopped.run.abort();
  expect(await ended).toMatchObject({ status: 'error' });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(stopped.asked).toHaveLength(2);
});

test('a session gets its policy once, or anew on demand, and only when it could be stored', async () => {
  const { state, stored, host } = newInbox();
  const attached = await state.ensureTestingEmailPolicyAttached(sessionWith({}));
  expect(attached.config).toMatchObject({
    testingEmailPolicy: policy,
    availableCapabilities: { capabilities: ['email_verification'] },
  });
  expect(stored).toEqual([{ config: attached.config }]);
  // The very same object comes back: a session that has a policy is neither copied nor stored
  // again.
  expect(await state.ensureTestingEmailPolicyAttached(attached)).toBe(attached);

  const fresh = { ...policy, canonicalEmail: 'qa+2@test.dev' };
  host.baseDeps.emailPolicyResolver = async () => fresh;
  const renewed = await state.ensureTestingEmailPolicyAttached(attached, { forceRefresh: true });
  expect(renewed.config.testingEmailPolicy).toEqual(fresh);
  expect(renewed.config.availableCapabilities).toEqual({ capabilities: ['email_verification'] });

  // When storing fails, the caller gets its own session back, so no run works with a policy that
  // the record lacks.
  host.baseDeps.chatRepo.updateSessionFields = () => Promise.reject(new Error('disk full'));
  const bare = sessionWith({});
  expect(await state.ensureTestingEmailPolicyAttached(bare)).toBe(bare);
});
