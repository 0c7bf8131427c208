// Checks that a page bears out by itself, so that they hold without a judge: a value beside the words that it belongs to, a
// control in its state, a text that is there or gone. All else is in doubt.
import type { PlanCriterion } from '@zorvanta/shared-types';
import { contentWords, holdsWord } from '../../evidence/claims/sharedWords.ts';
import { pinOf } from '../../plans/pinnedValues.ts';
import { checkTextAssertsAbsence } from '../../reading/absence.ts';
import { needsEyes } from '../../reading/appearance.ts';
import { citationSubstantiates, pinPresentInPage } from '../../reading/citations.ts';
import { PASSING_MESSAGE_ROLE, readOutline } from '../../reading/outline.ts';
import { quotesIn, unifyQuotes, wordsOnly } from '../../reading/words.ts';
import { resolveTokens } from '../../textTokens.ts';
import { pageOf } from '../evidence/outlines.ts';
import type { Look, PlanRun } from '../planRun.ts';
import { isNamedOn, wantedGone } from './goneTexts.ts';
import { hasStateOf } from './shownStates.ts';

export function isProvenOnPage(run: PlanRun, looks: readonly Look[], criterion: PlanCriterion): boolean {
  const page = pageOf({ looks });
  if (!page || needsEyes(criterion.check)) return false;
  const check = resolveTokens(criterion.check, run.tokenTimestamp);
  const value = pinOf(criterion, run.tokenTimestamp);
  if (value) return !checkTextAssertsAbsence(check, value) && showsBeside(page, value, check);
  return hasStateOf(page.outline, check) || saysAll(page, check) || hasLost(run, page, check);
}

/** The value's own words in the very place, or else those right before it: "Total" and "€57.00". */
function showsBeside({ outline }: Look, value: string, check: string): boolean {
  if (!pinPresentInPage(outline, value)) return false;
  if (CODE.test(value)) return true;
  const wanted = contentWords(withoutText(check, value));
  const nodes = readOutline(outline);
  return nodes.some(({ text, role }, index) => {
    if (role === PASSING_MESSAGE_ROLE || !citationSubstantiates(text, value)) return false;
    const own = contentWords(withoutText(text, value));
    const label = own.length > 0 ? own : contentWords(nodes[index - 1]?.text ?? '');
    return wanted.length === 0 || wanted.some(word => holdsWord(label, word));
  });
}

/** "ORD-1042" is on no page by chance. */
const CODE = /^(?=\S*\p{L}\S*\d)\S{6,}$/u;

const withoutText = (text: string, part: string): string =>
  ` ${wordsOnly(text)} `.replace(` ${wordsOnly(part)} `, ' ');

/** `"Saved" is shown` and `The page says "Saved"`, and nothing more. */
const IS_SHOWN =
  /^(?:the )?(?:\p{L}+ ){0,2}"[^"]+" (?:appears?|(?:is|are) (?:shown|visible|displayed|there|present))\.?$|^the (?:page|screen|app) (?:says|shows|displays|contains) "[^"]+"\.?$/iu;

function saysAll({ outline }: Look, check: string): boolean {
  const plain = unifyQuotes(check).trim();
  return IS_SHOWN.test(plain) && quotesIn(plain).some(({ quote }) => pinPresentInPage(outline, quote));
}

/** It was there before, and now nothing on the page has its name. */
function hasLost({ looks }: PlanRun, page: Look, check: string): boolean {
  const gone = wantedGone(check);
  if (!gone || isNamedOn(page.outline, gone.text)) return false;
  return looks.slice(0, looks.indexOf(page)).some(({ outline }) => isNamedOn(outline, gone.text));
}
