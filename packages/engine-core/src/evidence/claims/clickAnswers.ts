// What came of the clicks that a claim is about.
import type { ClickRecord, EvidenceAction } from '../../contracts/loop.ts';
import { isPositiveTransientFeedbackText } from '../../trace/transientAnnotations.ts';
import { describesAcceptedInvalidInputDefect } from './acceptedInvalidInput.ts';
import { normalizeNegativeStateText, quotesIn } from './claimText.ts';
import {
  describesUnresponsiveControl,
  isField,
  mentionsControl,
  nameOf,
  UNRESPONSIVE_CONTROL_CLICK_TOOLS,
} from './controlClaims.ts';
import { deniesErrorMessage, deniesSuccessMessage } from './feedbackClaims.ts';

// ---- Clicks that the page answered ----

/** A control that does the wrong thing does something. */
const WORKS_WRONGLY = /\bwork(?:ing)? (?:properly|correctly|reliably|as (?:expected|intended))\b/g;

/**
 * The click that refutes the claim that a control does nothing: something new could be read afterwards. Any control that
 * stayed without an answer may be the one that is meant, if the claim names it or if it was clicked last.
 */
export function findAnsweredClick(
  claimText: string,
  clicks: readonly ClickRecord[],
): ClickRecord | undefined {
  const claim = normalizeNegativeStateText(claimText);
  if (!describesUnresponsiveControl(claim.replace(WORKS_WRONGLY, ''))) return undefined;
  if (quotesAnswer(claim, clicks)) return undefined;
  const isNamed = ({ clickTarget }: ClickRecord) =>
    !isField(clickTarget) && mentionsControl(claim, clickTarget);
  // People say "the X button" where the page says "Close".
  const meant = clicks.filter((click, index) => isNamed(click) || index === clicks.length - 1);
  const latest = [...new Map(meant.map(click => [nameOf(click.clickTarget), click])).values()];
  return latest.every(isAnswered) ? latest.findLast(isNamed) : undefined;
}

/**
 * The last click, if a message came that the claim denies: one of success, or one about a wrong entry that it names.
 */
export function findDeniedMessage(
  claimText: string,
  clicks: readonly ClickRecord[],
): ClickRecord | undefined {
  const last = clicks.at(-1);
  const claim = normalizeNegativeStateText(claimText);
  if (!last || quotesAnswer(claim, clicks)) return undefined;
  const deniesSuccess = deniesSuccessMessage(claimText) && !describesAcceptedInvalidInputDefect(claimText);
  const isDenied = (text: string): boolean =>
    deniesErrorMessage(claimText)
      ? isErrorAbout(text, claim)
      : deniesSuccess && isPositiveTransientFeedbackText(text);
  return last.newTexts?.some(isDenied) ? last : undefined;
}

const SAYS_INVALID =
  /\b(?:required|invalid|must|error|not (?:a )?valid|too (?:short|long|weak)|enter (?:an?|your)|fill (?:in|out)|(?:cannot|can't) be)\b/;
const WORDS_OF_ERRORS = new Set(
  'please enter your address valid invalid required must field form error message this that with fill empty cannot'.split(
    ' ',
  ),
);

function isErrorAbout(text: string, claim: string): boolean {
  const error = normalizeNegativeStateText(text);
  const claimed = namingWords(claim);
  return SAYS_INVALID.test(error) && namingWords(error).some(word => claimed.includes(word));
}

const namingWords = (text: string): string[] =>
  (text.replaceAll('e-mail', 'email').match(/\p{L}{4,}/gu) ?? []).filter(word => !WORDS_OF_ERRORS.has(word));

const isAnswered = ({ newTexts = [] }: ClickRecord): boolean => newTexts.length > 0;

/** Whoever quotes what came has seen it, and says what is wrong with it. */
function quotesAnswer(claim: string, clicks: readonly ClickRecord[]): boolean {
  const names = clicks.map(({ clickTarget }) => nameOf(clickTarget));
  const answers = clicks.flatMap(({ newTexts = [] }) => newTexts.map(normalizeNegativeStateText));
  return quotesIn(claim).some(
    ({ quote }) =>
      quote.length > 2 && !names.includes(quote) && answers.some(answer => answer.includes(quote)),
  );
}

export function answeredClickInstruction(click?: ClickRecord): string {
  const { accessibleName, text } = click?.clickTarget ?? {};
  const news = (click?.newTexts ?? []).map(text => `"${text.slice(0, 80)}"`).join(', ');
  return `The click on "${accessibleName || text}" did have an effect. Since then the page shows ${news}. Do not report that nothing happens. If what happened is wrong or has nothing to do with the click, call report_issue again, quote what the page shows and say what it should show. Otherwise go on with the test.`;
}

// ---- Clicks that reached no control ----

/** Then the page itself keeps people away from the control, which is a fault of its own. */
const SAYS_COVERED =
  /\b(?:cover(?:s|ed|ing)?|overla(?:ys?|id|ps?|pping)|behind|obscured?|blocks?|blocked)\b/i;

/** The last click, if it never reached a control and so says nothing about the one that is said to be dead. */
export function findMissedClick(
  claimText: string,
  actions: readonly EvidenceAction[],
): EvidenceAction | undefined {
  const last = actions.findLast(({ toolName }) => UNRESPONSIVE_CONTROL_CLICK_TOOLS.includes(toolName));
  const isAbout = describesUnresponsiveControl(claimText) && !SAYS_COVERED.test(claimText);
  return isAbout && last?.error ? last : undefined;
}

export const missedClickInstruction = (click?: EvidenceAction): string =>
  `The last click never reached its control, so it does not show that the control is dead: "${click?.error}" Click it properly first. If the page leaves no way to do so, report that instead.`;

// ---- Forms that the browser kept back ----

/**
 * The last click, if the browser did not send the form because of fields that are not filled in properly. It tells
 * people so in a bubble of its own, which neither outline nor picture shows.
 */
export function findUnsentForm(claimText: string, clicks: readonly ClickRecord[]): ClickRecord | undefined {
  const last = clicks.at(-1);
  if (!last?.clickTarget.form?.isHeldBack) return undefined;
  const isAbout =
    describesUnresponsiveControl(claimText) ||
    deniesErrorMessage(claimText) ||
    describesAcceptedInvalidInputDefect(claimText);
  return isAbout ? last : undefined;
}

export function unsentFormInstruction(click?: ClickRecord): string {
  const fields = click?.clickTarget.form?.unmetRequiredFields ?? [];
  const labels = fields.map(({ label, name }) => label || name).filter(Boolean);
  return `The browser did not send the form, because these fields are not filled in properly: ${labels.join(', ') || 'required ones'}. It tells people so with a message of its own next to the field, which you cannot see. This is no defect. Fill in the fields and click again, and report only what is wrong then.`;
}
