// A day of two people on three machines, with all that comes between their changes and the web service. Whatever somebody has
// written is in the service at the end, or was replaced by somebody who had read it, or its author has been told.
import { fileURLToPath } from 'node:url';
import { type Browser, type BrowserContext, chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findChromium } from '../../../../src/shell/findChromium.mjs';
import { json, StandService } from '../../../../tests/stand/service/service.ts';
import type { Deed, Machine } from './oneMachine.fixture.ts';

const ORIGIN = 'https://zorvanta.localhost';
const CHANGES = Number(process.env.DAY_CHANGES ?? 120);
const SEED = Number(process.env.DAY_SEED ?? 1);

let script = '';
let browser: Browser;

beforeAll(async () => {
  const results = await build({
    configFile: false,
    root: fileURLToPath(new URL('.', import.meta.url)),
    define: { 'process.env.NODE_ENV': '"production"' },
    logLevel: 'error',
    build: { write: false, lib: { entry: 'oneMachine.fixture.ts', formats: ['iife'], name: 'stage' } },
  });
  script = ([results].flat() as { output: { code: string }[] }[])[0]!.output[0]!.code;
  browser = await chromium.launch({ executablePath: findChromium() });
});
afterAll(() => browser?.close());

type InPage = typeof globalThis & { machine: Machine };

/** The same every time. */
function chancesOf(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}

type DoneDeed = Deed & { by: string };

/** Whatever the service has ever had. */
const taken: string[] = [];
/** Whatever somebody could read of a change that did not go through. */
let told = '';

class OneMachine {
  readonly name: string;
  user = '';
  isOffline = false;
  /** Of its next changes the answers are lost on their way. */
  lostAnswers = 0;
  page!: Page;
  #context!: BrowserContext;
  readonly #stand: StandService;

  constructor(name: string, stand: StandService) {
    this.name = name;
    this.#stand = stand;
  }

  async start(user: string): Promise<void> {
    this.#context = await browser.newContext();
    await this.#context.route('**/*', async route => {
      const asked = route.request();
      const { pathname } = new URL(asked.url());
      if (!pathname.startsWith('/api/')) return route.fulfill({ contentType: 'text/html', body: '' });
      if (this.isOffline) return route.abort();
      const body = asked.postData() ?? undefined;
      const headers = await asked.allHeaders();
      const request = new Request(asked.url(), {
        method: asked.method(),
        headers: withoutLength(headers),
        body,
      });
      const answer = await this.#stand.answer(request);
      if (answer.ok && asked.method() === 'PUT') taken.push(body ?? '');
      if (asked.method() !== 'GET' && pathname.includes('/entities/') && this.lostAnswers > 0) {
        this.lostAnswers--;
        return route.abort();
      }
      const type = answer.headers.get('content-type') ?? 'application/json';
      await route.fulfill({ status: answer.status, contentType: type, body: await answer.text() });
    });
    // The day goes by twenty times as fast.
    await this.#context.addInitScript(() => {
      const { setTimeout: wait } = window;
      Object.assign(window, { setTimeout: (work: () => void, delay = 0) => wait(work, delay / 20) });
    });
    this.page = await this.#context.newPage();
    await this.open(user);
  }

  /** Also a window that was closed in the middle of its work. */
  async open(user = this.user): Promise<void> {
    if (this.user) told += await this.call('told');
    this.user = user;
    const member = this.#stand.accounts.named(user);
    await this.page.goto(ORIGIN);
    await this.page.addScriptTag({ content: script });
    const given = { url: ORIGIN, member, tokens: this.#stand.accounts.issue(member) };
    await this.page.evaluate(
      ({ url, member, tokens }) => (globalThis as InPage).machine.open(url, member, tokens),
      given,
    );
  }

  act(what: string, word: string, chance: number): Promise<Deed | undefined> {
    return this.page.evaluate(
      ([what, word, chance]) => (globalThis as InPage).machine.act(what, word, chance),
      [what, word, chance] as const,
    );
  }

  /** Gives what it answers, as text where it is a text. */
  call(name: 'look' | 'pause' | 'settle' | 'told' | 'signOut'): Promise<unknown> {
    return this.page.evaluate(async name => (globalThis as InPage).machine[name](), name);
  }

  async close(): Promise<void> {
    await this.#context.close();
  }
}

