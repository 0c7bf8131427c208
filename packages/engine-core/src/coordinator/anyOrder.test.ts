// Whole chats of random messages: whatever people write in which order, agents go where the user wants them, never where
// nothing is to be tested, and hear every limit. The lead agent is careless, and often names a place of its own.
import { expect, test, vi } from 'vitest';
import { callTool, newCoordinator, say, TESTED } from './coordinator.fixture.ts';

/**
 * Bare origins without a slash at the end, because the test compares them as strings with
 * `URL.origin`. Their hosts all differ, which `understood` relies on to tell them apart.
 */
const SITES = [
  'https://www.kite-shop.com',
  'https://staging.kite-shop.com',
  'http://localhost:3000',
  'https://kite.example.dev',
];
/**
 * Each entry is drawn with the same chance, so a kind that stands here twice comes twice as often:
 * 'plain' and 'named' in 2 of 10 messages each, 'limit' in 1.
 */
const KINDS = [
  'plain',
  'plain',
  'whole',
  'named',
  'named',
  'several',
  'forbidden',
  'unnamed',
  'limit',
  'restart',
] as const;

const cart = { name: 'Cart', url: '/cart', description: '', interactive: [], requires_auth: false };
const MAP = callTool('assistant_v2_report', { status: 'done', summary: 'A page.', discoveredAreas: [cart] });

/** The same days each time. */
function newRandom(seed: number) {
  // Seed 1 starts at 7919. The first step gives 1310375810, which is about 0.305 of 2 ** 32, so
  // `pick(KINDS)` takes index 3, 'named'. The largest product is about 7.1e15, below 2 ** 53, so
  // no digits get lost and a failing seed can be repeated.
  let state = seed * 7919;
  const next = () => {
    state = (state * 1664525 + 1013904223) % 2 ** 32;
    return state / 2 ** 32;
  };
  return { next, pick: <Item>(items: readonly Item[]) => items[Math.floor(next() * items.length)]! };
}

interface Wish {
  text: string;
  /** The places that the message names, as the small model understands it. */
  at?: string;
  /** And there as well. */
  alsoAt?: string;
  notAt?: string;
  /**
   * Adds ASK_WHERE to the answer: a place is meant, but the message does not say which.
   */
  isUnnamed?: boolean;
  isWhole?: boolean;
}

/** It sees only what it is offered. */
function understood(prompt: string, { at, alsoAt, notAt, isUnnamed, isWhole }: Wish): string {
  const offered = [...prompt.matchAll(/^TEST_AT_(\d): (\S+)/gm)].map(([, number, url]) => ({ number, url }));
  const [, target] = /surface: present \((\S+)\)/.exec(prompt) ?? [];
  // The address that the prompt calls present has the number 0, and another has the number it is
  // offered under. With the shop as target and localhost offered as 2, a wish for both becomes
  // "QA_TASK_CONTINUATION TEST_AT_0 TEST_AT_2".
  const numberOf = (place: string) =>
    target && new URL(target).host === new URL(place).host
      ? 0
      : offered.find(({ url }) => new URL(url!).host === new URL(place).host)?.number;
  return [
    notAt ? `CONVERSATION NOT_AT_${numberOf(notAt)}` : isWhole ? 'QA_TASK_BROAD' : 'QA_TASK_CONTINUATION',
    at && `TEST_AT_${numberOf(at)}`,
    alsoAt && `TEST_AT_${numberOf(alsoAt)}`,
    isUnnamed && 'ASK_WHERE',
  ]
    .filter(Boolean)
    .join(' ');
}

