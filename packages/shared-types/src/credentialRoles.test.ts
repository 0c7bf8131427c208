/*
 * Checks how a requested role is matched with a project's names and how one run's overrides
 * replace the roles in a plan. Both trim the role first and treat a blank one as none.
 */
import { expect, test } from 'vitest';
import { applyCredentialRoleOverrides, resolveCredentialRole } from './credentialRoles.ts';
import type { PlanStep } from './records/plans.ts';

test.each([
  [' admin ', { requested: 'admin', canonical: 'Admin', state: 'configured' }],
  ['buyer', { requested: 'buyer', canonical: null, state: 'not_configured' }],
  ['  ', { requested: null, canonical: null, state: 'not_configured' }],
  [7, { requested: null, canonical: null, state: 'not_configured' }],
])('the role %j', (requested, resolution) => {
  // A blank request ends before the catalog is searched, so it cannot match the empty name there.
  expect(resolveCredentialRole(requested, ['', 'Admin', 'viewer'])).toEqual(resolution);
});

const steps: PlanStep[] = [
  { type: 'setup', text: 'Log in', authRole: 'login', credentialRole: 'admin' },
  { type: 'verify', text: 'Signed in' },
];

test('one run can sign in with another account', () => {
  const plan = { title: 'Pay', steps };
  const changed = applyCredentialRoleOverrides(plan, [{ stepIndex: 0, credentialRole: ' viewer ' }]);
  expect(changed).toEqual({ title: 'Pay', steps: [{ ...steps[0], credentialRole: 'viewer' }, steps[1]] });
  // The steps are copied before they are changed, so the saved plan keeps its own role.
  expect(plan.steps[0]?.credentialRole).toBe('admin');
});

const viewer = (stepIndex: number) => ({ stepIndex, credentialRole: 'viewer' });
// The checks run in this order: index, duplicate, login step, blank role. Index 2 is just past the
// end of the two steps, and 1 is the verify step.
test.each([
  [[viewer(1.5)], 'Credential role override has invalid step index: 1.5'],
  [[viewer(-1)], 'Credential role override has invalid step index: -1'],
  [[viewer(2)], 'Credential role override has invalid step index: 2'],
  [[viewer(0), viewer(0)], 'Duplicate credential role override for step index 0'],
  [[viewer(1)], 'Credential role override must target a login step: 1'],
  [[{ stepIndex: 0, credentialRole: '   ' }], 'Credential role override must be non-empty: 0'],
])('%j is refused', (overrides, message) => {
  expect(() => applyCredentialRoleOverrides({ steps }, overrides)).toThrow(message);
});
