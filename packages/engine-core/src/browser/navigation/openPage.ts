import type { Page, Response } from 'playwright-core';
import type { EnvStateMetadata } from '../../contracts/browserService.ts';
import { computeNavigateMeta } from '../../scope/navigateNotes.ts';
import type { BrowserSession } from '../sessions/session.ts';
import type { Arrival } from './arrival.ts';
import { isSameDocument } from './navigationWitness.ts';
import { visit } from './visit.ts';

/** Opens an address for an agent, and tells what a look at the page does not. */
export async function openPage(
  session: BrowserSession,
  page: Page,
  address: string,
): Promise<EnvStateMetadata> {
  const url = session.route.withoutRefusedCertificate(address);
  const previousUrl = page.url();
  session.route.headsFor(address, session.config);
  const { patience } = session.host;
  const arrival = await visit(session, page, url, patience.page, patience.server);
  // Without a page before it there is nothing to go on with.
  if (arrival.kind === 'too late' && previousUrl === 'about:blank') throw arrival.error;

  const outcome = describeArrival(session, arrival, url);
  if (arrival.kind === 'download') session.activity.takeDownloads();
  if (arrival.kind !== 'page') return outcome;
  session.route.opened(url);
  const redirectChain = redirectsBefore(arrival.response);
  return {
    ...outcome,
    navigateMeta: computeNavigateMeta({
      requestedUrl: url,
      finalUrl: page.url(),
      redirectChain,
      previousUrl,
      // Every other document has an answer.
      staysLoaded: arrival.response === null && isSameDocument(previousUrl, url),
    }),
  };
}

/** `place` names where the browser was sent, for the model to read. */
export function describeArrival(
  { host, page }: BrowserSession,
  arrival: Arrival,
  place: string,
): EnvStateMetadata {
  const rest = page.url() === 'about:blank' ? 'the page is empty now' : 'the browser stayed where it was';
  switch (arrival.kind) {
    case 'page':
      return { pageSettled: arrival.isReady };
    case 'download':
      return {
        elementType: 'download',
        downloadFilename: arrival.filename,
        downloadUrl: arrival.url,
        note: 'A download started instead of a page. It was detected, not saved, and the page stayed as it was.',
      };
    case 'too late':
      return {
        pageSettled: false,
        error: `${place} did not open within ${host.patience.server / 1000} seconds, so ${rest}. Try once more: it may only have been slow.`,
      };
    case 'kept':
      return {};
    case 'interrupted':
      return { error: `${place} did not open, because the page moved on by itself at the same moment.` };
    case 'no page':
      return {
        error: `${place} answered with HTTP status ${arrival.status} and without a page, so ${rest}.`,
      };
    case 'error page':
      return { error: `${place} could not be shown: ${reasonOf(arrival)}.` };
  }
}

function reasonOf({ code, status }: Arrival & { kind: 'error page' }): string {
  if (code === 'ERR_HTTP_RESPONSE_CODE_FAILURE') return `the server answered with HTTP status ${status}`;
  if (code === 'ERR_TOO_MANY_REDIRECTS') return 'it redirects without end (ERR_TOO_MANY_REDIRECTS)';
  return code.includes('ABORTED') ? 'the connection broke off' : code;
}

/** Oldest first. */
function redirectsBefore(response: Response | null): string[] {
  const chain: string[] = [];
  let request = response?.request().redirectedFrom();
  while (request) {
    chain.unshift(request.url());
    request = request.redirectedFrom();
  }
  return chain;
}
