// What the product's public pages say of it, for agents that are asked about the product. The page may ask no other origin.
import { PRODUCT_PAGES } from '@zorvanta/shared/settings';

const FETCH_TIMEOUT_MS = 5000;
const MOST_CHARS = 8000;
const CACHE_TTL_MS = 3_600_000;

let cache = { text: '', expiresAt: 0 };

/** Null when no page is set, or none can be read: then the next question tries again. */
export async function getProductInfo(pages = PRODUCT_PAGES, now = Date.now()): Promise<string | null> {
  if (cache.expiresAt > now) return cache.text;
  const [landing, description] = await Promise.all([
    read(pages.landingPage, stripHtmlToText),
    read(pages.description, text => text.trim()),
  ]);
  const sections = [
    ...(landing ? [`## Zorvanta landing page (${pages.landingPage})`, landing] : []),
    ...(description ? [`## Zorvanta product description (${pages.description})`, description] : []),
  ];
  if (sections.length === 0) return null;
  const text = sections.join('\n\n');
  cache = { text, expiresAt: now + CACHE_TTL_MS };
  return text;
}

async function read(url: string, toText: (body: string) => string): Promise<string> {
  if (!url) return '';
  try {
    const response = await fetch(url, { signal: AbortSignal.timeout(FETCH_TIMEOUT_MS) });
    if (response.ok) return toText(await response.text()).slice(0, MOST_CHARS);
    await response.body?.cancel();
    console.warn(`[main] ${url} cannot be read: ${response.status}`);
  } catch (error) {
    console.warn(`[main] ${url} cannot be read:`, error);
  }
  return '';
}

function stripHtmlToText(html: string): string {
  return html
    .replace(/<!--.*?-->/gs, ' ')
    .replace(/<(script|style|noscript)\b[^>]*>.*?<\/\1\s*>/gis, ' ')
    .replace(/<[^>]*>/g, ' ')
    .replace(/&(nbsp|lt|gt|quot|#39|amp);/g, (_, name: string) => ENTITIES[name] ?? '')
    .replace(/\s+/g, ' ')
    .trim();
}

const ENTITIES: Record<string, string> = {
  nbsp: ' ',
  lt: '<',
  gt: '>',
  quot: '"',
  '#39': "'",
  amp: '&',
};
