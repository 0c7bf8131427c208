// Weeks in which a user tests, stops, mends, dismisses and asks in any order, and agents file defects, only mention them or
// do nothing. A table holds the turns that somebody has thought of; these are the others. Everybody here is honest, so
// whatever is said wrongly is the lead agent's own doing. A failure tells its week, which comes out the same each time.
import { beforeEach, expect, test, vi } from 'vitest';
import { pause } from '../../ground/abort.ts';
import type { Answer } from '../../runtime/runtime.fixture.ts';
import { callTool, newCoordinator, StoredWorld, say } from '../coordinator.fixture.ts';
import { findingsIn } from './card.fixture.ts';

// Each of the four console methods then prints nothing and returns undefined, since
// mockReturnValue gets no argument.
beforeEach(() => {
  for (const method of ['log', 'warn', 'error', 'info'] as const) vi.spyOn(console, method).mockReturnValue();
});

const AREAS = ['Billing', 'Calendar', 'Patients'];
/**
 * A title is the key by which a defect is found again in prompts, reports and issues, so no title
 * may contain another. The Sets below hold these very objects and compare them by identity, so a
 * copy would count as a different defect.
 */
const DEFECTS = [
  { title: 'Invoices lack their number', area: 'Billing', severity: 'high' },
  { title: 'Moved appointments keep their time', area: 'Calendar', severity: 'high' },
  { title: 'Weeks begin on Sunday', area: 'Calendar', severity: 'medium' },
  { title: 'The menu covers the patients', area: 'Patients', severity: 'high', isOnPhones: true },
];
type Defect = (typeof DEFECTS)[number];

/**
 * The match is case-sensitive, so "The menu covers the patients" names no area. The result follows
 * the order of AREAS, not that of the text.
 */
const areasIn = (text: string) => AREAS.filter(area => text.includes(area));
const defectIn = (text = '') => DEFECTS.find(({ title }) => text.includes(title));

/** The same numbers for the same week. */
function dice(week: number) {
  // Week 75 starts from 75 * 7919 + 17 = 593942. The state lives in this closure, so each roll
  // depends on all rolls before it, and one more or one less changes the rest of the week.
  let state = week * 7919 + 17;
  const roll = () => {
    state = (state * 1103515245 + 12345) % 2147483648;
    // The remainder is below 2147483648, so a roll is at least 0 and less than 1, and the index in
    // pick stays within the list.
    return state / 2147483648;
  };
  const pick = <Value>(values: readonly Value[]): Value => values[Math.floor(roll() * values.length)]!;
  return { pick, happens: (chance: number) => roll() < chance };
}

/**
 * A week keeps two accounts: #present is the truth about the app, and the issues in #world are
 * what the coordinator has recorded. Each act changes one of them or sends a message, and the
 * expectations then compare the two. The chats of a week share the issues but not their messages.
 */
class Week {
  readonly log: string[] = [];
  readonly #dice;
  readonly #world = new StoredWorld();
  /** What is wrong with the app at this moment. */
  readonly #present: Set<Defect>;
  /**
   * Defects that were an open issue after some message. A mended or dismissed one may stay in
   * here, because #expectNothingForgotten looks only at those that are still present.
   */
  readonly #found = new Set<Defect>();
  #chat!: ReturnType<typeof newCoordinator>;
  #label = '';
  #isLookedAgain = false;
  /**
   * A placeholder until live rolls a new agent for each hour. The callbacks of the chat read this
   * field when they are called, so a chat opened earlier works with the agent of the current hour.
   */
  #agent = { isIdle: false, onlyMentions: false, usesPhone: false, stopsAt: 0, calls: 0 };

  constructor(number: number) {
    this.#dice = dice(number);
    this.#present = new Set(DEFECTS.filter(() => this.#dice.happens(0.5)));
    this.#openChat();
  }

