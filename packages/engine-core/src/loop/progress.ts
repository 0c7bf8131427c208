import type { PageChange } from '../contracts/browserService.ts';
import type { ProgressMilestone } from '../contracts/guards.ts';
import { withoutNumbers } from '../reading/words.ts';
import { isTicking, type Outcome } from './outcome.ts';
import { SeenTexts } from './seenTexts.ts';

export interface Gain {
  /** What the agent has brought about for the first time in this loop. */
  milestone?: ProgressMilestone;
  /** The app shows something that it has not shown before, perhaps by itself. */
  hasNews: boolean;
  /** The app did something at all. */
  hasEffect: boolean;
}

/** How often one control or one kind of request can be progress: then it is the same again and again. */
const MOST_FROM_ONE_SOURCE = 20;
/** Whoever enters a long list sees each entry appear, which is more than a sign of life. */
const MOST_SHOWN_VALUES = 60;
/** One wrong value after the other is refused in the same words, which is a test; so is a guessed password, for a while. */
const MOST_KNOWN_ANSWERS = 6;
/** Sorting, then merging, then undoing is a test of its own, with the same three commands. Circles soon know theirs. */
const MOST_COMBINATIONS = 40;

/**
 * Knows what the agent has brought about so far. Pages also change by themselves, so mere news are no progress: there
 * has to be a page, a control, a value, a request or a finding that is new.
 */
export class ProgressMemory {
  readonly #known = new SeenTexts();
  readonly #timesUsed = new Map<string, number>();
  /** What the agent has entered for the first time, as long as the app has not made anything of it. */
  #openValues: string[] = [];
  #lastTarget = '';
  readonly #restlessPages = new Set<string>();

  /** What the agent has fetched or loaded anew is compared with its numbers: a counter that goes on is an answer. */
  learn(outcome: Outcome, isFetched = false): Gain {
    const { page, target, changes, writes, finding } = outcome;
    const sights = this.#sightsOf(outcome);
    const isPhone = page === '';
    const isNewPage = !isPhone && this.#learnAll([page]);
    const isNewWrite = this.#learnAll(writes);
    const texts = [...changes.map(inWords), ...sights].map(withoutNumbers);
    const hasNews = this.#learnAll(isFetched ? [...texts, ...sights] : texts);
    // Nobody compares the screens of a phone, and there a counter is all that a button may change.
    const hasNewSight = isPhone && this.#learnAll(sights);
    const isAnswered = this.#answersNewValue(outcome, hasNewSight);
    const hasEffect = changes.length > 0 || hasNews || hasNewSight || isNewPage || isNewWrite || isAnswered;
    const isUsed = (hasEffect || outcome.hasReacted) && target !== undefined;
    const isNewTarget = isUsed && this.#learnAll([`${page} ${target}`]);
    const isNewCombination = hasEffect && this.#combinesAnew(target);

    const milestones: [ProgressMilestone, boolean][] = [
      ['novel_url', isNewPage],
      ['novel_target', isNewTarget],
      ['novel_value', isAnswered],
      ['novel_target', isNewCombination && !isNewTarget && this.#mayUse('combination', MOST_COMBINATIONS)],
      ['novel_write', isNewWrite && this.#mayUse(withoutNumbers(writes[0]!))],
      // The same place on a phone's screen is another control on every screen.
      ['novel_screen', isPhone && hasNews && this.#mayUse('screen')],
      ['novel_finding', finding !== undefined && this.#learnAll([withoutNumbers(finding)])],
    ];
    return { milestone: milestones.find(([, isReached]) => isReached)?.[0], hasNews, hasEffect };
  }

  #sightsOf({ page, sights, picture, isRestless }: Outcome): readonly string[] {
    if (isRestless) this.#restlessPages.add(page);
    return picture && !this.#restlessPages.has(page) ? [...sights, picture] : sights;
  }

  /** Whether one control was never used right after the other. */
  #combinesAnew(target: string | undefined): boolean {
    const before = this.#lastTarget;
    if (target === undefined || target === before) return false;
    this.#lastTarget = target;
    return before !== '' && this.#learnAll([`${before} > ${target}`]);
  }

  /** Whether the app has made something of a value that the agent had not entered before. */
  #answersNewValue({ target, value, changes, writes }: Outcome, hasNewSight: boolean): boolean {
    if (value && this.#learnAll([`${target}=${value}`])) this.#openValues.push(value);
    // What the agent has just typed or ticked is no answer, and no clock is one.
    const answers = changes.filter(
      change =>
        !isTicking(change) &&
        !isOwnState(change, target) &&
        !(value && (change.what === 'value' || change.name === value)),
    );
    const isNew = this.#learnAll(answers.map(answer => `answer ${inWords(answer)}`)) || hasNewSight;
    const entered = this.#openValues;
    if (entered.length === 0 || !(isNew || answers.length > 0 || writes.length > 0)) return false;
    this.#openValues = [];
    const isShown = answers.some(
      ({ what, name }) => what === 'came' && entered.some(each => name.includes(each)),
    );
    const mostNew = isShown ? MOST_SHOWN_VALUES : MOST_FROM_ONE_SOURCE;
    return this.#mayUse(`answer to ${target}`, isNew ? mostNew : MOST_KNOWN_ANSWERS);
  }

  clear(): void {
    this.#known.clear();
    this.#timesUsed.clear();
    this.#openValues = [];
    this.#lastTarget = '';
  }

  /** Tells whether there was anything new. */
  #learnAll(texts: readonly string[]): boolean {
    let hasNew = false;
    for (const text of texts) hasNew = this.#known.add(text) || hasNew;
    return hasNew;
  }

  #mayUse(source: string, most = MOST_FROM_ONE_SOURCE): boolean {
    const times = (this.#timesUsed.get(source) ?? 0) + 1;
    this.#timesUsed.set(source, times);
    return times <= most;
  }
}

const inWords = ({ what, role, name, after }: PageChange): string => [what, role, name, after].join(' ');

/** A box that is ticked says nothing about what was typed elsewhere before. */
const isOwnState = ({ what, name }: PageChange, target = ''): boolean =>
  what === 'state' && name !== '' && target.endsWith(` ${withoutNumbers(name).toLowerCase()}`);
