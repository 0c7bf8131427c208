/*
 * Checks the shared runtime through a small agent whose model answers from a script. Most tests
 * queue answers, send a message or call a collaborator directly, then compare what reached the
 * browser, the store, the sink and the model. They cover whole turns, stops and repairs of the
 * conversation, and also the defaults that the constructor sets, the reading of documents and the
 * facts kept per turn.
 */
import type { TraceEntry } from '@zorvanta/shared-types';
import { beforeEach, expect, test, vi } from 'vitest';
import type { AgentSessionEvents } from '../contracts/runtime.ts';
import { fakeModel, modelAnswer } from '../llm/fakeModel.fixture.ts';
import { callTool, newSmallAgent, SmallAgent, say } from './runtime.fixture.ts';
import { sourceDocumentLlm } from './sourceDocument.ts';

beforeEach(() => {
  // Keeps the output quiet and records the calls as well; the first test searches the recorded log
  // lines for the password.
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

/**
 * Makes new answers for each agent. The three calls cost three model requests, and the typed text
 * is the password that must not turn up elsewhere.
 */
const signIn = () => [
  callTool('navigate', { url: 'https://shop.test/login' }),
  callTool('type_text_at', { ref: 'e1', text: 'hunter2' }),
  callTool('finish', { summary: 'Signed in' }),
];

test('a turn navigates, types and ends, and what it says of itself holds no password', async () => {
  const { agent, session, stored, script, sinkEvents, browserActions, requests } = newSmallAgent();
  const statuses: AgentSessionEvents['session:status-changed'][] = [];
  agent.on('session:status-changed', event => statuses.push(event));
  script(...signIn());
  await agent.sendMessage(session, 'Sign in');

  // Navigation has no text and shows its action name, while typing shows its text. The browser
  // must get the real password, although the records checked below must not hold it.
  expect(browserActions.map(({ action, args }) => args.text ?? action)).toEqual(['navigate', 'hunter2']);
  expect(requests).toHaveLength(3);
  expect(statuses.map(({ status }) => status)).toEqual(['running', 'idle']);
  expect(agent.runState.getLastEndKind()).toBe('completed');
  expect(stored.session.conversationTrace).toEqual(agent.conversationTrace);
  expect(stored.messages.map(({ actionName }) => actionName)).toEqual(['navigate', 'type_text_at']);

  const toolCalls = sinkEvents.filter(event => event.kind === 'tool_call');
  expect(toolCalls.map(event => 'toolName' in event && event.toolName)).toEqual(['navigate', 'type_text_at']);
  expect(sinkEvents.filter(event => event.kind === 'llm_usage')).toHaveLength(3);
  const logLines = vi.mocked(console.log).mock.calls;
  // With no log lines at all, the search for the password below would pass without proving
  // anything about the log.
  expect(logLines.length).toBeGreaterThan(0);
  expect(JSON.stringify([sinkEvents, stored.messages, logLines])).not.toContain('hunter2');
});

test('a stop at any moment ends the turn, and the next one goes on', async () => {
  const moments: string[] = [];
  // A first, undisturbed run collects the name of every moment at which the loop below will then
  // stop a fresh agent. The lower bound keeps that loop from passing with hardly anything to try.
  const whole = newSmallAgent({ atMoment: name => moments.push(name) });
  whole.script(...signIn());
  await whole.agent.sendMessage(whole.session, 'Sign in');
  expect(moments.length).toBeGreaterThan(12);

  for (const [index, name] of moments.entries()) {
    let count = 0;
    let stopped: Promise<void> | undefined;
    const { agent, session, script, requests } = newSmallAgent({
      atMoment: () => {
        // The counter equals the index just once: for index 3, the calls numbered 0 to 2 pass and
        // the next one stops the agent. The following turn counts on from there and is not
        // stopped.
        if (count++ === index) stopped = agent.stop('user_stopped');
      },
    });
    script(...signIn());
    await agent.sendMessage(session, 'Sign in');
    // The hook does not wait for the stop, so its promise is kept and awaited here before the
    // state is checked.
    await stopped;
    const when = `stopped at ${index} (${name})`;
    expect([agent.isRunning, agent.runState.getLastEndKind()], when).toEqual([false, 'user_stopped']);

    // How many requests the stopped turn made depends on the moment, so only the difference is
    // compared: one for the navigation and one for the closing words.
    const before = requests.length;
    script(callTool('navigate', { url: 'https://shop.test/cart' }), say('The cart is empty.'));
    await agent.sendMessage(session, 'Look into the cart');
    expect([requests.length - before, agent.runState.getLastEndKind()], when).toEqual([2, 'completed']);
  }
});

test('a conversation that a crash cut short is repaired once, when it is loaded', async () => {
  const { agent, session, stored } = newSmallAgent();
  const call = (id: string) => ({ functionCall: { name: 'navigate', args: {}, id } });
  // Both calls lack a response. The repair must append a single user entry that answers `a` and
  // `b` in their order, and must store the result.
  const cutShort: TraceEntry[] = [
    { role: 'user', parts: [{ text: 'Go' }] },
    { role: 'model', parts: [call('a'), call('b')] },
  ];
  stored.session.conversationTrace = cutShort;
  const trace = await agent.ensureConversationTraceLoaded(session);
  const interrupted = (id: string) => ({
    functionResponse: { name: 'navigate', id, response: { status: 'interrupted' } },
  });
  expect(trace).toMatchObject([...cutShort, { role: 'user', parts: [interrupted('a'), interrupted('b')] }]);
  expect(stored.session.conversationTrace).toEqual(trace);

  // The store is emptied to show that the second call does not read it again: `toBe` asks for the
  // very same array.
  stored.session.conversationTrace = [];
  expect(await agent.ensureConversationTraceLoaded(session)).toBe(trace);
});

test('without a browser service there is nothing to act with, and a child has no periodic supervisor', () => {
  const { agent } = newSmallAgent();
  expect([agent.browserActionExecutor !== null, agent.mobileActionExecutor]).toEqual([true, null]);
  expect(agent.supervisorEnabled).toBe(true);

  // Taking the service out by destructuring leaves its key absent, so the constructor builds no
  // browser executor. The mobile one is null in both agents, as it needs a mobile service too.
  const { computerUseService: _none, ...deps } = agent.baseDeps;
  const child = new SmallAgent('s1:c1', { ...deps, spawnedByCoordinator: true });
  expect([child.browserActionExecutor, child.mobileActionExecutor, child.supervisorEnabled]).toEqual([
    null,
    null,
    false,
  ]);
});

test('a document is read by the model of the session, and counted for it', async () => {
  const { agent, script, requests, sinkEvents } = newSmallAgent();
  script(say('Three test cases.'));
  const read = sourceDocumentLlm(agent);
  expect(await read('What is in here?', { data: 'UERG', mediaType: 'application/pdf' })).toBe(
    'Three test cases.',
  );
  expect(requests[0].prompt).toMatchObject([
    {
      role: 'user',
      content: [
        { type: 'text', text: 'What is in here?' },
        { type: 'file', data: 'UERG', mediaType: 'application/pdf' },
      ],
    },
  ]);
  expect(sinkEvents).toMatchObject([{ kind: 'llm_usage', callKind: 'auxiliary', keySource: 'managed' }]);

  script(say('€30'));
  // Plain text is encoded for the call but must reach the model decoded, as a text part, whereas
  // the PDF above went on as a file part with its data unchanged.
  await read('What does it cost?', { data: btoa('Lamp;30'), mediaType: 'text/plain' });
  const asked = ['What does it cost?', 'Lamp;30'].map(text => ({ type: 'text', text }));
  expect(requests[1].prompt).toMatchObject([{ role: 'user', content: asked }]);
});

test('half a document is not taken for the whole one, nor silence for an empty one', async () => {
  const answers = ['{"lineItems": [{"description": "Lamp"}', ''].map(text =>
    modelAnswer([{ type: 'text' as const, text }]),
  );
  // Both answers end for reasons of length and are handed out in order. The first has some text,
  // which comes back with a notice that it is only the beginning; the second is empty and must be
  // rejected.
  const model = fakeModel(async () => ({
    ...answers.shift()!,
    finishReason: { unified: 'length', raw: 'length' },
  }));
  const { agent } = newSmallAgent({ deps: { model } });
  const file = { data: 'UERG', mediaType: 'application/pdf' };
  expect(await sourceDocumentLlm(agent)('Read it', file)).toMatch(/only its beginning follows.*Lamp/s);
  await expect(sourceDocumentLlm(agent)('Read it', file)).rejects.toThrow('no answer');
});

test('a fact is recorded once, a milestone once a turn', () => {
  const { agent } = newSmallAgent();
  const milestones: string[] = [];
  agent.on('benchmark:milestone', ({ phase, source }) => milestones.push(`${source} ${phase}`));
  const fact = { kind: 'wrong_start_state', provenance: 'runtime_observed', confidence: 'high' } as const;
  // The three facts differ only in their URL, so the second `/a` is dropped and the first keeps
  // its place.
  for (const url of ['/a', '/b', '/a']) agent.turnFacts.recordRuntimeRevealedFact({ ...fact, data: { url } });
  expect(agent.turnFacts.getRuntimeRevealedFacts().map(({ data }) => data?.url)).toEqual(['/a', '/b']);

  for (const _turn of [1, 2]) {
    // beginRun clears the milestones, which is why the same phase is announced again in the second
    // turn but not twice within one.
    agent.beginRun();
    agent.turnFacts.recordStartupMilestone('context_loaded', {});
    agent.turnFacts.recordStartupMilestone('context_loaded', {});
    agent.endRun();
  }
  expect(milestones).toEqual(['SmallAgent context_loaded', 'SmallAgent context_loaded']);
});

test('every agent has a judge, who asks its model', async () => {
  const { agent, script } = newSmallAgent();
  // The key has to be absent and not merely undefined: the constructor spreads the given
  // dependencies over its default judge, so an undefined value would replace it.
  const { supervisorService: _none, ...deps } = agent.baseDeps;
  script(say('BLOCK The button is dead'));
  const { supervisorService } = new SmallAgent('s2', deps).baseDeps;
  expect(await supervisorService?.evaluate([], 'Test the shop')).toMatchObject({
    action: 'block',
    reason: 'The button is dead',
  });
});
