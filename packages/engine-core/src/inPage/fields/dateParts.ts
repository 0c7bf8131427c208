// Dates and times whose parts count the digits that come to them: a whole date is typed part by part, in their order.
import { collapse, namesOf } from '../elements/names.ts';
import { closest, elementsIn } from '../elements/tree.ts';

type Kind = 'year' | 'month' | 'day' | 'hour' | 'minute' | 'half';

/** What to type into each part: nothing where it stays as it is, and an empty text where it is to be emptied. */
export type DateKeys = (string | undefined)[];

/** As all other fields for dates and times take them. */
const COMMON =
  /^(?:(?<year>\d{4})-(?<month>\d\d)(?:-(?<day>\d\d))?)?[T ]?(?:(?<hour>\d\d):(?<minute>\d\d))?$/;

/** The month of a date, say. It counts the digits that come, and to select all would mean the whole date. */
export const isSegment = (element: Element): boolean => element.matches('[role=spinbutton]:not(input)');

const segmentsIn = (around: Element): Element[] => [...elementsIn(around)].filter(isSegment);

/** What holds all parts of the date to which this one belongs. */
export function dateAround(part: Element): Element | null {
  const around = isSegment(part) ? closest(part, each => segmentsIn(each).length > 1) : null;
  const kinds = new Set(around && kindsOf(segmentsIn(around)));
  // Two numbers of guests may both end at 12.
  return kinds.size > 1 && !kinds.has(undefined) ? around : null;
}

const kindsOf = (parts: readonly Element[]): (Kind | undefined)[] =>
  parts.map((each, index) => kindOf(each, parts[index + 1]));

/** Their names are in the language of the page, but their limits tell them apart. */
function kindOf(part: Element, next: Element | undefined): Kind | undefined {
  const largest = Number(part.ariaValueMax ?? Number.NaN);
  if (largest === 59) return 'minute';
  if (next?.ariaValueMax === '59') return 'hour';
  if (largest === 1) return 'half';
  if (largest === 12) return 'month';
  if (largest >= 28 && largest <= 31) return 'day';
  return largest > 1000 ? 'year' : undefined;
}

/** What people call the whole, and not its month. */
export function nameOfDate(date: Element): string | undefined {
  const group = closest(date, each => each.matches('[role=group]'));
  return group ? namesOf(group)[0] : undefined;
}

/** The date that is being written. */
let date: Element | null = null;
const shownDate = (): string => collapse(date?.textContent ?? '');

export function planDate(part: Element, text: string): { keys: DateKeys } | { refused: string } {
  date = dateAround(part);
  const parts = date ? segmentsIn(date) : [];
  const kinds = kindsOf(parts);
  const given = text.trim();
  if (given === '') return { keys: parts.map(() => '') };
  const common: Partial<Record<string, string>> | undefined = COMMON.exec(given)?.groups;
  const words = digitsFor(parts, given) ?? given.match(/\p{N}+|\p{L}+/gu) ?? [];
  if (common && Object.entries(common).every(([kind, value]) => !value || kinds.includes(kind as Kind))) {
    const wanted: typeof common = {
      ...common,
      ...(kinds.includes('half') && common.hour && inHalves(common.hour)),
    };
    // One field may hold the first and the last day of a stay, or minutes and seconds.
    const turns = kinds.map((kind, index) => kinds.slice(0, index).filter(each => each === kind).length);
    const turn = turns[parts.indexOf(part)];
    return { keys: kinds.map((kind, index) => (turns[index] === turn ? wanted[kind!] : undefined)) };
  }
  if (words.length === 1)
    return { keys: parts.map(each => (each === part ? padded(given, each) : undefined)) };
  if (words.length === parts.length && !common)
    return { keys: parts.map((each, index) => padded(words[index]!, each)) };
  return {
    refused: `This field shows "${shownDate()}" and does not take "${given.slice(0, LONGEST_QUOTED)}", so nothing was written.`,
  };
}

/** People type "03152026" as well, without anything between the parts. */
function digitsFor(parts: readonly Element[], given: string): string[] | undefined {
  const lengths = parts.map(({ ariaValueMax }) => ariaValueMax!.length);
  const pattern = new RegExp(`^${lengths.map(length => `(\\d{${length}})`).join('')}$`);
  return pattern.exec(given)?.slice(1);
}

const LONGEST_QUOTED = 40;

const inHalves = (hour: string): { hour: string; half: string } => ({
  hour: String(Number(hour) % 12 || 12).padStart(2, '0'),
  half: Number(hour) < 12 ? 'a' : 'p',
});

/** After a single digit, a part may wait for another. */
const padded = (word: string, { ariaValueMax }: Element): string =>
  /^\d$/.test(word) && ariaValueMax?.length === 2 ? `0${word}` : word;

export function enterDatePart(index: number): void {
  const part = date && segmentsIn(date)[index];
  (part as HTMLElement | undefined)?.focus();
}

/** What the date shows by now, and whether that is what was typed. */
export function writtenDate(keys: DateKeys): { shown: string; isMeant: boolean } {
  const parts = date ? segmentsIn(date) : [];
  return { shown: shownDate(), isMeant: parts.every((part, index) => holds(part, keys[index])) };
}

function holds(part: Element, keys: string | undefined): boolean {
  if (keys === undefined) return true;
  if (keys === '') return part.ariaValueNow === null;
  const shown = [part.textContent, part.ariaValueNow, part.ariaValueText].filter(each => each !== null);
  const isNumber = /^\d+$/.test(keys);
  return shown.some(each =>
    isNumber ? Number(each) === Number(keys) : each.toLowerCase().startsWith(keys.toLowerCase()),
  );
}
