import { beforeEach, expect, test, vi } from 'vitest';
import type { ToolCallContext } from '../contracts/loop.ts';
import { callTool, say } from '../runtime/runtime.fixture.ts';
import { newLoopAgent } from './loop.fixture.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

const click = (ref: string) => callTool('click_at', { ref });
const threeClicks = () => [...click('e1'), ...click('e2'), ...click('e3')];

test('a stop between calls, and a tool that throws, leave one result for every call', async () => {
  const stopped = newLoopAgent(({ args }) => {
    if (args.ref === 'e2') void stopped.agent.stop('user_stopped');
    return {};
  });
  stopped.script(threeClicks());
  await expect(stopped.run()).rejects.toThrow('cancelled');
  expect(stopped.toolResponses().map(({ response }) => response)).toEqual([
    { status: 'ok' },
    { status: 'ok' },
    { status: 'skipped', reason: 'execution stopped' },
  ]);

  const throwing = newLoopAgent(({ args }) => {
    if (args.ref === 'e2') throw new Error('The site asks for a captcha');
    return {};
  });
  throwing.script(threeClicks());
  await expect(throwing.run()).rejects.toThrow('captcha');
  expect(throwing.toolResponses().map(({ response }) => response.status)).toEqual([
    'ok',
    'interrupted',
    'skipped',
  ]);
  expect(throwing.agent.currentLoopProgressState()).toBeNull();
});

test('a call that the supervisor has forbidden is refused, and counts as a step', async () => {
  const steps: number[] = [];
  const { agent, run, script, toolResponses } = newLoopAgent((_call, { stepIndex }) => {
    steps.push(stepIndex);
    return {};
  });
  agent.onIterationStart = async (_trace, _session, iteration) => {
    if (iteration === 2) agent.loopGuards.steeringVeto.recordRedirect('Use the search field.');
  };
  script(click('e1'), [...click('e1'), ...click('e2')], say('Done.'));
  await run();
  expect(steps).toEqual([1, 3]);
  expect(toolResponses().map(({ response }) => response.status)).toEqual(['ok', 'supervisor_veto', 'ok']);
});

test('a verdict that waits is carried out after the calls, and the next turn goes on', async () => {
  const { agent, run, script } = newLoopAgent(() => {
    agent.loopGuards.resolvedSupervisorVerdict = { action: 'block', reason: 'The button is dead' };
    return {};
  });
  script(click('e1'), say('Not asked any more.'));
  expect(await run()).toMatchObject({
    blocked: true,
    blockKind: 'supervisor',
    blockedReason: 'The button is dead',
  });
  expect(agent.getLastEndKind()).toBe('supervisor_halted');
  script(say('Another way, then.'));
  expect(await run()).toMatchObject({ reported: true, blocked: false });
});

test.each([
  { response: { status: 'ok' }, expected: { blocked: false }, endKind: 'completed' },
  {
    response: { status: 'awaiting_user_guidance' },
    expected: { blocked: true, blockKind: 'agent', blockedReason: 'Agent reported it was blocked' },
    endKind: 'agent_blocked',
  },
  {
    response: { status: 'awaiting_user_guidance', obstacle: 'No account' },
    expected: { blocked: true, blockKind: 'agent', blockedReason: 'No account' },
    endKind: 'agent_blocked',
  },
])('a finished result with $response ends the loop as $endKind', async ({ response, expected, endKind }) => {
  const { agent, run, script, requests } = newLoopAgent(() => ({ response, done: true, isMetaTool: true }));
  script(callTool('assistant_v2_report', {}));
  expect(await run()).toMatchObject({ reported: true, lastIteration: 1, ...expected });
  expect(agent.getLastEndKind()).toBe(endKind);
  expect(requests).toHaveLength(1);
});

test('on a phone only the last of several actions in a row has to show the screen', async () => {
  const contexts: ToolCallContext[] = [];
  const { run, script } = newLoopAgent((_call, context) => {
    contexts.push(context);
    return {};
  });
  const tap = (x: number) => callTool('mobile_tap', { x, y: 10 });
  script([...tap(100), ...tap(500), ...callTool('mobile_screenshot', {})], say('Done.'));
  await run({ isMobile: true });
  expect(contexts.map(({ callIndex, skipScreenshotSet }) => skipScreenshotSet.has(callIndex))).toEqual([
    true,
    false,
    false,
  ]);
});
