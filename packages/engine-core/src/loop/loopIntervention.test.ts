import { beforeEach, expect, test, vi } from 'vitest';
import { callTool, say } from '../runtime/runtime.fixture.ts';
import { newLoopAgent } from './loop.fixture.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

const click = () => callTool('click_at', { ref: 'e1' });

/** Each click leaves a message, so the stored messages tell which results were used. */
function newClicker(limits: { warnThreshold?: number; forceBlockThreshold?: number }) {
  let steps = 0;
  const clicker = newLoopAgent(() => ({
    message: { id: `m${++steps}`, sessionId: 's1', role: 'model', timestamp: 1, text: `Click ${steps}` },
    screenshotBase64: `after click ${steps}`,
  }));
  clicker.session.config.loopDetector = limits;
  return { ...clicker, messages: () => clicker.stored.messages.map(({ text }) => text) };
}

test('a loop that is blocked ends with a reason for the user and a result for every call', async () => {
  const { agent, run, script, toolResponses, messages, stored } = newClicker({ forceBlockThreshold: 2 });
  script([...click(), ...click(), ...click()]);
  const result = await run();
  expect(result).toMatchObject({ reported: true, blocked: true, blockKind: 'loop' });
  expect(agent.getLastEndKind()).toBe('loop_block');
  expect(toolResponses()).toMatchObject([
    { name: 'click_at', response: { status: 'ok' } },
    { name: 'exploration_blocked', response: { status: 'awaiting_user_guidance' } },
    { name: 'click_at', response: { status: 'skipped', reason: 'execution stopped' } },
  ]);
  expect(messages()).toEqual(['Click 1', expect.stringMatching(/^Stopped .*the same action was repeated/)]);
  expect(stored.messages.at(-1)).toMatchObject({
    actionName: 'exploration_blocked',
    actionArgs: {
      attempted: 'Repeated "click_at" on the same target (repeated action)',
      obstacle: result.blockedReason,
    },
  });
});

test('a model that sends nothing but broken calls is told so, and stopped at the fifth', async () => {
  const { agent, run, script, toolResponses } = newLoopAgent();
  const handleToolCall = vi.spyOn(agent, 'handleToolCall');
  const broken = click().map(call => ({ ...call, input: '{"ref":' }));
  script(...Array(6).fill(broken));
  expect(await run({ maxIterations: 6 })).toMatchObject({ blockKind: 'loop', lastIteration: 5 });
  expect(handleToolCall).not.toHaveBeenCalled();
  expect(toolResponses()[3]?.response.error).toContain('not valid JSON');
});

test('a judge who sees what the action led to can let its result stand', async () => {
  const { agent, run, script, messages } = newClicker({ forceBlockThreshold: 2 });
  agent.consultLoopBreaker = async (_detector, _stop, { lastScreenshot }) => ({
    extend: lastScreenshot === 'after click 2',
  });
  script([...click(), ...click()], say('Done.'));
  expect(await run()).toMatchObject({ blocked: false });
  expect(messages()).toEqual(['Click 1', 'Click 2', 'Done.']);
});

test('a warning takes the place of the result, with the page as it is now', async () => {
  const { run, script, messages, toolResponses, requests } = newClicker({ warnThreshold: 2 });
  script([...click(), ...click()], say('Done.'));
  await run();
  expect(messages()).toEqual(['Click 1', 'Done.']);
  expect(toolResponses().at(-1)).toMatchObject({
    name: 'click_at',
    response: {
      url: 'https://shop.test/',
      status: 'error',
      metadata: { error: expect.stringContaining('Loop detected') },
    },
  });
  expect(requests.at(-1)?.prompt.at(-1)).toMatchObject({ role: 'user', content: [{ type: 'file' }] });
});

test('a discovery run that repeats a script ends with what the page shows', async () => {
  const { agent, session, run, script, stored, toolResponses } = newLoopAgent();
  session.config.loopDetector = { warnThreshold: 1 };
  script(callTool('run_js', { code: 'document.title' }));
  const result = await run({ runJsLoopRecoveryPolicy: 'partial_sitemap_salvage' });
  expect(result).toMatchObject({ reported: true, blocked: false });
  const { text } = stored.messages.at(-1) ?? {};
  expect(text).toContain('\nCaptured page: https://shop.test/.\nVisible controls left as navigation gaps: ');
  expect(agent.conversationTrace.at(-1)).toEqual({ role: 'model', parts: [{ text }] });
  expect(toolResponses()).toMatchObject([{ response: { errorClass: 'RepeatedRunJsSuppressed' } }]);
});
