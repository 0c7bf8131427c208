/*
 * Runs the real service against a fake model, so that prompt, model call and answer parsing are
 * tested together. The tests follow the two ways of asking: an ordinary evaluation, where an
 * unreadable or failed answer counts as "continue", and the consult before a hard stop, where the
 * same answer keeps the stop. The others look at the request the model received, and at what
 * happens when its answer comes after the time limit.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { LoopBreakerOutcome, SupervisorVerdict } from '../contracts/guards.ts';
import type { SinkEvent } from '../contracts/sink.ts';
import { fakeModel } from '../llm/fakeModel.fixture.ts';
import type { ModelCallOptions } from '../llm/modelClient.ts';
import { SupervisorService } from './supervisorService.ts';

/** A judge whose model gives this answer, and what the model was asked. */
function judgeSaying(answer: string | Error, delayMs = 0) {
  // Filled by the model as it is called, so it is still empty when the helper returns and has to
  // be read after the consult.
  const requests: ModelCallOptions[] = [];
  const model = fakeModel(async options => {
    requests.push(options);
    // Waits on setTimeout, so a test with fake timers decides when the answer arrives.
    if (delayMs) await new Promise(resolve => setTimeout(resolve, delayMs));
    if (answer instanceof Error) throw answer;
    return {
      content: [{ type: 'text', text: answer }],
      finishReason: { unified: 'stop', raw: 'stop' },
      usage: {
        inputTokens: { total: 90, noCache: 90, cacheRead: 0, cacheWrite: 0 },
        outputTokens: { total: 10, text: 10, reasoning: 0 },
      },
      warnings: [],
    };
  }, 'judge');
  return { judge: new SupervisorService(model), requests };
}

/**
 * Lists the pictures of a request as media type and data, in the order in which the model gets
 * them. Content that is a plain string holds no parts and adds nothing.
 */
const imagesOf = ({ prompt }: ModelCallOptions) =>
  prompt.flatMap(({ content }) =>
    typeof content === 'string'
      ? []
      : content.flatMap(part => (part.type === 'file' ? [`${part.mediaType} ${part.data}`] : [])),
  );

