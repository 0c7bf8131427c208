/*
 * Checks how an area's intent is put together from a plan and a spawn call, then corrected by
 * revealed facts and cut down to what the session can offer. The cases follow that order: the
 * record from normalizeAreaIntent is the input for the correcting and the cutting step. All of it
 * runs on plain objects, without a browser or a model.
 */
import type { RevealedFact, TestingEmailPolicy } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import {
  normalizeAreaIntent,
  reResolveAreaIntentFromFacts,
  resolveNavigableStartUrl,
  withoutMissingCapabilities,
} from './areaIntent.ts';

test('the plan decides before the call, and every decision names its source', () => {
  // An unknown capability name is filtered out, which leaves the plan's list empty, so the list of
  // the call decides instead.
  const plan = { authMode: 'precondition', requiredCapabilities: ['telepathy'] } as const;
  // The doubled name has to come out once, the blank scope entry has to vanish, and the logged-out
  // flag must lose to the plan's authMode.
  const spawnArgs = {
    tests_logged_out: true,
    isDiscovery: false,
    requiredCapabilities: { capabilities: ['sms_verification', 'sms_verification'] },
    scope: [' ', '/cart ', 'https://shop.example/cart'],
  };
  // No base address is passed on here, so '/cart' cannot be opened and the start falls to the next
  // entry, the full address. The surface kind is derived from 'precondition', hence its source is
  // the plan.
  expect(normalizeAreaIntent({ plan, spawnArgs })).toEqual({
    authMode: 'precondition',
    startState: 'default',
    isDiscovery: false,
    startUrl: 'https://shop.example/cart',
    scope: ['/cart', 'https://shop.example/cart'],
    requiredCapabilities: ['sms_verification'],
    allowExternalNavigation: false,
    authSurfaceKind: 'authenticated_area',
    provenance: {
      authMode: 'explicit_plan',
      startState: 'default',
      isDiscovery: 'spawn_arg',
      requiredCapabilities: 'spawn_arg',
      allowExternalNavigation: 'default',
      authSurfaceKind: 'explicit_plan',
    },
  });
  expect(normalizeAreaIntent({ spawnArgs: { tests_logged_out: true } })).toMatchObject({
    authMode: 'under_test',
    startState: 'logged_out',
    provenance: { authMode: 'spawn_flag', startState: 'derived_from_auth_mode' },
  });
});

// Only a leading slash makes a path: '' and 'cart' are passed over, and '/cart' replaces '/home'
// of the base. A base such as about:blank counts as none.
test.each([
  [['', 'cart', '/cart'], 'https://shop.example/home', 'https://shop.example/cart'],
  [['/cart'], 'about:blank', undefined],
  [['Settings'], 'https://shop.example', undefined],
])('a child starts from %j, seen from %s, at %s', (candidates, base, expected) => {
  expect(resolveNavigableStartUrl(candidates, base)).toBe(expected);
});

const fact = (kind: string, data: RevealedFact['data'], more = {}): RevealedFact => ({
  kind,
  data,
  provenance: 'runtime_observed',
  confidence: 'high',
  ...more,
});

test('what earlier children met corrects the intent, and what they only claim does not', () => {
  const base = normalizeAreaIntent({ spawnArgs: { requiredCapabilities: ['oauth_redirect'] } });
  const resolve = (...revealedFacts: RevealedFact[]) => reResolveAreaIntentFromFacts({ base, revealedFacts });
  const signedIn = { expectedStartState: 'logged_out', authSurfaceKind: 'login' };
  // Nothing here is news: the first fact is only claimed, the second is known already and the
  // third names no known capability. toBe asks for the same object, not an equal copy.
  expect(
    resolve(
      fact('wrong_start_state', signedIn, { provenance: 'child_claimed' }),
      fact('capability_required', { capability: 'oauth_redirect' }),
      fact('capability_required', { capability: 'telepathy' }),
    ),
  ).toBe(base);
  expect(
    resolve(
      fact('wrong_start_state', signedIn),
      fact('capability_required', { capability: 'email_verification' }),
    ),
  ).toMatchObject({
    authMode: 'under_test',
    startState: 'logged_out',
    authSurfaceKind: 'login',
    requiredCapabilities: ['oauth_redirect', 'email_verification'],
    provenance: { requiredCapabilities: 'runtime_revealed' },
  });
});

test('an area is tested without what the session lacks', () => {
  const intent = normalizeAreaIntent({
    spawnArgs: { requiredCapabilities: ['email_verification', 'oauth_redirect', 'sms_verification'] },
  });
  const poor = withoutMissingCapabilities(intent, {});
  expect(poor.intent.requiredCapabilities).toEqual(['oauth_redirect']);
  // The pattern also fixes the order: the walls in the order of the required capabilities, then
  // the address, then where to stop.
  expect(poor.instruction).toMatch(/inbox.*phone.*@example\.com.*stop and report/i);
  // Whoever has an address already is told no second one.
  const testingEmailPolicy = { enabled: true, canonicalEmail: 'qa@z.test' } as TestingEmailPolicy;
  expect(withoutMissingCapabilities(intent, { testingEmailPolicy }).instruction).not.toContain('@');

  const ownMail = { ...intent, identityPosture: 'user_provided_identity' as const };
  const { missing } = withoutMissingCapabilities(ownMail, {
    availableCapabilities: { capabilities: ['sms_verification'] },
  });
  // Each capability passes for its own reason: mail because users read their own, the text message
  // because the session lists it, and the outside sign-in because it is never held to be missing.
  expect(missing).toEqual([]);
});
