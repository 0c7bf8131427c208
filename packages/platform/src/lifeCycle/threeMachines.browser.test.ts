// A day of two people on three machines, with all that comes between their changes and the web service. Whatever somebody has
// done is in the service at the end, or somebody has seen it and done something else, or its author has been told.
import { fileURLToPath } from 'node:url';
import { type Browser, type BrowserContext, chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findChromium } from '../../../../src/shell/findChromium.mjs';
import { json, StandService, webPage } from '../../../../tests/stand/service/service.ts';
import type { Deed, Machine } from './oneMachine.fixture.ts';

const ORIGIN = 'https://zorvanta.localhost';
const DEEDS = Number(process.env.DAY_CHANGES ?? 100);
const SEED = Number(process.env.DAY_SEED ?? 1);
/** The day goes by as many times as fast. */
const HURRY = 20;
const MORNING = Date.now();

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

const seconds = (count: number) => new Promise(resolve => setTimeout(resolve, (count * 1000) / HURRY));

/** What a request goes through on its way. */
type Journey = (request: Request, arrive: () => Promise<Response>) => Promise<Response | undefined>;
const smooth: Journey = (_, arrive) => arrive();

function roughWay(chance: () => number): Journey {
  return async ({ method }, arrive) => {
    const event = chance();
    if (method === 'GET') {
      if (event < 0.05) return undefined;
      const answer = await arrive();
      // It tells what was true when it was asked, or is waited for until nobody does any more.
      if (event < 0.2) await seconds(chance() * (event < 0.08 ? 20 : 8));
      return answer;
    }
    if (event < 0.08) return event < 0.02 ? webPage() : json({ error: 'Too busy' }, 503);
    if (event < 0.14) {
      // Nobody waits for it any more.
      void seconds(chance() * 6).then(arrive);
      return undefined;
    }
    const answer = await arrive();
    if (event < 0.2) return undefined;
    if (event < 0.26) return arrive();
    if (event < 0.36) await seconds(chance() * 10);
    return answer;
  };
}

/** By how much the clock of each machine is late. Where they are wrong, a few changes more cannot be told from old ones. */
const LATE_MS = Number(process.env.DAY_LATE_MINUTES ?? 0) * 60_000;
const CLOCKS = { desk: 0, laptop: LATE_MS, train: -LATE_MS };

class OneMachine {
  readonly name: string;
  user = '';
  isOffline = false;
  journey = smooth;
  /** Whatever somebody could read here of a change that did not go through. */
  readonly told = new Set<string>();
  page!: Page;
  #context!: BrowserContext;
  readonly #stand: StandService;
  readonly #late: number;

  constructor(name: string, stand: StandService, late = 0) {
    this.name = name;
    this.#stand = stand;
    this.#late = late;
  }

  async start(user: string): Promise<void> {
    await this.#makeContext();
    this.page = await this.#context.newPage();
    await this.open(user);
  }

  /** A second window of it. */
  async openBeside(): Promise<OneMachine> {
    const window = new OneMachine(this.name, this.#stand);
    window.#context = this.#context;
    window.page = await this.#context.newPage();
    await window.open(this.user);
    return window;
  }

  async #makeContext(): Promise<void> {
    this.#context = await browser.newContext();
    await this.#context.route('**/*', async route => {
      const asked = route.request();
      if (!new URL(asked.url()).pathname.startsWith('/api/')) {
        return route.fulfill({ contentType: 'text/html', body: '' });
      }
      const { 'content-length': _, ...headers } = await asked.allHeaders();
      const request = new Request(asked.url(), {
        ...{ method: asked.method(), headers },
        body: asked.postData() ?? undefined,
      });
      const arrive = () => this.#stand.answer(request.clone());
      const answer = this.isOffline ? undefined : await this.journey(request, arrive);
      // Its window may have been closed.
      if (!answer) return route.abort().catch(() => {});
      const contentType = answer.headers.get('content-type') ?? 'application/json';
      await route.fulfill({ status: answer.status, contentType, body: await answer.text() }).catch(() => {});
    });
    await this.#context.addInitScript(
      ([hurry, morning, late]) => {
        const { setTimeout: wait } = window;
        Object.assign(window, { setTimeout: (work: () => void, delay = 0) => wait(work, delay / hurry) });
        const limit = AbortSignal.timeout.bind(AbortSignal);
        AbortSignal.timeout = delay => limit(delay / hurry);
        const now = Date.now.bind(Date);
        Date.now = () => morning - late + (now() - morning) * hurry;
      },
      [HURRY, MORNING, this.#late] as const,
    );
  }

  /** Also a window that was closed in the middle of its work. */
  async open(user = this.user): Promise<void> {
    if (this.user) await this.listen();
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

  choose(what: string, word: string, chance: number): Promise<Deed | undefined> {
    return this.page.evaluate(
      ([what, word, chance]) => (globalThis as InPage).machine.choose(what, word, chance),
      [what, word, chance] as const,
    );
  }

  async listen(): Promise<void> {
    for (const text of (await this.call('told')) as string[]) this.told.add(text);
  }

  call(name: 'act' | 'look' | 'pause' | 'settle' | 'told' | 'signOut'): Promise<unknown> {
    return this.page.evaluate(async name => (globalThis as InPage).machine[name](), name);
  }

  async close(): Promise<void> {
    await this.#context.close();
  }
}

