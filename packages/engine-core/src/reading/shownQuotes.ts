import { mentions, quotesIn, unifyQuotes } from './words.ts';

/** Whether a text quotes something, and the page shows all of it: then it does not speak of what is missing there. */
export function showsItsQuotes(page: string, text: string): boolean {
  const quotes = quotesIn(unifyQuotes(text));
  return quotes.length > 0 && quotes.every(({ quote }) => mentions(page, quote));
}
