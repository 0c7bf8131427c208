import type { FieldState } from '../../inPage/fields/fieldState.ts';

const plain = (text: string): string => text.replace(/\s+/g, ' ').trim();
const lettersAndDigits = (text: string): string => text.replace(/[^\p{L}\p{N}]/gu, '').toLowerCase();

/** Each as often as there. */
function areAmong<T>(some: T[], all: T[]): boolean {
  const left = [...all];
  return some.every(each => {
    const place = left.indexOf(each);
    if (place >= 0) left.splice(place, 1);
    return place >= 0;
  });
}

/** Of each sign, how many letters and digits stand before it. Both ends are one place: a currency may stand at either. */
function placesOfSigns(text: string): number[] {
  let place = 0;
  const runs = text.split(/[^\p{L}\p{N}]/u);
  const { length: end } = runs.join('');
  return runs.slice(0, -1).map(run => (place = (place + run.length) % end));
}

/**
 * Whether a field holds what was typed. Masks may put in their own separators and change the case; but a page that
 * drops or moves a sign, such as the point of "12.50", has changed the meaning.
 */
export function keepsText(typed: string, shown: string): boolean {
  // Masks for telephone numbers begin with the country.
  const value = typed.includes('+') ? shown : shown.replace(/^\+\d{1,3}(?=\D)/, '');
  if (plain(typed) === plain(value)) return true;
  const characters = lettersAndDigits(typed);
  if (characters === '' || characters !== lettersAndDigits(value)) return false;
  const isNumber = !/\p{L}/u.test(typed);
  const signs = placesOfSigns(isNumber ? typed.replace(/\s/g, '') : plain(typed));
  return areAmong(signs, placesOfSigns(plain(value)));
}

const wordsOf = (text: string): string => text.split(/\s+/).map(lettersAndDigits).filter(Boolean).join(' ');

/** Editors turn signs into looks, and may hold more than the text itself. */
export function editorKeepsText(typed: string, value: string): boolean {
  const characters = lettersAndDigits(typed);
  return characters === ''
    ? plain(value).includes(plain(typed))
    : lettersAndDigits(value).includes(characters) && !hasLostLines(typed, value);
}

/** Where nothing is bound to the keys for a line break, one line runs into the next. */
export const hasLostLines = (typed: string, value: string): boolean =>
  typed.trim().includes('\n') &&
  !wordsOf(value).includes(wordsOf(typed)) &&
  lettersAndDigits(value).includes(lettersAndDigits(typed));

/**
 * Whether a field shows what was typed with keys missing or in another order, whatever a mask has put in between. A part of
 * the text is no such thing: then the rest may have been taken out of the field on purpose.
 */
export function isScrambled(typed: string, shown: string): boolean {
  const [wanted, present] = [typed, shown].map(lettersAndDigits) as [string, string];
  if (present === '' || (present !== wanted && wanted.includes(present))) return false;
  return areAmong([...present], [...wanted]);
}

const OPENING = /[([{"'`<]/;
const CLOSING = /^[)\]}"'`>\s]*$/;

/** Code editors close what one opens, and indent what begins below. */
export const mayBeCompleted = (text: string): boolean =>
  text.length > 1 && (OPENING.test(text) || text.includes('\n'));

/** Whether an editor has added to what was typed: a bracket that the text closes itself, or the indentation of a line. */
export function isCompleted(typed: string, shown: string): boolean {
  if (isIndented(typed, shown)) return true;
  if (!OPENING.test(typed)) return false;
  const wanted = typed.replace(/\s/g, '');
  let place = 0;
  let added = '';
  for (const character of shown.replace(/\s/g, '')) {
    if (character === wanted[place]) place += 1;
    else added += character;
  }
  return place === wanted.length && added !== '' && CLOSING.test(added);
}

function isIndented(typed: string, shown: string): boolean {
  const [wanted, lines] = [typed, shown].map(text => text.split('\n').filter(line => line.trim()));
  if (wanted!.length < 2 || wanted!.length !== lines!.length) return false;
  const isSame = wanted!.every((line, index) => line.trim() === lines![index]!.trim());
  return isSame && wanted!.some((line, index) => line.trimEnd().length < lines![index]!.trimEnd().length);
}

/** `before` is the field as it was, which may show a hint in the place of a text. */
export function holds(after: FieldState, text: string, before?: FieldState): boolean {
  if (isCompleted(text, after.value)) return false;
  if (after.type !== 'contenteditable') return keepsText(text, after.value);
  return text === ''
    ? after.value.trim() === '' || after.value !== before?.value
    : editorKeepsText(text, after.value) && !(before && stillHolds(after.value, before.value, text));
}

/** An editor may add the text to what it was to replace. */
function stillHolds(value: string, before: string, text: string): boolean {
  const [now, old, typed] = [value, before, text].map(lettersAndDigits) as [string, string, string];
  return old !== '' && now.includes(old) && !typed.includes(old);
}
