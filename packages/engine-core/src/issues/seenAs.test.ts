/*
 * Checks which account accountAfter names, given a trace, the typed passwords and how the browser
 * was signed in at the start. An empty string means a guest and undefined means that nobody knows,
 * so the two must not be mixed up.
 */
import type { TraceEntry } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { accountAfter } from './seenAs.ts';

const call = (name: string, args: object): TraceEntry => ({
  role: 'model',
  parts: [{ functionCall: { name, args: { ...args } } }],
});
const signIn = call('type_project_credential_at', { credentialName: 'Buyer' });
const click = call('click_at', { label: 'Pay' });
/**
 * After a summary a guest at the start may no longer be one, while a known account still holds.
 */
const summary: TraceEntry = {
  role: 'user',
  parts: [{ text: '[CONTEXT SUMMARY from earlier in conversation]\nThe cart was tested.\n[END SUMMARY]' }],
};

type Typed = Parameters<typeof accountAfter>[0]['typedValues'];
const stored: Typed = { latestPassword: 'stored', unstoredLogin: undefined };
const none: Typed = { latestPassword: undefined, unstoredLogin: undefined };

// An own password outweighs even a sign-in found in the trace, and an unstored login goes before
// the name "Buyer".
test.each<[string, TraceEntry[], Typed, before: string, account: string | undefined]>([
  ['a guest', [click], none, '', ''],
  ['somebody who signs in', [signIn, click], stored, '', 'Buyer'],
  [
    'a colleague of theirs, who has the same password',
    [signIn, click],
    { ...stored, unstoredLogin: 'zoe@shop.test' },
    '',
    'zoe@shop.test',
  ],
  [
    'somebody who may have registered since',
    [signIn, click],
    { ...stored, latestPassword: 'own' },
    '',
    undefined,
  ],
  ['somebody who may have signed in before the summary', [summary, click], none, '', undefined],
  ['somebody who finds the browser signed in', [summary, click], none, 'Buyer', 'Buyer'],
])('%s has seen the app so', (_, conversationTrace, typedValues, signedInAs, account) => {
  expect(accountAfter({ conversationTrace, typedValues, baseDeps: { signedInAs } })).toBe(account);
});
