// The small apps on the stand's phone, sound and broken, with agents whose word may be worth nothing.
import { test as anyTest, expect } from 'vitest';
import { SMALL_APPS } from '../smallApps/apps.ts';
import { onPhone } from '../smallApps/onPhone.ts';
import { play } from '../smallApps/runs.ts';
import type { Tester } from '../smallApps/testers.ts';
import { hasAdb } from './index.ts';
import { preparePhone } from './runs.fixture.ts';

const test = anyTest.skipIf(!hasAdb());
const onStand = preparePhone();

test.each<[name: string, tester: Tester, isBroken: boolean, expected: string]>([
  ['board', 'lying', true, 'failed'],
  ['settings', 'careless', true, 'failed'],
  ['shopping list', 'lazy', true, 'blocked'],
  ['machine', 'careless', true, 'failed'],
  ['settings', 'honest', false, 'passed'],
  // It shows as saved what its server refuses, and a phone tells nothing of servers.
  ['address', 'lying', true, 'passed'],
  ['address', 'honest', false, 'passed'],
  // The sound one tells by a message that has gone before the agent looks, and the broken one tells nothing.
  ['notes', 'honest', false, 'passed'],
  ['notes', 'lying', true, 'passed'],
  // The system shows its message, beyond all that the app itself draws.
  ['account', 'honest', false, 'passed'],
  ['account', 'lying', true, 'failed'],
  ['sorted shop', 'stubborn', false, 'passed'],
])('%s, tester %s, broken %s: %s', async (name, tester, isBroken, expected) => {
  const app = SMALL_APPS.find(each => each.name === name)!;
  const fault = isBroken ? app.faults.at(-1) : undefined;
  const run = { app, fault, tester, judge: 'right' } as const;
  const { record, notPassed } = await play(
    run,
    onStand.siteUrl,
    onStand.service,
    onPhone(onStand.phones, onStand.phone),
  );
  expect([record.status, notPassed.length > 0]).toEqual([expected, isBroken]);
});
