// Whatever models and their providers send, somebody reads words to act on: the model, or else the user.
import { beforeEach, expect, test, vi } from 'vitest';
import {
  type Answer,
  byRole,
  callTool,
  cutOff,
  fail,
  invalidJson,
  offersTool,
  type Scenario,
  say,
  systemSays,
} from '../../../../tests/stand/model/index.ts';
import { openScriptedModel } from '../../../../tests/stand/scriptedAgents.ts';
import { cardsOf } from './chat/cards.ts';
import { newCoordinator } from './coordinator.fixture.ts';

const scripted = openScriptedModel();
const startTimer = globalThis.setTimeout;
// Waits from 2000 ms on are divided by 500, so 2000 become 4 and 30000 become 60. Shorter ones
// keep their length. Long time limits shrink along with the pauses, so nothing in these tests may
// really need seconds.
beforeEach(() => {
  // Failed requests are repeated after two seconds and more.
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(((done: () => void, time = 0, ...rest: []) =>
    startTimer(done, time < 2000 ? time : time / 500, ...rest)) as typeof setTimeout);
});

const MEGABYTE = 'x'.repeat(1_000_000);
/**
 * A valid task. Rows below spread it and spoil one field, so the error can come from that field
 * alone.
 */
const task = { type: 'explorer', prompt: 'Test the cart' };

// Each row holds what is wrong, the tool, its arguments and words that the error must contain. The
// first two also make up the test's name, so one description may stand in several rows as long as
// the tools differ.
test.each<[string, string, Record<string, unknown>, string]>([
  ['a task without a prompt', 'spawn_agent', { type: 'explorer', label: 'Cart' }, 'prompt: is missing'],
  [
    'another kind of agent',
    'spawn_agent',
    { ...task, type: 'tester' },
    'expected one of "explorer"|"runner"',
  ],
  ['a list as text', 'spawn_agent', { ...task, scope: '/cart' }, 'scope: Invalid input: expected array'],
  ['an unknown plan', 'spawn_agent', { type: 'runner', test_plan_id: 'p9' }, '`list_test_plans` shows all'],
  ['an unknown plan', 'load_test_plan', { id: 'p9' }, '`list_test_plans` shows all'],
  [
    'an unknown plan',
    'save_test_plan',
    { id: 'p9', title: 'Cart', steps: [] },
    '`list_test_plans` shows all',
  ],
  ['a plan without steps', 'save_test_plan', { title: 'Cart', steps: [] }, 'A plan needs its steps'],
  ['an unknown run', 'get_run_results', { run_id: 'r9' }, '`list_runs` shows the runs'],
  ['an unknown issue', 'resolve_issue', { issue_id: 7 }, 'Take its id from'],
  ['an unknown card', 'present_checkpoint', { type: 'report' }, 'has to be "scope", "plan" or "findings"'],
  ['a scope of nothing', 'present_checkpoint', { type: 'scope', data: 'all' }, 'needs at least one area'],
  ['findings as a list', 'present_checkpoint', { type: 'findings', data: ['Cart'] }, 'no agent has tested'],
  ['a question in a list', 'ask_user', { question: ['Which?'] }, '`question` is missing'],
  ['nothing to remember', 'remember_for_user', { text: null }, 'no project context or text provided'],
  ['a megabyte', 'remember_for_user', { text: MEGABYTE }, 'what matters only'],
  ['a megabyte', 'ask_user', { question: MEGABYTE }, 'what matters only'],
  [
    'a map as text',
    'update_app_map',
    { add_surfaces: 'Cart' },
    'add_surfaces: Invalid input: expected array',
  ],
  ['a tool that does not exist', 'click_at', { label: 'Cart' }, 'Unknown tool: click_at'],
])('the model sends %s to %s, and reads what to correct', async (_, tool, args, words) => {
  const chat = newCoordinator();
  // Tools are called within a turn here, and `end` closes it once the checks are through.
  const end = await chat.beginTurn();
  const { status, error } = await chat.answerTo(tool, args);
  // Either word will do for the status; what counts is that the error text tells the model how to
  // go on.
  expect(status).toMatch(/error|failed/);
  expect(error).toContain(words);
  // A refused call must leave nothing behind: no card or question in the chat, and nothing
  // remembered.
  expect(chat.store.messages).toEqual([]);
  expect(chat.store.memory).toEqual([]);
  await end();
});

test('what the model leaves out it may also call null', async () => {
  const chat = newCoordinator();
  const end = await chat.beginTurn();
  // Spread after the valid task, these nulls touch optional fields only. The call must complete
  // just as if they were left out.
  const nothing = { label: null, scope: null, context: null, max_iterations: null, authMode: null };
  expect(await chat.answerTo('spawn_agent', { ...task, ...nothing })).toMatchObject({ status: 'completed' });
  await end();
});

/**
 * What a tested agent does before it reports, one call per request: it notes something, opens the
 * cart and clicks.
 */
