import type { TraceEntry } from '@zorvanta/shared-types';

/** The page that a web address leads to, without query and fragment; null for any other text. */
export function normalizeObservedUrl(raw: string): string | null {
  const url = URL.parse(raw);
  if (!url || !/^https?:$/.test(url.protocol)) return null;
  let path = url.pathname;
  while (path.endsWith('/')) path = path.slice(0, -1);
  return url.origin + path;
}

/** Every page that the browser really showed in a conversation, oldest first. */
export function extractVisitedUrlsFromTrace(trace: readonly TraceEntry[]): string[] {
  const visited = new Map<string, string>();
  for (const { role, parts } of trace) {
    if (role !== 'user') continue;
    for (const part of parts) {
      const url = 'functionResponse' in part ? part.functionResponse.response?.url : undefined;
      const page = typeof url === 'string' ? normalizeObservedUrl(url) : null;
      if (page && !visited.has(page)) visited.set(page, url as string);
    }
  }
  return [...visited.values()];
}

// ---- Models turn the names of areas into addresses that nobody ever saw

export interface ObservedPlaces {
  /** Addresses that a browser really visited. */
  observedUrls: ReadonlySet<string>;
  /** Addresses that the user gave. */
  seedUrls: readonly string[];
  /** What paths are resolved against. */
  baseUrl?: string;
}

export type ScopeGroundingDecision =
  | { kind: 'ok' }
  /** The model is asked once for better entries, and gets its way when it insists. */
  | { kind: 'bounce' | 'fail_open'; ungrounded: string[]; signature: string };

/** For the model's own calls only: what lies behind a sign-in cannot have been seen when a plan was approved. */
export function decideSpawnScopeGrounding({
  scope,
  bouncedSignatures,
  ...places
}: ObservedPlaces & {
  scope: readonly string[] | undefined;
  bouncedSignatures: ReadonlySet<string>;
}): ScopeGroundingDecision {
  const ungrounded = ungroundedEntries(scope ?? [], places);
  if (ungrounded.length === 0) return { kind: 'ok' };
  const signature = ungrounded.toSorted().join('\n');
  return { kind: bouncedSignatures.has(signature) ? 'fail_open' : 'bounce', ungrounded, signature };
}

export function partitionSurfacesByGrounding<Surface extends { url?: string }>({
  surfaces,
  ...places
}: ObservedPlaces & { surfaces: readonly Surface[] }): { grounded: Surface[]; ungrounded: Surface[] } {
  const made = new Set(
    ungroundedEntries(
      surfaces.flatMap(({ url }) => url ?? []),
      places,
    ),
  );
  const isMadeUp = ({ url }: Surface) => made.has(url?.trim() ?? '');
  return {
    grounded: surfaces.filter(surface => !isMadeUp(surface)),
    ungrounded: surfaces.filter(isMadeUp),
  };
}

/** Entries on a known origin that neither a visited page nor the user's own address lies at or below. */
function ungroundedEntries(
  entries: readonly string[],
  { observedUrls, seedUrls, baseUrl }: ObservedPlaces,
): string[] {
  if (observedUrls.size === 0) return [];
  const known = [...observedUrls, ...seedUrls].flatMap(url => normalizeObservedUrl(url) ?? []);
  const origins = new Set(known.map(url => new URL(url).origin));
  return entries
    .map(entry => entry.trim())
    .filter(entry => {
      const page = normalizeObservedUrl(absoluteEntry(entry, baseUrl));
      if (!page || !origins.has(new URL(page).origin) || origins.has(page)) return false;
      return !known.some(url => url === page || url.startsWith(`${page}/`));
    });
}

function absoluteEntry(entry: string, baseUrl: string | undefined): string {
  return entry.startsWith('/') ? (URL.parse(entry, baseUrl)?.href ?? '') : entry;
}
