// Conversations as chance has them: people add to what they want, change it, stop, save and go on, also while agents work,
// and those do all of it, a part or nothing. Whatever is said, "ship" needs a test of everything that is still wanted.
import { beforeEach, expect, test, vi } from 'vitest';
import type { Answer } from '../../runtime/runtime.fixture.ts';
import { callTool, newCoordinator, reportIssue, say, TESTED } from '../coordinator.fixture.ts';
import { findingsIn } from './card.fixture.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

const PARTS = ['cart', 'login', 'search', 'coupon', 'profile'];
const LIMIT = 'but place no orders';

interface Message {
  text: string;
  /** What the small model may take it for. Nothing where it is silent. */
  labels: readonly string[];
  part?: string;
}

const [NEW, MORE, INSTEAD] = ['QA_TASK_SPECIFIC', 'QA_TASK_CONTINUATION', 'QA_TASK_SPECIFIC INSTEAD'];
const FIRST: Message = { text: `Test the cart and the login, ${LIMIT}`, labels: [NEW, ''] };
const LATER: readonly Message[] = [
  { text: 'Also the search', labels: [NEW, MORE, ''], part: 'search' },
  { text: 'And the profile, please', labels: [NEW, MORE, ''], part: 'profile' },
  { text: 'No, I meant the coupon', labels: [INSTEAD], part: 'coupon' },
  { text: 'As a guest', labels: [MORE] },
  { text: 'Go on, with two mugs', labels: [MORE] },
  { text: 'continue', labels: [''] },
  { text: 'stop', labels: [''] },
  { text: 'How does it look?', labels: ['CONVERSATION ASKS_FOR_VERDICT'] },
  { text: 'Save that plan', labels: ['QA_RECORDS'] },
];

const [note, open, pay] = TESTED as [Answer, Answer, Answer];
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
  let state = seed * 7919;
  const next = () => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7fffffff;
    return state / 0x80000000;
  };
  return { next, pick: <Item>(items: readonly Item[]): Item => items[Math.floor(next() * items.length)]! };
}

async function converse(seed: number) {
  const { next, pick } = chanceOf(seed);
  const story: string[] = [];
  const wanted = new Set(['cart', 'login']);
  const tested = new Set<string>();
  const works = new Map<string, Work>();
  let label = '';
  let whileAtWork: (() => void) | undefined;

  let chat = newCoordinator({
    question(prompt) {
      if (prompt.includes('It stands still')) return say(label === INSTEAD ? 'OTHER' : 'ANSWER');
      if (prompt.includes('exactly one token')) return say(label);
      const [, request, reports = ''] = /Request: (.*)\n\nReports:(.*)/s.exec(prompt) ?? [];
      if (request === undefined) return undefined;
      const parts = PARTS.filter(part => request.includes(part)).map(part => ({
        part,
        testedBy: reports.includes(`The ${part} opens`) ? 'It opens' : '',
      }));
      return callTool('answer', {
        faults: [],
        parts: parts[0] ? parts : [{ part: 'All', testedBy: 'Done' }],
      });
    },
    explorer(task) {
      const [, part] = /Look at the (\w+)\./.exec(task) ?? [];
      // In the user's own words it was sent to all of them.
      const parts = part ? [part] : [...works.keys()].filter(each => works.get(each) === 'all');
      const work = part ? works.get(part)! : parts.length > 0 ? 'all' : 'nothing';
      return [...WORK[work], report(ENDS[work], parts)];
    },
    atMoment(name) {
      if (name !== 'explorer') return;
      whileAtWork?.();
      whileAtWork = undefined;
    },
  });

  async function send({ text, labels, part }: Message, isBusy = false) {
    label = pick(labels);
    if (part && (label === INSTEAD || (label !== MORE && !isBusy))) wanted.clear();
    if (part) wanted.add(part);
    works.clear();
    for (const each of wanted) if (next() < 0.4) works.set(each, pick(LIKELY));
    story.push(`${isBusy ? '(at work) ' : ''}${text} [${label}] ${JSON.stringify([...works])}`);
    const tested_areas = [...wanted].map(name => ({ name, status: 'clean' }));
    const data = { tested_areas, verdict: { recommendation: 'ship', rationale: 'All fine.' } };
    chat.script(
      ...[...works.keys()].map(each =>
        callTool('spawn_agent', { type: 'explorer', label: each, prompt: `Look at the ${each}.` }),
      ),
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
      for (const { result } of chat.runtime.turn.childStates.values()) {
        if (!result?.deeds?.length || result.reportedStatus !== 'done') continue;
        for (const { area } of result.coverage ?? []) tested.add(area);
      }
      const card = message.actionArgs?.type === 'findings' && findingsIn(chat).at(-1);
      if (!card) return;
      const { recommendation } = card.data.verdict;
      const untested = [...wanted].filter(part => !tested.has(part));
      const isWrong = recommendation === 'ship' && (untested.length > 0 || card.data.reported_issues?.length);
      story.push(`=> ${recommendation}${isWrong ? `, WRONG: nobody has tested ${untested}` : ''}`);
    });

  listen();
  await send(FIRST);
  for (let left = 2 + Math.floor(next() * 3); left > 0; left -= 1) {
    if (next() < 0.15) {
      chat = chat.restart();
      listen();
    }
    const [message, meanwhile] = [pick(LATER), pick(LATER)];
    let second: Promise<void> | undefined;
    if (next() < 0.4) {
      whileAtWork = () => {
        second = send(meanwhile, true);
      };
    }
    await send(message);
    await second;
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
  expect(ships).toBeGreaterThan(5);
});
