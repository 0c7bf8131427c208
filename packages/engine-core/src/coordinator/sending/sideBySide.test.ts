// Several children at once: places, stops, time limits, late ends and a store that fails.
import type { ChatSession } from '@zorvanta/shared-types';
import { afterEach, expect, test, vi } from 'vitest';
import type { ChildState, UnfinishedWork } from '../../contracts/coordinator.ts';
import { callTool, newCoordinator, reportIssue, say } from '../coordinator.fixture.ts';

// Keeps the expected warnings and errors of stopped and failing children out of the test output.
vi.spyOn(console, 'log').mockImplementation(() => {});
vi.spyOn(console, 'warn').mockImplementation(() => {});
vi.spyOn(console, 'error').mockImplementation(() => {});
// Some tests here replace the timers, and those after them rely on real ones.
afterEach(() => void vi.useRealTimers());

type Chat = ReturnType<typeof newCoordinator>;

/**
 * In the background, so that the children have to take one of the limited places and the lead's
 * loop goes on without waiting for each.
 */
const sendTo = (...labels: string[]) =>
  labels.flatMap(label =>
    callTool('spawn_agent', { type: 'explorer', label, prompt: `Test ${label}`, background: true }),
  );
const report = callTool('assistant_v2_report', { status: 'ok', summary: 'Done.' });

/** A turn that is nothing but the model's loop. */
const runLoop = ({ runtime, session }: Chat): Promise<void> =>
  runtime.inLine(session, {
    // Runs in line, as a turn does, and hands the loop the stored session that the line provides,
    // not the one from the fixture.
    work: async (_turn: unknown, stored: ChatSession) =>
      void (await runtime.runLoop({
        session: stored,
        maxIterations: 5,
        isMobile: false,
        snapshotOnly: false,
      })),
  });
/**
 * Follows the order in which the children were entered, which is also the order in which takeSlot
 * serves those that wait.
 */
const statesOf = ({ runtime }: Chat): string[] =>
  [...runtime.turn.childStates.values()].map(({ label, status }) => `${label}: ${status}`);
const keptBy = ({ session }: Chat): ChildState[] =>
  (session.unfinishedWork as UnfinishedWork | undefined)?.children ?? [];

// Each child is held at its first question to the model, so four held questions mean four taken
// places.
test('six areas share four places in the order of their calls, and the model then reads all results', async () => {
  const releases: (() => void)[] = [];
  const chat = newCoordinator({
    explorer: () => [report],
    atMoment: name => name === 'explorer' && new Promise<void>(resolve => void releases.push(resolve)),
  });
  chat.script(sendTo('Home', 'Cart', 'Orders', 'Search', 'Help', 'Login'), say('All is well.'));
  const ended = runLoop(chat);

  await expect.poll(() => releases).toHaveLength(4);
  // Login is not in the list: while Help, the fifth, waits for a place, the sixth child has no
  // state yet.
  expect(statesOf(chat)).toEqual([
    ...['Home', 'Cart', 'Orders', 'Search'].map(l => `${l}: running`),
    'Help: pending',
  ]);
  // Each child may ask its model several times, as long as its report is sent back.
  const timer = setInterval(() => releases.shift()?.(), 1);
  await ended;
  clearInterval(timer);
  expect(statesOf(chat).every(state => state.endsWith('completed'))).toBe(true);
  // Children ask the same fake model, but only the lead is offered present_checkpoint. Its two
  // requests are the one that spawns and the one that reads all six results.
  const leads = chat.requests.filter(({ tools }) => tools?.some(({ name }) => name === 'present_checkpoint'));
  expect(leads).toHaveLength(2);
  expect(JSON.stringify(leads[1]!.prompt).match(/\[CHILD_RESULT child-\d completed\]/g)).toHaveLength(6);
});

// Two calls with the same label but different prompts are both carried out. The second label gets
// a number, so that states and results can be told apart.
test('who works side by side works on different things, whatever the model calls them', async () => {
  const chat = newCoordinator({ explorer: () => [report] });
  const more = callTool('spawn_agent', {
    type: 'explorer',
    label: 'Cart',
    prompt: 'Test the cart on a phone',
    background: true,
  });
  chat.script([...sendTo('Cart'), ...more], say('All is well.'));
  await runLoop(chat);
  expect(statesOf(chat)).toEqual(['Cart: completed', 'Cart (2): completed']);
});

