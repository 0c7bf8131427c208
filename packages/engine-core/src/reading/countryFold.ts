// Writes every country of a text as its code, so that an address compares equal however it names the country.
import { type CountryInText, countriesIn } from './countries.ts';

/** A code inside an address is more often something else. */
const isFolded = (text: string, { kind, end, isDoubtful }: CountryInText): boolean =>
  !isDoubtful && (kind === 'name' || !/[\p{L}\p{N}]/u.test(text.slice(end)));

export function foldCountryTokens(text: string): { text: string; folded: boolean } {
  const normalized = text.normalize('NFC');
  const countries = countriesIn(normalized).filter(country => isFolded(normalized, country));
  if (countries.length === 0) return { text, folded: false };
  let folded = '';
  let end = 0;
  for (const country of countries) {
    folded += normalized.slice(end, country.start) + country.alpha3;
    end = country.end;
  }
  return { text: folded + normalized.slice(end), folded: true };
}

/** Two letters at the end are too often a state or a legal form. */
export function expectedEndsWithCountryName(expected: string): boolean {
  const text = expected.normalize('NFC');
  const last = countriesIn(text).at(-1);
  return (
    !!last && isFolded(text, last) && last.kind !== 'alpha2' && !/[\p{L}\p{N}]/u.test(text.slice(last.end))
  );
}
