/*
 * Sends an account while the reading model fails and a harmless message once it works again, and
 * expects one reading in all: the second turn neither reads the first text again nor shows its
 * name or password to a model.
 */
import { expect, test } from 'vitest';
import { callTool, newRunner, say } from '../runner.fixture.ts';

test('what no model could read for its passwords is told to none with the next message', async () => {
  const readings: string[] = [];
  let isAway = true;
  const { runtime, store, plan, script, requests } = newRunner({
    atMoment: name => {
      if (name === 'reading' && isAway) throw new Error('The key was refused');
    },
    words: (prompt, tool) => {
      readings.push(prompt);
      return callTool(tool, { secrets: [] });
    },
  });
  const send = (text: string) => runtime.sendMessage(store.session, plan, text);
  script([say('Try what?')]);
  await send('The login is at https://keys.test/in now, as mia / marmalade');
  isAway = false;
  await send('Please try that again');
  expect(readings).toHaveLength(1);
  expect(JSON.stringify([readings, requests])).not.toMatch(/mia|marmalade/);
});
