/*
 * Checks the helpers for scripted answers without a server: each test builds a conversation in
 * memory and hands it to a scenario or to `findRef`. The demo is driven in a loop that plays the
 * application's part, adding each call and an invented result to the history before asking again.
 * The last test gives one user message several text parts and checks which of them reaches the
 * agent's prompt.
 */
import { expect, it } from 'vitest';
import {
  byRole,
  type Conversation,
  demoScenario,
  findRef,
  type Message,
  offersNoTools,
  type Reply,
  say,
  systemSays,
} from './index.ts';

/**
 * Two button names begin alike, and the longer one is disabled and has no ref. The e4 line is
 * quoted as a YAML string, so its name has to be unescaped before it can match.
 */
const outline = `- banner [ref=e2]:
  - link "Home" [active] [ref=e3] [cursor=pointer]:
    - /url: /
  - 'button "Size: \\"L\\", it''s large" [ref=e4]'
- main [ref=e5]:
  - heading "Red lamp" [level=1] [ref=e6]
  - button "Add to cart" [ref=e12]
  - button "Add to cart later" [disabled]
  - textbox "Search" [ref=f1e7]: lamp`;

/**
 * `part` is spread last, so a test names only the fields it is about.
 */
const conversation = (part: Partial<Conversation>): Conversation => ({
  provider: 'openai',
  model: 'any',
  system: '',
  messages: [],
  tools: [],
  toolChoice: 'auto',
  raw: { method: 'POST', path: '', headers: {}, body: {} },
  earlierRequests: 0,
  ...part,
});

it('finds references by role and name', () => {
  expect(findRef(outline, 'button', 'Add to cart')).toBe('e12');
  expect(findRef(outline, 'button', 'Size: "L", it\'s large')).toBe('e4');
  expect(findRef(outline, 'textbox', /search/i)).toBe('f1e7');
  expect(findRef(outline, 'link', 'Home')).toBe('e3');
  // A string must equal the whole name. "Add" is only a beginning, so nothing matches and the
  // error names a button that is there.
  expect(() => findRef(outline, 'button', 'Add')).toThrow('"Add to cart"');
  // The first snapshot has no heading, so e6 can only come from the second, which shows that a
  // conversation works as a source too.
  const results = ['old [ref=e1]', outline].map(pageSnapshot => ({
    role: 'user' as const,
    parts: [{ kind: 'toolResult' as const, id: '1', name: 'navigate', result: { pageSnapshot } }],
  }));
  expect(findRef(conversation({ messages: results }), 'heading', 'Red lamp')).toBe('e6');
});

it('answers each role with its own scenario and its own count', async () => {
  const scenario = byRole({
    classifier: {
      when: systemSays('Classify'),
      answer: ({ earlierRequests }) => say(`class ${earlierRequests}`),
    },
    judge: { when: offersNoTools, answer: ({ earlierRequests }) => say(`judge ${earlierRequests}`) },
  });
  // Each request goes in with `earlierRequests: 0`. The numbers expected below therefore come from
  // the count `byRole` keeps per role: the second judge request gets 1 although a classifier
  // request came between.
  const texts = [];
  for (const system of ['Judge', 'Classify this', 'Judge']) {
    texts.push(((await scenario(conversation({ system }))) as Reply).text);
  }
  expect(texts).toEqual(['judge 0', 'class 0', 'judge 1']);
  const other = conversation({ tools: [{ name: 'navigate', description: '', schema: {} }] });
  // `byRole` throws while choosing the role, before any promise exists, so a plain `toThrow`
  // catches it. The tool rules out the judge and the empty system text rules out the classifier.
  expect(() => scenario(other)).toThrow('navigate');
});

it('clicks through a page in the demo and ends with what it saw', async () => {
  const properties = { url: {}, label: {}, ref: {}, intent: {} };
  const tools = ['navigate', 'click_at'].map(name => ({ name, description: '', schema: { properties } }));
  const messages: Message[] = [{ role: 'user', parts: [{ kind: 'text', text: 'Test http://shop/lamp' }] }];
  const called: unknown[] = [];
  let answer: Reply;
  // `messages` is the same array in each round, so the demo sees the calls and results pushed
  // below. The limit of 20 calls ends the loop if the demo goes on calling.
  do {
    answer = (await demoScenario(conversation({ tools, messages }))) as Reply;
    for (const { name, args } of answer.calls) {
      const id = `${called.length}`;
      called.push([name, (args as typeof properties).url ?? (args as typeof properties).ref]);
      messages.push({ role: 'assistant', parts: [{ kind: 'toolCall', id, name, args }] });
      const result = { status: 'ok', pageSnapshot: outline };
      messages.push({ role: 'user', parts: [{ kind: 'toolResult', id, name, result }] });
    }
  } while (answer.calls.length > 0 && called.length < 20);
  // The address comes from the user's text and the refs from the outline. "Add to cart" is clicked
  // before the link that stands above it, and the disabled button without a ref is left out.
  expect(called).toEqual([
    ['navigate', 'http://shop/lamp'],
    ['click_at', 'e12'],
    ['click_at', 'e3'],
    ['click_at', 'e4'],
  ]);
  expect(answer.text).toMatch(/scripted model.*heading "Red lamp"/);
  expect(await demoScenario(conversation({ messages }))).toMatchObject({
    text: expect.stringContaining('scripted'),
  });
});

const texts = (...all: string[]) => all.map(text => ({ kind: 'text' as const, text }));
const EARLIER = '[COMPLETED EARLIER TURN — read-only history: the user wrote "Test http://shop.test/b"]';
const NOTE = '[Per-turn task scope: treat this message as a fresh objective]';
const stopped = { kind: 'toolResult' as const, id: '1', name: 'spawn_agent', result: { summary: 'Stopped' } };

// In the first case the message has its own address, so the one in the earlier turn is not added.
// In the second it has none, and shop.test/b is appended on a line of its own. The note about
// scope stays out of the prompt.
it.each<[string, Message['parts'], string]>([
  ['the latest message', texts(EARLIER, 'Test http://shop.test/a', NOTE), 'Test http://shop.test/a'],
  [
    'the page of the test before',
    texts(EARLIER, 'The same on a phone'),
    'The same on a phone\nAddress: http://shop.test/b',
  ],
  [
    'what came while an agent worked',
    [stopped, ...texts('Test http://shop.test/a', NOTE)],
    'Test http://shop.test/a',
  ],
])('without a key, an agent is sent to %s', async (_, parts, prompt) => {
  const tools = [{ name: 'spawn_agent', description: '', schema: {} }];
  const reply = await demoScenario(conversation({ tools, messages: [{ role: 'user', parts }] }));
  expect(reply).toMatchObject({ calls: [{ name: 'spawn_agent', args: { prompt } }] });
});