type DoneDeed = Deed & { by: string };

test('a day on three machines loses nothing without a word', { timeout: DEEDS * 1200 }, async () => {
  const stand = new StandService();
  const chance = chancesOf(SEED);
  const times = { createdAt: 1, updatedAt: 1 };
  const anna = stand.accounts.named('Anna');
  stand.records.put(anna, 'projects', { ...times, id: 'p1', name: 'Lamp shop', orgShared: true });
  stand.records.put(anna, 'projects', { ...times, id: 'p2', name: 'Bulb shop', orgShared: true });
  const deleted: string[] = [];
  stand.disturb = ({ method, path }) => {
    const id = path.split('/').at(-1)!;
    const isPart = (text: string) => text.startsWith(id) || text.includes(`"projectId":"${id}"`);
    if (method === 'DELETE') deleted.push(...textsOf(stand).filter(isPart));
    return undefined;
  };
  /** For whoever looks for the cause of a fault. */
  const history: string[] = [];
  stand.afterAnswer = ({ method, path }) => {
    const id = path.split('/').at(-1)!;
    const stored = textsOf(stand).find(text => text.startsWith(id));
    if (method !== 'GET') history.push(`${method} ${stored ?? id}`);
  };
  const machines = Object.entries(CLOCKS).map(([name, late]) => new OneMachine(name, stand, late));
  await Promise.all(machines.map((machine, place) => machine.start(place === 1 ? 'Ben' : 'Anna')));
  const [desk, , train] = machines as [OneMachine, OneMachine, OneMachine];
  const beside = await desk.openBeside();
  machines.push(beside);
  const what = await train.page.evaluate(() => (globalThis as InPage).machine.deeds);
  const deeds: DoneDeed[] = [];

  async function work(machine: OneMachine): Promise<void> {
    // Several in a row, faster than the service answers.
    for (let i = Math.floor(chance() * 4); i > 0; i--) {
      const chosen = what[Math.floor(chance() * what.length)]!;
      const deed = await machine.choose(chosen, `w${deeds.length}x${Math.floor(chance() * 1e6)}`, chance());
      if (!deed) continue;
      const done = { ...deed, by: `${machine.user} at the ${machine.name}` };
      deeds.push(done);
      const acting = machine.call('act').catch(() => ({ failure: 'The window was closed.' }));
      if (chance() < 0.05) {
        await seconds(chance() * 2);
        await machine.open();
      }
      Object.assign(done, await acting);
    }
  }

  for (const machine of machines) machine.journey = roughWay(chance);
  while (deeds.length < DEEDS) {
    await Promise.all(machines.map(work));
    for (const machine of machines) {
      const event = chance();
      if (event < 0.2) machine.isOffline = !machine.isOffline;
      else if (event < 0.4) await machine.call('look');
      else if (event < 0.5) await machine.call('pause');
    }
    const event = chance();
    if (event < 0.1) stand.accounts.revoke();
    else if (event < 0.2) {
      await train.call('signOut');
      await train.open(train.user === 'Anna' ? 'Ben' : 'Anna');
    }
  }

  for (const machine of machines) Object.assign(machine, { isOffline: false, journey: smooth });
  // It would open anew by itself whenever somebody else signs in beside it.
  await beside.listen();
  await beside.page.close();
  machines.pop();
  for (const user of ['Anna', 'Ben', 'Anna']) {
    await Promise.all(
      machines.map(async machine => {
        await machine.open(user);
        await expect.poll(() => machine.call('settle'), { timeout: 20_000 }).toBe(0);
        await machine.listen();
      }),
    );
  }
  const told = [...machines, beside].flatMap(machine => [...machine.told]);
  const faults = () =>
    faultsOf(deeds, { stored: textsOf(stand), deleted, told }).map(fault => ({
      ...fault,
      history: history.filter(text => text.includes(` ${(fault as DoneDeed).recordId}`)),
      deeds: deeds.filter(({ recordId }) => recordId === (fault as DoneDeed).recordId),
    }));
  await expect.poll(faults, { timeout: 3000 }).toEqual([]);
  expect(strangersIn(stand.records.changes, deeds)).toEqual([]);
  await Promise.all(machines.map(machine => machine.close()));
  stand.demandRightUse();
});

