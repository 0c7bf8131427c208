/*
 * Pins down how a destination is judged against the app under test, from the address to the final
 * action. The host cases come first because the later verdicts compare registrable domains. The
 * assessment is then turned into an action, with or without a judge, and the last groups cover
 * outside sign-ins and counterparts in another environment.
 */
import { expect, test } from 'vitest';
import {
  applyExternalLoginNecessity,
  assessNavigationBoundary,
  decideBoundaryAction,
  isCounterpart,
  recoveryLandedOnExternalLogin,
  registrableDomain,
  returnsToApp,
} from './navigationBoundary.ts';

test.each([
  ['www.acme.com', 'acme.com'],
  ['a.b.acme.co.uk', 'acme.co.uk'],
  ['my-app.vercel.app', 'my-app.vercel.app'],
  ['www.my-app-uc.a.run.app', 'my-app-uc.a.run.app'],
  ['www.lamps.wordpress.com', 'lamps.wordpress.com'],
  ['shop.eu-west-1.elasticbeanstalk.com', 'shop.eu-west-1.elasticbeanstalk.com'],
  ['shop-12.eu-west-1.elb.amazonaws.com', 'shop-12.eu-west-1.elb.amazonaws.com'],
  ['shop.s3-website-eu-west-1.amazonaws.com', 'shop.s3-website-eu-west-1.amazonaws.com'],
  ['shop.kind-1a.westeurope.azurecontainerapps.io', 'kind-1a.westeurope.azurecontainerapps.io'],
  ['localhost', 'localhost'],
  ['10.0.0.12', '10.0.0.12'],
  ['', ''],
])('%s belongs to %s', (host, domain) => {
  expect(registrableDomain(host)).toBe(domain);
});

/**
 * Decoded, the return address lies on staging.acme.com, which is what opens auth.acme.com to an
 * app on staging.
 */
const OAUTH = '/authorize?client_id=1&redirect_uri=https%3A%2F%2Fstaging.acme.com%2Fback';

// The order of the checks decides: same host, then domain, then environment words, then sign-in.
// "acme.com/login" is closed from staging because the words differ ("staging" against none) and
// its address names no way back.
test.each([
  // From an app without a mark of its environment.
  ['https://acme.com', 'https://www.acme.com/shop', 'same_environment'],
  ['http://localhost:3000', 'http://localhost:4000/', 'same_environment'],
  ['https://acme.com', 'about:blank', 'no_website'],
  ['https://acme.com', 'blob:https://acme.com/1', 'same_environment'],
  ['https://acme.com', 'blob:https://ads.example/1', 'other_site'],
  ['https://acme.com', 'https://app.acme.com/', 'same_product_ambiguous'],
  ['https://acme.com', 'https://app.acme.com/login', 'product_sign_in'],
  ['https://acme.com', 'https://mein.acme.com/de/anmelden', 'product_sign_in'],
  ['https://acme.com', 'https://staging.acme.com/', 'other_environment'],
  ['https://acme.com', 'https://acme.org/', 'other_site'],
  ['https://acme.com', 'file:///etc/hosts', 'other_site'],
  ['file:///home/me/app/index.html', 'file:///home/me/app/next.html', 'same_environment'],
  // From staging the way to production must stay closed, its sign-in page included.
  ['https://staging.acme.com', 'https://acme.com/login', 'other_environment'],
  ['https://staging.acme.com', 'https://app.staging.acme.com/', 'same_product_ambiguous'],
  ['https://staging.acme.com', `https://auth.acme.com${OAUTH}`, 'outside_sign_in'],
  ['https://one.vercel.app', 'https://two.vercel.app/', 'other_site'],
])('from %s to %s is %s', (app, destUrl, kind) => {
  expect(assessNavigationBoundary({ destUrl, appUrls: [app] }).kind).toBe(kind);
});

test('an outside page is open to tasks that may go outside, and its sign-in to projects with an account', () => {
  const outside = (path: string, more: object) =>
    assessNavigationBoundary({
      destUrl: `https://keys.example${path}`,
      appUrls: ['https://acme.com'],
      ...more,
    });
  expect(outside('/', { allowExternalNavigation: true }).leaning).toBe('allow');
  // "/login2/" and "/b4/signon/" guard the optional "2", the "on" spelling and a sign-in below the
  // first part of the path.
  for (const path of ['/login', '/login2/', '/b4/signon/'])
    expect(outside(path, { hasLoginIdentity: true }).leaning, path).toBe('allow');
  expect(outside('/pricing', { hasLoginIdentity: true }).leaning).toBe('contain');
});

