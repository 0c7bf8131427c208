import { expect, test } from 'vitest';
import { approvesScope, extractScopeApprovalAreaNames, readAuthMethod } from './scopeReply.ts';

const MODE_B = 'Auth method: Mode B — I CONSENT to let the agent create and use its OWN test account.';

test.each([
  ['Approved. Testing all areas.', null],
  [`Approved. Testing all areas. Credentials provided: a@b.test Test email: a@b.test ${MODE_B}`, null],
  ['Approved. Testing all areas. Auth method: SKIP — do not test sign up; skip auth-gated areas.', null],
  [
    'Approved. Test only these areas: Change password, Node.js docs; Stop page.',
    ['change password', 'node.js docs', 'stop page'],
  ],
  [`Approved. Test only these areas: Skip list. ${MODE_B}`, ['skip list']],
  ['only test these areas: Login', ['login']],
  ['yes, go ahead', null],
  ['LGTM', null],
  ['апрув', null],
])('"%s" approves', (text, names) => {
  expect(approvesScope(text)).toBe(true);
  expect(extractScopeApprovalAreaNames(text)).toEqual(names && new Set(names));
});

test.each([
  'yes but skip payments',
  'Approved. Test only these areas: Login. But don’t buy anything.',
  'Approved. Test only these areas: Login. Use card 4242.',
  'ok 但是不要测试登录',
  'Test the cart',
  'testing?',
  '',
])('"%s" says more than that, or less', text => {
  expect(approvesScope(text)).toBe(false);
});

test('the choice on the card tells how agents sign in', () => {
  const methods = ['Auth method: Mode A — log in', MODE_B, 'Auth method: SKIP — do not', 'Mode A'];
  expect(methods.map(readAuthMethod)).toEqual(['login', 'register', 'skip', undefined]);
});
