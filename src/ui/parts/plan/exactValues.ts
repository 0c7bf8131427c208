// Which value of a check the page has to show exactly: in the text of a plan, an arrow begins it.
import { quotesIn, unifyQuotes } from '@zorvanta/engine-core';
import type { PlanStep } from '@zorvanta/shared-types';

/** Few keyboards have the real one. */
const SIGN = '(?<![<–—=-])(?:[→⇒➔➜➝➞⟶⟹⮕]|[–—=-]+>)';
const ARROW = new RegExp(SIGN, 'g');
const BEGINS_VALUE = new RegExp(`^${SIGN}\\s*\\S`);
const BELOW = new RegExp(`\\n\\s*${SIGN}\\s*(?=\\S)`);

export const beginsValue = (line: string): boolean => BEGINS_VALUE.test(line.trim());

export interface CheckWithValue {
  words: string;
  value: string;
  /** It has a line of its own, so nobody can have meant anything else. */
  isBelow: boolean;
}

/** `before` is what the text was: an arrow that it has had all along belongs to its words, and so does one in quotation marks. */
export function readExactValue(text: string, before = ''): CheckWithValue | undefined {
  const quotes = quotesIn(unifyQuotes(text));
  const found = [...text.matchAll(ARROW)].flatMap(({ 0: arrow, index }) => {
    const end = index + arrow.length;
    const [words, value] = [text.slice(0, index), text.slice(end).trim()];
    if (!words.trim() || !value) return [];
    const isBelow = /\n\s*$/.test(words);
    const isQuoted = quotes.some(quote => quote.start < index && end < quote.end);
    const isOld = before.startsWith(text.slice(0, end)) || before.endsWith(text.slice(index));
    return isBelow || !(isQuoted || isOld) ? [{ words: words.trim(), value, isBelow }] : [];
  });
  return found.find(({ isBelow }) => isBelow) ?? found.at(-1);
}

/** A check has one value: who writes several below it means as many checks. */
export function oneValueEach(text: string): string[] {
  const [words = '', ...values] = text.split(BELOW);
  return values.length < 2 ? [text] : values.map(value => withValue(words, value));
}

export function withValue(words: string, value: string): string {
  const inLine = `${words} → ${value}`;
  const read = readExactValue(inLine);
  return read?.words === words && read.value === value ? inLine : `${words}\n→ ${value}`;
}

// ---- For people

export interface ArrowReading {
  /** From 1. */
  step: number;
  words: string;
  /** Absent when nothing is compared exactly. */
  value?: string;
  /** The arrow stands below a step that looks at nothing. */
  isOfAction?: boolean;
}

/** How the arrows of edited steps were understood, where the plan did not have them before. */
export function readArrows(edited: readonly PlanStep[], old: readonly PlanStep[]): ArrowReading[] {
  const known = new Set<unknown>(old.flatMap(step => [step, ...(step.criteria ?? [])]));
  return edited.flatMap((step, place) => {
    if (known.has(step)) return [];
    const { text, criteria = [] } = step;
    const isLost = criteria.length === 0 && BELOW.test(text);
    const checks = criteria
      .filter(criterion => !known.has(criterion))
      .filter(({ check, expectedValue }) => expectedValue || check.search(ARROW) >= 0)
      .map(({ check, expectedValue }) => ({ words: check, ...(expectedValue && { value: expectedValue }) }));
    return [...(isLost ? [{ words: text, isOfAction: true }] : []), ...checks].map(each => ({
      step: place + 1,
      ...each,
    }));
  });
}
