/*
 * Sends whole agents through a scripted model server, the stand, to see how they cope with small
 * contexts, refused pictures, answers that break off and models that are swapped. Each test builds
 * an agent with newAgent, gives the stand its answers and conditions through play, and sends a
 * message. It then compares what the user was told, in stored, with what the model was sent, in
 * stand.requests. The order matters: play has to come before sendMessage, which runs until the
 * agent has finished or failed.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import {
  type Conditions,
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
// One stand serves all tests, and each replaces this silent scenario through play. Tests that
// count requests rely on the list starting afresh with it.
beforeAll(async () => {
  stand = await startScriptedModel({ scenario: () => say('') });
});
afterAll(() => stand.close());
beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

/** None like its neighbours, which would be left out. */
const LINES = Array.from(
  { length: 2200 },
  (_, index) => `- ${['button', 'link', 'heading'][index % 3]} "${index}: so it is"`,
);

/** An agent whose every action brings a picture and a page of 15,000 tokens. */
function newAgent(modelId: string, openaiBaseURL?: string) {
  // All three providers get the same key, and the model's fetch leads to the stand, so a test can
  // choose any of them by the prefix of modelId.
  const keys = { google: STAND_KEY, anthropic: STAND_KEY, openai: STAND_KEY, openaiBaseURL };
  const model = createModel(modelId, keys, { fetch: fetchThroughStand(stand.url) });
  const small = newSmallAgent({ deps: { model } });
  // Numbers the pages, so that a test can tell the newest, such as "Page 5", from older ones whose
  // lines are otherwise the same.
  let pages = 0;
  vi.spyOn(small.agent, 'handleToolCall').mockImplementation(async (_call, { snapshotOnly }) => ({
    response: { status: 'ok', pageSnapshot: `Page ${++pages}\n${LINES.join('\n')}` },
    ...(!snapshotOnly && { parts: [{ inlineData: { mimeType: 'image/png', data: PIXEL } }] }),
  }));
  return small;
}

/**
 * A different address for each page keeps the calls from being repetitions of one another.
 */
const look = (page: number) => callTool('navigate', { url: `https://shop.test/${page}` });

test.each(Object.keys(HOME_SERVERS) as HomeServer[])(
  'an agent works with a text-only model of 32,000 tokens on %s, and tells once that it sees nothing',
  async home => {
    // The name of the server is part of the model's name because tellOfTextOnly remembers in a
    // module-wide set whom it has told of. With one name for all servers, only the first row would
    // see the message.
    const { agent, session, stored } = newAgent(`openai:small-${home}`, stand.homeURL(home));
    // Five pages of 15,000 tokens make 75,000, more than twice what the model reads, so the run
    // can succeed only if old pages are shortened on the way.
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
  // The file starts with a real PNG, and 4,500,000 zero bytes make it too large. In base64 that is
  // about 6,000,000 characters.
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
  // Three answers take four requests: the first is refused with the photo, the second repeats it
  // without. The later ones pass at once because the photo has also left the stored conversation.
  expect(stand.requests.map(({ refusal }) => Boolean(refusal))).toEqual([true, false, false, false]);
  const parts = stand.requests.at(-1)?.conversation?.messages.flatMap(message => message.parts) ?? [];
  // The one picture left is the newest screenshot. The older one has been pruned, and a note with
  // the name of the file stands where the photo was.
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
  // A single half answer is followed by a request to the model, after which the run goes on to its
  // proper end.
  stand.play(inOrder(look(1), half, look(2), say('Done.')));
  await agent.sendMessage(session, 'Look at the shop');
  expect(stored.messages.at(-1)?.text).toBe('Done.');
  // Here asking again does not help. The loop accepts a second half answer if it has words and
  // gives up at the third if it has none, so four are enough for every row.
  stand.play(inOrder(look(1), half, half, half, half));
  await agent.sendMessage(session, 'Look again');
  expect(stored.messages.at(-1)?.text).toContain(reason);
});

/**
 * Leaves out messages of the role system, among them the thoughts that an agent shows beside its
 * tool calls.
 */
const said = ({ stored }: ReturnType<typeof newAgent>): string[] =>
  stored.messages.filter(({ role }) => role === 'model').map(({ text = '' }) => text);

