/*
 * Checks the notes an agent gets after a navigation, from plain addresses and without a browser.
 * Each case goes through computeNavigateMeta first, and its result is handed to the detector or to
 * one of the two formatters, so a change to the meta shows up in all groups.
 */
import { expect, test } from 'vitest';
import {
  computeNavigateMeta,
  detectPreviewRequiresAuth,
  formatCrossOriginNavigateNote,
  formatSamePageNavigateNote,
} from './navigateNotes.ts';

const visit = (requestedUrl: string, finalUrl: string, previousUrl?: string, redirectChain?: string[]) =>
  computeNavigateMeta({ requestedUrl, finalUrl, previousUrl, redirectChain });

// The patterns are anchored at the start of the path and need "/" or the end after the word:
// "/authors" fails on the "o" after "auth", "/docs/login" on its first part. "/login" on the app's
// own host is no finding.
test.each([
  ['https://preview.app/page', 'https://gate.example/login', String.raw`^\/log-?in(?=\/|$)`],
  ['https://preview.app/page', 'https://gate.example/OAuth2/authorize?x=1', String.raw`^\/oauth2?(?=\/|$)`],
  ['https://preview.app/page', 'https://gate.example/authors', undefined],
  ['https://preview.app/page', 'https://gate.example/docs/login', undefined],
  ['https://preview.app/page', 'https://preview.app/login', undefined],
  ['http://shop.example/login', 'https://www.shop.example/login', undefined],
  ['https://preview.app/page', 'chrome-error://chromewebdata/', undefined],
])('%s that ends at %s needs a sign-in: %s', (requested, final, pattern) => {
  // A missing finding is null, which "?." turns into undefined, so one column covers both
  // outcomes.
  expect(detectPreviewRequiresAuth(visit(requested, final))?.matchedPattern).toBe(pattern);
});

test('a redirect to another origin is told with its way, and a sign-in page with what to do', () => {
  const chain = ['https://a.example/', 'https://b.example/'];
  expect(
    formatCrossOriginNavigateNote(visit('https://a.example/', 'https://c.example/x', undefined, chain)),
  ).toBe(
    'navigate: requested https://a.example/, redirected cross-origin to https://c.example/x via https://a.example/ -> https://b.example/.',
  );
  expect(formatCrossOriginNavigateNote(visit('https://a.example/', 'https://c.example/sso'))).toContain(
    'via (direct). This destination looks like an authentication bridge',
  );
  expect(formatCrossOriginNavigateNote(visit('https://a.example/', 'https://a.example/login'))).toBeNull();
});

// A note needs the same origin and path, a query or hash before, and neither now. In the first row
// "/list/" and "/list" agree once the closing slash is cut.
test.each([
  ['https://a.example/list/', 'https://a.example/list?page=2', true],
  ['https://a.example/list', 'https://a.example/list#row-4', true],
  ['https://a.example/list?page=2', 'https://a.example/list?page=2', false],
  ['https://a.example/list', 'https://a.example/list', false],
  ['https://a.example/other', 'https://a.example/list?page=2', false],
  ['https://b.example/list', 'https://a.example/list?page=2', false],
  ['https://a.example/list', 'about:blank', false],
  ['https://a.example/list', undefined, false],
])('opening %s from %s drops the state of the page: %s', (requested, previous, dropped) => {
  expect(formatSamePageNavigateNote(visit(requested, requested, previous)) !== null).toBe(dropped);
});
