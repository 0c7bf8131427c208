// The addresses that a text names, and when two of them are the same.
import { withoutTrailing } from './words.ts';

const ADDRESS = '[^\\s"\'`<>()[\\]{}]';
const URL_LITERAL = new RegExp(
  `https?://${ADDRESS}+|\\blocalhost(?::\\d+(?:/${ADDRESS}*)?|/${ADDRESS}*)`,
  'gi',
);

/** As they are written, each address once. */
export function extractUrlLiterals(text: string | undefined): string[] {
  const literals = new Map<string, string>();
  for (const [found] of (text ?? '').matchAll(URL_LITERAL)) {
    const literal = withoutPunctuation(found);
    const url = parseUrlLiteral(literal);
    const key = url ? canonicalUrl(url) : literal.toLowerCase();
    if (!literals.has(key)) literals.set(key, literal);
  }
  return [...literals.values()];
}

export const withoutUrls = (text: string): string => text.replace(URL_LITERAL, ' ');

/** Of the sentence around it. */
function withoutPunctuation(address: string): string {
  let end = address.length;
  while ('.,;:!?'.includes(address[end - 1]!)) end--;
  return address.slice(0, end);
}

export function parseUrlLiteral(literal: string): URL | null {
  return URL.parse(/^[a-z][a-z\d+.-]*:\/\//i.test(literal) ? literal : `http://${literal}`);
}

/** Equal for addresses that lead to the same page. */
export function canonicalUrl({ hostname, port, pathname, search }: URL): string {
  const path = pathname.length > 1 ? pathname.replace(/\/$/, '') : pathname;
  return `${normalizeProductHost(hostname)}${port && `:${port}`}${path}${search}`;
}

export const normalizeProductHost = (host: string): string =>
  host
    .trim()
    .toLowerCase()
    .replace(/\.$/, '')
    .replace(/^www\./, '');

/** What two addresses of the same page have in common; nothing for a text that is no web address. */
export function pageKey(address: string): string | undefined {
  const url = URL.parse(address);
  if (!url || !/^https?:$/.test(url.protocol)) return undefined;
  // Some applications keep their page in the fragment, and all their pages would pass for one.
  const route = /^#!?\//.test(url.hash) ? url.hash : '';
  return url.origin + withoutTrailing('/', url.pathname) + withoutTrailing('/', route);
}
