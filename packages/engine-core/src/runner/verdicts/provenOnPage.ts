// Checks that a page bears out by itself, so that they hold without a judge: a value with the words that it belongs to, a
// control in its state, a text that is there or gone. All else is in doubt.
import type { PlanCriterion } from '@zorvanta/shared-types';
import { resolveTokens } from '../../ground/textTokens.ts';
import { pinOf } from '../../plans/pinnedValues.ts';
import { checkTextAssertsAbsence } from '../../reading/absence.ts';
import { needsEyes } from '../../reading/appearance.ts';
import { snapshotShowsLoadFailure } from '../../reading/loadFailure.ts';
import { matcherOf } from '../../reading/negators.ts';
import { unifyQuotes } from '../../reading/words.ts';
import { isReadable, pageOf } from '../evidence/outlines.ts';
import type { Look, PlanRun } from '../planRun.ts';
import { isNamedOn, wantedGone } from './goneTexts.ts';
import { showsTextItself, showsValuePlainly } from './plainProof.ts';
import { hasStateOf } from './shownStates.ts';

export function isProvenOnPage(run: PlanRun, looks: readonly Look[], criterion: PlanCriterion): boolean {
  const page = pageOf({ looks });
  if (!page || needsEyes(criterion.check)) return false;
  const { outline } = page;
  const check = resolveTokens(criterion.check, run.tokenTimestamp);
  const value = pinOf(criterion, run.tokenTimestamp);
  if (value) return !checkTextAssertsAbsence(check, value) && showsValuePlainly(outline, value, check);
  const isAll = IS_SHOWN.test(unifyQuotes(check).trim());
  const isShown = isAll && showsTextItself(outline, check) && !isOldNews(run, page, check);
  return hasStateOf(outline, check) || isShown || hasLost(run, page, check);
}

const MESSAGE = matcherOf(
  'messages?|notifications?|notice|banner|alert|toast|confirmation|meldung|hinweis|mensaje|aviso',
);

/** A message that stood there before anything was done tells nothing of it: "Saved" may be the name of a list. */
function isOldNews({ looks }: PlanRun, page: Look, check: string): boolean {
  const before = looks.findLast(look => look.epoch < page.epoch && isReadable(look));
  return MESSAGE.test(check) && before !== undefined && showsTextItself(before.outline, check);
}

/** `"Saved" is shown` and `The page says "Saved"`, and nothing more. */
const IS_SHOWN =
  /^(?:the )?(?:\p{L}+ ){0,2}"[^"]+" (?:appears?|(?:is|are) (?:shown|visible|displayed|there|present))\.?$|^the (?:page|screen|app) (?:says|shows|displays|contains) "[^"]+"\.?$/iu;

/** The same page had it before, and now nothing there has its name. One that has broken down names nothing. */
function hasLost({ looks }: PlanRun, page: Look, check: string): boolean {
  const gone = wantedGone(check);
  if (!gone || isNamedOn(page.outline, gone.text) || snapshotShowsLoadFailure(page.outline)) return false;
  return looks
    .slice(0, looks.indexOf(page))
    .some(({ url, outline }) => placeOf(url) === placeOf(page.url) && isNamedOn(outline, gone.text));
}

const placeOf = (url: string): string | undefined => url.split('?')[0];
