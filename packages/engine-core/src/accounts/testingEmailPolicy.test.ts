import type { SessionConfig } from '@zorvanta/shared-types';
import { afterEach, expect, test, vi } from 'vitest';
import {
  buildTestingEmailPromptSection,
  buildUserProvidedEmailPromptSection,
} from '../prompts/testingEmail.ts';
import {
  createTestingEmailPolicy,
  extractFirstEmail,
  getActiveTestEmail,
  getCanonicalTestingEmail,
  hasEmailVerificationCapability,
  issueTextUsesCanonicalTestingIdentity,
  isTestEmailMarker,
  isThirdPartyAuthOrigin,
  normalizeTestingEmailWrite,
  shouldBlockDiscoveryEmailWrite,
  shouldNormalizeTestingEmailWrite,
  shouldRejectFabricatedLoginIdentityIssue,
  stepTextSpecifiesWrittenEmail,
  tokenizeCanonicalTestingEmail,
} from './testingEmailPolicy.ts';

afterEach(() => {
  vi.unstubAllEnvs();
  vi.useRealTimers();
});

const policy = {
  enabled: true,
  canonicalEmail: 'qa+k1@inbox.test',
  inboxEmail: 'qa@inbox.test',
  canCheckInbox: true,
  source: 'environment',
} as const;
const config: Partial<SessionConfig> = {
  testingEmailPolicy: policy,
  loginCredentialIdentities: ['anna@shop.test'],
};
const ownAddress = { ...config, userProvidedTestEmail: ' Me@Home.test ' };

test('every policy gets an alias of its own, unless the environment chose one', () => {
  const create = (address: string) => createTestingEmailPolicy(address, 'session', { canCheckInbox: true });
  const first = create(' QA@Inbox.test ');
  expect(first?.inboxEmail).toBe('qa@inbox.test');
  expect(first?.canonicalEmail).toMatch(/^qa\+[a-z\d]+@inbox\.test$/);
  expect(create('qa@inbox.test')?.canonicalEmail).not.toBe(first?.canonicalEmail);
  expect(create('qa+fix@inbox.test')?.canonicalEmail).toBe('qa+fix@inbox.test');
  expect(create('inbox.test')).toBeNull();
});

test.each([
  ['the policy', config, 'qa+k1@inbox.test', 'qa+k1@inbox.test'],
  ['the user', ownAddress, 'me@home.test', 'qa+k1@inbox.test'],
  [
    'the policy when the user gave no address',
    { ...config, userProvidedTestEmail: 'none' },
    'qa+k1@inbox.test',
    'qa+k1@inbox.test',
  ],
  ['nobody: switched off', { testingEmailPolicy: { ...policy, enabled: false } }, null, null],
  ['nobody: no session', undefined, null, null],
])('the address to type comes from %s', (_, session, active, canonical) => {
  expect(getActiveTestEmail(session)).toBe(active);
  expect(getCanonicalTestingEmail(session)).toBe(canonical);
});

test('e-mail can be verified only where the inbox can be read', () => {
  const availableCapabilities = { capabilities: ['email_verification' as const] };
  expect(hasEmailVerificationCapability({ ...config, availableCapabilities })).toBe(true);
  expect(hasEmailVerificationCapability(config)).toBe(false);
  expect(hasEmailVerificationCapability({ availableCapabilities })).toBe(false);
});

const emailField = { config, text: 'jane@example.com', inputType: 'EMAIL', screen: 'Sign-up form' };
const usernameField = { config, label: 'Username', stepText: 'Create an account' };

