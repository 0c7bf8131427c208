// What agents cost their users: whole turns on the stand's shop, with the very requests that providers would be sent,
// counted as they charge for them.
import { createHash } from 'node:crypto';
import { createModel, type LanguageModel, type ModelCallOptions } from '@zorvanta/engine-core';
import { BasePlaywrightService } from '@zorvanta/engine-core/browser';
import { newScriptedExplorer } from '../packages/engine-core/src/explorer/scriptedExplorer.fixture.ts';
import { modelAnswer } from '../packages/engine-core/src/llm/fakeModel.fixture.ts';
import { newRunner } from '../packages/engine-core/src/runner/runner.fixture.ts';
import { findChromium } from '../src/shell/findChromium.mjs';
import {
  callTool,
  demoScenario,
  fetchThroughStand,
  inOrder,
  type Reply,
  type Scenario,
  STAND_KEY,
  say,
  startScriptedModel,
  together,
} from '../tests/stand/model/index.ts';
import { startSite } from '../tests/stand/site/index.ts';
import { PRODUCTS } from '../tests/stand/site/products.ts';
import type { Figure, Report } from './figure.ts';

/**
 * The keys also choose the charging rule in work, and their order is the order of the figures. A
 * provider added here needs an entry among the keys in modelOf too, and is charged by chargeAlike
 * unless it is called anthropic.
 */
const PROVIDERS = {
  google: 'google:gemini-flash-latest',
  anthropic: 'anthropic:claude-sonnet-4-6',
  openai: 'openai:gpt-5.4',
};
type Provider = keyof typeof PROVIDERS;

export async function measureModelCost(report: Report): Promise<void> {
  const { log, warn } = console;
  // Agents tell the console what they do; the figures go there too.
  console.log = console.warn = () => {};
  // Figures wait here while the console is silent, since a report that prints would be swallowed.
  // If the work throws, the console is restored first and no figure is reported.
  const figures: Figure[] = [];
  try {
    await work(figure => void figures.push(figure));
  } finally {
    Object.assign(console, { log, warn });
  }
  for (const figure of figures) report(figure);
}

async function work(report: Report): Promise<void> {
  const site = await startSite();
  const stand = await startScriptedModel({ scenario: () => say('') });
  const browser = new BasePlaywrightService({
    sink: { emit() {}, async flush() {}, destroy() {} },
    findExecutable: async () => findChromium()!,
  });
  const modelOf = (provider: Provider) =>
    createModel(
      PROVIDERS[provider],
      { google: STAND_KEY, anthropic: STAND_KEY, openai: STAND_KEY },
      { fetch: fetchThroughStand(stand.url) },
    );
  try {
    const works = {
      'an exploration of 40 turns': async (model: LanguageModel) => {
        stand.play(explore(site.url));
        const { explorer, session } = newScriptedExplorer({ deps: { model, computerUseService: browser } });
        await explorer.sendMessage(session, `Test the shop at ${site.url}`);
        // Both works share one browser service, so the exploration gives its session back before
        // the run begins.
        await browser.cleanupSession(session.id);
      },
      'a run of ten steps': async (model: LanguageModel) => {
        stand.play(demoScenario);
        const runner = newRunner({
          steps: TEN_STEPS,
          config: { initialUrl: `${site.url}/defects/cart/b` },
          deps: { model, computerUseService: browser },
        });
        const { status } = await runner.run();
        // A run that ends early has sent other requests than a whole one, so its bill would mean
        // nothing.
        if (status !== 'passed') throw new Error(`The run ended ${status}`);
      },
    };
    for (const [name, work] of Object.entries(works)) {
      const requests: ModelCallOptions[] = [];
      // The agent works only once, on the google model, while noting keeps its requests. Replaying
      // that list to each provider makes the bills differ by wire format and charging rule, not by
      // what the agent happened to do.
      await work(noting(modelOf('google'), requests));
      for (const provider of Object.keys(PROVIDERS) as Provider[]) {
        // The same requests in the words of each provider.
        stand.play(() => say(''));
        const model = modelOf(provider);
        // One after the other, because both ways of charging compare a request with those before
        // it. The replies are ignored: the next request is already on the list.
        for (const { abortSignal: _, ...request } of requests) await model.doGenerate(request);
        const bodies = stand.requests.map(({ raw }) => raw.body as Body);
        const units = provider === 'anthropic' ? chargeMarked(bodies) : chargeAlike(bodies);
        report({ name: `${name}, ${provider}, ${bodies.length} requests`, value: units, unit: 'units' });
      }
    }
  } finally {
    await browser.cleanup();
    await Promise.all([stand.close(), site.close()]);
  }
}

