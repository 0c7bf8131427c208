import { collapse, placeOfWords } from '../elements/names.ts';
import { readableText } from './readableText.ts';
import { after, now } from './time.ts';

/** Styles can uncover a text without any change of the document, so the page is read at least this often. */
const PAUSE_MS = 100;

/** Pages are typeset, and who waits for a text types it on a keyboard. */
const asTyped = (text: string): string =>
  collapse(text.replace(/[\u00ad\u200b-\u200d\u2060\ufeff]/g, ''))
    .replace(/[‘’ʼ]/g, "'")
    .replace(/[“”„]/g, '"')
    .replace(/[‐-―−]/g, '-')
    .replaceAll('…', '...');

/** Whether the text can be read on the page before the time is up. Answers as soon as it can. */
export async function waitForText(text: string, milliseconds: number): Promise<boolean> {
  const wanted = asTyped(text);
  const end = now() + milliseconds;
  for (;;) {
    const start = now();
    const { written, shown } = readableText();
    if (asTyped(written).includes(wanted) || asTyped(shown).includes(wanted)) return true;
    const rest = end - now();
    if (rest <= 0) return false;
    // A huge page must not spend its time being read.
    await after(Math.min(rest, Math.max(PAUSE_MS, 5 * (now() - start))));
  }
}

/** The same words as people read them, if the page writes them with other capital letters. */
export function textInOtherCase(text: string): string | undefined {
  const shown = asTyped(readableText().shown);
  const wanted = asTyped(text);
  const place = placeOfWords(shown.toLowerCase(), wanted.toLowerCase());
  return place < 0 ? undefined : shown.slice(place, place + wanted.length);
}