const withoutLength = ({ 'content-length': _, ...headers }: Record<string, string>) => headers;

test('a day on three machines loses nothing without a word', async () => {
  const stand = new StandService();
  const chance = chancesOf(SEED);
  const times = { createdAt: 1, updatedAt: 1 };
  const anna = stand.accounts.named('Anna');
  stand.records.put(anna, 'projects', { ...times, id: 'p1', name: 'Lamp shop', orgShared: true });
  stand.records.put(anna, 'projects', { ...times, id: 'p2', name: 'Bulb shop', orgShared: true });
  const machines = ['desk', 'laptop', 'train'].map(name => new OneMachine(name, stand));
  await Promise.all(machines.map((machine, place) => machine.start(place === 1 ? 'Ben' : 'Anna')));
  const [, , train] = machines as [OneMachine, OneMachine, OneMachine];
  const deeds: DoneDeed[] = [];
  const what = await train.page.evaluate(() => (globalThis as InPage).machine.deeds);
  while (deeds.length < CHANGES) {
    // People who share a plan do not write to it within the same hundredth of a second. Machines that find the service again do.
    for (const machine of machines) {
      // Several in a row, faster than the service answers.
      for (let i = Math.floor(chance() * 4); i > 0; i--) {
        const chosen = what[Math.floor(chance() * what.length)]!;
        const deed = await machine.act(chosen, `w${deeds.length}x${Math.floor(chance() * 1e6)}`, chance());
        if (deed) deeds.push({ ...deed, by: `${machine.user} at the ${machine.name}` });
      }
      await machine.call('pause');
    }
    for (const machine of machines) {
      const event = chance();
      if (event < 0.15) machine.isOffline = !machine.isOffline;
      else if (event < 0.3) machine.lostAnswers = 2;
      else if (event < 0.4) await machine.call('look');
      else if (event < 0.45) await machine.open();
    }
    const event = chance();
    if (event < 0.1) stand.accounts.revoke();
    else if (event < 0.2) stand.disturb = ({ method }) => (method === 'GET' ? undefined : json({}, 503));
    else if (event < 0.6) stand.disturb = () => undefined;
    else if (event < 0.7) {
      await train.call('signOut');
      await train.open(train.user === 'Anna' ? 'Ben' : 'Anna');
    }
  }

  stand.disturb = () => undefined;
  for (const machine of machines) Object.assign(machine, { isOffline: false, lostAnswers: 0 });
  for (const user of ['Anna', 'Ben']) {
    for (const machine of machines) {
      await machine.open(user);
      await expect.poll(() => machine.call('settle'), { timeout: 20_000 }).toBe(0);
      told += await machine.call('told');
    }
  }
  console.table(tableOf(deeds, stand));
  expect(lostOf(deeds, stand)).toEqual([]);
  expect(strangersIn(stand.records.changes, deeds)).toEqual([]);
  await Promise.all(machines.map(machine => machine.close()));
  stand.demandRightUse();
});

test('machines that find the service again at once lose nothing to each other, also when they are closed right then', async () => {
  const stand = new StandService();
  const anna = stand.accounts.named('Anna');
  const times = { createdAt: 1, updatedAt: 1 };
  stand.records.put(anna, 'projects', { ...times, id: 'p1', name: 'Lamp shop' });
  stand.records.put(anna, 'test-plans', { ...times, id: 'plan', projectId: 'p1', title: 'Buy', steps: [] });
  const machines = ['desk', 'laptop', 'train', 'home'].map(name => new OneMachine(name, stand));
  await Promise.all(machines.map(machine => machine.start('Anna')));
  const everywhere = (work: (machine: OneMachine) => Promise<unknown>) => Promise.all(machines.map(work));
  const stored = () => JSON.stringify(stand.records.all('test-plans'));
  for (const round of ['first', 'second', 'last']) {
    for (const machine of machines) machine.isOffline = true;
    await everywhere(machine => machine.act('tick a label', `${round} ${machine.name}`, 0));
    for (const machine of machines) machine.isOffline = false;
    await everywhere(machine => machine.call('settle'));
    if (round === 'last') await everywhere(machine => machine.open());
    const words = machines.map(({ name }) => `${round} ${name}`);
    await expect
      .poll(async () => {
        const known = stored() + (await everywhere(machine => machine.call('told'))).join();
        return words.filter(word => !known.includes(word));
      })
      .toEqual([]);
  }
  await everywhere(machine => machine.close());
  stand.demandRightUse();
});

