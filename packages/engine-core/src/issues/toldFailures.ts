import type { ActionEventDigest } from '@zorvanta/shared-types';
import { mentions, withoutNumbers } from '../reading/words.ts';
import { normalizeObservedUrl } from '../scope/scopeGrounding.ts';

type Events = readonly (ActionEventDigest | undefined)[];

const requestTo = ({ method, url }: { method: string; url: string }): string =>
  `${method} ${withoutNumbers(normalizeObservedUrl(url) ?? url)}`;

/** Names what failed last of what a report tells of: a refusal of the server, or an error of the page. Empty when nothing did. */
export function failureToldIn(report: string, events: Events): string {
  const failures = events.flatMap(({ recentWrites = [], pageErrors = [] } = {}) => [
    ...recentWrites
      .filter(({ status }) => status >= 500)
      .map(({ method, url, status }) => ({
        told: String(status),
        name: `${requestTo({ method, url })} ${status}`,
      })),
    ...pageErrors.map(({ name, message }) => ({ told: message, name: `${name}: ${message}` })),
  ]);
  const latest = failures.at(-1);
  return latest && mentions(report, latest.told) ? latest.name : '';
}
