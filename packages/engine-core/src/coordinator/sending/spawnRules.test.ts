/*
 * Pins two rules about sending out agents: which calls count as the same work, and when a broad
 * request needs somebody to look around first. Both are plain functions, so no runtime is set up.
 */
import { expect, test } from 'vitest';
import { normalizeAreaIntent } from '../scoping/areaIntent.ts';
import { decidePreScopeDiscoveryForce, spawnKey } from './spawnRules.ts';

test('only the same task under the same conditions is a repetition', () => {
  const intent = (more = {}) => normalizeAreaIntent({ spawnArgs: { scope: ['/a', '/b'], ...more } });
  // These 660 shared characters put the difference at the very end: a key built from only the
  // start of a prompt would take the cart for the search.
  const preamble = 'Use the staging shop. '.repeat(30);
  const key = spawnKey(`${preamble}Test the cart.`, intent());
  expect(spawnKey(`${preamble} Test  the cart. `, intent({ scope: ['/b', '/a'] }))).toBe(key);
  expect(spawnKey(`${preamble}Test the search.`, intent())).not.toBe(key);
  expect(spawnKey(`${preamble}Test the cart.`, intent({ authMode: 'under_test' }))).not.toBe(key);
});

const newProject = {
  requestScope: 'broad',
  isDiscovery: false,
  scopeCheckpointPresented: false,
  initialUrl: 'https://shop.example/#top',
  appMapIsPopulated: false,
} as const;

// The first row changes nothing, so it also shows that `#top` does not count as a path. Every
// other row breaks one condition, and one is enough for false.
test.each([
  [{}, true],
  [{ requestScope: 'specific' as const }, false],
  [{ requestScope: undefined }, false],
  [{ initialUrl: 'https://shop.example/admin' }, false],
  [{ appMapIsPopulated: true }, false],
])('with %j somebody looks around before anything is tested: %s', (more, expected) => {
  expect(decidePreScopeDiscoveryForce({ ...newProject, ...more })).toBe(expected);
});
