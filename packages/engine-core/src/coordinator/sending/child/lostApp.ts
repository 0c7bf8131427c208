import { isRecord } from '@zorvanta/shared-types';
import { type ClassifiedBrowserError, classifyBrowserError } from '../../../errors/browserErrors.ts';
import type { ExplorerRuntime } from '../../../explorer/explorerRuntime.ts';
import { isFunctionResponsePart } from '../../../trace/parts.ts';

/**
 * The app went down while an agent used it: the last that it saw is a page of its browser, which tells so. Careless models
 * report their work as done all the same.
 */
export function lostApp({
  conversationTrace,
  turn,
}: Pick<ExplorerRuntime, 'conversationTrace' | 'turn'>): ClassifiedBrowserError | undefined {
  const seen = conversationTrace
    .flatMap(({ parts }) => parts.filter(isFunctionResponsePart))
    .map(({ functionResponse }) => functionResponse.response)
    .findLast(({ url }) => typeof url === 'string');
  if (!String(seen?.url).startsWith('chrome-error:') || !isRecord(seen?.events)) return undefined;
  const { failedRequests } = seen.events;
  const host = URL.parse(turn.startPage?.url ?? '')?.host;
  // Another site that is down is only a dead link.
  const failure = (Array.isArray(failedRequests) ? failedRequests : []).findLast(
    ({ url }) => URL.parse(url)?.host === host,
  );
  return failure && classifyBrowserError(`${failure.error} at ${failure.url}`);
}
