/*
 * Checks what `maybeEscalateWaitStreak` puts in place of a call when an agent waits too long. The
 * clock is faked, and `follow` hands over calls one by one and moves the time on for each wait
 * that was let through. What came before the waiting decides the outcome: a click leads to
 * `at_rest` and later to a question for the user, an opened page to a recorded issue. The streak
 * lives on the runtime, so several `follow` calls on one waiter continue the same story.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ExplorerDeps } from '../contracts/explorer.ts';
import type { EvidenceAction } from '../contracts/loop.ts';
import { fakeModel, modelAnswer } from '../llm/fakeModel.fixture.ts';
import { callTool } from '../runtime/runtime.fixture.ts';
import { newExplorer } from './explorer.fixture.ts';
import { ExplorerTurn } from './types.ts';
import { maybeEscalateWaitStreak } from './waitStreak.ts';

beforeEach(() => void vi.useFakeTimers());
// Both are global, so a faked clock or a limit set by one test would otherwise reach the next.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

type Call = [name: string, args?: Record<string, unknown>];
const WAIT: Call = ['wait', { seconds: 20, intent: 'Waiting for the report to load.' }];

/** Each wait lasts as long as it asks for; nothing else takes any time. */
function newWaiter(more: Partial<ExplorerDeps> = {}) {
  // Every answer shows the same picture and address, so by itself the page never seems to change.
  const invoke = vi.fn(async () => ({ screenshot: 'UE5H', url: 'https://shop.test/report' }));
  const computerUseService = { invoke } as unknown as ExplorerDeps['computerUseService'];
  const explorer = newExplorer({ deps: { computerUseService, ...more } });
  const { runtime, session } = explorer;
  const context = { session, isMobile: false } as Parameters<typeof maybeEscalateWaitStreak>[2];
  /** The status that took the place of the last call, if any did. */
  const follow = async (...calls: Call[]) => {
    let status: string | undefined;
    for (const [name, args = {}] of calls) {
      const result = await maybeEscalateWaitStreak(runtime, { name, args }, context);
      status = result?.response.status;
      // A wait that was replaced takes no time. One that names no time counts as 15 seconds.
      if (!status && name.startsWith('wait')) {
        vi.advanceTimersByTime(Number(args.seconds ?? args.timeoutSeconds ?? 15) * 1000);
      }
    }
    return status;
  };
  return { ...explorer, follow };
}

// Three waits of 20 seconds trace like this: two pass and bring the clock to 40, and the third is
// replaced, since it would make the minute full. Four waits without a time reach the same limit,
// 45 seconds and 15 more. Looking at the screen does not break a streak, but `report_issue` does.
test.each<[string, Call[], string | undefined]>([
  ['two short waits', [['click_at'], WAIT, WAIT], undefined],
  ['a minute after a click', [['click_at'], WAIT, WAIT, WAIT], 'at_rest'],
  ['two minutes after a click', [['click_at'], ...Array<Call>(6).fill(WAIT)], 'awaiting_user_reply'],
  ['a minute after a page was opened', [['navigate'], WAIT, WAIT, WAIT], 'issue_recorded'],
  ['one long wait after a click', [['click_at'], ['wait', { seconds: 90 }]], 'at_rest'],
  ['one long wait for a page', [['navigate'], ['wait', { seconds: 90 }]], undefined],
  ['looking in between', [['click_at'], WAIT, ['screenshot'], WAIT, ['snapshot'], WAIT], 'at_rest'],
  ['acting in between', [['click_at'], WAIT, WAIT, ['report_issue'], WAIT], undefined],
  ['waits that name no time', [['navigate'], ...Array<Call>(4).fill(['wait_for_element'])], 'issue_recorded'],
  [
    'a question about a page that hangs',
    [['navigate'], ['wait', { seconds: 70 }], ['ask_user']],
    'issue_recorded',
  ],
])('%s', async (_name, calls, expected) => {
  expect(await newWaiter().follow(...calls)).toBe(expected);
});

test('a page that hangs is one issue, however long the agent waits for it', async () => {
  const { issues, follow } = newWaiter();
  await follow(['navigate'], WAIT, WAIT, WAIT);
  // The status comes back a second time, yet the list below must hold exactly one issue, as
  // matching an array also compares its length.
  expect(await follow(WAIT, WAIT, WAIT)).toBe('issue_recorded');
  expect(issues).toMatchObject([
    {
      title: 'Page did not finish loading after ~40 seconds',
      description: expect.stringMatching(/^The page at https:\/\/shop\.test\/report did not finish loading/),
      severity: 'high',
      url: 'https://shop.test/report',
    },
  ]);
});

