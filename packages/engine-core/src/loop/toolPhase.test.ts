/*
 * Runs the agent loop on scripted model answers, with a tool handler from the test in place of
 * real tools, and checks what becomes of several calls in one answer. The handler sees only calls
 * that are really carried out, so what it collects shows which were held back or refused. What the
 * model gets to read is checked through the tool responses and the requests. A script has to be
 * set before the run that uses it, and one answer with several calls is a single list, joined by
 * spreading.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { ClickTarget } from '../contracts/browserService.ts';
import type { ToolCallContext } from '../contracts/loop.ts';
import { callTool, say } from '../runtime/runtime.fixture.ts';
import { newLoopAgent } from './loop.fixture.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

const click = (ref: string) => callTool('click_at', { ref });
const threeClicks = () => [...click('e1'), ...click('e2'), ...click('e3')];

// The stop is looked at only before the next call, so 'e2' still ends as 'ok', and 'e3' gets its
// 'skipped' result when the answers go into the conversation.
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

  // Here 'e2' has begun but brought no result, so it is marked 'interrupted' before the error goes
  // on to the caller. The results are added in a finally block, which is why the conversation is
  // complete although run rejects.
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
  expect(throwing.agent.loopGuards.currentLoopProgressState()).toBeNull();
});

// The step number goes up before the veto is asked. The refused click uses up step 2 without
// reaching the handler, so the handler sees 1 and 3.
test('a call that the supervisor has forbidden is refused, and counts as a step', async () => {
  const steps: number[] = [];
  const { agent, run, script, toolResponses } = newLoopAgent((_call, { stepIndex }) => {
    steps.push(stepIndex);
    return {};
  });
  agent.onIterationStart = async (_trace, _session, iteration) => {
    // The second answer repeats the click that was carried out in the first, and that repetition
    // is refused. The 'finish' after it still runs.
    if (iteration === 2) agent.loopGuards.steeringVeto.recordRedirect('Use the search field.');
  };
  script(click('e1'), [...click('e1'), ...callTool('finish', {})], say('Done.'));
  await run();
  expect(steps).toEqual([1, 3]);
  expect(toolResponses().map(({ response }) => response.status)).toEqual(['ok', 'supervisor_veto', 'ok']);
});

// Two ways of not taking place: an outright error, and a demand to look first, which comes from a
// meta tool. Both have to hold back the click behind them.
test.each([
  { response: { status: 'error', error: 'No city of that name' } },
  { response: { status: 'observation_required' }, isMetaTool: true },
])('after an action that did not take place, nothing else of the answer acts on the app', async refusal => {
  // Of the six calls three get here. The click and both reports are held back, whereas
  // 'screenshot' and 'finish' change nothing in the app and go on.
  const ran: string[] = [];
  const { run, script, toolResponses } = newLoopAgent(({ name }) => {
    ran.push(name);
    return name === 'type_text_at' ? refusal : {};
  });
  const type = callTool('type_text_at', { label: 'City', text: 'Rome' });
  script(
    [
      ...type,
      ...click('order'),
      ...callTool('signal_step', { stepIndex: 2 }),
      ...callTool('screenshot', {}),
      ...callTool('finish', {}),
      ...callTool('assistant_v2_report', {}),
    ],
    say('Done.'),
  );
  await run();
  // Its report would tell of an order that was never placed.
  expect(ran).toEqual(['type_text_at', 'screenshot', 'finish']);
  // The reason names the call that failed, not the click that was skipped, so that the model knows
  // what to put right.
  expect(toolResponses()[1]?.response).toEqual({
    status: 'skipped',
    reason: 'not carried out, because type_text_at before it in this answer did not take place',
  });
});

// 'City' fails, yet 'Name' is another field of the same form and runs. 'Street' would send the
// form with pressEnter, so it is held back, and from then on 'Note' is too, although it would only
// write.
test('after a field that was not found the others of the form are filled in, but nothing is sent', async () => {
  const ran: unknown[] = [];
  const { run, script } = newLoopAgent(({ args }) => {
    ran.push(args.label);
    return args.label === 'City' ? { response: { status: 'error', error: 'It fits 2 fields' } } : {};
  });
  const type = (label: string, more = {}) => callTool('type_text_at', { label, text: 'x', ...more });
  const sent = type('Street', { pressEnter: true });
  script([...type('City'), ...type('Name'), ...sent, ...type('Note')], say('Done.'));
  await run();
  expect(ran).toEqual(['City', 'Name']);
});

// The failed check has status 'ok' and only its error tells of the failure. The first
// 'signal_step' runs because nothing has been held back yet; the last one is skipped because the
// click before it was.
test('a check that fails keeps back actions, but no other checks', async () => {
  const { run, script, toolResponses } = newLoopAgent(({ name }) =>
    name === 'wait_for_element' ? { response: { status: 'ok', error: 'Not found' } } : {},
  );
  const check = (textContent: string) => callTool('wait_for_element', { textContent });
  const next = callTool('signal_step', { stepIndex: 2 });
  script([...check('1 entry'), ...next, ...check('2 entries'), ...click('delete'), ...next], say('Done.'));
  await run();
  const heldBack = expect.stringContaining('wait_for_element before it in this answer found nothing');
  expect(toolResponses().map(({ response }) => response.error ?? response.reason)).toEqual([
    'Not found',
    undefined,
    'Not found',
    heldBack,
    heldBack,
  ]);
});

// The verdict appears while the click runs but is applied only after the calls of the answer. It
// is taken out of the guards before that, so the second run does not meet it again.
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
  expect(agent.runState.getLastEndKind()).toBe('supervisor_halted');
  script(say('Another way, then.'));
  expect(await run()).toMatchObject({ reported: true, blocked: false });
});

// A result with done ends the loop in any case. Its status decides whether that counts as blocked,
// and a missing obstacle is replaced by a general reason.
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
  expect(agent.runState.getLastEndKind()).toBe(endKind);
  // One request means that the model was not asked again after the final result.
  expect(requests).toHaveLength(1);
});

// The first tap is followed by another action, so its picture can be left out. The second is
// followed by a call that only looks, which does not count as an action, so it keeps its picture.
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

// Five calls bring five pictures, taken by call index. The one after 'Name' is left out, as the
// form is still being filled in, and the equal ones of the click and the screenshot share one
// caption.
test('the model sees what each click opened, and a form when it is filled in', async () => {
  const pictures = ['found', 'name', 'saved', 'saved', 'city'];
  const { run, script, requests } = newLoopAgent(({ name }, { callIndex }) => ({
    response: {
      status: 'ok',
      ...(name === 'click_at' && { clickTarget: { accessibleName: 'Save' } as ClickTarget }),
    },
    parts: [{ inlineData: { mimeType: 'image/png', data: `iVBORw0KGgo${btoa(pictures[callIndex]!)}` } }],
  }));
  const type = (label: string, more = {}) => callTool('type_text_at', { label, text: 'lamp', ...more });
  const save = [...click('e1'), ...callTool('screenshot', {})];
  script([...type('Search', { pressEnter: true }), ...type('Name'), ...save, ...type('City')], say('Done.'));
  await run();
  // The last request is the one after the calls. Pictures are added to the conversation behind the
  // results, so they are its last message.
  expect(requests.at(-1)?.prompt.at(-1)?.content).toMatchObject([
    { text: 'After type_text_at "Search":' },
    { type: 'file' },
    { text: 'After click_at "Save", and still after screenshot:' },
    { type: 'file' },
    { text: 'After type_text_at "City":' },
    { type: 'file' },
  ]);
});

// Both outlines have the same address and the same four lines, only in opposite order. A
// comparison that ignored the order would find them equal and the model would lose the first one.
test('a list that one answer looks at and then sorts is read in both orders', async () => {
  const prices = ['€9', '€24', '€95', '€120'];
  const seen = [prices.toReversed(), prices].map(items =>
    items.map(item => `- listitem: ${item}`).join('\n'),
  );
  const { run, script, toolResponses } = newLoopAgent((_call, { callIndex }) => ({
    response: { url: '/', pageSnapshot: seen[callIndex] },
  }));
  script([...callTool('screenshot', {}), ...click('e1')], say('Done.'));
  await run();
  expect(toolResponses().map(({ response }) => response.pageSnapshot)).toEqual(seen);
});

// The refs differ at each visit and must not count as a difference. The first visit is cut down to
// its cart text, the third to the remark on what happened in between, and the last stays whole.
// The page at '/lamp' has another address and is left alone.
test('of a page that one answer opens several times, the model reads the last outline, and what was different', async () => {
  const page = (ref: string, cart: string) =>
    ['list:', 'link "Lamp"', 'link "Mug"', 'link "Vase"', 'link "Pot"', 'link "Pan"', `text: ${cart}`]
      .map(line => `- ${line} [ref=${ref}]`)
      .join('\n');
  const meanwhile = '[Between screenshots]\nnavigated to /';
  const seen = [
    page('e1', 'Cart 1'),
    '- text: Lamp',
    `${page('e2', 'Cart 2')}\n\n${meanwhile}`,
    page('e3', 'Cart 2'),
  ];
  const { run, script, toolResponses } = newLoopAgent((_call, { callIndex }) => ({
    response: { url: callIndex === 1 ? '/lamp' : '/', pageSnapshot: seen[callIndex] },
  }));
  const back = callTool('go_back', {});
  script([...back, ...click('e1'), ...back, ...back], say('Done.'));
  await run();
  expect(toolResponses().map(({ response }) => response.pageSnapshot)).toEqual([
    '[The page as it is shown further down, but]\n[with:]\n- text: Cart 1\n[without:]\n- text: Cart 2',
    '- text: Lamp',
    `[The page as it is shown further down]\n${meanwhile}`,
    seen[3],
  ]);
});

// A run id marks work on a saved plan, for which a verdict to wrap up is dropped. Without one the
// remark is written into the answer of the call, before the answers reach the conversation.
test.each([
  ['a plan', 'run_1', undefined],
  ['an exploration', undefined, expect.stringContaining('enough testing')],
])('only an exploration is told to wrap up: %s', async (_work, runId, supervisorRemark) => {
  const { agent, run, script, toolResponses } = newLoopAgent(() => {
    agent.loopGuards.resolvedSupervisorVerdict = { action: 'wrap_up', message: 'Report now.' };
    return {};
  });
  agent.activeRunIdForMessages = () => runId;
  script(callTool('screenshot', {}), say('Done.'));
  await run();
  expect(toolResponses()[0]?.response.supervisorRemark).toEqual(supervisorRemark);
});