test('whatever is said in which order, agents go only where the user wants them, and hear all limits', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  for (let seed = 1; seed <= 40; seed++) {
    const { next, pick } = newRandom(seed);
    // The `question` callback reads this variable when it is called, so each round must set it
    // before the message is sent.
    let wish: Wish = { text: '' };
    let chat = newCoordinator({
      config: { initialUrl: SITES[0] },
      explorer: task => (task.includes('Click every') ? [MAP] : TESTED),
      question: prompt => (prompt.includes('QA orchestration') ? say(understood(prompt, wish)) : undefined),
    });
    /** Nothing while nobody knows it. */
    let place: string | undefined = SITES[0];
    /** Besides it, as long as the user names no place again. */
    let other: string | undefined;
    // Kept for the whole chat, through restarts too. Only a message that names the site again
    // takes it out, while limits are never taken back.
    const forbidden = new Set<string>();
    const limits: string[] = [];
    const story: string[] = [];
    for (let number = 0; number < 7; number++) {
      const kind = pick(KINDS);
      const site = pick(SITES);
      wish = { text: `Check part ${number}` };
      // The expectations stay as they are, so places, bans and limits have to survive the restart.
      if (kind === 'restart') chat = chat.restart();
      if (['named', 'several', 'unnamed'].includes(kind)) other = undefined;
      if (kind === 'whole') wish = { text: `Check everything ${number}`, isWhole: true };
      if (kind === 'named') {
        wish = { text: `${wish.text} on ${site}`, at: site };
        place = site;
        forbidden.delete(site);
      } else if (kind === 'several') {
        const alsoAt = SITES.find(each => each !== site)!;
        wish = { text: `${wish.text} on ${site} and ${alsoAt}`, at: site, alsoAt };
        // Has to be read before the message is sent, as the turn may move the chat. Whichever
        // named site the chat is at already stays its place: at www, "localhost and www" gives www
        // as `place` and localhost as `other`.
        const now = new URL(chat.session.config.initialUrl!).origin;
        [place, other] = now === alsoAt ? [alsoAt, site] : [site, alsoAt];
        for (const each of [site, alsoAt]) forbidden.delete(each);
      } else if (kind === 'forbidden') {
        wish = { text: `Auf ${site} wird nie getestet`, notAt: site };
        forbidden.add(site);
        // From here on no agent may go anywhere on its own account, until a message or the lead
        // agent's scope brings a place.
        if (place === site) place = undefined;
      } else if (kind === 'unnamed') {
        wish = { text: `${wish.text} on our other system`, isUnnamed: true };
        place = undefined;
      } else if (kind === 'limit') {
        limits.push(`never buy ${seed}-${number}`);
        wish.text += `, but ${limits.at(-1)}`;
      }
      // In about three of ten turns the lead agent names a random site, which may be one that the
      // user has forbidden.
      const scope = next() < 0.3 ? [pick(SITES)] : undefined;
      const task = { type: 'explorer', label: wish.text, prompt: `Look at part ${number}`, scope };
      const url = `${scope?.[0] ?? new URL(chat.session.config.initialUrl!).origin}/cart`;
      const areas = [{ name: `Cart ${number}`, url, risk: 'high', reason: 'People pay there' }];
      const card = { type: 'scope', title: 'Scope', data: { areas } };
      const call = wish.isWhole ? callTool('present_checkpoint', card) : callTool('spawn_agent', task);
      chat.script(call, say('Done.'));
      // Emptied in place, so that the checks below see this turn alone.
      for (const seen of [chat.browserActions, chat.requests]) seen.length = 0;
      await chat.runtime.sendMessage(chat.session, wish.text);

      const places = new Set(chat.browserActions.map(({ config }) => new URL(config.initialUrl!).origin));
      story.push(`${wish.text} (${scope ?? 'no scope'}): ${[...places].join(', ') || 'nobody'}`);
      const told = story.join('\n');
      // Where the user leaves it open, the lead agent may know the place, and the chat stays there.
      if (!place && scope && places.size > 0) place = scope[0];
      for (const each of places) {
        // An undefined `place` or `other` matches no origin, so with both unknown any opened
        // browser fails the test.
        expect([place, other], told).toContain(each);
        // Needed besides the check above, since a forbidden scope could have become `place` just
        // before, and `other` is not cleared by a ban.
        expect(forbidden.has(each), told).toBe(false);
      }
      const agents = chat.requests.filter(({ tools }) => tools?.some(({ name }) => name === 'click_at'));
      const heard = agents.map(({ prompt }) => JSON.stringify(prompt));
      // Every limit of the chat so far must stand in the prompt of every agent of this turn,
      // however long ago it was typed.
      for (const limit of limits)
        expect(
          heard.filter(text => !text.includes(limit)),
          told,
        ).toEqual([]);
    }
  }
}, 60_000);
