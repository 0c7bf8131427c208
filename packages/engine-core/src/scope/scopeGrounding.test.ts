import { expect, test } from 'vitest';
import { decideSpawnScopeGrounding, partitionSurfacesByGrounding } from './scopeGrounding.ts';

const places = {
  observedUrls: new Set(['https://app.example/pricing/plans?from=home', 'https://app.example/']),
  seedUrls: ['https://app.example/beta'],
  baseUrl: 'https://app.example/start',
};

test.each([
  [['/pricing'], []],
  [
    ['/pricing/annual', '/about'],
    ['/pricing/annual', '/about'],
  ],
  [['https://app.example/pricing/plans/#top'], []],
  [['/', '/beta', 'Settings', 'https://other.example/x', ' '], []],
  [['/price'], ['/price']],
])('of the scope %j nobody has seen %j', (scope, ungrounded) => {
  const bounced = new Set<string>();
  const decision = decideSpawnScopeGrounding({ ...places, scope, bouncedSignatures: bounced });
  if (decision.kind === 'ok') return expect(ungrounded).toEqual([]);
  expect(decision).toMatchObject({ kind: 'bounce', ungrounded });
  bounced.add(decision.signature);
  const insisted = { ...places, scope: scope.toReversed(), bouncedSignatures: bounced };
  expect(decideSpawnScopeGrounding(insisted).kind).toBe('fail_open');
});

test('without any visited page nothing is held against the scope', () => {
  const blind = { ...places, observedUrls: new Set<string>(), bouncedSignatures: new Set<string>() };
  expect(decideSpawnScopeGrounding({ ...blind, scope: ['/about'] })).toEqual({ kind: 'ok' });
});

test('only surfaces with a made-up address are left out', () => {
  const surfaces = [{ name: 'Cart' }, { url: 'https://app.example/pricing' }, { url: '/about' }];
  expect(partitionSurfacesByGrounding({ ...places, surfaces })).toEqual({
    grounded: surfaces.slice(0, 2),
    ungrounded: surfaces.slice(2),
  });
});