afterEach(() => {
  // Runs after failed tests too, so a faked clock or a silenced console does not reach the next
  // one.
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test.each<[string, SupervisorVerdict]>([
  ['REDIRECT: Open the cart first.', { action: 'redirect', message: 'Open the cart first.' }],
  ['**REDIRECT:** Open the cart first.', { action: 'redirect', message: 'Open the cart first.' }],
  ['redirect — go back\nand log in', { action: 'redirect', message: 'go back\nand log in' }],
  ['**BLOCK**', { action: 'block', reason: 'Agent is stuck.' }],
  ['WRAP_UP - report now', { action: 'wrap_up', message: 'report now' }],
  ['CONTINUE — agent is on track', { action: 'continue' }],
  ['BLOCKED by a dialog', { action: 'continue' }],
  ['I would BLOCK this run.', { action: 'continue' }],
  ['', { action: 'continue' }],
])('the answer %j is read as a verdict', async (rawText, verdict) => {
  // The raw answer is handed on in each case, also where no verdict was found in it.
  expect(await judgeSaying(rawText).judge.evaluate([], 'Test the cart')).toEqual({ ...verdict, rawText });
});

/**
 * A null total still makes a complete record, while a missing one does not, as the fourth case
 * below shows.
 */
const notes = { unit: 'note', done: 12, total: null, delta_evidence: '12 notes on the {board}' };

// In the second case "{see below}" closes properly but is no JSON, so the search goes on to the
// next brace and finds the record. The record that breaks off has no closing brace and gives null.
// An answer that is JSON from its first character holds no verdict word at the start, so it keeps
// the stop as "unparseable" in spite of its CONTINUE.
test.each<[string, Partial<LoopBreakerOutcome>]>([
  [`CONTINUE\n${JSON.stringify(notes)}`, { decision: 'continue', progress: notes }],
  [
    `**Continue** {see below}\n\`\`\`json\n${JSON.stringify(notes, null, 2)}\n\`\`\``,
    { decision: 'continue', progress: notes },
  ],
  ['CONTINUE\nnull', { decision: 'continue', progress: null }],
  ['CONTINUE\n{"unit":"note","done":12,"delta_evidence":"12"}', { decision: 'continue', progress: null }],
  ['CONTINUE\n{"unit":"note","done":12,', { decision: 'continue', progress: null }],
  ['BLOCK a dead button', { decision: 'keep_block', reason: 'block', progress: null }],
  ['REDIRECT try the menu', { decision: 'keep_block', reason: 'redirect', progress: null }],
  ['{"verdict":"CONTINUE"}', { decision: 'keep_block', reason: 'unparseable', progress: null }],
  ['', { decision: 'keep_block', reason: 'unparseable', progress: null }],
])('before a hard stop the answer %j decides', async (rawText, outcome) => {
  const { judge } = judgeSaying(rawText);
  expect(await judge.evaluateLoopBreaker([], 'Test the cart')).toEqual({ ...outcome, rawText });
});

test('a judge who fails lets the run go on, but never lifts a stop', async () => {
  // evaluate reports the failure on the console before it falls back to "continue", which would
  // clutter the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { judge } = judgeSaying(new Error('quota'));
  expect(await judge.evaluate([], 'Test the cart')).toEqual({ action: 'continue' });
  // There is no rawText here, since the model failed before there was an answer to quote.
  expect(await judge.evaluateLoopBreaker([], 'Test the cart')).toEqual({
    decision: 'keep_block',
    reason: 'error',
    progress: null,
  });
});

test('a "continue" that comes too late keeps the stop, and its tokens are still counted', async () => {
  // Has to come before the consult, or its time limit and the model's delay would run on the real
  // clock.
  vi.useFakeTimers();
  const emitted: SinkEvent[] = [];
  const sink = {
    emit: (event: SinkEvent) => void emitted.push(event),
    flush: async () => {},
    destroy() {},
  };
  // The answer takes 20 seconds and the default limit is 15, so even a clear CONTINUE arrives five
  // seconds late.
  const { judge } = judgeSaying('CONTINUE', 20_000);
  const meter = { sink, sessionId: 's1' };
  // An undefined timeout takes the default of LOOP_BREAKER_TIMEOUT_MS. The meter is the last
  // parameter, so the ones before it have to be filled.
  const consult = judge.evaluateLoopBreaker([], '', undefined, undefined, undefined, undefined, meter);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await consult).toMatchObject({ decision: 'keep_block', reason: 'timeout' });
  // Brings the clock to 20 seconds, when the model answers a consult that is already decided. The
  // call was left running, so its 90 input and 10 output tokens are reported as 100.
  await vi.advanceTimersByTimeAsync(5_000);
  expect(emitted).toMatchObject([{ kind: 'llm_usage', callKind: 'auxiliary', totalTokens: 100 }]);
});

test('the judge sees every action in its column and the earlier picture first', async () => {
  const { judge, requests } = judgeSaying('CONTINUE');
  // The first entry has a bar and a line break in its intent, both of which could break the table.
  // The second was skipped and has neither tab, target nor intent, so its cells stay empty.
  const log = [
    { action: 'click_at', intent: 'Open A | B\nmenu', target: 'ref=e1', activeTab: 'tab1', drainMs: 2400 },
    { action: 'run_complete', skipped: 'meta' as const, skippedReason: 'verify_evidence_required' },
  ];
  // runModel labels both pictures as PNG. The data of this one starts as a JPEG does in base64, so
  // its type has to be corrected on the way, while "now" keeps the label.
  const prior = { priorScreenshot: '/9j/before', priorProgress: notes };
  await judge.evaluateLoopBreaker(log, 'Test the cart', 'now', 'The page has an extension.', 1000, prior);

  const [request] = requests;
  expect(imagesOf(request!)).toEqual(['image/jpeg /9j/before', 'image/png now']);
  const prompt = JSON.stringify(request!.prompt);
  for (const expected of [
    '| 1 | click_at drainMs=2400 | tab1 | ref=e1 | Open A \\| B menu |  |',
    '| 2 | run_complete [SKIPPED — never dispatched: verify_evidence_required] |',
    'The page has an extension.',
    JSON.stringify(notes),
  ]) {
    // The prompt was turned into JSON, which escapes its quotes and backslashes. The expected text
    // gets the same treatment and loses its outer quotes, otherwise the escaped bar and the
    // progress record would never match.
    expect(prompt).toContain(JSON.stringify(expected).slice(1, -1));
  }
});

test.each([
  ['click_at', false],
  ['mobile_tap', true],
])('whoever judges %s hears of phones: %s', async (action, isOnPhone) => {
  const { judge, requests } = judgeSaying('CONTINUE');
  await judge.evaluate([{ action }], 'Test the cart');
  // Looks for words that occur only in the phone rules, so it shows whether these were sent and
  // not merely whether the action name appears.
  expect(/mobile app|restart_app/i.test(JSON.stringify(requests[0]!.prompt))).toBe(isOnPhone);
});