// Three ways to be caught by a stop: Cart has found something and hangs in the browser, Orders
// hangs before its first question, and Search still waits because only two may run.
test('a stop ends all children within seconds, keeps what they found and leaves behind who hangs', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  let begun = 0;
  const lateAnswer = Promise.withResolvers<void>();
  const chat = newCoordinator({
    deps: { maxConcurrentChildren: 2 },
    explorer: task =>
      task.includes('Cart') ? [reportIssue, callTool('navigate', { url: 'https://shop.test/slow' })] : [],
    // The promise for navigate never settles, not even after the stop, so ending the turn must not
    // depend on it. The count goes up only for issues.list, and its second call is the one held
    // back.
    atMoment: name => {
      if (name === 'navigate') return new Promise(() => {});
      // The second child never gets as far as its first question.
      return name === 'issues.list' && ++begun === 2 && lateAnswer.promise;
    },
  });
  chat.script(sendTo('Cart', 'Orders', 'Search'));
  // The loop may reject when it is stopped; the states below tell what matters.
  const ended = runLoop(chat).catch(() => {});
  await expect.poll(() => chat.browserActions.at(-1)?.action).toBe('navigate');
  // Taken before the stop, because runtime.turn is another one as soon as the next turn begins.
  const { turn } = chat.runtime;

  const stopped = chat.runtime.stop('user_stopped');
  // Any waiting for the hanging children has to be over within these five seconds, or the next
  // line would never come back.
  await vi.advanceTimersByTimeAsync(5000);
  await Promise.all([stopped, ended]);
  expect(statesOf(chat)).toEqual(['Cart: interrupted', 'Orders: interrupted', 'Search: interrupted']);
  expect(turn.childReportedIssues).toMatchObject([{ title: 'The total is wrong' }]);
  // The order in which children are kept is left open. Search never ran and is kept all the same,
  // with an empty list of issues.
  expect(keptBy(chat).map(({ label, result }) => [label, result?.issues.length])).toEqual(
    expect.arrayContaining([
      ['Cart', 1],
      ['Orders', 0],
      ['Search', 0],
    ]),
  );

  // Now the answer that Orders waited for arrives while a new turn is open. It must neither count
  // as a result of that turn nor add a message to the chat.
  const said = chat.store.messages.length;
  const end = await chat.beginTurn();
  lateAnswer.resolve();
  await vi.advanceTimersByTimeAsync(1000);
  expect(chat.runtime.turn.pendingChildResults).toEqual([]);
  expect(chat.store.messages).toHaveLength(said);
  await end();
});

// A time limit ends the child much like a stop, but the lead goes on: it still reads what was
// reported before the browser hung.
test('a child whose time is up brings what it has found', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const chat = newCoordinator({
    explorer: () => [reportIssue, callTool('navigate', { url: 'https://shop.test/slow' })],
    atMoment: name => (name === 'navigate' ? new Promise(() => {}) : undefined),
  });
  chat.script(sendTo('Cart'), say('The total is wrong.'));
  const ended = runLoop(chat);
  await expect.poll(() => chat.browserActions.at(-1)?.action).toBe('navigate');
  // Moves the fake clock past the child's time limit without waiting for it.
  await vi.advanceTimersByTimeAsync(604_000);
  await ended;
  expect(chat.runtime.turn.childReportedIssues).toMatchObject([{ title: 'The total is wrong' }]);
  expect(keptBy(chat)).toMatchObject([{ status: 'timed_out', result: { issues: [{ severity: 'high' }] } }]);
  // The last request is the lead's, made after the child has ended. It has to hold both the status
  // and the finding.
  const heard = JSON.stringify(chat.requests.at(-1)?.prompt);
  expect(heard).toContain('[CHILD_RESULT child-1 timed_out]');
  expect(heard).toContain('The total is wrong');
});

// The result must reach the lead from memory, since storing the end of the child fails.
test('nobody waits for ever for a child whose end cannot be stored', async () => {
  let hasBegun = false;
  const chat = newCoordinator({
    explorer: () => [report],
    atMoment: name => {
      // Stays true once the explorer has asked its model. Until then storing works, so the child
      // can begin; from then on each adding or updating of chat data throws.
      hasBegun ||= name === 'explorer';
      if (hasBegun && /^chat\.(?:add|update)/.test(name)) throw new Error('Disk full');
    },
  });
  const end = await chat.beginTurn();
  const { runtime } = chat;
  await chat.answerTo('spawn_agent', {
    type: 'explorer',
    label: 'Cart',
    prompt: 'Test the cart',
    background: true,
  });
  // Called by hand in place of the loop. This is where the lead waits for background children and
  // takes their results into its conversation.
  await runtime.onIterationStart(runtime.conversationTrace);
  expect(JSON.stringify(runtime.conversationTrace)).toContain('[CHILD_RESULT child-1 completed]');
  await end();
});
