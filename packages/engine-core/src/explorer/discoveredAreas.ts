// The pages an Explorer has seen, for turns that end without its own list of them.
import type { DiscoveredArea } from '../contracts/explorer.ts';
import { readOutline } from '../reading/outline.ts';
import { pageKey } from '../reading/urls.ts';
import { isFunctionResponsePart } from '../trace/parts.ts';
import { discoveryAreaKey } from './text.ts';
import type { Explorer, ObservationCheckpoint } from './types.ts';

const MAX_DESCRIPTION_CHARS = 200;

type ExploredPages = Pick<Explorer, 'turn' | 'conversationTrace'>;

/** Every page once. What the agent noted about a page says more than its address, so notes come first. */
export function buildInterruptedDiscoveryAreas(runtime: ExploredPages): DiscoveredArea[] {
  const noted = runtime.turn.loggedObservationCheckpoints.flatMap(
    checkpoint => discoveryAreaFromObservationCheckpoint(checkpoint) ?? [],
  );
  const areas = new Map<string, DiscoveredArea>();
  for (const area of [...noted, ...extractDiscoveredAreasFromTrace(runtime)]) {
    const key = discoveryAreaKey(area.url || area.name);
    if (key && !areas.has(key)) areas.set(key, area);
  }
  return [...areas.values()];
}

export function discoveryAreaFromObservationCheckpoint({
  page,
  url = '',
  observations,
}: ObservationCheckpoint): DiscoveredArea | undefined {
  const facts = observations.map(({ fact }) => fact).filter(fact => fact !== '');
  if (!page && !url && facts.length === 0) return undefined;
  const name = page || discoveryAreaNameFromUrl(url) || 'Observed page';
  const description = facts.slice(0, 2).join(' ') || `Observed ${name} before the run was stopped.`;
  return newArea(name, url, description);
}

/** Every page that the agent has seen: where its turn began, and where its actions led. */
export function extractDiscoveredAreasFromTrace({
  turn,
  conversationTrace,
}: ExploredPages): DiscoveredArea[] {
  const answers = conversationTrace
    .filter(({ role }) => role === 'user')
    .flatMap(({ parts }) => parts.filter(isFunctionResponsePart))
    .map(({ functionResponse }) => functionResponse.response ?? {});
  const pages = new Map<string, { url: string; outline: string }>();
  for (const { url, pageSnapshot } of [turn.startPage ?? {}, ...answers]) {
    const key = typeof url === 'string' ? pageKey(url) : undefined;
    const outline = typeof pageSnapshot === 'string' ? pageSnapshot : '';
    const known = key && pages.get(key);
    if (key && !known) pages.set(key, { url: url as string, outline });
    // Of many visits the conversation keeps only what changed.
    else if (known && outline.length > known.outline.length) known.outline = outline;
  }
  return [...pages.values()].map(({ url, outline }) => areaOfPage(url, outline));
}

function areaOfPage(url: string, outline: string): DiscoveredArea {
  const name = discoveryAreaNameFromUrl(url) ?? 'Home';
  const headings = readOutline(outline).flatMap(({ role, text }) => (role === 'heading' && text) || []);
  const description = headings.slice(0, 2).join('. ') || `Page at ${new URL(url).pathname}`;
  return { ...newArea(name, url, description), ...(!outline && { unverified: true }) };
}

const newArea = (name: string, url: string, description: string): DiscoveredArea => ({
  name,
  url,
  description: description.slice(0, MAX_DESCRIPTION_CHARS),
  interactive: [],
  requires_auth: false,
});

/** "/en/account-settings/" is "Account Settings"; nothing for what is no address. */
export function discoveryAreaNameFromUrl(rawUrl: string | undefined): string | undefined {
  const url = URL.parse(rawUrl ?? '');
  if (!url) return undefined;
  // Where the page is in the fragment, the path is the same for all of them.
  const path = /^#!?\//.test(url.hash) ? url.hash.replace(/^#!?/, '') : url.pathname;
  const isLanguage = /^[a-z]{2}$/;
  const words = path
    .split('/')
    .filter(segment => segment !== '' && !isLanguage.test(segment))
    .map(segment => segment.replace(/[-_]/g, ' '));
  return words.join(' ').replace(/(?<!\S)\S/g, first => first.toUpperCase()) || 'Home';
}