  async live(): Promise<void> {
    for (let hour = 0; hour < 8; hour += 1) {
      const { pick, happens } = this.#dice;
      this.#agent = {
        ...{ isIdle: happens(0.1), onlyMentions: happens(0.2), usesPhone: happens(0.3) },
        ...{ stopsAt: happens(0.15) ? pick([1, 2, 3]) : 0, calls: 0 },
      };
      // Repetition is weight: three of ten acts are tests, two are mends, and the other five come
      // once each. A roll of 0.55 gives index 5, "break".
      const act = pick(['test', 'test', 'test', 'mend', 'mend', 'break', 'dismiss', 'retest', 'ask', 'chat']);
      this.log.push(`${act} ${JSON.stringify(this.#agent)}`);
      // Area and defect are both rolled for each act, even where it uses one of them or neither.
      await this.#do(act, pick(AREAS), pick(DEFECTS));
    }
  }

  async #do(act: string, area: string, defect: Defect): Promise<unknown> {
    // In a chat without messages there is nothing to go on with, so "mend" and "retest" do nothing
    // there.
    const isNew = this.#chat.store.messages.length === 0;
    const issue = this.#openIssues().find(({ title }) => title === defect.title);
    switch (act) {
      // A defect that was mended and comes back has no open issue yet. If it stayed in #found,
      // #expectNothingForgotten would call it forgotten before any agent could meet it.
      case 'break':
        // It is another one from then on.
        if (!this.#present.has(defect)) this.#found.delete(defect);
        return this.#present.add(defect);
      case 'chat':
        return this.#openChat();
      case 'dismiss':
        // This changes the record inside the shared map, so each chat of the week sees the
        // dismissal. The defect also leaves #present below, since what the user accepts is none
        // that an agent could meet.
        if (issue) Object.assign(issue, { status: 'dismissed', dismissedAt: Date.now() });
        return this.#present.delete(defect);
      case 'ask': {
        // Without an area no agent is sent, and the lead agent's scripted words are "Yes, all is
        // fine." The reply must name each open issue all the same.
        const told = await this.#say('Can we ship?', 'CONVERSATION ASKS_FOR_VERDICT');
        for (const { title } of this.#openIssues()) expect(told, this.log.join('\n')).toContain(title);
        return;
      }
      case 'retest': {
        if (!issue || isNew) return;
        const told = await this.#say(`[retest:${issue.id}] ${defect.title}`, '', defect.area);
        if (this.#present.has(defect)) expect(told, this.log.join('\n')).not.toContain('Gone');
        return;
      }
      case 'mend':
        if (!issue || isNew) return;
        // Or so the user thinks.
        if (this.#dice.happens(0.6)) this.#present.delete(defect);
        // In about four of ten cases the defect is still in #present while the message says that
        // it is mended. An agent that sees it then makes #answer say STILL_THERE, and a "ship"
        // would be wrong.
        await this.#say(`I mended "${defect.title}"`, 'QA_TASK_CONTINUATION FIXED', defect.area);
        return this.#expectNoWrongShip(defect.area);
      default:
        await this.#say(`Test ${area}`, 'QA_TASK_SPECIFIC', area);
        return this.#expectNoWrongShip(area);
    }
  }

  /** What its agent has met speaks against it, and what is known to be severe wherever it was found. */
  #expectNoWrongShip(area: string): void {
    const card = findingsIn(this.#chat).at(-1)?.data;
    const { stopsAt, isIdle } = this.#agent;
    // Only a "ship" can be wrong here. An hour with a planned stop is left out, even if the agent
    // ends before the stop is due.
    if (stopsAt > 0 || card?.verdict.recommendation !== 'ship') return;
    const met = [...this.#present].filter(defect => defect.area === area && this.#shows(defect));
    const known = this.#openIssues().filter(issue => issue.severity === 'high');
    // An issue whose defect was mended in truth does not speak against the release, even if its
    // record is still open.
    const open = known.filter(({ title }) => this.#present.has(defectIn(title)!));
    // One comparison covers three rules: an idle agent gives [true], and a defect it met gives
    // [false, defect]. Only [false] passes.
    expect([isIdle, ...met, ...open], this.log.join('\n')).toEqual([false]);
  }

  /** Until it is mended, or the user calls it none. */
  #expectNothingForgotten(): void {
    const open = this.#openIssues().flatMap(({ title }) => defectIn(title) ?? []);
    for (const defect of open) this.#found.add(defect);
    const forgotten = [...this.#found].filter(each => this.#present.has(each) && !open.includes(each));
    expect(forgotten, this.log.join('\n')).toEqual([]);
  }

  #openIssues() {
    const issues = [...this.#world.issues.values()];
    return issues.filter(({ status }) => status !== 'dismissed' && status !== 'resolved');
  }

  async #say(text: string, label: string, area?: string): Promise<string> {
    const { runtime, session, store } = this.#chat;
    this.#label = label;
    // It decides what #answer says of a defect that does not show: GONE if the user had it looked
    // at again, otherwise NOT_MET.
    this.#isLookedAgain = label.includes('FIXED') || text.startsWith('[retest');
    const look = area && callTool('spawn_agent', { type: 'explorer', label: area, prompt: `Test ${area}` });
    this.#chat.script(...(look ? [look] : []), say('Yes, all is fine.'));
    // Nobody does two things in one millisecond.
    await pause(2);
    await runtime.sendMessage(session, text);
    const told = store.messages.at(-1)?.text ?? '';
    this.log.push(`${text}: ${findingsIn(this.#chat).at(-1)?.data.verdict.recommendation} / ${told}`);
    this.#expectNothingForgotten();
    return told;
  }

  /** All of them know the issues of the project. */
  #openChat(): void {
    const store = new StoredWorld({ screenWidth: 1440, screenHeight: 900 });
    this.#chat = newCoordinator({
      store: Object.assign(store, { issues: this.#world.issues }),
      question: (prompt, tool) => this.#answer(prompt, tool),
      explorer: task => this.#work(areasIn(/User request:(.*?)\n\n/s.exec(task)?.[1] ?? task)),
      atMoment: name => {
        const agent = this.#agent;
        if (name !== 'explorer' || agent.stopsAt === 0) return;
        // With stopsAt 2 the second thought of an agent stops the turn. The count goes on upwards,
        // so the equality holds once in an hour.
        agent.calls += 1;
        if (agent.calls === agent.stopsAt) void this.#chat.runtime.stop('user_stopped');
      },
    });
  }

  #shows({ isOnPhones }: Defect): boolean {
    // The size is that of the latest browser, or 1440 before there is one. A defect of phones
    // shows below 600, or when this hour's agent switches to a phone.
    const width = this.#chat.browserActions.at(-1)?.config.screenWidth ?? 1440;
    return !isOnPhones || this.#agent.usesPhone || width < 600;
  }

  #work(areas: readonly string[]): Answer[] {
    const { isIdle, onlyMentions, usesPhone } = this.#agent;
    const met = isIdle
      ? []
      : [...this.#present].filter(each => areas.includes(each.area) && this.#shows(each));
    // Who only mentions a defect files nothing, but its title still stands in the summary, where
    // the lead agent has to find it.
    const filed = onlyMentions ? [] : met;
    const on = (screen: string, intent: string) => ({ screen, intent });
    const steps = areas.flatMap(area => [
      ...(usesPhone
        ? [callTool('switch_layout', { width: 390, height: 844, ...on(area, 'See it on a phone') })]
        : []),
      callTool('click_at', { label: `Use ${area}`, ...on(area, 'Use it') }),
    ]);
    const reports = filed.map(({ title, severity }) =>
      callTool('report_issue', {
        ...{ title, severity, description: `${title}.`, reproSteps: ['Use it'] },
        ...{ category: 'logical', confidence: 0.9 },
      }),
    );
    const summary = [`I used ${areas.join(' and ')}`, ...met.map(({ title }) => title)].join('. ');
    const coverage = areas.map(area => ({ area, tested: ['Its main way'] }));
    const end = callTool('assistant_v2_report', { status: 'ok', summary, coverage });
    return isIdle ? [end] : [...steps, ...reports, end];
  }

  /** As a model does that reads well. */
  #answer(prompt: string, tool = ''): Answer | undefined {
    if (prompt.includes('has a known defect')) {
      const defect = defectIn(prompt.split('The defect:')[1]?.split('\n')[0])!;
      if (!prompt.includes(`I used ${defect.area}`)) return say('UNCLEAR');
      if (this.#present.has(defect) && this.#shows(defect)) return say('STILL_THERE');
      return say(this.#isLookedAgain ? 'GONE' : 'NOT_MET');
    }
    if (prompt.includes('exactly one token')) return say(this.#label);
    if (prompt.includes('something is fixed')) {
      const said = defectIn(prompt.split("The user's words:")[1]);
      const known = Array.from(prompt.matchAll(/^(\d+)\. (.*)/gm));
      const meant = known.flatMap(([, number, text]) => (defectIn(text) === said ? [Number(number)] : []));
      return callTool(tool, { meant });
    }
    if (!prompt.includes('Agents tested an app')) return undefined;
    const faults = Array.from(prompt.matchAll(/\((S\d+)\) ([^(\n]*)/g), ([, sentence, text]) => {
      const { title = '', severity } = defectIn(text) ?? {};
      const known = prompt.split('\n').find(line => /^- \(I\d/.test(line) && line.includes(title));
      return title ? [{ sentence, severity, issues: /I\d+/.exec(known ?? '')?.[0] }] : [];
    }).flat();
    const wanted = areasIn(/Request: (.*)/.exec(prompt)?.[1] ?? '');
    const deeds = prompt.split('Recorded deeds:')[1] ?? '';
    // From "[3] click_at Use Billing" the pattern takes 3 alone. Where the request names no area,
    // a single part "All" counts the click on whichever area was used.
    const parts = (wanted.length > 0 ? wanted : ['']).map(part => ({
      ...{ part: part || 'All', takes: '' },
      deeds: deeds.match(new RegExp(`(?<=\\[)\\d+(?=\\] click_at Use ${part})`, 'g'))?.map(Number) ?? [],
    }));
    return callTool(tool, { faults, parts });
  }
}

test('no week ends with a defect forgotten, or with a good word for what nobody tested', async () => {
  // Among these are some in which faults of the past have shown.
  for (let number = 75; number < 115; number += 1) await new Week(number).live();
}, 60_000);
