// Which country a text names. A verdict must not change with the browser's version, so the table is closed, and what may
// be an ordinary word ("CAN", "IN", "CA" for California) counts only when nothing else is said.
import { matcherOf } from './negators.ts';

/** Codes, the name that people are shown, and its other names. */
const TABLE: readonly [alpha3: string, alpha2: string, name: string, ...others: string[]][] = [
  ['DEU', 'DE', 'Germany', 'deutschland', 'ger'],
  ['USA', 'US', 'United States', 'united states of america', 'usa', 'u.s.', 'u.s.a', 'america'],
  ['GBR', 'GB', 'United Kingdom', 'great britain', 'uk', 'u.k', 'britain', 'england'],
  ['FRA', 'FR', 'France'],
  ['ITA', 'IT', 'Italy', 'italia'],
  ['ESP', 'ES', 'Spain', 'españa', 'espana'],
  ['NLD', 'NL', 'Netherlands', 'the netherlands', 'holland'],
  ['BEL', 'BE', 'Belgium', 'belgië', 'belgie', 'belgique'],
  ['CHE', 'CH', 'Switzerland', 'schweiz', 'suisse', 'svizzera'],
  ['AUT', 'AT', 'Austria', 'österreich', 'osterreich'],
  ['POL', 'PL', 'Poland', 'polska'],
  ['PRT', 'PT', 'Portugal'],
  ['SWE', 'SE', 'Sweden', 'sverige'],
  ['NOR', 'NO', 'Norway', 'norge'],
  ['DNK', 'DK', 'Denmark', 'danmark'],
  ['FIN', 'FI', 'Finland', 'suomi'],
  ['IRL', 'IE', 'Ireland', 'éire', 'eire'],
  ['CZE', 'CZ', 'Czechia', 'czech republic'],
  ['CAN', 'CA', 'Canada'],
  ['MEX', 'MX', 'Mexico', 'méxico'],
  ['BRA', 'BR', 'Brazil', 'brasil'],
  ['AUS', 'AU', 'Australia'],
  ['NZL', 'NZ', 'New Zealand'],
  ['JPN', 'JP', 'Japan', 'nippon'],
  ['CHN', 'CN', 'China'],
  ['IND', 'IN', 'India'],
  ['KOR', 'KR', 'South Korea', 'korea, republic of', 'republic of korea'],
  ['RUS', 'RU', 'Russia', 'russian federation'],
  ['TUR', 'TR', 'Turkey', 'türkiye', 'turkiye'],
  ['ZAF', 'ZA', 'South Africa'],
];

/** More often words, or parts of other names. */
const AMBIGUOUS: ReadonlySet<string> = new Set(
  'US IN IT NO AT BE CAN NOR IND AUS BRA FIN POL ESP america england ger'.split(' '),
);
/** They also stand for a state, a legal form, a unit or a street: "Springfield, CA". */
const COLLIDING: ReadonlySet<string> = new Set('SE GB CA CH PL PT IE NL'.split(' '));
const OTHER_PLACES = matcherOf('new mexico|northern ireland');

const WORD = /\p{L}(?:\.\p{L})+(?![\p{L}\p{N}])|[\p{L}\p{N}\p{M}]+/gu;
const wordsOf = (text: string): string[] => text.match(WORD) ?? [];

interface Rule {
  alpha3: string;
  /** Codes in capitals, names in lower case. */
  words: string[];
  kind: 'name' | 'alpha3' | 'alpha2';
}

/** By the first word, the longest first. */
const RULES: ReadonlyMap<string, Rule[]> = Map.groupBy(
  TABLE.flatMap(([alpha3, alpha2, ...names]): Rule[] => [
    ...names.map(name => ({ alpha3, words: wordsOf(name.toLowerCase()), kind: 'name' }) as const),
    { alpha3, words: [alpha3], kind: 'alpha3' },
    { alpha3, words: [alpha2], kind: 'alpha2' },
  ]).sort((one, other) => other.words.length - one.words.length),
  ({ words }) => words[0]!,
);

export interface CountryInText {
  alpha3: string;
  start: number;
  end: number;
  kind: Rule['kind'];
  /** It probably stands for something else. */
  isDoubtful: boolean;
}

/** The countries that a text names, from left to right. The text is in the form NFC. */
export function countriesIn(text: string): CountryInText[] {
  const words = [...text.matchAll(WORD)].map(({ 0: word, index }) => ({ word, index }));
  const fits = (index: number, wanted: string) =>
    words[index]?.word === wanted || words[index]?.word.toLowerCase() === wanted;
  const found: CountryInText[] = [];
  for (let index = 0; index < words.length; index++) {
    const { word, index: start } = words[index]!;
    const isAlone = words.length === 1;
    const rules = [word, word.toLowerCase()].flatMap(first => RULES.get(first) ?? []);
    // "deu" may be typed by somebody in a hurry; "no" is no country.
    const hasty = isAlone ? RULES.get(word.toUpperCase())?.filter(({ kind }) => kind === 'alpha3') : [];
    const rule = [...rules, ...(hasty ?? [])].find(each =>
      each.words.every((wanted, offset) => offset === 0 || fits(index + offset, wanted)),
    );
    if (!rule) continue;
    const last = words[index + rule.words.length - 1]!;
    const isDoubtful = !isAlone && (AMBIGUOUS.has(rule.words[0]!) || COLLIDING.has(rule.words[0]!));
    found.push({
      alpha3: rule.alpha3,
      start,
      end: last.index + last.word.length,
      kind: rule.kind,
      isDoubtful,
    });
    index += rule.words.length - 1;
  }
  return found.filter(({ start, end }) => !OTHER_PLACES.test(text.slice(Math.max(0, start - 9), end)));
}

export interface CountryRead {
  /** Its alpha-3 code, when the text names exactly one. */
  country: string | null;
  /** A code was left out as another abbreviation, and nothing else names its country. */
  ambiguitySuppressed: boolean;
}

export function authoredCountryRead(text: string): CountryRead {
  const found = countriesIn(text.normalize('NFC'));
  const countries = new Set(found.filter(({ isDoubtful }) => !isDoubtful).map(({ alpha3 }) => alpha3));
  const declined = found.filter(
    ({ isDoubtful, start, end }) => isDoubtful && COLLIDING.has(text.slice(start, end)),
  );
  return {
    country: countries.size === 1 ? [...countries][0]! : null,
    ambiguitySuppressed: declined.some(({ alpha3 }) => !countries.has(alpha3)),
  };
}

/** The one country that an observed text names. */
export const citedCountry = (observed: string): string | null => authoredCountryRead(observed).country;

/** The country that a value is as a whole. */
export function canonicalizeCountryExpected(expected: string): string | null {
  const value = expected.trim().normalize('NFC').toLowerCase();
  const row = TABLE.find(codesAndNames => codesAndNames.some(each => each.toLowerCase() === value));
  return row?.[0] ?? null;
}

export const countryDisplayName = (alpha3: string): string =>
  TABLE.find(([code]) => code === alpha3)?.[2] ?? alpha3;
