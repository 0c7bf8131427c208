import { expect, test } from 'vitest';
import type { BrowserSession } from '../sessions/session.ts';
import { acceptNamedHost } from './boundary.ts';

test.each([
  ['https://admin.kite.com', undefined, true],
  // The user wants the test elsewhere this time.
  ['https://www.kite.com', 'https://www.kite.com/shop', false],
  ['https://www.kite.com', 'https://kite.com', false],
  ['https://staging.kite.com', undefined, false],
])(
  '%s, which the user has named, belongs to the test of beta.kite.com in place of %s: %s',
  (url, replacedUrl, isOwn) => {
    const route = { ownOrigins: new Set<string>(), canonicalOrigins: new Set<string>() };
    const userPlaces = { hosts: [new URL(url).host], files: [] };
    const config = {
      ...{ initialUrl: 'https://beta.kite.com', hasProvisionedLoginIdentity: true },
      ...{ replacedUrl, userPlaces },
    };
    acceptNamedHost({ config, route } as unknown as BrowserSession, `${url}/orders`);
    expect(route.ownOrigins.has(url)).toBe(isOwn);
  },
);
