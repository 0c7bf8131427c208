import { expect, test } from 'vitest';
import { newCoordinator, say } from '../coordinator.fixture.ts';
import { generateFocusedTaskTitle, parseDirectTaskSpawnOptions } from './directTask.ts';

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

test.each([
  ['{"authMode":"under_test","requiredCapabilities":["x"],"allowAuthStateMutation":"true"}', {}],
  ['```json\n{"authMode":"under_test","allowAuthStateMutation":true}\n```', { allowAuthStateMutation: true }],
])('the model answers %s', (answer, permission) => {
  expect(parseDirectTaskSpawnOptions(answer)).toEqual({
    controls: { authMode: 'under_test' },
    ...permission,
  });
});

test.each(['null', 'The user wants to test the login.'])(
  'the model answers %s, which tells nothing',
  answer => {
    expect(parseDirectTaskSpawnOptions(answer)).toEqual({ controls: {} });
  },
);
