// Small rules about the texts that an Explorer reads and writes.
import { pageKey } from '../reading/urls.ts';
import { withoutTrailing } from '../reading/words.ts';

/** Takes out the marks that hidden secrets left behind, for texts that people read. */
export function redactPII(text: string | null | undefined): string {
  return (text ?? '').replace(/[^\S\n]*\[REDACTED\][^\S\n]*/g, ' ').trim();
}

/** Every word of the query that says something occurs in the text, in any letter case. */
export function fuzzyMatch(query: string, text: string): boolean {
  const words = query
    .toLowerCase()
    .split(/\s+/)
    .filter(word => word.length > 2);
  const searched = text.toLowerCase();
  return words.length > 0 && words.every(word => searched.includes(word));
}

/** Equal for two names of one area; nothing for an empty one. */
export function discoveryAreaKey(raw: string): string | undefined {
  const text = raw.trim();
  return (pageKey(text) ?? text).toLowerCase() || undefined;
}

/** What a step fills in, without the verb and the full stop around it. */
export function stableFieldFillFragment(text: string): string {
  return withoutTrailing('.!?', text.trim())
    .replace(/^(?:enter|fill|set|type)\s+/i, '')
    .trim();
}

/** The form in which noted facts are looked for in a plan. */
export function normalizeObservationCoverageText(value: string): string {
  return value
    .normalize('NFKC')
    .replace(/[“”]/g, '"')
    .replace(/[‘’]/g, "'")
    .replace(/\s+/g, ' ')
    .replace(/ ?\/ ?/g, '/')
    .trim()
    .toLowerCase();
}

export const truncateObservationString = (value: unknown, maxLength: number): string =>
  typeof value === 'string' ? value.trim().slice(0, maxLength) : '';
