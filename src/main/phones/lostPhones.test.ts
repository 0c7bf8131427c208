// Phones that are out of reach, through the real adb.
import { classifyDeviceInitError, deviceInitErrorUserMessage } from '@zorvanta/engine-core';
import { afterAll, test as anyTest, beforeAll, expect, vi } from 'vitest';
import { hasAdb, type StandPhone, startStandPhone } from '../../../tests/stand/phone/index.ts';
import { createMobileMcpHandlers } from '../ipc/mobileMcp.ts';
import { createPhones } from './phones.ts';

const test = anyTest.skipIf(!hasAdb());

let phone: StandPhone;
const phones = createPhones({ getProjectCredentialSecret: async () => '' });

beforeAll(async () => {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  phone = await startStandPhone();
  for (const [name, value] of Object.entries(phone.environment)) vi.stubEnv(name, value);
});
afterAll(async () => {
  await phones.end();
  await phone.end();
});

/** What the user reads when the set-up has failed. */
async function setUp(): Promise<string> {
  const initialize = createMobileMcpHandlers(async () => phones)['mobile-session:initialize'];
  const start = { sessionId: 's1', deviceType: 'android', deviceId: phone.serial } as const;
  const { message } = await Promise.resolve(initialize(start)).then(
    () => new Error('It started.'),
    error => error as Error,
  );
  const failure = classifyDeviceInitError(message);
  return failure ? deviceInitErrorUserMessage(failure) : message;
}

test.each([
  ['unauthorized', 'confirm on its screen'],
  ['offline', 'does not answer. Unlock it'],
  ['unplugged', 'Check USB connection'],
] as const)('the user is told what to do about a phone that is %s', async (connection, advice) => {
  await phone.connect(connection);
  expect(await setUp()).toContain(advice);
  await phone.connect('device');
});

test('the user is told when adb is missing, and no longer once it is there', async () => {
  const { PATH } = process.env;
  for (const name of ['PATH', 'ANDROID_HOME', 'ANDROID_SDK_ROOT', 'HOME']) vi.stubEnv(name, '');
  expect(await setUp()).toContain('Check that ADB is installed');
  // Live pictures try that as well.
  await expect(phones.adb.restartServer()).rejects.toThrow('ADB not found');
  vi.stubEnv('PATH', PATH);
  for (const name of ['ANDROID_HOME', 'ANDROID_SDK_ROOT']) vi.stubEnv(name, phone.environment[name]);
  await phones.adb.ensureServer();
});

test('live pictures of a lost phone restart the server of adb once, and cut nobody off', async () => {
  const other = await startStandPhone({ beside: phone });
  const restart = vi.spyOn(phones.adb, 'restartServer');
  other.disturb(/pm list/, { delayMs: 1500 });
  const listing = phones.devices.listInstalledApps(other.serial);
  await phone.connect('unplugged');
  for (const _ of [1, 2, 3]) {
    await expect(phones.devices.takeScreenshot(phone.serial)).rejects.toThrow('is not connected');
  }
  expect(await listing).toEqual(['com.stand.shop']);
  expect(restart).toHaveBeenCalledOnce();
  await other.end();
});

test('a phone that was there before a restart of adb is there right after it', async () => {
  await phone.connect('device');
  await phones.adb.restartServer();
  expect(await phones.adb.ask(phone.serial, ['wm', 'size'], { limitMs: 5000 })).toContain('Physical size');
  await phones.adb.run(['kill-server'], { limitMs: 5000 });
  expect(await phones.adb.listDevices(), 'the list starts the server').toHaveLength(1);
});
