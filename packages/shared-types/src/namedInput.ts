import type { PlanStep } from './records/plans.ts';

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

/** In brackets: behind "… and press Enter" it would read like one more thing to press. */
const namingInput = (text: string, input: string): string => `${text.replace(/[.:]$/, '')} ("${input}")`;

/** For models that may change the step: of two places they would change one and forget the other. */
export function withInputToldOnce(step: PlanStep): PlanStep {
  const { verbatimInput, verbatimInputSource: _, ...others } = step;
  return verbatimInput && containsWhole(step.text, verbatimInput) ? others : step;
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
