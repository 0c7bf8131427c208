/*
 * Checks how countries are read from free text, recognised as whole values, and folded to alpha-3
 * codes inside addresses.
 */
import { expect, test } from 'vitest';
import { authoredCountryRead, canonicalizeCountryExpected } from './countries.ts';
import { expectedEndsWithCountryName, foldCountryTokens } from './countryFold.ts';

// The third entry defaults to false. In "Springfield, CA" the code is doubtful beside another
// word, so no country is named and the suppression is reported. In "Toronto, CA, Canada" the name
// already gives CAN, so nothing counts as suppressed.
test.each<[string, string | null, ambiguitySuppressed?: boolean]>([
  ['Shipping to DE', 'DEU'],
  ['Germany (DE)', 'DEU'],
  ['deu', 'DEU'],
  ['SIGN IN', null],
  ['IN', 'IND'],
  ['No', null],
  ['You can continue', null],
  ['YOU CAN CONTINUE', null],
  ['Germany or France', null],
  ['Springfield, CA', null, true],
  ['Toronto, CA, Canada', 'CAN'],
  ['Berlin, Germany, CA', 'DEU', true],
  ['Latin America office', null],
  ['The U.S. office', 'USA'],
  ['Nach Österreich', 'AUT'],
  ['Österreich, nicht Deutschland', null],
  ['Albuquerque, New Mexico', null],
  ['Belfast, Northern Ireland', null],
  ['Republic of Korea', 'KOR'],
])('%s: %s', (text, country, ambiguitySuppressed = false) => {
  expect(authoredCountryRead(text)).toEqual({ country, ambiguitySuppressed });
});

// A whole value leaves no room for doubt, so "in" is India here, though "SIGN IN" above names no
// country.
test.each([
  [' DEU ', 'DEU'],
  ['u.s.', 'USA'],
  ['in', 'IND'],
  ['Bavaria', null],
  ['', null],
])('the value "%s" is %s', (value, country) => {
  expect(canonicalizeCountryExpected(value)).toBe(country);
});

// Null means that the text comes back unchanged with `folded` false. "DE Berlin" stays because
// words follow the code.
test.each([
  ['Main Street 5, Berlin DE', 'Main Street 5, Berlin DEU'],
  ['DE Berlin', null],
  ['Toronto, CA', null],
  ['Office in the United States', 'Office in the USA'],
  ['Korea, Republic of', 'KOR'],
  ['Madrid, España', 'Madrid, ESP'],
  ['Berlin deu', null],
])('"%s" is folded to %s', (text, folded) => {
  expect(foldCountryTokens(text)).toEqual({ text: folded ?? text, folded: folded !== null });
});

// "DEU" passes where "DE" fails, since two-letter codes are refused at the end.
test.each([
  ['12 Rue X, Paris France', true],
  ['Berlin DEU', true],
  ['Dover, DE', false],
  ['Visit America', false],
])('"%s" ends with a country: %s', (text, isCountry) => {
  expect(expectedEndsWithCountryName(text)).toBe(isCountry);
});
