/*
 * Each entry hands one reader to testHostileTexts, which makes a test of it and feeds it long
 * repeated pieces and lines of leader signs. What a reader answers is dropped, only its processor
 * time counts. Readers that need more than a text are wrapped so that the hostile text fills one
 * parameter and short fixed values the others. Some stand here more than once, with the long text
 * in another place each time.
 */
import * as absence from './absence.ts';
import { citationSubstantiates, pinPresentInPage } from './citations.ts';
import * as clauses from './clauses.ts';
import { authoredCountryRead, canonicalizeCountryExpected } from './countries.ts';
import { expectedEndsWithCountryName, foldCountryTokens } from './countryFold.ts';
import { canonicalizeCurrencyExpected, citedCurrency } from './currencies.ts';
import { testHostileTexts } from './hostileText.fixture.ts';
import { snapshotShowsLoadFailure } from './loadFailure.ts';
import { amountOf } from './money.ts';
import { clausesOf, denialsIn, isDeniedAt, matcherOf, NOT } from './negation.ts';
import { numbersIn } from './numbers.ts';
import { readOutline } from './outline.ts';
import { extractUrlLiterals, withoutUrls } from './urls.ts';
import { isWishedAt } from './wishes.ts';
import * as words from './words.ts';

testHostileTexts({
  amountOf,
  numbersIn,
  denialsIn,
  // The span hardly matters: the denials of the whole text are found before any position is
  // compared with them.
  isDeniedAt: text => isDeniedAt(text, 5, 10),
  // The repeated pieces come to 200,000 signs, so this place has long text on both sides. The
  // leader texts have 165 signs, and there it lies beyond the end.
  isWishedAt: text => isWishedAt(text, 100_000, 100_010),
  matcherOf: text => matcherOf(NOT).test(text),
  // The text stands inside the quoted name, behind the colon and on a line without a list mark, so
  // each of these places meets the strange signs.
  readOutline: text => readOutline(`- button "${text}" [ref=e1]: ${text}\n${text}`),
  clauseAround: text => clauses.clauseAround(text, 100_000, 100_001),
  sentencesOf: clauses.sentencesOf,
  unifyQuotes: words.unifyQuotes,
  normalizeNegativeStateText: words.normalizeNegativeStateText,
  wordsOnly: words.wordsOnly,
  quotesIn: words.quotesIn,
  mentions: text => words.mentions(text, text.slice(0, 3)),
  citationSubstantiates: text => citationSubstantiates(text, 'a 7.50'),
  'citationSubstantiates of a long value': text => citationSubstantiates('a 7.50', text),
  pinPresentInPage: text => pinPresentInPage(text, '€7.50'),
  'pinPresentInPage of a long text': text => pinPresentInPage(`- main: ${text}`, '€7.50'),
  'pinPresentInPage of a long value': text => pinPresentInPage('- main: a 7.50', text),
  authoredCountryRead,
  canonicalizeCountryExpected,
  foldCountryTokens,
  expectedEndsWithCountryName,
  citedCurrency,
  canonicalizeCurrencyExpected,
  clausesOf,
  textCarriesNegationOrAbsenceMarker: text => absence.textCarriesNegationOrAbsenceMarker(text, 'a 7'),
  'textCarriesNegationOrAbsenceMarker of a long text': text =>
    absence.textCarriesNegationOrAbsenceMarker('It is gone', text),
  checkTextAssertsAbsence: text => absence.checkTextAssertsAbsence(`It is gone ${text}`, 'a 7'),
  'checkTextAssertsAbsence of a long text': text => absence.checkTextAssertsAbsence('It is gone', text),
  checkTextHasNegation: absence.checkTextHasNegation,
  snapshotShowsLoadFailure,
  // None of the hostile pieces begins an address, so the scheme is put in front to have them read
  // as the rest of one.
  extractUrlLiterals: text => extractUrlLiterals(`http://${text}`),
  withoutUrls: text => withoutUrls(`http://${text}`),
});