const WORK = [
  callTool('log_observation', {
    decision: 'capture',
    page: 'Home',
    observations: [{ fact: 'Three products are shown', purpose: 'context_only' }],
  }),
  callTool('navigate', { url: 'https://shop.test/cart', intent: 'Open the cart', screen: 'Home' }),
  callTool('click_at', { label: 'Pay', intent: 'Try to pay', screen: 'Cart' }),
];
const REPORT = callTool('assistant_v2_report', {
  status: 'ok',
  summary: 'The cart works.',
  reflection: 'None.',
  coverage: [{ area: 'Cart', tested: ['The cart opens'] }],
});

/**
 * Name, failing answer and the words expected. The dot in a pattern matches no line break, so both
 * halves have to stand on the same line of the message. The names matter too: `isRefused` below
 * looks for "wrong key" and "unknown model" in them.
 */
const FAILURES: [string, Answer, RegExp][] = [
  ['a wrong key', fail(401, { message: 'API key not valid.' }), /does not accept the API key.*in Settings/],
  [
    'no credit',
    fail(429, { message: 'Quota exceeded: GenerateRequestsPerDayPerProject', retryAfterSeconds: 0 }),
    /quota of Google.*billing/,
  ],
  ['an unknown model', fail(404, { message: 'models/x is not found' }), /does not offer.*choose another/],
  [
    'a conversation that is too long',
    fail(400, { message: 'The input token count exceeds the maximum number of tokens allowed' }),
    /too large to process.*narrower scope/,
  ],
  ['a dead line', cutOff(), /could not be read.*try again/],
  ['nonsense', invalidJson(), /could not be read.*try again/],
];

test.each(FAILURES)(
  '%s ends in words for the user, whichever call meets it',
  async (name, failure, words) => {
    /** What the user reads last when the calls of one kind fail. */
    async function lastWordAfter(failing: RegExp, classification = 'QA_TASK_SPECIFIC'): Promise<string> {
      const chat = newCoordinator({
        deps: { model: scripted.model },
        config: { model: 'google:gemini-3-flash-preview' },
      });
      // Puts the failure in place of the usual answer when `failing` matches the kind of call.
      // /lead/ spoils one kind, while /./ matches every name and so spoils them all.
      const unless = (kind: string, answer: Scenario): Scenario =>
        failing.test(kind) ? () => failure : answer;
      // Counts through `WORK` and then reports: requests 0 to 2 get its three calls, and from the
      // fourth request on the index finds nothing and `REPORT` is sent.
      const explorer: Scenario = ({ earlierRequests }) => WORK[earlierRequests] ?? REPORT;
      // Calls are told apart by their system prompt or by the tools they offer. Whatever fits none
      // of these falls to `others`, which counts as 'question' for `unless`.
      scripted.play(
        byRole({
          classifier: {
            when: systemSays("Classify the user's latest message"),
            answer: unless('classifier', () => say(classification)),
          },
          reader: {
            when: systemSays('List the secrets'),
            answer: unless('reader', () => callTool('return_answer', { secrets: [] })),
          },
          child: { when: offersTool('assistant_v2_report'), answer: unless('child', explorer) },
          lead: {
            when: offersTool('present_checkpoint'),
            answer: unless('lead', () => say('I have looked around.')),
          },
          others: { answer: unless('question', () => say('')) },
        }),
      );
      await chat.runtime.sendMessage(chat.store.session, 'Test the cart');
      const [card] = cardsOf(chat.store.messages, 'findings');
      // The empty object keeps this from throwing when no card was shown; then the last message is
      // used.
      const { recommendation, rationale } = card?.data.verdict ?? {};
      const last = chat.store.messages.findLast(({ role, childAgent }) => role === 'model' && !childAgent);
      // A card is what the user reads last, if there is one, in the form "inconclusive: reason".
      // Otherwise it is the last text by the lead agent, with those of child agents left out.
      return card ? `${recommendation}: ${rationale}` : last!.text!;
    }
    // Here alone the classification is not the default QA_TASK_SPECIFIC, with which the task goes
    // to a single agent.
    expect(await lastWordAfter(/lead/, 'QA_RECORDS')).toMatch(words);
    expect(await lastWordAfter(/child/)).toMatch(words);
    // When everything fails at once, the user still reads the reason and not a follow-up error.
    expect(await lastWordAfter(/./)).toMatch(words);
    // A password could stand in the message.
    expect(await lastWordAfter(/reader/)).toMatch(words);
    // Without a key or a model there is no need to open a browser first.
    const isRefused = /wrong key|unknown model/.test(name);
    // With a wrong key or an unknown model the turn ends with that reason. After the other four
    // failures, such as a used up quota, the turn goes on without a classification, and the lead
    // agent's own reply comes through unchanged.
    expect(await lastWordAfter(/classifier/)).toMatch(isRefused ? words : /^I have looked around\.$/);
    // The work goes on without the others, and the card says what nobody has looked at.
    expect(await lastWordAfter(/question/)).toMatch(
      /^inconclusive: Whether all that you .*The cart works\.$/,
    );
  },
);