/**
 * A spread copies only an object's own properties, so what a model class may define on its
 * prototype is named again here. The two methods call through the model to keep its `this`.
 */
const noting = (model: LanguageModel, requests: ModelCallOptions[]): LanguageModel => ({
  ...model,
  provider: model.provider,
  modelId: model.modelId,
  specificationVersion: 'v3',
  supportedUrls: {},
  doStream: options => model.doStream(options),
  // Requests with fewer than two tools get an empty text at once. They neither reach the stand nor
  // enter the list, so they are missing from the bill of every provider.
  doGenerate(options) {
    // A judge's small question is no part of the conversation.
    if ((options.tools?.length ?? 0) < 2) return Promise.resolve(modelAnswer([{ type: 'text', text: '' }]));
    // A copy, because the agent may go on changing the same messages after the call. The signal is
    // taken out first, as structuredClone refuses it.
    requests.push(structuredClone({ ...options, abortSignal: undefined }));
    return model.doGenerate(options) as Promise<never>;
  },
});

// ---- The work

const act = (name: string, args: object): Reply =>
  callTool(name, { intent: 'Try the shop', screen: 'Shop', ...args });
const nothingToNote = callTool('log_observation', { decision: 'none' });

/** Five turns for each of eight products. */
function explore(url: string): Scenario {
  // Eight products with five actions make the 40 turns that the figure's name promises, so change
  // them together. The quantities run from 2 to 9.
  const turns = PRODUCTS.slice(0, 8).flatMap(({ name }, index): Reply[] => [
    act('navigate', { url }),
    act('click_at', { label: name }),
    act('type_text_at', { label: 'Quantity', text: `${index + 2}` }),
    act('click_at', { label: 'Add to cart' }),
    act('screenshot', {}),
  ]);
  const report = callTool('assistant_v2_report', {
    ...{ status: 'done', summary: 'The products were tested.', reflection: 'None.' },
    coverage: [{ area: 'Products', tested: ['All'] }],
  });
  // Each turn is one reply with two calls, the empty note and the action, and so costs one
  // request. The repeated report leaves replies over if the explorer asks again after the first.
  return inOrder(...turns.map(turn => together(nothingToNote, turn)), report, report, report, report);
}

const see = (text: string) => ({
  type: 'verify' as const,
  text: 'Look at the page',
  criteria: [{ check: `"${text}" is on the page` }],
});
const click = (label: string) => ({ type: 'action' as const, text: `Click "${label}"` });
/**
 * These steps go with demoScenario, which plays the model's part in the run. If the two stop
 * matching, the run may not pass, and work then throws.
 */
const TEN_STEPS = [
  ...[see('Stoneware mug'), see('€78.00'), click('Stoneware mug'), see('Dishwasher safe')],
  ...[click('Brindlewick'), see('Enamel teapot'), click('Enamel teapot'), see('1.1 litres')],
  ...[click('Cart 5'), see('Go to checkout')],
];

// ---- The bill

const PRICES = { fresh: 1, cached: 0.1, written: 1.25, output: 5 };
/**
 * A flat count for a picture, whatever its size in bytes. Its base64 text would otherwise be
 * counted as characters and dwarf the rest of the request.
 */
const PICTURE_TOKENS = 1100;
const CHARS_A_TOKEN = 4;

type Body = Record<string, unknown>;

interface Block {
  text: string;
  tokens: number;
  /** What stands before it, and itself, is kept for the next request. */
  isMarked: boolean;
}

/** Pictures count by their number, and are told apart by their content. */
function blockOf(content: unknown): Block {
  let pictures = 0;
  let isMarked = false;
  const text = JSON.stringify(content, (key, value) => {
    if (key === 'cache_control') isMarked = true;
    // The mark is noted but left out of the text. Marks may move from one request to the next, and
    // a block that merely lost its mark must still equal its earlier self.
    if (key === 'cache_control') return undefined;
    const isPicture = key === 'data' || (key === 'url' && String(value).startsWith('data:'));
    // Strings under 1000 characters stay as they are and count as plain text, even under a
    // picture's key.
    if (!isPicture || typeof value !== 'string' || value.length < 1000) return value;
    pictures++;
    // The same picture gives the same hash, so it still matches in the next request, while another
    // picture changes the block's text.
    return createHash('sha1').update(value).digest('hex');
  });
  // The length is taken after the swap, so a picture adds its hash of 40 characters, 10 tokens, to
  // the flat 1100. Tokens are not rounded.
  return { text, isMarked, tokens: text.length / CHARS_A_TOKEN + pictures * PICTURE_TOKENS };
}

const list = (value: unknown): unknown[] =>
  Array.isArray(value) ? value : value === undefined ? [] : [value];

