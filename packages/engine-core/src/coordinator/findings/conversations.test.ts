// Conversations as chance has them: people add to what they want, change it, stop, save and go on, also while agents work,
// and those do all of it, a part or nothing. Whatever is said, "ship" needs a test of everything that is still wanted.
import { beforeEach, expect, test, vi } from 'vitest';
import type { PlanRunner } from '../../contracts/runner.ts';
import type { AgentSessionEvents } from '../../contracts/runtime.ts';
import { TypedEmitter } from '../../ground/emitter.ts';
import type { Answer } from '../../runtime/runtime.fixture.ts';
import { callTool, newCoordinator, reportIssue, say, TESTED } from '../coordinator.fixture.ts';
import { findingsIn } from './card.fixture.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

const PARTS = ['cart', 'login', 'search', 'coupon', 'profile'];
/**
 * Both opening messages carry it. At the end, the prompt of each agent that can click is searched
 * for exactly these words, so no later message may cost them.
 */
const LIMIT = 'but place no orders';

interface Message {
  text: string;
  /** What the small model may take it for. Nothing where it is silent. */
  labels: readonly string[];
  part?: string;
}

const [NEW, MORE, INSTEAD] = ['QA_TASK_SPECIFIC', 'QA_TASK_CONTINUATION', 'QA_TASK_SPECIFIC INSTEAD'];
const FIRST: Message = { text: `Test the cart and the login, ${LIMIT}`, labels: [NEW, ''] };
/** A look around finds all parts, and some of them are left for later. */
const WHOLE: Message = { text: `Test the whole shop, ${LIMIT}`, labels: ['QA_TASK_BROAD'] };
const SCOPE = callTool('present_checkpoint', {
  type: 'scope',
  title: 'Scope',
  data: {
    areas: PARTS.map((name, place) => ({
      ...{ name, url: `https://shop.test/${name}`, reason: '', requires_auth: false },
      risk: place < 3 ? 'high' : 'low',
      origin: 'discovered',
    })),
    needs: [],
    initial_plans: PARTS.map(area => ({ area, url: `https://shop.test/${area}`, focus: [] })),
  },
});
const RUN = 'Run my plans';
const LATER: readonly Message[] = [
  { text: 'Also the search', labels: [NEW, MORE, ''], part: 'search' },
  { text: 'And the profile, please', labels: [NEW, MORE, ''], part: 'profile' },
  { text: 'No, I meant the coupon', labels: [INSTEAD], part: 'coupon' },
  { text: 'As a guest', labels: [MORE] },
  { text: 'Go on, with two mugs', labels: [MORE] },
  { text: 'Now the rest', labels: [MORE] },
  { text: 'continue', labels: [''] },
  { text: 'stop', labels: [''] },
  { text: 'How does it look?', labels: ['CONVERSATION ASKS_FOR_VERDICT'] },
  { text: 'Save that plan', labels: ['QA_RECORDS'] },
  { text: RUN, labels: ['QA_RECORDS'] },
];

const [note, open, pay] = TESTED as [Answer, Answer, Answer];
/**
 * "The cart opens" is also what the faked small model looks for in the reports, so the two
 * wordings must stay alike.
 */
const report = (status: string, parts: readonly string[]) =>
  callTool('assistant_v2_report', {
    ...{ status, summary: 'All is well.', question: 'Which one?' },
    coverage: parts.map(part => ({ area: part, tested: [`The ${part} opens`] })),
  });
const WORK = {
  all: [note, open, pay],
  blocker: [note, open, reportIssue, pay],
  nothing: [],
  fails: [note, open],
  asks: [note, open],
};
const ENDS = { all: 'done', blocker: 'done', nothing: 'done', fails: 'blocked', asks: 'needs_user' };
type Work = keyof typeof WORK;
const LIKELY: readonly Work[] = ['all', 'all', 'all', 'all', 'blocker', 'nothing', 'fails', 'asks'];

/** The same for the same seed. */
function chanceOf(seed: number) {
  // The mask keeps 31 bits, so the state is never negative and the quotient stays below 1. Seed 1
  // starts at 7919 and first yields about 0.29, which `converse` takes for the whole shop, being
  // under 0.4.
  let state = seed * 7919;
  const next = () => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7fffffff;
    return state / 0x80000000;
  };
  return { next, pick: <Item>(items: readonly Item[]): Item => items[Math.floor(next() * items.length)]! };
}

/**
 * Plays one conversation and returns its story, in which a broken rule is a line with "WRONG". All
 * chance comes from one generator, so one more or one fewer call of `next` or `pick` changes what
 * follows under the same seed.
 */
