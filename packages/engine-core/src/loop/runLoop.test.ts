/*
 * Runs the loop with scripted answers of the model and checks how it ends: with a stored answer,
 * at the step limit, after silence, or by the backstop. The answers given to script are used up in
 * order, one for each turn, and stored shows what was saved. Where time matters, performance.now
 * is mocked and the callback given to newLoopAgent moves it on, so that minutes of tool work pass
 * at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { callTool, say } from '../runtime/runtime.fixture.ts';
import { newLoopAgent } from './loop.fixture.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});
// This also gives back the real performance.now, which some tests replace with a clock that stands
// still between tool calls.
afterEach(() => {
  vi.restoreAllMocks();
});

const look = () => callTool('screenshot', {});

test('the last answer is stored with the conversation, and every call is accounted for', async () => {
  const { agent, session, run, script, stored, sinkEvents } = newLoopAgent();
  script([...say('Let me see.'), ...callTool('screenshot', { intent: 'Look' })], say('All is well.'));
  expect(await run()).toEqual({ reported: true, blocked: false, lastIteration: 2 });

  expect(stored.session.conversationTrace?.at(-1)).toEqual({
    role: 'model',
    parts: [{ text: 'All is well.' }],
  });
  expect(stored.messages).toMatchObject([
    { role: 'system', actionName: 'assistant_v2_text', actionArgs: { iteration: 1 }, text: 'Let me see.' },
    { role: 'model', text: 'All is well.' },
  ]);
  const usage = sinkEvents.filter(event => event.kind === 'llm_usage');
  // The count of messages rises from 1 to 3 because the model's call and the result of the tool
  // have joined the conversation before the second request.
  expect(usage).toMatchObject([
    { callKind: 'agent_step', chosenActions: [{ toolName: 'screenshot', intent: 'Look' }], messageCount: 1 },
    { lastToolResults: [{ toolName: 'screenshot', status: 'ok' }], tokenCount: 15, messageCount: 3 },
  ]);
  // Whoever stores the whole session afterwards must not bring the old count back.
  expect([agent.tokenCount, session.lastTokenCount, stored.session.lastTokenCount]).toEqual([15, 15, 15]);
});

test('an answer while children are at work is not the last word', async () => {
  const { agent, run, script, stored } = newLoopAgent();
  // Children that are at work for good keep the first answer from ending the loop. The second turn
  // is a tool call, so both iterations are used up and the step limit has the last word.
  agent.hasBackgroundWork = () => true;
  agent.waitForBackgroundWork = async () => {
    agent.conversationTrace.push({ role: 'user', parts: [{ text: 'A child has finished.' }] });
  };
  script(say('The children are on it.'), look());
  expect(await run({ maxIterations: 2 })).toMatchObject({ blocked: false, lastIteration: 2 });
  expect(agent.runState.getLastEndKind()).toBe('max_iterations');
  expect(stored.messages.map(({ text }) => text)).toEqual([
    'The children are on it.',
    expect.stringContaining('step limit of 2 reached'),
  ]);
});

test('a silent model is shown the page twice; one that never began is not', async () => {
  const begun = newLoopAgent();
  // After one tool call the empty text is silence number 1 and the control characters are number
  // 2, and each earns a nudge. The fourth answer has words and ends the run, hence lastIteration
  // 4.
  begun.script(look(), say(''), say('\u0000<ctrl46>'), say('Sorry, here I am.'));
  expect(await begun.run()).toMatchObject({ reported: true, lastIteration: 4 });
  const nudges = begun.agent.conversationTrace.filter(
    ({ parts: [part] }) => part && 'text' in part && part.text.startsWith('You stopped without responding.'),
  );
  // Two parts each: the words of the nudge and the picture of the page.
  expect(nudges.map(({ parts }) => parts.length)).toEqual([2, 2]);

  const silent = newLoopAgent();
  // Without any tool call before it, the first empty answer already ends the run.
  silent.script(say(''));
  expect(await silent.run()).toMatchObject({ reported: true, lastIteration: 1 });
  expect(silent.stored.messages).toMatchObject([
    { text: expect.stringMatching(/^Model returned an empty response and could not start\./) },
  ]);
});

const NO_MORE_TO_DO = { decision: 'keep_block', reason: 'wrap_up', progress: null } as const;

test.each([
  { name: 'who is told to wrap up may report', last: say('Two things are broken.'), end: { blocked: false } },
  {
    name: 'who has got on until the last limit may report, too',
    outcome: { decision: 'continue', progress: null } as const,
    work: 3,
    last: say('Two things are broken.'),
    end: { blocked: false },
  },
  {
    name: 'who goes on all the same is stopped',
    last: look(),
    end: { blocked: true, blockKind: 'backstop' },
  },
])('$name', async ({ last, end, work = 1, outcome = NO_MORE_TO_DO }) => {
  let now = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => now);
  // Every tool call costs 13 minutes on the mocked clock, so a row with work: 3 has spent 39
  // minutes before its last answer is first given.
  const { agent, run, script } = newLoopAgent(() => {
    now += 13 * 60_000;
    return {};
  });
  const evaluate = async () => ({ action: 'continue' }) as const;
  const supervisorService = { evaluate, evaluateLoopBreaker: async () => outcome };
  Object.assign(agent.baseDeps, { supervisorService });
  // The script holds 16 or 18 answers, fewer than the 20 iterations allowed, so the step limit
  // cannot be what ends the run.
  script(...Array.from({ length: work }, look), ...Array.from({ length: 15 }, () => last));
  expect(await run({ maxIterations: 20 })).toMatchObject(end);
  expect(JSON.stringify(agent.conversationTrace)).toContain('finish with your report');
});

test.each([
  { work: 'fruitless', result: {}, end: { blocked: true, blockKind: 'backstop' } },
  { work: 'fruitful', result: { finding: 'The total is wrong' }, end: { blocked: false } },
  { work: 'the children’s', result: { isMetaTool: true }, end: { blocked: false } },
])('twenty minutes of $work work end a run without a judge: $end.blocked', async ({ result, end }) => {
  let now = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => now);
  const { run, script } = newLoopAgent(() => {
    now += 20 * 60_000;
    return result;
  });
  // One call uses up all twenty minutes. A fruitless one blocks the run before "Done." is heard; a
  // finding or the result of a meta tool lets it be heard.
  script(look(), say('Done.'));
  expect(await run()).toMatchObject(end);
});
