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

/** A place that goes through the same texts whatever is done, such as a row of offers. */
function selfRunning(
  changes: readonly PageChange[],
  earlier: readonly EvidenceAction[],
  label = '',
): (change: PageChange) => boolean {
  const before = earlier.flatMap(action => action.changes ?? []);
  const typing = new Set(earlier.filter(({ typed }) => typed).flatMap(action => action.changes ?? []));
  const isTurn = ({ what, role, name, before: old = '' }: PageChange) =>
    what === 'text' && !PASSING.has(role) && withoutNumbers(old) !== withoutNumbers(name);
  const turns = [...before, ...changes].filter(isTurn);
  const isSecond = (one: PageChange) =>
    turns.some(other => other.role === one.role && other.name === one.before);
  const comesBack = (one: PageChange) => turns.some(other => other.before === one.name);
  const links = turns.filter(one => isSecond(one) || comesBack(one));
  const isIdle =
    links.length >= (links.some(turn => typing.has(turn)) ? FEWEST_WHILE_TYPING : FEWEST_TURNS) &&
    links.some(turn => before.includes(turn)) &&
    !links.some(({ name }) => sharesWord(label, name));
  return change => isIdle && links.includes(change);
}

/** What the app made of an action: neither what was typed, nor clocks, nor what came and went by itself. */
export function effectsOf(
  { changes = [], typed, label, effectObserved }: EvidenceAction,
  earlier: readonly EvidenceAction[] = [],
): PageChange[] {
  const before = earlier.flatMap(action => action.changes ?? []);
  const isIdle = selfRunning(changes, earlier, label);
  const stayed = changes.every(({ what, name }) => what === 'address' && name.includes('#'));
  return changes.filter((change, index) => {
    // A link without an aim only adds to the address.
    if (stayed) return false;
    if (isIdle(change)) return false;
    const { what, role, name, after = '' } = change;
    // Nobody can tell of what has no name, and drawings change all the time.
    if (!/[\p{L}\p{N}]/u.test(`${name}${after}`) && what !== 'value') return false;
    // What the page itself did not feel came of something else, unless it is an answer that took its time.
    if (effectObserved === false && !(what === 'came' && role !== 'generic') && !LASTING.test(what))
      return false;
    const old = change.before ?? '';
    if (typed !== undefined && (what === 'value' || role === 'option')) return false;
    // What came with it counts, and not that the control says so.
    if (what === 'state' && after.includes('expanded')) return false;
    if (what === 'came' && typed && name === typed && role === 'generic') return false;
    if (what === 'text' && isClock(old, after)) return false;
    // The page itself did not feel the action, so a number that goes on does so anyway.
    if (what === 'text' && effectObserved === false && withoutNumbers(old) === withoutNumbers(after)) {
      return false;
    }
    if (what !== 'gone') return true;
    // Messages go by themselves, also those of an earlier action.
    const wasMessage = [...before, ...changes.slice(0, index)].some(
      other => isMessage(other) && other.name === name && !/dialog/.test(role),
    );
    return !wasMessage && !PASSING.has(role) && name !== label;
  });
}

const LASTING = /^(?:address|dialog|download)$/;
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
