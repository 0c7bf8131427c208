import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import {
  callTool,
  fetchThroughStand,
  HOME_SERVERS,
  type HomeServer,
  inOrder,
  type ScriptedModel,
  STAND_KEY,
  say,
  startScriptedModel,
  stoppedBy,
} from '../../../../tests/stand/model/index.ts';
import { createModel } from '../llm/modelFactory.ts';
import { newSmallAgent } from '../runtime/runtime.fixture.ts';

let stand: ScriptedModel;
beforeAll(async () => {
  stand = await startScriptedModel({ scenario: () => say('') });
});
afterAll(() => stand.close());
beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

/** An agent whose every action brings a picture and a page of 15,000 tokens. */
function newAgent(modelId: string, openaiBaseURL?: string) {
  const keys = { anthropic: STAND_KEY, openai: STAND_KEY, openaiBaseURL };
  const model = createModel(modelId, keys, { fetch: fetchThroughStand(stand.url) });
  const small = newSmallAgent({ deps: { model } });
  let pages = 0;
  vi.spyOn(small.agent, 'handleToolCall').mockImplementation(async (_call, { snapshotOnly }) => ({
    response: { status: 'ok', pageSnapshot: `Page ${++pages}\n${'- text "So it is"\n'.repeat(3500)}` },
    ...(!snapshotOnly && { parts: [{ inlineData: { mimeType: 'image/png', data: PIXEL } }] }),
  }));
  return small;
}

const look = (page: number) => callTool('navigate', { url: `https://shop.test/${page}` });

test.each(Object.keys(HOME_SERVERS) as HomeServer[])(
  'an agent works with a text-only model of 32,000 tokens on %s, and tells once that it sees nothing',
  async home => {
    const { agent, session, stored } = newAgent(`openai:small-${home}`, stand.homeURL(home));
    stand.play(inOrder(...[1, 2, 3, 4, 5].map(look), say('Done.')), { contextTokens: 32_000 });
    await agent.sendMessage(session, 'Look at the shop, please');
    const said = stored.messages.filter(({ role }) => role === 'model').map(({ text }) => text);
    expect(said).toEqual([expect.stringContaining('reads no pictures'), 'Done.']);
    // It still knows what it is to do, and the newest page.
    const [last] = stand.requests.slice(-1);
    const text = JSON.stringify(last?.conversation);
    for (const known of ['You test shops.', 'Look at the shop, please', 'Page 5'])
      expect(text).toContain(known);
  },
);

test('a photo that its provider refuses leaves the conversation, and nothing else does', async () => {
  const { agent, session, stored } = newAgent('anthropic:claude-sonnet-4-6');
  const pixel = Buffer.from(PIXEL, 'base64');
  const data = Buffer.concat([pixel, Buffer.alloc(4_500_000), pixel]).toString('base64');
  const _attachment = { name: 'photo.png', path: '/photo.png', sizeBytes: 4_500_000 };
  const trace = await agent.ensureConversationTraceLoaded(session);
  trace.push(
    { role: 'user', parts: [{ text: 'You test shops.' }] },
    { role: 'user', parts: [{ inlineData: { mimeType: 'image/png', data }, _attachment }] },
  );
  stand.play(inOrder(look(1), look(2), say('Done.')));
  await agent.sendMessage(session, 'What is on the photo?');
  expect(stored.messages.at(-1)?.text).toBe('Done.');
  expect(stand.requests.map(({ refusal }) => Boolean(refusal))).toEqual([true, false, false, false]);
  const parts = stand.requests.at(-1)?.conversation?.messages.flatMap(message => message.parts) ?? [];
  expect(parts.filter(({ kind }) => kind === 'image')).toHaveLength(1);
  expect(JSON.stringify(parts)).toContain('cannot read the file');
});

const WRITTEN = '<tool_call>{"name": "navigate", "arguments": {"url": "https://shop.test/"}}</tool_call>';

test.each([
  ['cut off', stoppedBy('length', say('I have seen')), 'greatest length'],
  ['used up by thinking', stoppedBy('length', say('')), 'greatest length'],
  ['stopped by a filter', stoppedBy('filter', say('')), 'stopped by a filter'],
  ['a call as text', say(WRITTEN), 'as text instead'],
])('an answer that is %s is not the last word, or tells why it is', async (_name, half, reason) => {
  const { agent, session, stored } = newAgent('anthropic:claude-sonnet-4-6');
  stand.play(inOrder(look(1), half, look(2), say('Done.')));
  await agent.sendMessage(session, 'Look at the shop');
  expect(stored.messages.at(-1)?.text).toBe('Done.');
  stand.play(inOrder(look(1), half, half, half, half));
  await agent.sendMessage(session, 'Look again');
  expect(stored.messages.at(-1)?.text).toContain(reason);
});
