/*
 * Checks when a stored credential or login replaces the one that an agent asked for, and when a
 * report of a failed sign-in is held back for one more try. The tables vary one situation at a
 * time, and undefined as the expected value means that the agent's choice or report stands. Small
 * action objects, with and without a refused request, feed both the check for a refusal and the
 * decision that builds on it. The last test joins the two sides: a second password of the same
 * account may be typed unreplaced, and is offered before the report passes.
 */
import { expect, test } from 'vitest';
import { testHostileTexts } from '../reading/hostileText.fixture.ts';
import {
  computeCredentialBindingOverride,
  computeCredentialLoginBindingOverride,
  evidenceShowsAdjacentAuthFailure,
  shouldDeflectAuthFailureReport,
} from './credentialBinding.ts';

/**
 * One stored credential is itself called "password". Asking for that name still counts as generic,
 * so the first row below is bound to the account in the step's text.
 */
const names = ['finance-approver', 'ops-admin', 'password', 'buyer'];

// A role in its own field beats the text: "Seller" matches no stored name, so nothing is bound
// although the text names buyer. With a role, the comparison is exact, so "Buyer" becomes "buyer"
// and a missing name is filled in. Without one, only a generic name is replaced, and only if the
// text points to a single account. "Buyer_TOTP" is left alone before the role counts, since it
// asks for a second factor.
test.each<[stepText: string, role: string | null, requested: string | undefined, bound: string | undefined]>([
  ['Log in as finance-approver', null, 'password', 'finance-approver'],
  ['Log in as finance-approver', null, 'Finance-Approver', undefined],
  ['Log in as finance-approver', null, 'ops-admin', undefined],
  ['Log in as finance-approver', null, undefined, undefined],
  ['Let finance-approver invite ops-admin', null, 'password', undefined],
  ['Log in', 'Buyer', 'Buyer', 'buyer'],
  ['Log in', 'Buyer', undefined, 'buyer'],
  ['Log in', 'Buyer', 'buyer', undefined],
  ['Log in as buyer', 'Seller', 'password', undefined],
  ['Log in', 'Buyer', 'Buyer_TOTP', undefined],
])('"%s" for %s: "%s" becomes %s', (stepText, credentialRole, requestedName, bound) => {
  const fill = { stepText, credentialRole, accounts: names.map(name => ({ name })), requestedName };
  expect(computeCredentialBindingOverride(fill)?.boundName).toBe(bound);
});

/**
 * "Key" has no login, so it drops out before roles and texts are matched: it can neither be
 * replaced nor supply a login.
 */
const credentials = [
  { name: 'Buyer', login: 'ann@shop.test' },
  { name: 'Admin', login: 'root' },
  { name: 'Key' },
];

test.each<[requestedText: string, inputRole: unknown, bound: string | undefined]>([
  ['root', undefined, 'ann@shop.test'],
  ['buyer', 'credential_identifier', 'ann@shop.test'],
  ['ANN@shop.test', 'other', undefined],
  ['root', 'user_supplied_payload', undefined],
  ['lamp', undefined, undefined],
  ['Key', undefined, undefined],
])('on the sign-in of the buyer "%s" (%s) becomes %s', (requestedText, inputRole, bound) => {
  const fill = { credentialRole: 'buyer', credentials, requestedText, inputRole };
  expect(computeCredentialLoginBindingOverride(fill)?.boundText).toBe(bound);
  expect(computeCredentialLoginBindingOverride({ ...fill, credentialRole: 'Key' })).toBeUndefined();
});

const click = { toolName: 'click_at' };
const fill = { toolName: 'type_project_credential_at' };
const refused = (status: number) => ({
  ...click,
  events: { recentWrites: [{ method: 'POST', url: '/login', status, durationMs: 1 }] },
});

// The window counts the fill itself and the three actions after it. With the fill at index 0, a
// 401 at index 3 counts and one at index 4 does not. In the first row the spread order keeps the
// 403 but turns the action into the fill.
test.each([
  [true, [{ ...refused(403), ...fill }]],
  [true, [fill, click, click, refused(401)]],
  [false, [fill, click, click, click, refused(401)]],
  [false, [refused(401), fill]],
  [false, [fill, refused(500)]],
  [false, [refused(401)]],
])('a sign-in was refused: %s, after %j', (wasRefused, actions) => {
  expect(evidenceShowsAdjacentAuthFailure(actions)).toBe(wasRefused);
});

