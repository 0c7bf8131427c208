/*
 * Checks when `acceptNamedHost` counts a host that the user has named among the app's own origins.
 * Each row runs on a bare session with fresh sets, so no row can affect another.
 */
import { expect, test } from 'vitest';
import type { BrowserSession } from '../sessions/session.ts';
import { acceptNamedHost } from './boundary.ts';

test.each<[string, string | undefined, boolean, string[]?]>([
  ['https://admin.kite.com', undefined, true],
  // It stands in some saved plan.
  ['https://www.kite.com', undefined, false, []],
  // The user wants the test elsewhere this time.
  ['https://www.kite.com', 'https://www.kite.com/shop', false],
  ['https://www.kite.com', 'https://kite.com', false],
  ['https://staging.kite.com', undefined, false],
])(
  '%s, which the user has named, belongs to the test of beta.kite.com in place of %s: %s',
  (url, replacedUrl, isOwn, hostsAskedFor = [new URL(url).host]) => {
    const route = { ownOrigins: new Set<string>(), canonicalOrigins: new Set<string>() };
    // The saved-plan row has the host in `hosts` but an empty `hostsAskedFor`, which shows that
    // the first list alone is not enough.
    const userPlaces = { hosts: [new URL(url).host], hostsAskedFor, files: [] };
    const config = {
      ...{ initialUrl: 'https://beta.kite.com', hasProvisionedLoginIdentity: true },
      ...{ replacedUrl, userPlaces },
    };
    acceptNamedHost({ config, route } as unknown as BrowserSession, `${url}/orders`);
    expect(route.ownOrigins.has(url)).toBe(isOwn);
  },
);
