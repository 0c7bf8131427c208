import type { TraceEntry } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { accountAfter } from './seenAs.ts';

const call = (name: string, args: object): TraceEntry => ({
  role: 'model',
  parts: [{ functionCall: { name, args: { ...args } } }],
});
const signIn = call('type_project_credential_at', { credentialName: 'Buyer' });
const click = call('click_at', { label: 'Pay' });
const summary: TraceEntry = {
  role: 'user',
  parts: [{ text: '[CONTEXT SUMMARY from earlier in conversation]\nThe cart was tested.\n[END SUMMARY]' }],
};

test.each<[string, TraceEntry[], before: string, account: string | undefined, unstoredLogin?: string]>([
  ['a guest', [click], '', ''],
  ['somebody who signs in', [signIn, click], '', 'Buyer'],
  ['a colleague of theirs, who has the same password', [signIn, click], '', 'zoe@shop.test', 'zoe@shop.test'],
  ['somebody who may have signed in before the summary', [summary, click], '', undefined],
  ['somebody who finds the browser signed in', [summary, click], 'Buyer', 'Buyer'],
])('%s has seen the app so', (_, conversationTrace, signedInAs, account, unstoredLogin) => {
  const agent = { conversationTrace, typedValues: { unstoredLogin }, baseDeps: { signedInAs } };
  expect(accountAfter(agent)).toBe(account);
});
