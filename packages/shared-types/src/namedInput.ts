import { typedCredentialRole } from './credentialRoles.ts';
import { type FileAsset, isProjectFileAsset, type PlanStep } from './records/plans.ts';

/** Of others, quotation marks and orders would be read as those of the step. They stand below it: `textWithInput`. */
const FITS_IN = /^[^"“”„«»\r\n]{1,200}$/;

/**
 * People read and change a step by its text. A value that stood only beside it would be typed by each run, whatever they write
 * there in its place.
 */
export function withInputNamed<Step extends Pick<PlanStep, 'text' | 'verbatimInput'>>(step: Step): Step {
  const { text, verbatimInput = '' } = step;
  const isNamed = !text || !FITS_IN.test(verbatimInput) || containsWhole(text, verbatimInput);
  return isNamed ? step : { ...step, text: namingInput(text, verbatimInput) };
}

/** For people who read or change the step. `readInputBelow` is the way back. */
export const textWithInput = (step: Pick<PlanStep, 'text' | 'verbatimInput'>): string =>
  hasInputBelow(step) ? `${step.text}\n→ ${step.verbatimInput}` : step.text;

export const hasInputBelow = ({ text, verbatimInput }: Pick<PlanStep, 'text' | 'verbatimInput'>): boolean =>
  Boolean(verbatimInput) && !containsWhole(text, verbatimInput!);

export function readInputBelow(written: string): Pick<PlanStep, 'text' | 'verbatimInput'> {
  const [text = '', ...input] = written.split('\n→ ');
  return { text, ...(input.length > 0 && { verbatimInput: input.join('\n→ ') }) };
}

/** What the step puts in. The project's own files stand in its text. */
export const fileNamesOf = ({ fileAssets = [] }: { fileAssets?: readonly FileAsset[] }): string[] =>
  fileAssets.filter(file => !isProjectFileAsset(file)).map(({ originalName }) => originalName);

/** For people, below the step. `readFileLine` is the way back. */
export const fileLinesOf = (step: Pick<PlanStep, 'fileAssets'>): string[] =>
  fileNamesOf(step).map(name => `File: ${name}`);

/** Its name, which may be taken out. Two braces begin a file of the project, which belongs to the text. */
export const readFileLine = (line: string): string | undefined =>
  /^files?:(?!\s*\{\{)\s*(.*)$/i.exec(line)?.[1];

/** For people: all that the step does. */
export const deedOf = (step: Pick<PlanStep, 'text' | 'verbatimInput' | 'fileAssets'>): string =>
  [textWithInput(step), ...fileLinesOf(step)].join('\n');

/** In brackets: behind "… and press Enter" it would read like one more thing to press. */
const namingInput = (text: string, input: string): string => `${text.replace(/[.:]$/, '')} ("${input}")`;

/** For people: whoever writes another account into a step wants that one, and not the one that stood only beside it. */
export function withAccountNamed(step: PlanStep): PlanStep {
  const account = typedCredentialRole(step);
  const isNamed = !account || containsWhole(step.text.toLowerCase(), account.toLowerCase());
  return isNamed ? step : { ...step, text: namingInput(step.text, account) };
}

/** What a text without checks is a check of. */
export const checkIn = (text: string): string => text.replace(/^\s*verify\s+/i, '').trim();

/**
 * Whether it says nothing but its checks, of which its text repeats one. Of two lines that say the same, people change one and
 * forget the other, so nobody is shown that text.
 */
export function isCheckAlone(step: PlanStep): boolean {
  if (step.type !== 'verify') return false;
  const plain = (text = '') => /^(?:that )?(.*?)\.?$/s.exec(checkIn(text).toLowerCase())![1];
  const said = plain(deedOf(step));
  return step.criteria?.some(({ check }) => !said || plain(check) === said) ?? false;
}

/** A step as models read and write it. */
export interface ToldStep extends Omit<PlanStep, 'fileAssets'> {
  /** Names. */
  files?: string[];
}

/**
 * For models that may change the step: of two places that tell its input or its check they would change one and forget the
 * other. `withText` is the way back.
 */
export function toldStep({ fileAssets, ...step }: PlanStep): ToldStep {
  const { verbatimInput, verbatimInputSource: _, ...others } = step;
  const isInText = verbatimInput && containsWhole(step.text, verbatimInput);
  const files = fileNamesOf({ fileAssets });
  const isCheck = step.text === step.criteria?.[0]?.check;
  // What runs have learned for a check says nothing of the one that is written in its place.
  const criteria = step.criteria?.map(({ grounding: _, basis: __, ...criterion }) => criterion);
  return {
    ...(isInText ? others : step),
    ...(isCheck && { text: '' }),
    ...(criteria && { criteria }),
    ...(files.length > 0 && { files }),
  };
}

/** A step that says nothing but its checks is called by the first of them. */
export function withText<Step extends Pick<PlanStep, 'text' | 'criteria'>>(step: Step): Step {
  const [first] = step.criteria ?? [];
  return step.text || !first ? step : { ...step, text: first.check };
}

/** "Enter it under Latest news" does not name the text "test". */
export function containsWhole(text: string, part: string): boolean {
  for (let start = text.indexOf(part); start >= 0; start = text.indexOf(part, start + 1)) {
    const end = start + part.length;
    if (!cutsWord(text, start) && !cutsWord(text, end)) return true;
  }
  return false;
}

/** Only for letters that words are made of with blanks between them; Chinese has none. */
function cutsWord(text: string, position: number): boolean {
  return /^[a-z0-9]{2}$/i.test(text.slice(Math.max(0, position - 1), position + 1));
}