// Each row overrides one field of a report that would be held back. Without a step's account the
// last filled one, Admin, takes its place, and that has been tried already. "buyer " with its
// blank still counts as Buyer, because tried names are compared by key.
test.each<[string, Partial<Parameters<typeof shouldDeflectAuthFailureReport>[0]>, isHeldBack: boolean]>([
  ['another account was refused', {}, true],
  ['its own account was refused', { lastFilledCredentialName: 'buyer ' }, false],
  ['its own account was tried before', { triedCredentialNames: ['buyer', 'admin'] }, false],
  ['it names no account', { stepReferencedCredential: null }, false],
  ['a report was held back before', { deflectionsIssued: 1 }, false],
  ['nobody was refused', { evidenceActions: [fill, click] }, false],
])('a report of a broken sign-in when %s', (_, rest, isHeldBack) => {
  const decision = shouldDeflectAuthFailureReport({
    evidenceActions: [fill, refused(401)],
    stepReferencedCredential: 'Buyer',
    lastFilledCredentialName: 'Admin',
    triedCredentialNames: new Set(['admin']),
    deflectionsIssued: 0,
    ...rest,
  });
  expect(decision).toEqual(isHeldBack ? { credentialName: 'Buyer' } : undefined);
});

test('an account whose password a test has changed is tried with the new one before its sign-in counts as broken', () => {
  // The "(2)" of the second entry follows Buyer's login, not its name, which makes it another
  // password of Buyer. The last entry looks alike but has a login of its own.
  const accounts = [
    { name: 'Buyer', login: 'ann@shop.test' },
    { name: 'ann@shop.test (2)' },
    // Of somebody who signs in as "buyer"
    { name: 'Buyer (2)' },
    { name: 'ann@shop.test (3)', login: 'bob' },
  ];
  const report = {
    evidenceActions: [fill, refused(401)],
    stepReferencedCredential: 'Buyer',
    lastFilledCredentialName: 'Buyer',
    triedCredentialNames: ['Buyer'],
    accounts,
    deflectionsIssued: 0,
  };
  expect(shouldDeflectAuthFailureReport(report)).toEqual({ credentialName: 'ann@shop.test (2)' });
  // Who signed in with it a step ago, or has just set it, has found a defect.
  expect(shouldDeflectAuthFailureReport({ ...report, isKnownToWork: true })).toBeUndefined();
  const unnamed = { ...report, stepReferencedCredential: null };
  expect(shouldDeflectAuthFailureReport(unnamed)).toEqual({ credentialName: 'ann@shop.test (2)' });
  // Since the plan was made, the passwords may have changed places.
  const ofOther = {
    stepReferencedCredential: 'ann@shop.test (2)',
    triedCredentialNames: ['ann@shop.test (2)'],
  };
  // The last filled name has to change too. If it stayed "Buyer", both passwords would count as
  // tried and nothing would be left to offer.
  const latest = { lastFilledCredentialName: 'ann@shop.test (2)' };
  expect(shouldDeflectAuthFailureReport({ ...report, ...ofOther, ...latest })).toEqual({
    credentialName: 'Buyer',
  });
  // Either password of the account satisfies a step that names the other, so the override must not
  // swap back the one that a held-back report has just suggested.
  const other = { stepText: 'Log in', credentialRole: 'ann@shop.test (2)', accounts };
  expect(computeCredentialBindingOverride({ ...other, requestedName: 'Buyer' })).toBeUndefined();
  const step = { stepText: 'Log in', credentialRole: 'Buyer', accounts };
  expect(computeCredentialBindingOverride({ ...step, requestedName: 'ann@shop.test (2)' })).toBeUndefined();
});

testHostileTexts({
  computeCredentialBindingOverride: text =>
    computeCredentialBindingOverride({
      ...{ stepText: text, credentialRole: null, accounts: [], requestedName: 'password' },
    }),
  // The role has to resolve to an account with a login, or the function would return before it
  // compares the text with anything.
  computeCredentialLoginBindingOverride: text =>
    computeCredentialLoginBindingOverride({ credentialRole: 'Buyer', credentials, requestedText: text }),
});
