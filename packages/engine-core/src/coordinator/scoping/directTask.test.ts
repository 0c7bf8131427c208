/*
 * Checks the two model answers that start a focused task: its title, asked for within a running
 * turn, and its spawn options, parsed from plain text.
 */
import { expect, test } from 'vitest';
import { newCoordinator, say } from '../coordinator.fixture.ts';
import { generateFocusedTaskTitle, parseDirectTaskSpawnOptions } from './directTask.ts';

// Covers the quotes around a name, the cut at 60 characters and the fallback for a blank answer.
test.each([
  [say('"Cart Discount"'), 'Cart Discount'],
  [say('x'.repeat(80)), 'x'.repeat(60)],
  [say(' '), 'Focused Task'],
])('the title of a task', async (answer, title) => {
  const chat = newCoordinator({ question: () => answer });
  const end = await chat.beginTurn();
  expect(await generateFocusedTaskTitle(chat.runtime, 'Test the discount')).toBe(title);
  await end();
});

const NOTHING = { allowExternalNavigation: false, allowAuthStateMutation: false };

// An unknown capability and the string "true" count for nothing. toEqual ignores keys that are
// undefined, so NOTHING need not list them.
test.each([
  [
    '{"authMode":"under_test","requiredCapabilities":["x"],"allowAuthStateMutation":"true"}',
    { ...NOTHING, authMode: 'under_test' },
  ],
  [
    '```json\n{"requiredCapabilities":["sms_verification"],"allowAuthStateMutation":true}\n```',
    {
      ...NOTHING,
      requiredCapabilities: { capabilities: ['sms_verification'] },
      allowAuthStateMutation: true,
    },
  ],
  ['null', NOTHING],
  ['The user wants to test the login.', NOTHING],
])('the model answers %s', (answer, expected) => {
  expect(parseDirectTaskSpawnOptions(answer)).toEqual(expected);
});
