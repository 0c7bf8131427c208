// What an agent may reach beyond the app under test. Pages name addresses and files, and a model may do as they say, so
// that counts only which the user has written about, or to which the app itself leads.
import { resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { EnvStateMetadata } from '../../contracts/browserService.ts';
import { classifyHost } from '../../errors/preflightErrors.ts';
import { appAt, registrableDomain } from '../../scope/navigationBoundary.ts';
import { isNamedAddress, isNamedFile } from '../../scope/userPlaces.ts';
import { withLimit } from '../limits.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { addressesInside, isNamedByUser, originUnderTest } from './boundary.ts';

const LINKS_LIMIT_MS = 2000;

/** The answer instead of opening an address that is none of the app's, or nothing. */
export async function refuseToOpen(
  session: BrowserSession,
  url: string,
): Promise<EnvStateMetadata | undefined> {
  const { host } = new URL(url);
  const isOpen =
    !/^https?:/.test(url) ||
    mayVisit(session, url) ||
    host === session.route.signInHost ||
    host === URL.parse(session.page.url())?.host ||
    (await isLinked(session, url));
  if (isOpen) return undefined;
  const targetOrigin = originUnderTest(session);
  return {
    error: `${host} is outside the environment under test (${targetOrigin}), so it was not opened. Click the link of the app that leads there, or ask the user for the address if the task needs it.`,
    crossEnvironmentContainment: {
      status: 'contained',
      destUrl: url.replace(/[?#].*$/s, ''),
      targetOrigin,
      reason: 'named by nobody but a page',
    },
  };
}

/** Another port of the same machine is another app, as long as the app under test does not lead there. */
function mayVisit(session: BrowserSession, url: string): boolean {
  const inside = addressesInside(session).map(appAt);
  const isInside = !session.config.userPlaces || inside.length === 0 || inside.includes(appAt(url));
  return isInside || isNamedByUser(session, url);
}

/** The answer instead of a request that only reads, or nothing. `isRedirect`: a server that was asked leads there. */
export function refuseToRead(
  session: BrowserSession,
  url: string,
  isRedirect: boolean,
): EnvStateMetadata | undefined {
  // What the app keeps elsewhere is its own affair, but no server may lead into the user's network.
  const isPassedOn = isRedirect && !classifyHost(new URL(url).hostname);
  if (isPassedOn || isOpenAddress(session, url)) return undefined;
  return {
    error: `${new URL(url).host} is outside the environment under test (${originUnderTest(session)}), so it was not asked. Send requests to the app's own addresses, or ask the user for this one if the task needs it.`,
  };
}

/** It belongs to the app, or the user has named it. */
export function isOpenAddress(session: BrowserSession, url: string): boolean {
  const { userPlaces } = session.config;
  const inside = addressesInside(session);
  if (!userPlaces || inside.length === 0 || isNamedAddress(userPlaces, url)) return true;
  const domainOf = (address: string) => registrableDomain(URL.parse(address)?.hostname ?? '');
  return inside.some(address => domainOf(address) === domainOf(url));
}

async function isLinked({ page }: BrowserSession, url: string): Promise<boolean> {
  const linksIn = page.frames().map(frame => {
    const addresses = frame.evaluate(() => [...document.links].map(({ href }) => href));
    // A frame that does not answer leads nowhere.
    return withLimit('links', LINKS_LIMIT_MS, addresses).catch((): string[] => []);
  });
  return (await Promise.all(linksIn)).flat().includes(url);
}

// ---- Files of the user's machine

/** Why the agent may not have this file, or nothing. */
export function refuseUnnamedFile({ config, host }: BrowserSession, path: string): string | undefined {
  const file = resolve(path);
  const isOpen = !config.userPlaces || host.isMeantForAgents(file) || isNamedFile(config.userPlaces, file);
  return isOpen
    ? undefined
    : `The user has not named ${file}. Take a sample file, or ask the user for the file that the task needs`;
}

/** The same for a local page. What lies around the one that is under test belongs to it. */
export function refuseUnnamedPage(session: BrowserSession, url: string): string | undefined {
  const { initialUrl: start = '', userPlaces } = session.config;
  if (!userPlaces) return undefined;
  const isOfStart = /^file:/i.test(start) && url.startsWith(new URL('.', start).href);
  // Somebody else may have given the project this address.
  if (isOfStart && isNamedFile(userPlaces, fileURLToPath(start))) return undefined;
  return refuseUnnamedFile(session, fileURLToPath(url));
}
