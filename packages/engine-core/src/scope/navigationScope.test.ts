import { expect, test } from 'vitest';
import {
  broadenScopeForCapability,
  broadenScopeForSignup,
  broadenScopeToOrigin,
  decideScopedNavigation,
  extractHttpUrls,
  isValidDiscoveryUrl,
  type ScopedNavigationRequest,
} from './navigationScope.ts';

const scope = ['https://shop.test/app', '/help/'];

test.each<[string, string, Partial<ScopedNavigationRequest>?]>([
  ['https://shop.test/app', 'scope_match'],
  ['https://shop.test/app/settings?tab=2#top', 'scope_match'],
  ['https://www.shop.test/app/', 'scope_match'],
  ['/help/faq', 'scope_match'],
  ['https://shop.test/apple', 'outside_scope'],
  ['../next', 'outside_scope'],
  ['http://shop.test/app', 'outside_scope'],
  ['https://shop.test:8443/app', 'outside_scope'],
  ['https://shop.test.evil.test/app', 'outside_scope'],
  ['http://shop.test/app', 'scope_match', { httpsCertFallbackHost: 'shop.test' }],
  ['http://other.test/app', 'outside_scope', { httpsCertFallbackHost: 'other.test' }],

  ['https://shop.test/blog', 'same_origin_link', { pageAuthoredTarget: true, sameOriginLinksAllowed: true }],
  ['https://shop.test/blog', 'outside_scope', { pageAuthoredTarget: true, sameOriginLinksAllowed: false }],
  ['https://shop.test/blog', 'outside_scope', { sameOriginLinksAllowed: true }],
  ['https://blog.test/', 'outside_scope', { pageAuthoredTarget: true, sameOriginLinksAllowed: true }],

  ['https://id.shop.test/auth/callback', 'auth_surface_exception'],
  ['https://id.shop.test/?a=1&mode=signup', 'auth_surface_exception'],
  ['https://id.shop.test/users/sign_in', 'outside_scope'],
  ['https://id.shop.test/accounts/new', 'outside_scope'],
  ['https://id.shop.test/?tab=login', 'outside_scope'],
  ['https://login.example/login', 'outside_scope'],
  ['http://10.9.0.1/login', 'outside_scope', { scope: ['http://192.168.0.1/'] }],

  ['https://else.test/', 'external_validation_exception', { allowExternalNavigation: true }],
  ['https://else.test/', 'no_scope', { allowExternalNavigation: true, scope: [] }],
  [
    'https://else.test/',
    'no_scope',
    { scope: ['Home screen', 'shop.test', 'ftp://shop.test/', ' ', 'https://'] },
  ],
  ['https://else.test/', 'no_scope', { scope: ['/app'], currentUrl: 'about:blank' }],
  ['https://else.test/', 'outside_scope', { currentUrl: '' }],
  ['mailto:help@shop.test', 'non_http_target'],
  ['next', 'non_http_target', { currentUrl: 'about:blank' }],
])('the way to %s ends with "%s" (%j)', (targetUrl, reason, more) => {
  const request = { targetUrl, currentUrl: 'https://shop.test/app/cart', scope, ...more };
  const decision = decideScopedNavigation(request);
  expect(decision.reason).toBe(reason);
  expect(decision.allowed).toBe(reason !== 'outside_scope');
});

test('the entry that allowed a target is named as it was written', () => {
  const request = { currentUrl: 'https://shop.test/', scope: ['https://else.test', ' /help '] };
  expect(decideScopedNavigation({ ...request, targetUrl: '/help' }).matchedScope).toBe('/help');
});

test('a scope is widened to the whole origin only for flows that need it', () => {
  const url = 'https://shop.test:8443/join?ref=1';
  const whole = ['https://shop.test:8443/'];
  expect(broadenScopeToOrigin(url, scope)).toEqual(whole);
  expect(broadenScopeToOrigin('Login screen', scope)).toBe(scope);
  expect(broadenScopeToOrigin('http://[', scope)).toBe(scope);
  expect(broadenScopeForSignup({ area: 'Sign up', url }, scope)).toEqual(whole);
  expect(broadenScopeForSignup({ area: 'Cart', url }, scope)).toBe(scope);
  expect(broadenScopeForCapability('email_verification', url, scope)).toEqual(whole);
  expect(broadenScopeForCapability('sms_verification', url, scope)).toBe(scope);
});

test.each([
  ['http://localhost:3000/x', true],
  ['http://127.0.0.1', true],
  ['http://[::1]:8080', true],
  ['https://bücher.example', true],
  ['https://intranet', false],
  ['https://shop.test.', false],
  ['https://магазин.рф', true],
  ['https://shop.123', false],
  ['ftp://shop.test', false],
  ['shop.test', false],
  ['file:///tmp/a.html', false],
])('whether %s can be explored: %s', (url, isValid) => {
  expect(isValidDiscoveryUrl(url, { allowLocalFileUrls: false })).toBe(isValid);
});

test('local files can be explored where the browser runs on the user’s machine', () => {
  expect(isValidDiscoveryUrl('file:///tmp/a.html', { allowLocalFileUrls: true })).toBe(true);
});

test.each<[string, string[]]>([
  [
    'Try (HTTP://a.test/x?y=1,2). Or <https://b.test/> "https://c.test/d"! Not ftp://e.test or f.test.',
    ['HTTP://a.test/x?y=1,2', 'https://b.test/', 'https://c.test/d'],
  ],
  [
    'Öffne „https://shop.test/cart“, dann «https://shop.test/käse»',
    ['https://shop.test/cart', 'https://shop.test/käse'],
  ],
  [
    'https://shop.test/cartを試して。「https://shop.test」も',
    ['https://shop.test/cart', 'https://shop.test'],
  ],
  [
    'https://日本語.jpを見て, https://магазин.рф/корзина',
    ['https://日本語.jp', 'https://магазин.рф/корзина'],
  ],
  [
    'at render (http://shop.test:3000/app.js:88:21), seen at http://shop.test:3000/cart',
    ['http://shop.test:3000/cart'],
  ],
  [
    'https://anna:hunter2@a.test/x, http://anna:[project credential "anna b"]@b.test and https://c.test/@anna',
    ['https://a.test/x', 'http://b.test', 'https://c.test/@anna'],
  ],
])('addresses are found without what stands around them: %s', (text, urls) => {
  expect(extractHttpUrls(text)).toEqual(urls);
});
