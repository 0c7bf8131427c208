// A browser's own dialog is answered by the very action that opens it, while plans often have a step for that answer.
import type { StepControls } from '../../plans/stepControls.ts';
import { sentencesOf } from '../../reading/clauses.ts';
import { matcherOf } from '../../reading/negators.ts';
import { textOf, wordsOnly } from '../../reading/words.ts';
import { demandsDeed, NEXT } from './passiveSteps.ts';

type Answer = 'accepted' | 'cancelled';
/** "Dismiss" is said of questions and of mere messages, which have only one answer. */
type Wanted = Answer | 'dismissed';

export interface AnsweredDialog {
  /** "alert", "confirm" or "prompt"; none when the page asked whether to leave it. */
  kind: string | undefined;
  /** Its question, and what was written into it. */
  text: string;
  answer: Answer;
}

/** Each begins a line of an action's note. The page's own words hold no such quotation mark, so they cannot pass for one. */
const TOLD =
  /^The page (?:showed an? (alert|confirm|prompt) dialog: "([^"\n]*)"\. It|asked whether to leave it \(beforeunload dialog\), which) was (accepted|cancelled)(?: with the text "([^"\n]*)")?\./gm;

export const dialogsIn = (note: unknown): AnsweredDialog[] =>
  [...textOf(note).matchAll(TOLD)].map(([, kind, question = '', answer, written = '']) => ({
    kind,
    text: `${question}\n${written}`,
    answer: answer as Answer,
  }));

const ACCEPT =
  'confirm|accept|approve|acknowledge|agree|bestätig\\p{L}*|akzeptier\\p{L}*|confirme[rz]?|accepte[rz]?|confirmar?|aceptar?|acepte';
const CANCEL =
  'cancel|decline|reject|abort|abbrechen|lehne?|ablehnen|annule[rz]?|refuse[rz]?|cancel[ae]r?|rechaz\\p{L}*';
const DIALOG = matcherOf(
  `dialogs?|dialogues?|di[áa]logos?|alert|prompt|pop-?up|confirmation|${ACCEPT}|bestätigung\\p{L}*`,
);

const BUTTONS: Record<Wanted, RegExp> = {
  accepted: /^(?:ok|okay|yes|leave|ja|oui|sí|aceptar)$/,
  cancelled: /^(?:cancel|no|stay|abbrechen|nein|annuler|non|cancelar)$/,
  dismissed: /^dismiss$/,
};
/** German has its verb at the end. */
const asking = (verbs: string, last: string): RegExp =>
  new RegExp(`^\\s*(?:please |bitte )?(?:${verbs})(?!\\p{L})|\\s(?:${last})\\.?\\s*$`, 'iu');
const ASKS: Record<Wanted, RegExp> = {
  accepted: asking(ACCEPT, 'bestätigen|akzeptieren'),
  cancelled: asking(CANCEL, 'abbrechen|ablehnen'),
  dismissed: asking('dismiss', 'wegklicken'),
};

/** What a step that does nothing else wants to be answered. */
export function answerWanted(stepText: string, { expected }: StepControls): Wanted | undefined {
  const [, ...others] = sentencesOf(stepText).flatMap(sentence => sentence.split(NEXT));
  if (others.some(demandsDeed)) return undefined;
  const isWanted = (answer: Wanted) =>
    expected.length > 0
      ? DIALOG.test(stepText) &&
        expected.every(({ names }) => names.some(name => BUTTONS[answer].test(wordsOnly(name))))
      : ASKS[answer].test(stepText);
  return (['accepted', 'cancelled', 'dismissed'] as const).find(isWanted);
}

/** Whoever is to write a text has to have written that one. */
export function isAnsweredSo(
  { kind, text, answer }: AnsweredDialog,
  wanted: Wanted,
  { mentioned }: StepControls,
): boolean {
  if (wanted === 'dismissed') return kind === 'alert' || answer === 'cancelled';
  return answer === wanted && (kind !== 'prompt' || mentioned.every(name => text.includes(name)));
}