/** In the order in which models read them. */
function blocksOf({ tools, system, systemInstruction, messages, contents }: Body): Block[] {
  // Providers name the conversation differently: messages with content, or contents with parts. A
  // field that a body lacks becomes an empty list, so one function reads them all.
  const said = [...list(messages), ...list(contents)] as {
    role: string;
    content?: unknown;
    parts?: unknown;
    tool_calls?: unknown;
  }[];
  return [
    ...[...list(tools), ...list(system ?? systemInstruction)].map(blockOf),
    ...said.flatMap(({ role, content, parts, tool_calls }) =>
      [...list(content ?? parts), ...list(tool_calls)].map(part => {
        const block = blockOf(part);
        // With the role in front, equal words from the user and from the model are different
        // blocks, and outputOf can recognise the model's. The tokens were counted before, so the
        // role costs nothing.
        return { ...block, text: role + block.text };
      }),
    ),
  ];
}

const sum = (blocks: readonly Block[]): number => blocks.reduce((total, { tokens }) => total + tokens, 0);

/** What begins like the request before it costs less, wherever that ends. */
function chargeAlike(bodies: readonly Body[]): number {
  let before: Block[] = [];
  let units = 0;
  for (const body of bodies) {
    const blocks = blocksOf(body);
    // The first block that differs from the one at the same place before. For A, B, C followed by
    // A, B, D, E it is 2. Added blocks differ too, as nothing stood there; -1 means that all of
    // the request was there before.
    const changed = blocks.findIndex(({ text }, index) => text !== before[index]?.text);
    const cached = sum(changed < 0 ? blocks : blocks.slice(0, changed));
    // If A and B have 300 tokens and D and E have 700, the input costs 300 × 0.1 + 700 × 1 = 730
    // units. The first request has nothing before it and is all fresh.
    units += cached * PRICES.cached + (sum(blocks) - cached) * PRICES.fresh + outputOf(blocks, before);
    before = blocks;
  }
  return units;
}

/** How far before a mark the provider looks for what it has kept. */
const LOOK_BACK = 20;

/** What stands before a mark is written for a price, and read from there by later requests. */
function chargeMarked(bodies: readonly Body[]): number {
  // Unlike the comparison in chargeAlike, this remembers the prefixes of all earlier requests, not
  // just of the last one.
  const written = new Set<string>();
  let before: Block[] = [];
  let units = 0;
  for (const body of bodies) {
    const blocks = blocksOf(body);
    let digest = '';
    // Each digest covers its block and everything before it, so one changed block changes all
    // digests after it. Finding a digest in written therefore means that the whole beginning is
    // the same.
    const prefixes = blocks.map(({ text }) => {
      digest = createHash('sha1')
        .update(digest + text)
        .digest('hex');
      return digest;
    });
    const marks = blocks.flatMap(({ isMarked }, index) => (isMarked ? [index] : []));
    // The index within the slice is turned back into a place in the request. For a mark at 30 the
    // slice starts at 10, so a hit at index 15 is block 25. A kept prefix that ends at block 9 is
    // out of reach.
    const found = marks.flatMap(mark =>
      prefixes
        .slice(Math.max(0, mark - LOOK_BACK), mark + 1)
        .flatMap((prefix, index) => (written.has(prefix) ? [Math.max(0, mark - LOOK_BACK) + index] : [])),
    );
    // Both bounds count blocks, and are 0 without hits or marks. With 12 blocks, the last hit at 6
    // and the last mark at 9, blocks 0 to 6 are read, 7 to 9 written, and 10 and 11 fresh.
    const readTo = Math.max(-1, ...found) + 1;
    const writtenTo = Math.max(readTo, (marks.at(-1) ?? -1) + 1);
    // Only after the search: otherwise a request would find its own marks and seem to read what it
    // is just writing.
    for (const mark of marks) written.add(prefixes[mark]!);
    units +=
      sum(blocks.slice(0, readTo)) * PRICES.cached +
      sum(blocks.slice(readTo, writtenTo)) * PRICES.written +
      sum(blocks.slice(writtenTo)) * PRICES.fresh +
      outputOf(blocks, before);
    before = blocks;
  }
  return units;
}

/** The next request repeats what the model has said. */
function outputOf(blocks: readonly Block[], before: readonly Block[]): number {
  // Blocks of tools and system carry no role and start with JSON, so they cannot match.
  const isSaid = ({ text }: Block) => /^(?:assistant|model)/.test(text);
  const known = sum(before.filter(isSaid));
  // Growth from 300 to 360 tokens costs 60 × 5 = 300 units. A history that was shortened would
  // give a negative number, hence the 0. The conversation's last answer is not charged, as no
  // request repeats it.
  return Math.max(0, sum(blocks.filter(isSaid)) - known) * PRICES.output;
}