// Both thresholds are inclusive, 0.8 to allow and 0.55 to contain. Whatever falls short is
// escalated, and so is "uncertain" at full confidence.
test.each([
  [undefined, 'contain'],
  [{ relation: 'same_environment', confidence: 0.8 }, 'allow'],
  [{ relation: 'same_environment', confidence: 0.79 }, 'escalate'],
  [{ relation: 'different_environment', confidence: 0.55 }, 'contain'],
  [{ relation: 'different_environment', confidence: 0.5 }, 'escalate'],
  [{ relation: 'uncertain', confidence: 1 }, 'escalate'],
] as const)('an ambiguous host, judged as %o: %s', (verdict, action) => {
  const ambiguous = { kind: 'same_product_ambiguous', leaning: 'contain' } as const;
  expect(decideBoundaryAction(ambiguous, verdict && { ...verdict, reason: '' }).action).toBe(action);
});

// The second row is encoded twice: the first pass bares "redirect_uri=https%3A%2F%2Facme.com", the
// second its host. The last row holds a broken escape, on which decodeURIComponent would throw.
test.each([
  ['?redirect_uri=https%3A%2F%2Fapp.acme.com%2Fback', true],
  ['?return_to=%2Foauth%3Fredirect_uri%3Dhttps%253A%252F%252Facme.com', true],
  ['?SAMLRequest=fZ', true],
  // A "share this page" link names the app as well.
  ['?u=https%3A%2F%2Facme.com', false],
  ['?redirect_uri=https%3A%2F%2Fkeys.example%2Fback', false],
  ['?broken=%E0%A4%A', false],
])('a sign-in with %s comes back to the app: %s', (query, returns) => {
  const signIn = new URL(`https://keys.example/login${query}`);
  expect(returnsToApp(signIn, [new URL('https://acme.com')])).toBe(returns);
});

// NaN fails every comparison, so the code asks for "not at least 0.8" and ends the run; "below
// 0.8" would let it recover.
test.each([
  [undefined, 'terminal', 'necessity_unjudged'],
  [{ necessity: 'required', confidence: 1 }, 'terminal', 'task_required_login'],
  [{ necessity: 'uncertain', confidence: 1 }, 'terminal', 'necessity_uncertain'],
  [{ necessity: 'incidental', confidence: 0.7 }, 'terminal', 'necessity_low_confidence'],
  [{ necessity: 'incidental', confidence: Number.NaN }, 'terminal', 'necessity_low_confidence'],
  [{ necessity: 'incidental', confidence: 0.8 }, 'recover', 'in passing'],
] as const)('an outside login judged as %o is %s (%s)', (verdict, action, reason) => {
  const decision = applyExternalLoginNecessity(
    { action: 'recover', reason: 'in passing' },
    verdict && { ...verdict, reason: '' },
  );
  // toMatchObject passes over the necessity that most of these decisions carry along.
  expect(decision).toMatchObject({ action, reason });
});

test('a return that ends at the next outside login has not helped', () => {
  const appOrigin = 'https://acme.com';
  expect(recoveryLandedOnExternalLogin({ landedUrl: 'https://keys.example/login', appOrigin })).toBe(true);
  expect(recoveryLandedOnExternalLogin({ landedUrl: 'https://acme.com/login', appOrigin })).toBe(false);
  // A blank page is no web address and so no sign-in, even though it lies outside the app.
  expect(recoveryLandedOnExternalLogin({ landedUrl: 'about:blank', appOrigin })).toBe(false);
});

// Both halves must hold: equal service words and different environment words. "pr-88.preview"
// leaves no service word, just as "kite.com" does, while "docs" remains and differs.
test.each([
  ['staging.kite.com', 'www.kite.com', true],
  ['pr-88.preview.kite.com', 'kite.com', true],
  ['app.staging.kite.com', 'app.kite.com', true],
  // The same everywhere, and no page of it lies on staging.
  ['staging.kite.com', 'docs.kite.com', false],
  ['www.kite.com', 'kite.com', false],
  ['staging.kite.com', 'www.rival.com', false],
])('what %s links to on %s lies there as well: %s', (app, dest, isThere) =>
  expect(isCounterpart(`https://${app}`, `https://${dest}/prices`)).toBe(isThere),
);
