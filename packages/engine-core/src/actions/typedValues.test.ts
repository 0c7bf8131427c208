/*
 * Checks what TypedValues keeps of an agent's writes, how it names their source in the response,
 * and whom it takes to be signed in after a password. Writes go through capture, while passwords
 * are reported by noteCredentialTyped, which relies on the login captured before it.
 */
import type { SessionConfig } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import type { ToolResponse } from '../contracts/loop.ts';
import { TypedValues } from './typedValues.ts';

const CONFIG = { loginCredentialIdentities: ['ann@shop.test'] } as SessionConfig;

/**
 * Without values of its own, each call starts from an empty memory; pass the same one to build up
 * a history. The response comes back because the capture writes the source into it.
 */
function capture(args: Record<string, unknown>, response: ToolResponse = {}, values = new TypedValues()) {
  const call = { name: 'type_text_at', args, toolCallId: 'call-1' };
  values.captureVerbatimTypedValue(call, response, CONFIG);
  return { values, response };
}

// Each row gives one reason to drop a write. The misspelt label counts as such because the
// response names neither an input type nor a field.
test.each<[string, Record<string, unknown>, ToolResponse]>([
  ['into a password field', { text: 'hunter2' }, { inputType: 'PASSWORD' }],
  ['of a key', { text: 'ghp_0123456789abcdefghij' }, {}],
  ['of a code that is new every time', { text: '123456', fieldPurpose: 'verification_code' }, {}],
  ['that the page refused', { text: 'mug' }, { valueMismatch: true }],
  ['that failed', { text: 'mug' }, { status: 'ok', error: 'No field' }],
  ['that found no field', { text: 'mug', label: 'Serch' }, { status: 'ok', note: 'No text field' }],
  ['of nothing', { text: ' ' }, {}],
])('a write %s is not kept', (_, args, response) => {
  const { values } = capture(args, response);
  expect([values.getCapturedTypedInputs(), response.verbatimInputSource]).toEqual([[], undefined]);
});

// A stored login outranks the declared role, and an unknown role becomes "other". The field is
// named by what the page reports, then by the label, then by the reference. The row with only a
// label needs an input type, or the write would count as having found no field.
test.each([
  [{ text: ' Ann@shop.test ', inputRole: 'other' }, {}, { inputRole: 'credential_identifier' }],
  [{ text: 'a', inputRole: 'user_supplied_payload' }, {}, { inputRole: 'user_supplied_payload' }],
  [{ text: 'a', inputRole: 'made up' }, {}, { inputRole: 'other' }],
  [
    { text: 'a', label: 'Name', ref: 'e1' },
    { typedIntoField: ' Full name ' },
    { fieldIdentity: 'Full name' },
  ],
  [{ text: 'a', label: 'Name', ref: 'e1' }, { inputType: 'text' }, { fieldIdentity: 'Name' }],
  [{ text: 'a', ref: 'e1' }, {}, { fieldIdentity: 'ref:e1' }],
])('the write %o with the response %o is named by %o', (args, page, source) => {
  // A copy, since the capture adds to the response and the table should stay as written.
  const { response } = capture(args, { ...page });
  expect(response.verbatimInputSource).toMatchObject({ sourceActionId: 'call-1', ...source });
});

test.each([
  ['another one of the team', ['zoe@shop.test'], 'zoe@shop.test'],
  ['another one, by name', ['customer'], 'customer'],
  ['the stored account', ['Ann@shop.test'], undefined],
  ['the stored account, after another one', ['zoe@shop.test', 'ann@shop.test'], undefined],
  ['whoever has to confirm a purchase', [], undefined],
])('a stored password signs in %s', (_, logins, unstored) => {
  const values = new TypedValues();
  // The label makes "customer" count as a login, though it is no e-mail address.
  for (const text of logins) capture({ text, label: 'User name' }, { inputType: 'text' }, values);
  // A later write into a field that is not for logins must not take the place of the login.
  capture({ text: 'lamp', label: 'Search' }, { inputType: 'text' }, values);
  // An empty response counts as success, as it holds neither an error nor a mismatch.
  values.noteCredentialTyped('type_project_credential_at', {});
  expect(values.unstoredLogin).toBe(unstored);
});

test('a browser in which somebody has registered since is not kept as that of the stored account', () => {
  const values = new TypedValues();
  values.noteCredentialTyped('type_project_credential_at', { inputType: 'password' });
  // Plain text leaves the latest password as it was; only a write into a password field replaces
  // the stored one.
  values.noteCredentialTyped('type_text_at', { inputType: 'text' });
  expect(values.hasTypedCredentialThisRun()).toBe(true);
  values.noteCredentialTyped('type_text_at', { inputType: 'password' });
  expect(values.hasTypedCredentialThisRun()).toBe(false);
});

test('the latest 50 texts are kept, each once, and every write', () => {
  const values = new TypedValues();
  // These are 51 different texts, one more than fit, so "text 0" drops out.
  for (let index = 0; index <= 50; index += 1) capture({ text: `text ${index}` }, {}, values);
  capture({ text: 'text 50' }, {}, values);
  expect(values.getCapturedTypedValues()).toHaveLength(50);
  expect(values.getCapturedTypedValues()[0]).toBe('text 1');
  // The repeated text is not added to the values again, but it is a write of its own and so stands
  // twice among the inputs.
  expect(
    values
      .getCapturedTypedInputs()
      .map(({ value }) => value)
      .slice(-2),
  ).toEqual(['text 50', 'text 50']);
});
