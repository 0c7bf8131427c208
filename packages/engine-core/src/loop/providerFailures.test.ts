/*
 * Runs the agent against a scripted model server, once for each pair of provider and failure, and
 * checks that the conversation stays usable. One server is started for the whole file, and each
 * test gives it a new list of answers to hand out in order. The model clients are real but fetch
 * through that server, while the browser and the tool calls are stubbed. After the failure the
 * same session is continued with every provider in turn, so whatever the failure left in the
 * history has to suit them all.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import {
  type Answer,
  callTool,
  callWithBrokenArguments,
  controlCharacters,
  cutOff,
  emptyAnswer,
  fail,
  fetchThroughStand,
  inOrder,
  invalidJson,
  refuseImage,
  type ScriptedModel,
  STAND_KEY,
  say,
  startScriptedModel,
  together,
  withOneId,
} from '../../../../tests/stand/model/index.ts';
import type { EnvState } from '../contracts/browserService.ts';
import { createModel } from '../llm/modelFactory.ts';
import { newSmallAgent } from '../runtime/runtime.fixture.ts';

let stand: ScriptedModel;
beforeAll(async () => {
  stand = await startScriptedModel({ scenario: () => say('') });
});
afterAll(() => stand.close());
const startTimer = globalThis.setTimeout;
beforeEach(() => {
  // Failed requests are repeated after two seconds and more. The shorter times are those of the connection.
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(((done: () => void, time = 0, ...rest: []) =>
    startTimer(done, time < 2000 ? time : time / 100, ...rest)) as typeof setTimeout);
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
const page: EnvState = { screenshot: PIXEL, url: 'https://shop.test/', aiSnapshot: '- heading "Shop"' };

const modelOf = (id: string) =>
  createModel(
    id,
    { google: STAND_KEY, anthropic: STAND_KEY, openai: STAND_KEY },
    { fetch: fetchThroughStand(stand.url) },
  );
const PROVIDERS = ['google:gemini-3-flash-preview', 'anthropic:claude-sonnet-4-6', 'openai:gpt-4.1'];

const look = callTool('navigate', { url: 'https://shop.test/' });
const again = { retryAfterSeconds: 0 };
const times = (count: number, answer: Answer): Answer[] => Array(count).fill(answer);
const GAVE_UP =
  'Model returned empty responses after 1 action(s). This may be caused by rate limiting or a temporary API issue. You can retry by sending another message.';

/**
 * `calls` counts the tool calls that reach the agent, so broken arguments add none to the first
 * look. `last` is the last stored message, or 'error' when sending rejects. The service that stays
 * down needs eight failures: the first attempt and the seven retries of a running turn.
 */
const failures: { name: string; answers: Answer[]; calls: number; last: string }[] = [
  {
    name: 'a busy, a broken and a slow service',
    answers: [look, fail(429, again), fail(500, again), fail(504, again), say('Done.')],
    calls: 1,
    last: 'Done.',
  },
  {
    name: 'a service that stays down',
    answers: [look, ...times(8, fail(500, again))],
    calls: 1,
    last: 'error',
  },
  {
    name: 'an answer that is no JSON',
    answers: [look, invalidJson(), say('Done.')],
    calls: 1,
    last: 'Done.',
  },
  { name: 'an answer cut off', answers: [look, cutOff(), say('Done.')], calls: 1, last: 'Done.' },
  { name: 'empty answers', answers: [look, ...times(3, emptyAnswer())], calls: 1, last: GAVE_UP },
  { name: 'control characters', answers: [look, ...times(3, controlCharacters())], calls: 1, last: GAVE_UP },
  {
    name: 'broken arguments',
    answers: [look, callWithBrokenArguments('navigate'), say('Done.')],
    calls: 1,
    last: 'Done.',
  },
  {
    name: 'two calls with one id',
    answers: [withOneId(together(look, look)), say('Done.')],
    calls: 2,
    last: 'Done.',
  },
  { name: 'a refused image', answers: [look, refuseImage(), say('Done.')], calls: 1, last: 'Done.' },
];

test.each(PROVIDERS.flatMap(provider => failures.map(failure => ({ provider, ...failure }))))(
  '$provider: after $name the chat goes on, whoever answers next',
  async ({ provider, answers, calls, last }) => {
    const { agent, session, stored } = newSmallAgent({
      deps: {
        model: modelOf(provider),
        computerUseService: { invoke: async () => page, async cleanupSession() {} },
      },
    });
    // The result carries a picture, so the request after the look has an image in it that the
    // model can refuse.
    const handleToolCall = vi.spyOn(agent, 'handleToolCall').mockImplementation(async () => ({
      response: { status: 'ok', url: page.url, pageSnapshot: page.aiSnapshot },
      parts: [{ inlineData: { mimeType: 'image/png', data: PIXEL } }],
    }));
    stand.play(inOrder(...answers));
    const end = await agent.sendMessage(session, 'Look at the shop').then(
      () => stored.messages.at(-1)?.text,
      () => 'error',
    );
    expect(end).toBe(last);
    expect(handleToolCall).toHaveBeenCalledTimes(calls);

    // The provider that has just failed is among them. The session is not renewed between rounds,
    // so each provider also reads the tool calls that the ones before it left behind.
    for (const next of PROVIDERS) {
      agent.baseDeps.model = modelOf(next);
      stand.play(inOrder(look, say('Going on.')));
      await agent.sendMessage(session, 'Go on');
      expect(stored.messages.at(-1)?.text).toBe('Going on.');
      // One request is answered with the look and one with the text; a third, such as a retry,
      // would fail the test too.
      expect(stand.requests.map(request => request.refusal)).toEqual([undefined, undefined]);
    }
  },
);