test.each([
  ['an invented address', emailField, true],
  [
    'an invented address in a field known by the intent only',
    { ...emailField, inputType: 'text', intent: 'Enter e-mail' },
    true,
  ],
  ['an address as user name', { ...usernameField, text: 'jane@example.com' }, true],
  ['an address to search for', { ...emailField, label: 'Search', intent: 'Find the new account' }, false],
  ['an address to invite', { ...emailField, screen: 'Invite people', stepText: 'Test the sign-up' }, false],
  ['an address at the login', { ...emailField, screen: 'Log in' }, false],
  ['a user name', { ...usernameField, text: 'jane' }, false],
  ['an address in a field for anything', { config, text: 'jane@example.com', label: 'Notes' }, false],
  ['the marker', { config, text: ' {{ Unique-Email }} ', label: 'Notes' }, true],
  ['the marker as password', { config, text: '{{unique-email}}', label: 'Confirm Password' }, false],
  ['an address at another site', { ...emailField, isThirdPartyOrigin: true }, false],
  ['an address without any to put in its place', { ...emailField, config: {} }, false],
  ['the login of a stored account', { ...emailField, text: 'Anna@shop.test' }, false],
  ['an address the step spells out', { ...emailField, stepText: 'Enter "jane@example.com".' }, false],
  // Tests of what the form says about wrong input.
  ['a text that is no address', { ...emailField, text: 'jane@' }, false],
  ['an emptied field', { ...emailField, text: '' }, false],
])('%s is replaced: %s', (_, write, replaced) => {
  expect(shouldNormalizeTestingEmailWrite(write)).toBe(replaced);
});

test.each([
  ['Enter qa.{{ timestamp }}@shop.test in Email', 'QA.1700-x_y@shop.test', true],
  ['Enter {{unique}}{{timestamp}}@shop.test', 'abc17@shop.test', true],
  ['Enter qa.{{timestamp}}@shop.test', 'qa.@shop.test', false],
  ['Enter a.b@shop.test', 'aXb@shop.test', false],
  ['Enter jane@shop.test', 'jane@shop.test.org', false],
  ['Enter {{unique-email}}', 'jane@shop.test', false],
  [undefined, 'jane@shop.test', false],
])('the step "%s" asks for %s: %s', (stepText, written, asked) => {
  expect(stepTextSpecifiesWrittenEmail(stepText, written)).toBe(asked);
});

test.each([
  ['type_text_at', { text: 'TEST_EMAIL', label: 'Password' }, { text: 'me@home.test', label: 'Password' }],
  ['set_focused_input_value', { value: '{{unique-email}}' }, { value: 'me@home.test' }],
  ['mobile_type_text', { text: '{{unique-email}}' }, { text: 'me@home.test' }],
  ['type_text_at', { text: 'jane@example.com' }, { text: 'jane@example.com' }],
  ['navigate', { text: 'TEST_EMAIL' }, { text: 'TEST_EMAIL' }],
])('%s with %j types %j', (action, args, typed) => {
  expect(normalizeTestingEmailWrite(action, args, ownAddress)).toBe(args);
  expect(args).toEqual(typed);
  expect(normalizeTestingEmailWrite(action, { text: 'TEST_EMAIL' }, {})).toEqual({ text: 'TEST_EMAIL' });
});

// Discovery agents are given no testing address.
const discovery = { config: { isDiscoveryRun: true }, actionName: 'type_text_at' };

test.each([
  ['an address into an e-mail field', { ...discovery, text: 'jane@example.com', inputType: 'email' }, true],
  ['a name into an e-mail field', { ...discovery, text: 'admin', label: 'Email or phone' }, true],
  [
    'a value into a focused e-mail field',
    {
      ...discovery,
      actionName: 'set_focused_input_value',
      value: 'jane@example.com',
      intent: 'Fill the login',
    },
    true,
  ],
  [
    'a search',
    { ...discovery, text: 'shoes', label: 'Search', intent: 'Search before the email signup' },
    false,
  ],
  [
    'a stored credential',
    { ...discovery, actionName: 'type_project_credential_at', inputType: 'email' },
    false,
  ],
  [
    'an address outside discovery',
    { ...discovery, config, text: 'jane@example.com', inputType: 'email' },
    false,
  ],
])('discovery refuses %s: %s', (_, write, refused) => {
  expect(shouldBlockDiscoveryEmailWrite(write)).toBe(refused);
});