const KINDS = ['projects', 'test-plans', 'issues', 'labels', 'memory', 'credentials'] as const;
const WORK = ['test-plan-runs', 'batch-runs'] as const;

/** Each record as a text that begins with its id. Of an issue it tells the decision as its authors do. */
const textsOf = ({ records }: StandService): string[] =>
  [...KINDS, ...WORK].flatMap(kind =>
    records.all<Record<string, unknown>>(kind).map(record => {
      const { id, status, resolvedAt, dismissedAt } = record;
      return `${id} ${JSON.stringify(record)} ${JSON.stringify([status, resolvedAt, dismissedAt])}`;
    }),
  );

interface Texts {
  stored: string[];
  /** As it was when it was deleted. */
  deleted: string[];
  told: string[];
}

/** What is nowhere although nobody was told, what stands twice, and work that would hold its project for ever. */
function faultsOf(deeds: readonly DoneDeed[], { stored, deleted, told }: Texts): object[] {
  const isKept = (deed: DoneDeed): boolean => {
    const { recordId, word = '', decision = word, gone, projectId, what, by } = deed;
    const isLater = (other: DoneDeed) => deeds.indexOf(other) > deeds.indexOf(deed);
    const isIn = (texts: readonly string[]) =>
      texts.some(text => text.startsWith(recordId) && (text.includes(word) || text.includes(decision)));
    // What others have done a moment ago may return: their machine cannot tell whether anybody had seen it.
    if (gone && deeds.some(other => other.word === gone && other.by !== by)) return true;
    // Whoever then deletes the whole record gets it back as those know it who go on with it.
    const isDeletion = (other: DoneDeed) => !other.word && !other.gone && other.recordId === recordId;
    if (gone && deeds.some(other => other.by === by && isDeletion(other) && isLater(other))) return true;
    if (gone) return !stored.some(text => text.startsWith(recordId) && text.includes(gone)) || isIn(told);
    // In all windows of a machine it is one person who deletes something, and who goes on with it. Both may happen at once.
    const isDecidedHere = deeds.some(
      other =>
        other.by === by &&
        !other.gone &&
        (other.recordId === projectId || (other.recordId === recordId && (isLater(other) || !other.word))) &&
        Boolean(other.word) !== Boolean(word),
    );
    if (isDecidedHere) return true;
    if (!word) return !isIn(stored) || isIn(deleted) || isIn(told);
    const others = deeds.filter(other => other.recordId === recordId);
    // Of two who decide the same, the service keeps one.
    const same = others.filter(other => other === deed || (decision !== word && other.decision === decision));
    // By somebody who knew of it.
    const isReplaced = others.some(
      other =>
        other.seen?.includes(word) ||
        other.seen?.includes(decision) ||
        (isLater(other) && same.some(each => other.seen?.includes(each.word!))) ||
        // Of what one person does in two windows at the same moment, either may be what stays.
        (other.what.startsWith(what) &&
          other.by === by &&
          other.seen &&
          (isLater(other) || (other !== deed && other.seen === deed.seen))),
    );
    return isReplaced || isIn(stored) || isIn(deleted) || isIn(told);
  };
  const lost = deeds.filter(deed => !deed.failure && !isKept(deed));
  const doubled = deeds.filter(({ recordId, word }) =>
    stored.some(text => text.startsWith(recordId) && text.split(`"text":"${word}"`).length > 2),
  );
  const endless = stored.filter(text => text.includes('"status":"running"'));
  return [...lost, ...doubled.map(deed => ({ doubled: deed })), ...endless.map(text => ({ endless: text }))];
}

/** Nothing goes out in the name of whoever signs in next. Plans are also changed by whoever runs them. */
function strangersIn(changes: readonly string[], deeds: readonly DoneDeed[]): string[] {
  const hands = new Set(deeds.map(({ by, recordId }) => `${by.split(' ')[0]} ${recordId}`));
  // What was made in a window that was closed right then is known by no id.
  const made = new Set(deeds.flatMap(({ seen, recordId }) => (seen ? [] : recordId)));
  const own = changes.filter(
    change => /(?:issues|labels|memory)\//.test(change) && made.has(change.split('/')[1]!),
  );
  return own.filter(change => !hands.has(change.replace(/ .*\//, ' ')));
}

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
    await everywhere(async machine => {
      await machine.choose('tick a label', `${round} ${machine.name}`, 0);
      await machine.call('act');
    });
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
