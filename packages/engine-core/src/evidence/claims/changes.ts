// What an action did to the page: which of it counts, and how it is told to the model that denies it.
import type { PageChange } from '../../contracts/browserService.ts';
import type { EvidenceAction } from '../../contracts/loop.ts';
import { withoutNumbers } from '../../reading/words.ts';
import { sharesWord } from './sharedWords.ts';

const MOST_TOLD = 6;
const LONGEST_TOLD = 100;

export function describeChanges(changes: readonly PageChange[]): string {
  const told = [...new Set(changes.map(describeChange))];
  const more = told.length > MOST_TOLD ? [`${told.length - MOST_TOLD} more changes`] : [];
  return [...told.slice(0, MOST_TOLD), ...more].join('; ');
}

function describeChange({ what, role, name, before = '', after = '' }: PageChange): string {
  const [thing, old, now] = [name, before, after].map(text => `"${text.slice(0, LONGEST_TOLD)}"`);
  const kind = ['text', 'generic', 'paragraph'].includes(role) ? '' : `${role} `;
  switch (what) {
    case 'came':
      return `${kind}${thing} appeared`;
    case 'gone':
      return `${kind}${thing} disappeared`;
    case 'text':
      return `${old} became ${now}`;
    case 'value':
      return `the field ${thing} went from ${old} to ${now}`;
    case 'state':
      return `${kind}${thing} is now ${after}`;
    case 'order':
      return `the order is now ${thing}`;
    case 'address':
      return `the browser went to ${name}`;
    case 'dialog':
      return `the browser showed an ${role} with the text ${thing}`;
    case 'download':
      return `the file ${thing} was downloaded`;
  }
}

// ---- Which changes count ----

const TIME = /\b(\d{1,2}):(\d{2})(?::\d{2})?\b/g;
const LONGEST_LOOK_MINUTES = 5;

/** Whether a text differs only by the time that has passed. */
function isClock(before: string, after: string): boolean {
  const minutesIn = (text: string) =>
    [...text.matchAll(TIME)].map(([, hours, minutes]) => Number(hours) * 60 + Number(minutes));
  const [old, now] = [minutesIn(before), minutesIn(after)];
  return (
    before.replace(TIME, '') === after.replace(TIME, '') &&
    now.every((minutes, index) => Math.abs(minutes - (old[index] ?? 0)) <= LONGEST_LOOK_MINUTES)
  );
}

/** Fewer texts in one place are an answer, and the next one. But typing changes nothing elsewhere. */
const FEWEST_TURNS = 3;
const FEWEST_WHILE_TYPING = 2;

/** Texts of a place that goes through the same ones whatever is done, such as a row of offers. */
function selfRunningAmong(
  changes: readonly PageChange[],
  earlier: readonly EvidenceAction[],
  label = '',
): readonly PageChange[] {
  const before = changesOf(earlier);
  const whileTyping = new Set(changesOf(earlier.filter(({ typed }) => typed)));
  const turns = [...before, ...changes].filter(
    ({ what, role, name, before: old = '' }) =>
      what === 'text' && !PASSING.has(role) && withoutNumbers(old) !== withoutNumbers(name),
  );
  const followsAnother = (one: PageChange) =>
    turns.some(other => other.role === one.role && other.name === one.before);
  const isReplacedLater = (one: PageChange) => turns.some(other => other.before === one.name);
  const chain = turns.filter(one => followsAnother(one) || isReplacedLater(one));
  const fewest = chain.some(turn => whileTyping.has(turn)) ? FEWEST_WHILE_TYPING : FEWEST_TURNS;
  const runsByItself =
    chain.length >= fewest &&
    chain.some(turn => before.includes(turn)) &&
    !chain.some(({ name }) => sharesWord(label, name));
  return runsByItself ? chain : [];
}

const changesOf = (actions: readonly EvidenceAction[]): PageChange[] =>
  actions.flatMap(({ changes = [] }) => changes);

/** What the app made of an interaction: neither what was typed, nor clocks, nor what came and went by itself. */
export function effectsOf(
  interaction: EvidenceAction,
  earlier: readonly EvidenceAction[] = [],
): PageChange[] {
  const { changes = [], label } = interaction;
  // A link without an aim only adds to the address.
  if (changes.every(({ what, name }) => what === 'address' && name.includes('#'))) return [];
  const selfRunning = selfRunningAmong(changes, earlier, label);
  return changes.filter(
    (change, index) =>
      !selfRunning.includes(change) &&
      isTellable(change) &&
      !isOwnInput(change, interaction) &&
      !cameByItself(change, interaction) &&
      !(
        change.what === 'gone' &&
        hasPassed(change, [...changesOf(earlier), ...changes.slice(0, index)], label)
      ),
  );
}

/** Nobody can tell of what has no name, and drawings change all the time. */
const isTellable = ({ what, name, after = '' }: PageChange): boolean =>
  what === 'value' || /[\p{L}\p{N}]/u.test(`${name}${after}`);

/** What the agent did itself, such as the text that it typed. */
function isOwnInput({ what, role, name, after = '' }: PageChange, { typed }: EvidenceAction): boolean {
  // What came with it counts, and not that the control says so.
  if (what === 'state' && after.includes('expanded')) return true;
  if (typed === undefined) return false;
  return what === 'value' || role === 'option' || (what === 'came' && name === typed && role === 'generic');
}

const LASTING = /^(?:address|dialog|download)$/;

/** Clocks go on by themselves, and what the page itself did not feel came of something else. */
function cameByItself(
  { what, role, before = '', after = '' }: PageChange,
  { effectObserved }: EvidenceAction,
): boolean {
  if (what === 'text' && isClock(before, after)) return true;
  // An answer may take its time.
  return effectObserved === false && !(what === 'came' && role !== 'generic') && !LASTING.test(what);
}

/** Messages go by themselves, also those of an earlier interaction. */
const hasPassed = (
  { role, name }: PageChange,
  earlier: readonly PageChange[],
  label: string | undefined,
): boolean =>
  PASSING.has(role) ||
  name === label ||
  (!/dialog/.test(role) && earlier.some(other => isMessage(other) && other.name === name));

const PASSING: ReadonlySet<string> = new Set(['alert', 'status', 'log', 'tooltip']);
const MESSAGES: ReadonlySet<string> = new Set(['alert', 'status', 'dialog', 'alertdialog', 'log', 'tooltip']);
const TEXTS: ReadonlySet<string> = new Set([
  'text',
  'paragraph',
  'generic',
  'heading',
  'strong',
  'emphasis',
  'note',
]);

export const isContent = ({ what }: PageChange): boolean => what === 'came' || what === 'text';

/** Made to be read at once. */
export const isAddressed = ({ what, role }: PageChange): boolean =>
  what === 'dialog' || (what === 'came' && MESSAGES.has(role));

/** Whether people may take it for an answer in words. */
export function isMessage(change: PageChange): boolean {
  if (isAddressed(change)) return true;
  const { what, role, name, before = '' } = change;
  const isNew = what === 'came' || (what === 'text' && withoutNumbers(before) !== withoutNumbers(name));
  return isNew && (TEXTS.has(role) || (what === 'text' && role === 'button')) && /\p{L}{2}/u.test(name);
}
