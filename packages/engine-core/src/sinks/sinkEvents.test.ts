/*
 * Pins down what events may tell about a session: tool arguments without secrets, the plain id of
 * a child agent, and the description sent at the start. All three functions only turn input into
 * output, so tables of input and expected result cover most of it.
 */
import type { ChatSession } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { buildSessionMeta, sanitizeArgs, toChildIdScalar } from './sinkEvents.ts';

// Secrets are recognised by key, not by value, and the whole value goes, even a record or a
// number. A bare `key` stays, because the pattern wants a word such as "api" or "auth" before it.
test.each([
  [{ password: { a: 1 } }, { password: '[REDACTED]' }],
  [
    { AuthToken: 't', SECRET_NAME: 5 },
    { AuthToken: '[REDACTED]', SECRET_NAME: '[REDACTED]' },
  ],
  [{ form: { apiKey: 'k', name: 'n' } }, { form: { apiKey: '[REDACTED]', name: 'n' } }],
  [
    { items: [[{ token: 't', x: 1 }], 'text', null] },
    { items: [[{ token: '[REDACTED]', x: 1 }], 'text', null] },
  ],
  [
    { headers: { Authorization: 'Bearer t', 'Set-Cookie': 'sid=1', accept: '*/*' } },
    { headers: { Authorization: '[REDACTED]', 'Set-Cookie': '[REDACTED]', accept: '*/*' } },
  ],
  [
    { headers: { 'X-API-Key': 'k', 'api-key': 'k', 'X-Auth-Key': 'k', 'X-Request-Id': '1' }, key: 'Enter' },
    {
      headers: {
        'X-API-Key': '[REDACTED]',
        'api-key': '[REDACTED]',
        'X-Auth-Key': '[REDACTED]',
        'X-Request-Id': '1',
      },
      key: 'Enter',
    },
  ],
])('%j is reported without its secrets', (args, reported) => {
  // The tool still needs its real arguments, so a change made in place must show up here.
  const before = structuredClone(args);
  expect(sanitizeArgs(args)).toEqual(reported);
  expect(args).toEqual(before);
});

test.each([
  ['child-1', 'child-1'],
  [{ id: 'child-2', label: 'Explorer' }, 'child-2'],
  [{ id: 3 }, undefined],
  [{ label: 'Explorer' }, undefined],
  [4, undefined],
  [null, undefined],
])('the child id of %j is %s', (raw, id) => {
  expect(toChildIdScalar(raw)).toBe(id);
});

test('the start of a session tells what is tested and how', () => {
  const session: ChatSession = {
    id: 's',
    projectId: 'p',
    title: 'Shop',
    createdAt: 1,
    updatedAt: 1,
    isArchived: false,
    status: 'idle',
    config: { model: 'm', screenWidth: 1280, screenHeight: 800 },
  };
  const bare = {
    projectId: 'p',
    title: 'Shop',
    model: 'm',
    screenWidth: 1280,
    screenHeight: 800,
    testCoverage: 'happy_path',
    targetPlatform: 'web',
  };
  // `toEqual` ignores members that are undefined, so `bare` need not list the settings this
  // session lacks.
  expect(buildSessionMeta(session)).toEqual(bare);

  // Only an explicit `false` gives "full"; the missing setting above counted as "happy_path".
  session.config.happyPathOnly = false;
  session.config.extensionPath = '/extension';
  expect(buildSessionMeta(session, { platform: 'desktop', title: 'Other' })).toEqual({
    ...bare,
    testCoverage: 'full',
    hasExtension: true,
    platform: 'desktop',
    title: 'Other',
  });
});