/** Nothing goes out in the name of whoever signs in next. A password whose answer got lost counts as not saved. */
function strangersIn(changes: readonly string[], deeds: readonly DoneDeed[]): string[] {
  const hands = new Set(deeds.map(({ by, recordId }) => `${by.split(' ')[0]} ${recordId}`));
  const own = changes.filter(change => !/(?:projects|credentials)\//.test(change));
  return own.filter(change => !hands.has(change.replace(/ .*\//, ' ')));
}

const KINDS = [
  'projects',
  'test-plans',
  'test-plan-runs',
  'issues',
  'labels',
  'memory',
  'credentials',
] as const;

type Fate = 'arrived' | 'replaced' | 'deleted' | 'told' | 'told at once' | 'LOST' | 'MISPLACED';

function fateOf(deed: DoneDeed, deeds: readonly DoneDeed[], stand: StandService): Fate {
  const { recordId, word, failure } = deed;
  if (failure) return 'told at once';
  const records = KINDS.flatMap(kind => stand.records.all<{ id: string }>(kind));
  const record = records.find(({ id }) => id === recordId);
  const others = deeds.filter(other => other.recordId === recordId);
  const wasDeleted = stand.records.changes.some(change => /DELETE/.test(change) && change.endsWith(recordId));
  if (!word) {
    // It may have come back since, with what somebody else had written in it.
    if (!record || wasDeleted) return 'arrived';
    const isKept = others.some(other => told.includes(`${other.word}\\" was changed elsewhere since`));
    return isKept || told.includes(recordId) ? 'told' : 'LOST';
  }
  const isThere = (where: object) => JSON.stringify(where).includes(word);
  if (/^w/.test(word) && records.some(other => other !== record && isThere(other))) return 'MISPLACED';
  if (record && isThere(record)) return 'arrived';
  if (told.includes(word)) return 'told';
  const laterDeeds = others.slice(others.indexOf(deed) + 1);
  const isReplaced = laterDeeds.some(
    later => later.seen === word || (later.seen && later.what === deed.what && later.by === deed.by),
  );
  // Whoever has heard that the service is out of reach may have been heard by it.
  const isDoubtful = deeds.some(
    other => other.what === deed.what && /could not be reached/.test(other.failure!),
  );
  if (isReplaced || (isDoubtful && deed.what === 'share or unshare')) return 'replaced';
  const deletions = others.filter(other => !other.word && !other.failure);
  // Whoever deletes what was never sent knows what they delete. Others delete what they can see.
  const isOwn = deletions.some(({ by }) => by === deed.by);
  return isOwn || (wasDeleted && taken.some(body => body.includes(word))) ? 'deleted' : 'LOST';
}

const lostOf = (deeds: readonly DoneDeed[], stand: StandService) =>
  deeds.filter(deed => ['LOST', 'MISPLACED'].includes(fateOf(deed, deeds, stand)));

function tableOf(deeds: readonly DoneDeed[], stand: StandService): Record<string, Record<string, number>> {
  const rows = Map.groupBy(deeds, ({ what }) => what);
  return Object.fromEntries(
    [...rows].map(([what, own]) => {
      const fates = Map.groupBy(own, deed => fateOf(deed, deeds, stand));
      return [what, Object.fromEntries([...fates].map(([fate, { length }]) => [fate, length]))];
    }),
  );
}