test('the user is asked whether to wait longer for the app', async () => {
  const { runtime, messages, issues, follow } = newWaiter();
  await follow(['click_at'], ...Array<Call>(6).fill(WAIT));
  // The 40 seconds are those since the last `at_rest`: the third wait was replaced, the fourth and
  // fifth passed, and the sixth brings the question. What is waited for comes from the intent,
  // without "Waiting for" and the full stop.
  const question = 'Still waiting for the report to load after 40 seconds. What would you like to do?';
  expect(runtime.getResult()).toMatchObject({
    status: 'blocked',
    summary: `ask_user: [wait: the report to load] ${question}`,
    userPause: { kind: 'generic_wait', waitingFor: 'the report to load' },
  });
  expect(messages).toMatchObject([{ text: question, actionName: 'ask_user' }]);
  expect(issues).toEqual([]);

  // "Wait another 3 minutes and check again"
  runtime.turn = new ExplorerTurn(runtime.turn);
  // On the new turn a single wait of 90 seconds passes, although the table above has it answered
  // with `at_rest` after a click. The next wait brings the question again.
  expect(await follow(['wait', { seconds: 90 }])).toBeUndefined();
  expect(await follow(WAIT)).toBe('awaiting_user_reply');
  expect(issues).toEqual([]);
});

test('a page on which the awaited element came does not hang', async () => {
  const { runtime, follow } = newWaiter();
  await follow(['navigate'], ['wait_for_element', { timeoutSeconds: 5 }]);
  // Takes its time from the faked clock, which then moves on by a second, so the find lies before
  // the next call. With 6 seconds gone and 60 asked for, the minute would be over, and only this
  // find lets the wait pass.
  const found: EvidenceAction = { timestamp: Date.now(), toolName: 'wait_for_element', status: 'ok' };
  vi.spyOn(runtime.loopEvidence, 'recentActionsSnapshot').mockReturnValue([found]);
  vi.advanceTimersByTime(1000);
  expect(await follow(['wait_for_element', { timeoutSeconds: 60 }])).toBeUndefined();
});

test.each(['navigate', 'click_at'])(
  'a text that a loaded page does not have is not there: %s',
  async trigger => {
    const { runtime, issues, follow } = newWaiter();
    runtime.actionPaths._lastNavPageSettled = true;
    const search: Call = ['wait_for_element', { textContent: 'Invoices', timeoutSeconds: 30 }];
    // The first search takes 30 seconds, and the second would fill the minute. On a settled page
    // the answer is the same after a click as after opening it, and no issue is recorded.
    expect(await follow([trigger], search, search)).toBe('not_there');
    expect(await follow(['click_at'])).toBeUndefined();
    expect(issues).toEqual([]);
  },
);

test('who is told to do nothing for a while on a loaded page does so, and nobody is asked', async () => {
  const { runtime, issues, messages, follow } = newWaiter();
  runtime.actionPaths._lastNavPageSettled = true;
  for (let minute = 0; minute < 4; minute++) {
    // Only the first round opens the page. The later ones go on waiting, which shows that resting
    // on a loaded page can be repeated without a question or an issue.
    expect(await follow(...(minute ? [] : [['navigate'] as Call]), WAIT, WAIT, WAIT)).toBe('at_rest');
  }
  // What a click has set off may need the user's word in the end.
  expect(await follow(['click_at'], WAIT, WAIT, WAIT)).toBe('at_rest');
  // After `at_rest` the count starts anew, so this wait passes, and the second of the next two
  // brings the question.
  expect(await follow(WAIT)).toBeUndefined();
  // Must stand before the last call, because the question to the user is itself stored as a
  // message.
  expect([issues, messages]).toEqual([[], []]);
  expect(await follow(WAIT, WAIT)).toBe('awaiting_user_reply');
});

test('"log in and do nothing for ten minutes" takes no word of the user and is no fault', async () => {
  // This model answers that the agent was told to wait. Without such an answer, the waits after
  // `click_at` would end in a question and those after `navigate` in an issue, as the table shows.
  const model = fakeModel(async () => modelAnswer(callTool('return_answer', { verdict: 'told to wait' })));
  const { issues, messages, follow } = newWaiter({ model });
  for (const trigger of ['click_at', 'navigate']) {
    await follow([trigger]);
    // Ten rounds of three waits ask for ten minutes, though the clock moves less, since each third
    // wait is replaced.
    for (let minute = 0; minute < 10; minute++) expect(await follow(WAIT, WAIT, WAIT)).toBe('at_rest');
  }
  expect([issues, messages]).toEqual([[], []]);
});

test('a page that shows something new while the agent waits does not hang', async () => {
  const { runtime, follow } = newWaiter();
  const progress = vi.spyOn(runtime.loopGuards, 'currentLoopProgressState');
  progress.mockReturnValue({ actionsSinceProgress: 1, screenChanges: 4 });
  await follow(['navigate'], ['wait_for_text', { timeoutSeconds: 30 }]);
  // One more screen change between the two waits is the only sign of life. It turns what would be
  // an issue about a hanging page into a question for the user.
  progress.mockReturnValue({ actionsSinceProgress: 1, screenChanges: 5 });
  expect(await follow(['wait_for_text', { timeoutSeconds: 30 }])).toBe('awaiting_user_reply');
});

test('the limit can be set', async () => {
  // With 30 seconds as the limit, the second wait is already too much, at 20 gone and 20 asked
  // for. By default two such waits pass.
  vi.stubEnv('WAIT_ESCALATE_MS', '30000');
  expect(await newWaiter().follow(['click_at'], WAIT, WAIT)).toBe('at_rest');
});
