// Which of the controls that a step names were used. The app may call them a little longer or shorter than the plan does.
import { tokensOf } from '../reading/tokens.ts';
import { unifyQuotes } from '../reading/words.ts';
import type { ExpectedControl, StepControls } from './stepControls.ts';

/**
 * Which of the step's names a used control bears. The name that fits best counts: who clicks "Sign in" has not clicked "Sign
 * in with Google".
 */
export function findNamedControl(
  controls: StepControls,
  usedName: string,
): { kind: keyof StepControls; name: string } | undefined {
  const fitting = namesFor(controls, usedName);
  const distances = fitting.map(({ name }) => Math.abs(inWords(name).length - inWords(usedName).length));
  return fitting[distances.indexOf(Math.min(...distances))];
}

/**
 * The expected controls that nobody used. Names are those of clicked controls, of chosen and written values and of pressed
 * keys.
 */
export function unusedControls(controls: StepControls, usedNames: readonly string[]): ExpectedControl[] {
  const used = usedNames.flatMap(name => namesFor(controls, name)).map(({ name }) => name);
  const isUsed = ({ names }: ExpectedControl) => names.some(name => used.includes(name));
  const isBegun = controls.expected.some(isUsed);
  return controls.expected.filter(control => !isUsed(control) && !(control.isChoice && isBegun));
}

function namesFor({ expected, forbidden, mentioned }: StepControls, usedName: string) {
  const named = [
    ...expected.flatMap(({ names }) => names).map(name => ({ kind: 'expected' as const, name })),
    ...mentioned.map(name => ({ kind: 'mentioned' as const, name })),
    ...forbidden.map(name => ({ kind: 'forbidden' as const, name })),
  ];
  const used = inWords(usedName);
  const exact = named.filter(({ name }) => inWords(name) === used || isWrittenApart(name, usedName));
  if (exact.length > 0) return exact;
  return named.filter(({ kind, name }) =>
    // "Save" is no "Save as draft" that the step warns of.
    kind === 'forbidden' ? used.includes(inWords(name)) : controlNameMatches(usedName, [name]),
  );
}

/** "Login" is "Log in", and "E-Mail" is "Email". */
function isWrittenApart(name: string, usedName: string): boolean {
  const [wanted, used] = [name, usedName].map(text =>
    text.toLowerCase().replace(/[\s.\u2010-\u2015-]+/gu, ''),
  );
  return wanted !== '' && wanted === used;
}

/** Whether a control's name is one of the phrases, a longer form of it or a shorter one. */
function controlNameMatches(candidate: string, phrases: readonly string[]): boolean {
  const name = inWords(candidate);
  return (
    name !== NOTHING &&
    phrases
      .map(inWords)
      .some(phrase => phrase !== NOTHING && (name.includes(phrase) || phrase.includes(name)))
  );
}

const SAME_KEYS: Readonly<Record<string, string>> = {
  return: 'enter',
  esc: 'escape',
  ctrl: 'control',
  cmd: 'meta',
  command: 'meta',
  del: 'delete',
};
const NOTHING = '  ';
const LONGEST_NAME = 500;

/** For comparing whole words; a control may also be called "+". */
function inWords(name: string): string {
  const words = tokensOf(unifyQuotes(name.slice(0, LONGEST_NAME))).map(({ word, number }) =>
    word ? (SAME_KEYS[word] ?? word) : number!.text,
  );
  return ` ${words.length > 0 ? words.join(' ') : name.trim()} `;
}