test.each<[number, HomeServer, Partial<Conditions>, RegExp]>([
  [4096, 'ollama', {}, /reads only 4,096 tokens .* OLLAMA_CONTEXT_LENGTH/],
  [4096, 'ollama', { isSilent: true }, /reads only 4,096 tokens/],
  [8192, 'ollama', {}, /reads only 8,192 tokens/],
  [8192, 'ollama', { isSilent: true }, /reads only 8,192 tokens/],
  [8192, 'llama.cpp', {}, /refuses .* tokens at once/],
  [8192, 'vllm', {}, /refuses .* tokens at once, and agents need 32,768/],
])(
  'with %s tokens on %s, %j, nobody hears a verdict, but what to set',
  async (contextTokens, home, more, words) => {
    const small = newAgent(`openai:home-${contextTokens}-${more.isSilent}`, stand.homeURL(home));
    // The first three requests would get a page each and the fourth a verdict. The run has to fail
    // before that verdict reaches the user.
    stand.play(
      ({ earlierRequests }) => (earlierRequests < 3 ? look(earlierRequests) : say('The cart was tested.')),
      {
        contextTokens,
        ...more,
      },
    );
    // The failure must come out of sendMessage as an error whose words name the limit, not as an
    // ordinary answer in the chat.
    await expect(small.agent.sendMessage(small.session, 'Test the cart')).rejects.toThrow(words);
    expect(said(small)).not.toContain('The cart was tested.');
  },
);

test.each<HomeServer>(['ollama', 'llama.cpp', 'lmstudio'])(
  'an agent for whom %s has too little room hears it with its first answer',
  async home => {
    const small = newAgent('openai:home', stand.homeURL(home));
    stand.play(() => say('The cart was tested.'), { contextTokens: 8192 });
    // The sentence has 50 characters with its space, so the request is 7,500 characters long.
    const request = 'Test the cart, and then all that follows from it. '.repeat(150);
    await expect(small.agent.sendMessage(small.session, request)).rejects.toThrow('reads only 8,192 tokens');
    // A single request shows that the run fails on the first answer, without asking again.
    expect(stand.requests).toHaveLength(1);
  },
);

test.each([{ isSilent: false }, { isSilent: true }])(
  'an agent works with the 32,768 tokens of Ollama, %j, and never without its task',
  async conditions => {
    const small = newAgent(`openai:home-${conditions.isSilent}`, stand.homeURL('ollama'));
    stand.play(
      conversation => {
        // The page number comes from the assistant turns that the request holds, not from the
        // number of requests, so a refused request that is sent again gets the same page. The
        // counts 0 to 5 give six pages, and 6 gives "Done."
        const pages = conversation.messages.filter(({ role }) => role === 'assistant').length;
        return pages < 6 ? look(pages) : say('Done.');
      },
      { contextTokens: 32_768, ...conditions },
    );
    await small.agent.sendMessage(small.session, 'Test the cart');
    expect(said(small).at(-1)).toBe('Done.');
    // Six pages of 15,000 tokens are far more than 32,768, so much has to be cut from the
    // conversation, but the task must still be in the last request.
    expect(JSON.stringify(stand.requests.at(-1)?.conversation)).toContain('Test the cart');
  },
);

// The number says how many requests the stand refuses on the way. In both rows the user sees
// nothing of it and hears only "Done."
test.each([
  ['anthropic:claude-sonnet-5-5', 0],
  ['anthropic:claude-sonnet-6', 1],
])('%s goes on after its old pages have been shortened', async (modelId, refusals) => {
  const small = newAgent(modelId);
  stand.play(inOrder(...[1, 2, 3, 4].map(look), say('Done.')));
  await small.agent.sendMessage(small.session, 'Look at the shop');
  expect(said(small)).toEqual(['Done.']);
  expect(stand.requests.filter(({ refusal }) => refusal)).toHaveLength(refusals);
});

test('half a call is not carried out', async () => {
  const small = newAgent('anthropic:claude-sonnet-4-6');
  const report = callTool('finish', { summary: 'All is well', verdict: 'except for the cart' });
  // The first report breaks off in the middle of its call and the second is whole. Of the three
  // calls only the page and the whole report may reach handleToolCall, which makes two.
  stand.play(inOrder(look(1), stoppedBy('length', report), report, say('Done.')));
  await small.agent.sendMessage(small.session, 'Look at the shop');
  expect(small.agent.handleToolCall).toHaveBeenCalledTimes(2);
});

test('a model that thinks for long gets room for its answer', async () => {
  const small = newAgent('google:gemini-3-pro');
  // With thinking set to 20,000, a limit that left no room beside it would cut answers off, and
  // the chat would hold more than "Done."
  stand.play(inOrder(look(1), look(2), look(3), say('Done.')), { thinking: 20_000 });
  await small.agent.sendMessage(small.session, 'Look at the shop');
  expect(said(small)).toEqual(['Done.']);
});

test('the chat says when another model answers than the chosen one', async () => {
  const small = newAgent('openai:gpt-5.4');
  // The stand offers only another model than the chosen one. Two requests are answered by it, yet
  // the exact list below allows a single notice, which names both models.
  stand.play(inOrder(look(1), say('Done.')), { offers: ['gpt-5.9'] });
  await small.agent.sendMessage(small.session, 'Look at the shop');
  expect(said(small)).toEqual([expect.stringMatching(/gpt-5\.4.*gpt-5\.9/), 'Done.']);
});