test.each([
  ['Enter QA+K1@inbox.test.', 'Enter {{unique-email}}.'],
  [
    'Enter {{ unique }}@inbox.test and {{timestamp}}@inbox.test',
    'Enter {{unique-email}} and {{unique-email}}',
  ],
  ['Enter qa+{{timestamp}}@inbox.test', 'Enter {{unique-email}}'],
  ['Enter {{timestamp}}@inbox.test.org', 'Enter {{timestamp}}@inbox.test.org'],
  ['Enter {{timestamp}}@other.test', 'Enter {{timestamp}}@other.test'],
  [undefined, undefined],
])('a saved plan turns "%s" into "%s"', (text, saved) => {
  expect(tokenizeCanonicalTestingEmail(text, config)).toBe(saved);
  expect(tokenizeCanonicalTestingEmail(text, {})).toBe(text);
});

test.each([
  ['Login with qa+other@inbox.test failed', true],
  ['Login with QA@Inbox.test failed', true],
  ['Login with maqa@inbox.test failed', false],
  ['Login with qa@inbox.test.org failed', false],
])('"%s" names the testing inbox: %s', (text, named) => {
  expect(issueTextUsesCanonicalTestingIdentity(text, config)).toBe(named);
});

test('an unknown account is no defect when the agent made the account up', () => {
  const issue = { text: 'Login with qa+k1@inbox.test says "Account not found"', config };
  expect(shouldRejectFabricatedLoginIdentityIssue(issue)).toBe(true);
  for (const change of [
    { text: 'Login with anna@shop.test says "Account not found"' },
    { text: 'Signing up as qa+k1@inbox.test shows an empty page' },
    { taskText: 'Sign in as qa@inbox.test' },
    { hasProvisionedLoginIdentity: true },
    { usedCanonicalEmailForAccountCreation: true },
    { config: ownAddress },
    { config: {} },
  ]) {
    expect(shouldRejectFabricatedLoginIdentityIssue({ ...issue, ...change }), JSON.stringify(change)).toBe(
      false,
    );
  }
  vi.stubEnv('ZORVANTA_CREDENTIAL_GUARD', '0');
  expect(shouldRejectFabricatedLoginIdentityIssue(issue)).toBe(false);
});

test('reads addresses and origins', () => {
  expect(extractFirstEmail('Write to <Anna.B+x@Mail.Shop.test>, or bob@shop.test')).toBe(
    'anna.b+x@mail.shop.test',
  );
  expect(extractFirstEmail('a'.repeat(200_000))).toBeNull();
  expect(isThirdPartyAuthOrigin('https://id.test/login', 'https://shop.test')).toBe(true);
  expect(isThirdPartyAuthOrigin('https://shop.test/login', 'https://shop.test')).toBe(false);
  expect(isThirdPartyAuthOrigin('https://id.test/login', undefined)).toBe(false);
});

test('the prompt offers a token that the runtime knows, and only tools that the agent has', () => {
  const explorer = buildTestingEmailPromptSection(policy);
  const runner =
    buildTestingEmailPromptSection(policy, { reader: 'runner' }) +
    buildUserProvidedEmailPromptSection('me@home.test', { reader: 'runner' });
  expect(isTestEmailMarker(/type "([^"]+)"/.exec(explorer)?.[1])).toBe(true);
  expect(explorer).not.toMatch(/run_complete|propose_update/);
  expect(runner).not.toMatch(/assistant_v2_report|draftTestCase|ask_user/);
  expect(buildTestingEmailPromptSection({ ...policy, canCheckInbox: false })).not.toContain('check_email');
  vi.stubEnv('ZORVANTA_CREDENTIAL_GUARD', '0');
  expect(buildTestingEmailPromptSection(policy)).not.toContain('Sign in with it only');
  expect(buildTestingEmailPromptSection({ ...policy, enabled: false })).toBe('');
});
