import type { AuthCheck } from '@zorvanta/shared-types';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';
import { startTestApp } from '../activity/app.fixture.ts';

const stand = openAgentBrowser();
const { act, sessionId } = stand.openSession();
let app: Awaited<ReturnType<typeof startTestApp>>;
beforeAll(async () => {
  app = await startTestApp({
    '/orders': '<h1>Your orders</h1><button>Log out</button>',
    '/basket': '<h1>Winkel</h1><label>Wachtwoord <input type=password></label>',
    '/settings': '<h1>Your account</h1><div hidden><input type=password></div>',
    '/products': '<h1>Lamps</h1><a href=#>Sign in / Register</a>',
    '/produits': '<h1>Lampes</h1><button>Menu</button><ul hidden><li><a href=#>Se connecter</a></ul>',
    '/welcome': '<h1>Lamps</h1><a href=#>Log out</a> <a href=#>Get in touch</a> <a href=#>Facebook</a>',
    '/konto':
      '<h1>Konto</h1><div hidden><a href=#>Abmelden</a><button>Login</button></div><button>Anmelden</button> zum Newsletter',
    '/security':
      '<h1>Settings</h1><a href=#>Login & security</a> <a href=#>SSO</a> <a href=#>Login history</a>',
    '/password': '<h1>New password</h1><input type=password><button>Log out</button>',
    '/late': '<h1>Shop</h1><script>setTimeout(() => document.body.append("Log in"), 1000)</script>',
    '/other-case': '<h1>Shop</h1><a href=#>Log In</a>',
    '/empty': '<title>Shop</title>',
    '/failed': '<h1>502</h1>Something went wrong',
  });
});
afterAll(() => app.close());

const absent: AuthCheck = { kind: 'textAbsent', text: 'Log in' };
const visible: AuthCheck = { kind: 'textVisible', text: 'Log out' };

test.each<[path: string, AuthCheck, isSignedIn: boolean]>([
  ['/orders', absent, true],
  ['/orders', visible, true],
  ['/orders', { kind: 'urlMatches', pattern: '/orders$' }, true],
  ['/orders', { kind: 'urlMatches' }, false],
  ['/basket', { kind: 'urlMatches', pattern: '/basket$' }, false],
  ['/basket', absent, false],
  ['/settings', { kind: 'urlMatches', pattern: '/settings$' }, true],
  ['/products', { kind: 'urlMatches', pattern: '/products$' }, false],
  ['/produits', { kind: 'urlMatches', pattern: '/produits$' }, false],
  ['/welcome', { kind: 'urlMatches', pattern: '/welcome$' }, true],
  ['/konto', { kind: 'urlMatches', pattern: '/konto$' }, true],
  ['/security', { kind: 'urlMatches', pattern: '/security$' }, true],
  ['/password', visible, true],
  ['/late', absent, false],
  ['/other-case', absent, false],
  ['/empty', absent, false],
  ['/failed', absent, false],
])('on %s, %j says signed in: %s', async (path, check, isSignedIn) => {
  await act('navigate', { url: app.url + path });
  expect(await stand.service.checkAuthState(sessionId, check)).toBe(isSignedIn);
});

test('a page that does not answer says nothing', async () => {
  await act('navigate', { url: `${app.url}/orders` });
  await stand.service.evaluate(sessionId, 'void setTimeout(() => { for (;;); })');
  expect(await stand.service.checkAuthState(sessionId, absent)).toBe(false);
});