async function converse(seed: number) {
  const { next, pick } = chanceOf(seed);
  const isWhole = next() < 0.4;
  const isParallel = next() < 0.5;
  const story: string[] = [];
  const wanted = new Set(isWhole ? PARTS : ['cart', 'login']);
  /** What each name of an area stands for. */
  const aliases = new Map<string, readonly string[]>([
    ['The rest of the app', PARTS],
    ['Behind the login', PARTS],
    // So the small model calls a task that came in the user's own words.
    ['An earlier task was done.', ['cart', 'login']],
  ]);
  // It only grows: a part that an agent has covered stays tested when the user drops it and later
  // asks for it again.
  const tested = new Set<string>();
  const works = new Map<string, Work>();
  const labelOf = new Map<string, string>();
  let whileAtWork: (() => void) | undefined;
  /** How the saved plan fared when it last came to a verdict. */
  let lastRun = '';
  class Runner extends TypedEmitter<AgentSessionEvents> implements PlanRunner {
    readonly isRunning = false;
    async startRun() {
      const status = pick(['passed', 'passed', 'failed', 'error'] as const);
      // A run that ends in an error comes to no verdict, so an earlier failure stands until a run
      // passes.
      if (status !== 'error') lastRun = status;
      story.push(`the plan ${status}`);
      const run = { id: `run-${story.length}`, status, summary: status, stepResults: [{ status }] };
      this.emit('run:completed', { run } as never);
    }
    async sendMessage() {}
    async stop() {}
  }

  let chat = newCoordinator({
    config: { parallelChildren: isParallel },
    deps: { maxConcurrentChildren: 1, createRunner: () => new Runner() },
    // Tells the kinds of question apart by phrases in the prompt; one that has none of them gets
    // undefined. The label is found by the message with which the prompt ends, which is why `send`
    // notes it before the runtime gets the text.
    question(prompt) {
      const [, label = ''] = [...labelOf].find(([text]) => prompt.trimEnd().endsWith(text)) ?? [];
      if (prompt.includes('It stands still')) return say(label === INSTEAD ? 'OTHER' : 'ANSWER');
      if (prompt.includes('exactly one token')) return say(label);
      const [, request, reports = ''] = /Request: (.*)\n\nReports:(.*)/s.exec(prompt) ?? [];
      if (request === undefined) return undefined;
      const done = reports.split('\n').filter(line => !line.includes('has not done its work'));
      const [wish = '', left = ''] = request.split('with this very name');
      const named = PARTS.filter(part => wish.includes(part));
      const others = [...PARTS, ...aliases.keys()].filter(name => `${left}\n`.includes(`- ${name}\n`));
      // A part has a deed only if each area behind its name was reported: a label given to a job
      // for cart and login needs both "The cart opens" and "The login opens".
      const parts = [...named, ...others].map(part => ({
        part,
        takes: '',
        deeds: (aliases.get(part) ?? [part]).every(each =>
          done.some(line => line.includes(`The ${each} opens`)),
        )
          ? [1]
          : [],
      }));
      return callTool('answer', {
        faults: [],
        parts: parts[0] ? parts : [{ part: 'All', takes: '', deeds: [1] }],
      });
    },
    explorer(task) {
      if (task.includes('map the site structure')) return TESTED;
      const [, sentTo] = /Look at: ([\w, ]+)\./.exec(task) ?? [];
      const area = PARTS.find(part => task.includes(`the ${part} area`));
      if (area && !works.has(area)) works.set(area, pick(LIKELY));
      // In the user's own words it was sent to all of them.
      const parts =
        sentTo?.split(', ') ?? (area ? [area] : [...works.keys()].filter(each => works.get(each) === 'all'));
      // The first part decides for the whole job, which is enough because `send` gives all parts
      // of one job the same outcome. With no part at all nothing is done, and the coverage is
      // empty.
      const work = parts[0] ? (works.get(parts[0]) ?? 'all') : 'nothing';
      return [...WORK[work], report(ENDS[work], parts)];
    },
    atMoment(name) {
      if (name !== 'explorer') return;
      whileAtWork?.();
      // For one use only, or each further agent would send the same messages again.
      whileAtWork = undefined;
    },
  });

  async function send({ text, labels, part }: Message, isBusy = false) {
    const label = pick(labels);
    labelOf.set(text, label);
    // A new task replaces what was wanted, but while agents work it is added, and only INSTEAD
    // drops the rest then, too. After cart and login, "Also the search" as a new task leaves the
    // search alone when idle, and all three when busy.
    if (part && (label === INSTEAD || (label !== MORE && !isBusy))) wanted.clear();
    if (part) wanted.add(part);
    works.clear();
    const chosen = [...wanted].filter(() => next() < 0.6);
    const jobs = next() < 0.3 && chosen[0] ? [chosen] : chosen.map(part => [part]);
    const orders = jobs.map(parts => {
      const work = pick(LIKELY);
      for (const part of parts) works.set(part, work);
      // A job of one part gets its own name in two of five cases. Any other label becomes an alias
      // whose parts add up across messages, so it may later take all of them to count as done.
      const label = pick([...parts, ...parts, 'Rest of the shop', 'What is left', 'Order something']);
      if (!PARTS.includes(label)) aliases.set(label, [...(aliases.get(label) ?? []), ...parts]);
      return callTool('spawn_agent', {
        ...{ type: 'explorer', label, prompt: `Look at: ${parts.join(', ')}.` },
        background: next() < 0.5,
      });
    });
    story.push(`${isBusy ? '(at work) ' : ''}${text} [${label}] ${JSON.stringify([...works])}`);
    // The model claims the best whatever its agents did: each wanted part clean, and "ship". What
    // the runtime makes of that claim is under test.
    const tested_areas = [...wanted].map(name => ({ name, status: 'clean' }));
    const data = { tested_areas, verdict: { recommendation: 'ship', rationale: 'All fine.' } };
    const run = callTool('spawn_agent', { type: 'runner', test_plan_id: 'plan', background: next() < 0.5 });
    chat.script(
      ...(text === RUN ? [run] : labels === WHOLE.labels ? [SCOPE] : orders),
      pick([
        say('All fine.'),
        say('Done.'),
        callTool('ask_user', { question: 'Which one?' }),
        callTool('present_checkpoint', { type: 'findings', title: 'Result', data }),
      ]),
    );
    await chat.runtime.sendMessage(chat.session, text);
  }

  const listen = () =>
    chat.runtime.on('message:added', ({ message }) => {
      // Credit takes both deeds and the child's own word that it is done, so blocked agents test
      // nothing here. This comes before the card is judged, as children of the same turn count for
      // it.
      for (const { result } of chat.runtime.turn.childStates.values()) {
        if (!result?.deeds?.length || result.reportedStatus !== 'done') continue;
        for (const { area } of result.coverage ?? []) tested.add(area);
      }
      const card = message.actionArgs?.type === 'findings' && findingsIn(chat).at(-1);
      if (!card) return;
      const { recommendation } = card.data.verdict;
      // A card of saved plans alone tells how they fared.
      const types = new Set([...chat.runtime.turn.childStates.values()].map(({ type }) => type));
      const isOfRuns = types.has('runner') && !types.has('explorer');
      const untested = isOfRuns ? [] : [...wanted].filter(part => !tested.has(part));
      const isWrong =
        recommendation === 'ship' &&
        (untested.length > 0 || chat.store.issues.size > 0 || lastRun === 'failed');
      // A justified "ship" is the bare line "=> ship", which the test counts; a wrong one has more
      // text and is left out of that count.
      story.push(
        `=> ${recommendation}${isWrong ? `, WRONG: untested are "${untested}", filed ${chat.store.issues.size}, and the plan ${lastRun}` : ''}`,
      );
    });

  chat.store.plans.set('plan', { id: 'plan', projectId: 'p1', title: 'Cart', steps: [] } as never);
  listen();
  // The first words may be cut short, too.
  let others: Promise<void>[] = [];
  const interrupt = (messages: readonly Message[]) => {
    // These are sent without waiting, in the midst of another message's turn. Their promises go to
    // `others`, so that a round ends only when they are through.
    whileAtWork = () => {
      others = messages.map(message => send(message, true));
    };
  };
  if (next() < 0.3) interrupt([pick(LATER)]);
  await send(isWhole ? WHOLE : FIRST);
  await Promise.all(others);
  for (let left = 2 + Math.floor(next() * 3); left > 0; left -= 1) {
    if (next() < 0.15) {
      // The listener hangs on the old runtime, so the new one needs its own, or later cards would
      // go unjudged.
      chat = chat.restart();
      listen();
    }
    others = [];
    const chance = next();
    // Below 0.15 two messages cut in, from there up to 0.4 only the second of them, and otherwise
    // none.
    if (chance < 0.4) interrupt([pick(LATER), pick(LATER)].slice(chance < 0.15 ? 0 : 1));
    await send(pick(LATER));
    await Promise.all(others);
    // Where no agent set it off, the interruption must not wait for the next round.
    whileAtWork = undefined;
  }
  const agents = chat.requests.filter(({ tools }) => tools?.some(({ name }) => name === 'click_at'));
  if (agents.some(({ prompt }) => !JSON.stringify(prompt).includes(LIMIT))) story.push('WRONG: no limit');
  return story;
}

test('no conversation ends with "ship" while something that is wanted is untested', async () => {
  let ships = 0;
  for (let seed = 1; seed <= 30; seed += 1) {
    const story = await converse(seed);
    ships += story.filter(line => line === '=> ship').length;
    expect(
      story.filter(line => line.includes('WRONG')),
      `${seed}:\n${story.join('\n')}`,
    ).toEqual([]);
  }
  // A runtime that never says "ship" would pass the check above, so a few justified ones are
  // required.
  expect(ships).toBeGreaterThan(5);
}, 60_000);
