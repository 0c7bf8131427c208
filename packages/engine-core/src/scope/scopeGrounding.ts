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
