// Through the real adb, on the stand's phone.
import { execFileSync } from 'node:child_process';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, test as anyTest, beforeAll, expect, vi } from 'vitest';
import { hasAdb, type StandPhone, startStandPhone } from '../../../tests/stand/phone/index.ts';
import { Adb, PhoneUnreachableError } from './adb.ts';
import { typeOnAndroid } from './androidKeys.ts';

const test = anyTest.skipIf(!hasAdb() || process.platform === 'win32');

const SECRET = `q7 'kettle" $HOME; #9`;
const adb = new Adb();
let phone: StandPhone;

beforeAll(async () => {
  phone = await startStandPhone();
  for (const [name, value] of Object.entries(phone.environment)) vi.stubEnv(name, value);
});
afterAll(() => phone.end());

test('a password reaches the phone, and no list of the processes of this machine', async () => {
  const calm = phone.disturb(/^input text/, { delayMs: 1000 });
  const typing = typeOnAndroid(adb, phone.serial, SECRET);
  await pause(500);
  const processes = execFileSync('ps', ['axww', '-o', 'args'], { encoding: 'utf8' });
  await typing;
  calm();
  expect(processes).toContain('ps axww');
  expect(processes).not.toContain('kettle');
  expect(phone.commands.at(-1)?.text).toBe(`input text ${SECRET}`);
});

test('a phone that refuses or is lost is told from one that has typed', async () => {
  const calm = phone.disturb(/^input text/, { answer: { text: 'Error: No such field', exitCode: 1 } });
  await expect(typeOnAndroid(adb, phone.serial, SECRET)).rejects.toThrow(
    /^The phone did not carry out "input"\.$/,
  );
  calm();
  await phone.connect('unplugged');
  await expect(typeOnAndroid(adb, phone.serial, SECRET)).rejects.toThrow(PhoneUnreachableError);
  await phone.connect('device');
  await adb.run(['kill-server'], { limitMs: 5000 });
  await typeOnAndroid(adb, phone.serial, 'again');
  expect(phone.commands.at(-1)?.text).toBe('input text again');
  await expect(typeOnAndroid(adb, phone.serial, SECRET, AbortSignal.abort())).rejects.toThrow('abort');
});
