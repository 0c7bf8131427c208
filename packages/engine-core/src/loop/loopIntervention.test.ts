/*
 * Runs whole agent loops on scripted model answers and checks how each ends once the loop detector
 * steps in: with a block, a judge's extension, a warning or a salvaged report. Low thresholds in
 * the session config bring the detector in after a few calls. The stored messages show which calls
 * were carried out, and the tool responses show what the model was told of each.
 */
import type { LoopDetectorConfig } from '@zorvanta/shared-types';
import { beforeEach, expect, test, vi } from 'vitest';
import { observed } from '../actions/observed.fixture.ts';
import type { EnvState } from '../contracts/browserService.ts';
import { callTool, say } from '../runtime/runtime.fixture.ts';
import { newLoopAgent } from './loop.fixture.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

const click = (ref = 'e1') => callTool('click_at', { ref });

/** Each click leaves a message, so the stored messages tell which results were used. */
function newClicker(limits: LoopDetectorConfig, pageAfter?: (click: number) => Partial<EnvState>) {
  // Counts executed calls, whatever their tool, so a skipped call uses up no number.
  let steps = 0;
  const clicker = newLoopAgent(() => ({
    message: { id: `m${++steps}`, sessionId: 's1', role: 'model', timestamp: 1, text: `Click ${steps}` },
    ...(pageAfter && observed(pageAfter(steps))),
  }));
  clicker.session.config.loopDetector = limits;
  return { ...clicker, messages: () => clicker.stored.messages.map(({ text }) => text) };
}

test('a loop that is blocked ends with a reason for the user and a result for every call', async () => {
  const { agent, run, script, toolResponses, messages, stored } = newClicker({ forceBlockThreshold: 2 });
  // With a threshold of 2 the second click is carried out and then blocked. The third never runs,
  // yet it gets an answer, and there is no "Click 3" among the messages.
  script([...click(), ...click(), ...click()]);
  const result = await run();
  expect(result).toMatchObject({ reported: true, blocked: true, blockKind: 'loop' });
  expect(agent.runState.getLastEndKind()).toBe('loop_block');
  expect(toolResponses()).toMatchObject([
    { name: 'click_at', response: { status: 'ok' } },
    { name: 'click_at', response: { status: 'ok', loopWarning: result.blockedReason } },
    { name: 'click_at', response: { status: 'skipped', reason: 'execution stopped' } },
  ]);
  expect(messages()).toEqual([
    'Click 1',
    'Click 2',
    expect.stringMatching(/^Stopped .*the same action was repeated/),
  ]);
  // The stop message names the blocked call and its mechanism, and gives the user the same reason
  // as the result.
  expect(stored.messages.at(-1)).toMatchObject({
    actionName: 'exploration_blocked',
    actionArgs: {
      attempted: 'Last of all "click_at" (repeated action)',
      obstacle: result.blockedReason,
    },
  });
});

test('a model that sends nothing but broken calls is told so, and stopped at the fifth', async () => {
  const { agent, run, script, toolResponses } = newLoopAgent();
  const handleToolCall = vi.spyOn(agent, 'handleToolCall');
  const broken = click().map(call => ({ ...call, input: '{"ref":' }));
  // Six answers and six iterations are allowed, so an end at the fifth comes from the block and
  // not from a lack of either.
  script(...Array(6).fill(broken));
  expect(await run({ maxIterations: 6 })).toMatchObject({ blockKind: 'loop', lastIteration: 5 });
  // Broken calls count towards the loop although none is carried out.
  expect(handleToolCall).not.toHaveBeenCalled();
  expect(toolResponses()[3]?.response.error).toContain('not valid JSON');
});

test('a judge who sees what the action led to can let its result stand', async () => {
  const { agent, run, script, messages } = newClicker(
    { structuralNoProgressForceBlockThreshold: 2 },
    click => ({ screenshot: `after click ${click}`, aiSnapshot: '- heading "Shop"' }),
  );
  // The judge agrees only to the picture taken after the third click. Given an earlier one it
  // would keep the block, and "Done." would never be reached.
  agent.baseDeps.supervisorService = {
    evaluate: async () => ({ action: 'continue' }),
    evaluateLoopBreaker: async (_log, _task, screenshot) =>
      screenshot === 'after click 3'
        ? { decision: 'continue', progress: null }
        : { decision: 'keep_block', reason: 'block', progress: null },
  };
  // The targets differ while the outline stays the same, so it is the lack of anything new that
  // counts here, not a repeated action.
  script(click('e1'), click('e2'), click('e3'), say('Done.'));
  expect(await run()).toMatchObject({ blocked: false });
  expect(messages()).toEqual(['Click 1', 'Click 2', 'Click 3', 'Done.']);
});

test('a warning stands beside the result, and the agent reads it before it does anything else', async () => {
  const { run, script, messages, toolResponses } = newClicker({ warnThreshold: 2, forceBlockThreshold: 3 });
  // The second click brings the warning and the third is skipped; if carried out, it would reach
  // the block threshold of 3. "Click 3" is therefore the message of the `finish` call, which the
  // stub answers like a click.
  script([...click(), ...click(), ...click(), ...callTool('finish', {})], say('Done.'));
  expect(await run()).toMatchObject({ blocked: false });
  expect(messages()).toEqual(['Click 1', 'Click 2', 'Click 3', 'Done.']);
  expect(toolResponses().map(({ response }) => response)).toEqual([
    { status: 'ok' },
    { status: 'ok', loopWarning: expect.stringContaining('had no effect') },
    { status: 'skipped', reason: expect.stringContaining('loopWarning') },
    { status: 'ok' },
  ]);
});

test('a discovery run that repeats a script ends with what the page shows', async () => {
  const { agent, session, run, script, stored, toolResponses } = newLoopAgent();
  // One call is enough for a warning, which the recovery policy turns into an end of the run.
  session.config.loopDetector = { warnThreshold: 1 };
  script(callTool('run_js', { code: 'document.title' }));
  const result = await run({ runJsLoopRecoveryPolicy: 'partial_sitemap_salvage' });
  expect(result).toMatchObject({ reported: true, blocked: false });
  const { text } = stored.messages.at(-1) ?? {};
  expect(text).toContain('\nCaptured page: https://shop.test/.\nVisible controls left as navigation gaps: ');
  // The closing text is both stored for the user and added to the trace, and the call's own
  // response is replaced by the suppressed one.
  expect(agent.conversationTrace.at(-1)).toEqual({ role: 'model', parts: [{ text }] });
  expect(toolResponses()).toMatchObject([{ response: { errorClass: 'RepeatedRunJsSuppressed' } }]);
});
