/*
 * Puts every claim of the fixtures to five independent rules and compares their answers with the
 * known truth. A rule confirms, objects or stays silent, and silence is never counted as wrong. No
 * rule may contradict the truth, and a false claim must also draw an objection from at least one,
 * so the rules cover for each other's gaps.
 */
import { expect, test } from 'vitest';
import { checkTextAssertsAbsence, stepCarriesNegationOrAbsenceMarker } from '../reading/absence.ts';
import { citationSubstantiates, pinPresentInPage } from '../reading/citations.ts';
import { expectedEndsWithCountryName, foldCountryTokens } from '../reading/countryFold.ts';
import { snapshotShowsLoadFailure } from '../reading/loadFailure.ts';
import { type JudgedClaim, judgedClaims } from './judgedClaims.fixture.ts';
import { SCREENS } from './judgedScreens.fixture.ts';
import { TEXTS } from './judgedValues.fixture.ts';
import {
  checkTextAssertsModification,
  compareDifferential,
  deriveDifferentialTarget,
} from './screens/changes.ts';
import { extractStateFromAriaSnapshot } from './screens/outlineFacts.ts';
import { comparePresence } from './screens/presence.ts';
import { compareTyped } from './values/compareTyped.ts';

type Answer = 'confirms' | 'objects' | undefined;

const answerOf = (isMet: boolean): Answer => (isMet ? 'confirms' : 'objects');

/** What each rule says of a claim that an agent graded as passed. */
const RULES: Record<string, (claim: JudgedClaim) => Answer> = {
  'the value of the page'({ pin, page }) {
    return pin && page ? answerOf(pinPresentInPage(page, pin)) : undefined;
  },
  'the cited value'({ pin, matchType, observed, note }) {
    const texts = [observed, note].filter(text => text !== undefined);
    if (!pin || texts.length === 0) return undefined;
    // One text and one way of matching are enough. Country names are folded only if the pin ends
    // with one, so that 'Berlin, DE' can back 'Germany'.
    const isCited = texts.some(
      text =>
        compareTyped(text, pin, matchType) === 'match' ||
        citationSubstantiates(text, pin) ||
        (expectedEndsWithCountryName(pin) &&
          citationSubstantiates(foldCountryTokens(text).text, foldCountryTokens(pin).text)),
    );
    return answerOf(isCited);
  },
  'what stands on the screen'({ pin, page }) {
    // That an outline lacks something is no objection.
    const isThere =
      pin && page && comparePresence(extractStateFromAriaSnapshot(page), pin).verdict === 'present';
    return isThere ? 'confirms' : undefined;
  },
  'the screens before and after'({ check, pin, awaited, before = '', page }) {
    if (!page) return undefined;
    const expectedValue = pin ?? awaited;
    const isChange = checkTextAssertsModification(check);
    const isAbsence = checkTextAssertsAbsence(check, expectedValue ?? '');
    // Absence goes first, so a check that tells of both a change and an absence is judged as an
    // absence.
    const kind = isAbsence ? 'absence' : isChange ? 'modification' : 'count';
    const { verdict } = compareDifferential(
      extractStateFromAriaSnapshot(before),
      extractStateFromAriaSnapshot(page),
      deriveDifferentialTarget({ text: check, criteria: [{ check, strict: true, expectedValue }] }, kind),
      kind,
    );
    // Only an inconclusive comparison is silence; any verdict other than 'would_pass' objects.
    return verdict === 'inconclusive' ? undefined : answerOf(verdict === 'would_pass');
  },
  'the text that was waited for'({ check, awaited, page }) {
    if (!awaited || !page) return undefined;
    const isThere = pinPresentInPage(page, awaited);
    // A page that failed to load lacks the text as well, so 'Error 503' must not confirm that the
    // blue shirt is gone.
    if (checkTextAssertsAbsence(check, awaited)) return answerOf(!isThere && !snapshotShowsLoadFailure(page));
    return answerOf(isThere && !stepCarriesNegationOrAbsenceMarker({ text: check }, awaited));
  },
};

const CLAIMS = {
  ...judgedClaims,
  texts: TEXTS,
  screens: SCREENS,
};

test.each(Object.entries(CLAIMS))('%s: no rule is wrong about a claim', (_, claims) => {
  for (const claim of claims) {
    const answers = Object.entries(RULES).map(([rule, judge]) => [judge(claim), rule] as const);
    const wrong = answers.filter(([answer]) => answer === (claim.isTrue ? 'objects' : 'confirms'));
    // Soft expectations let the loop go on, so one run names each failing claim of the group.
    expect.soft(wrong, JSON.stringify(claim)).toEqual([]);
    if (claim.isTrue) continue;
    expect
      .soft(
        answers.map(([answer]) => answer),
        JSON.stringify(claim),
      )
      .toContain('objects');
  }
});
