// Phones that are out of reach, through the real adb.
import { classifyDeviceInitError, deviceInitErrorUserMessage, phoneTroubleIn } from '@zorvanta/engine-core';
import { afterAll, test as anyTest, beforeAll, expect, vi } from 'vitest';
import { hasAdb, type StandPhone, startStandPhone } from '../../../tests/stand/phone/index.ts';
import { createMobileMcpHandlers } from '../ipc/mobileMcp.ts';
import { failureText } from '../ipc/register.ts';
import { createPhones } from './phones.ts';
import { ToolError } from './runTool.ts';

/**
 * The tests below all go through this alias, so a machine without adb skips them instead of
 * failing.
 */
const test = anyTest.skipIf(!hasAdb());

/**
 * The tests share this phone and run in order, so each finds it as the one before left it. The
 * test of live pictures leaves it unplugged, for example, and the next one begins by connecting
 * it.
 */
let phone: StandPhone;
const phones = createPhones({
  getProjectCredentialSecret: async () => '',
  listProjectSecrets: async () => [],
});

beforeAll(async () => {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  phone = await startStandPhone();
  // The services above were created before these variables are set, so adb has to be looked up
  // when it is used. The test of a missing adb relies on that too.
  for (const [name, value] of Object.entries(phone.environment)) vi.stubEnv(name, value);
});
// Ending the services puts the settings of the phone back, so the phone must still be there and
// goes last.
afterAll(async () => {
  await phones.end();
  await phone.end();
});

/** What the user reads when the set-up has failed. */
async function setUp(): Promise<string> {
  const initialize = createMobileMcpHandlers(async () => phones)['mobile-session:initialize'];
  const start = { sessionId: 's1', deviceType: 'android', deviceId: phone.serial } as const;
  // Success and failure both become one text, so that a test can compare either. A failure that
  // fits no known kind is returned in its own words below, not hidden behind general advice.
  const message = await Promise.resolve(initialize(start)).then(() => 'It started.', failureText);
  const failure = classifyDeviceInitError(message);
  return failure ? deviceInitErrorUserMessage(failure) : message;
}

test.each([
  ['unauthorized', 'confirm on its screen'],
  ['offline', 'does not answer. Unlock it'],
  ['unplugged', 'Start the emulator again'],
] as const)('the user is told what to do about a phone that is %s', async (connection, advice) => {
  await phone.connect(connection);
  expect(await setUp()).toContain(advice);
  // The next case and the later tests expect a phone that answers.
  await phone.connect('device');
});

test('a locked phone is unlocked, unless that takes a secret, however slowly it tells of its lock', async () => {
  phone.lock('secret');
  expect(await setUp()).toContain('is locked');
  phone.lock('swipe');
  // Only the first answer about the windows is late, by 3.1 seconds; later ones come at once. The
  // set-up has to bear that one delay and still find the swipe lock.
  phone.disturb(/^dumpsys window/, { delayMs: 3100, times: 1 });
  expect(await setUp()).toBe('It started.');
});

test.each([
  [true, 'is locked'],
  [false, 'It started.'],
])('with its notifications open, a phone is locked only if it says so: %s', async (isLocked, expected) => {
  // Both cases have the shade in focus and showingAndNotOccluded=true. Only mIsShowing differs, so
  // the verdict has to come from there: true means locked, false lets the session start.
  const focus = 'mCurrentFocus=Window{5f1c3a2 u0 NotificationShade}';
  const text = `${focus}\n  showingAndNotOccluded=true\n  KeyguardStateMonitor\n    mIsShowing=${isLocked}\n`;
  const restore = phone.disturb(/^dumpsys window/, { answer: { text } });
  expect(await setUp()).toContain(expected);
  // Otherwise the later tests would get this made-up answer as well.
  restore();
});

test.each([
  ['hangs', { timedOut: true }, '', 'does not answer in time'],
  [
    'lets nobody tap',
    {},
    'java.lang.SecurityException: Injecting to another application requires INJECT_EVENTS permission',
    'USB debugging (Security settings)',
  ],
])('a phone that %s is told as that', async (_, details, said, advice) => {
  // The first case is told by the added timedOut flag, with nothing telling in its message. The
  // second adds no flag, so only the words of the exception can lead to the advice.
  const failure = Object.assign(new ToolError(`Command failed: adb -s R5 shell input\n${said}`), details);
  // The third word decides: in "-s R5 shell input" it is "shell", and that fails. Any other call
  // gets a list with the phone connected, so the trouble cannot be taken for a lost phone.
  const adb = vi.spyOn(phones.adb, 'run').mockImplementation(async ([, , command]) => {
    if (command === 'shell') throw failure;
    return { stdout: Buffer.from(`List of devices attached\n${phone.serial} device`), stderr: '' };
  });
  expect(await setUp()).toContain(advice);
  adb.mockRestore();
});

// The model gives the name, with its underscore turned into a space. Without a model the id stands
// in. A status of two words has to stay whole and not end at the first space.
test.each([
  ['R5 device model:Pixel_8 transport_id:1', { id: 'R5', displayName: 'Pixel 8', status: 'device' }],
  [
    'R5 no permissions (missing udev rules?); see [http://developer.android.com/tools/device.html] usb:1-1',
    { id: 'R5', displayName: 'R5', status: 'no permissions' },
  ],
])('adb lists "%s"', async (line, expected) => {
  // The empty lines at the end must not count as phones, since exactly one entry is expected.
  const listing = { stdout: Buffer.from(`List of devices attached\n${line}\n\n`), stderr: '' };
  const adb = vi.spyOn(phones.adb, 'run').mockResolvedValue(listing);
  expect(await phones.adb.listDevices()).toEqual([expect.objectContaining(expected)]);
  adb.mockRestore();
});

test("on a person's own phone, only apps that they installed lose their data", async () => {
  // The fourth word holds the command for the phone. Only com.shop is in the list of packages, so
  // the launcher has to be refused on the strength of that list.
  const adb = vi.spyOn(phones.adb, 'run').mockImplementation(async ([, , , command = '']) => ({
    stdout: Buffer.from(command.startsWith('pm list') ? 'package:com.shop\n' : 'Success\n'),
    stderr: '',
  }));
  await phones.devices.clearAppData('R5', 'com.shop');
  await expect(phones.devices.clearAppData('R5', 'com.android.launcher3')).rejects.toThrow(
    'keeps what it has',
  );
  // Joining the words finds the command whether it was passed whole or in pieces: "pm clear
  // com.shop" gives "com.shop", and other calls give nothing. This comes before mockRestore, which
  // forgets the calls.
  const cleared = adb.mock.calls.flatMap(([words]) => /pm clear (\S+)/.exec(words.join(' '))?.[1] ?? []);
  adb.mockRestore();
  expect(cleared).toEqual(['com.shop']);
});

test('the user is told when adb is missing, and no longer once it is there', async () => {
  const { PATH } = process.env;
  // With all of these empty, no place is left where adb could be found.
  for (const name of ['PATH', 'ANDROID_HOME', 'ANDROID_SDK_ROOT', 'HOME']) vi.stubEnv(name, '');
  expect(await setUp()).toContain('Check that ADB is installed');
  // Live pictures try that as well.
  await expect(phones.adb.restartServer()).rejects.toThrow('ADB not found');
  vi.stubEnv('PATH', PATH);
  for (const name of ['ANDROID_HOME', 'ANDROID_SDK_ROOT']) vi.stubEnv(name, phone.environment[name]);
  // This fails if the earlier miss was remembered instead of looking again.
  await phones.adb.ensureServer();
});

test('a phone has its own settings again after each task', async () => {
  const settings = () =>
    phones.adb.ask(phone.serial, ['settings', 'get', 'global', 'animator_duration_scale'], { limitMs: 5000 });
  // Puts back what earlier tests have changed, so that the 0.5 written next counts as the phone's
  // own value.
  await phones.end();
  await phones.adb.ask(phone.serial, 'settings put global animator_duration_scale 0.5'.split(' '), {
    limitMs: 5000,
  });
  // The second set-up meets the 0 that the first one wrote. If it took that for the phone's own
  // value, the release would put back 0 instead of 0.5.
  for (const _ of [1, 2]) await setUp();
  expect(await settings()).toBe('0\n');
  await phones.agents.release('s1');
  expect(await settings()).toBe('0.5\n');

  // The session keeps its phone after a release, and its next call changes the settings again.
  await phones.agents.takeScreenshot('s1');
  expect(await settings()).toBe('0\n');
  await phone.connect('unplugged');
  // Nothing can be put back on an unplugged phone, so 0.5 has to be remembered until the phone is
  // there again.
  await phones.agents.release('s1');
  await phone.connect('device');
  await setUp();
  await phones.end();
  expect(await settings()).toBe('0.5\n');

  await setUp();
  expect(await settings()).toBe('0\n');
  // These services never saw the 0.5, as after a program that stopped without putting it back. The
  // value has to come from somewhere other than the memory of the first ones.
  const later = createPhones({
    getProjectCredentialSecret: async () => '',
    listProjectSecrets: async () => [],
  });
  await later.devices.takeScreenshot(phone.serial);
  // The picture does not wait for the settings, so they are asked for until they are back.
  await expect.poll(settings).toBe('0.5\n');
});

test('an emulator that does not come back is a lost phone, and no trouble of the app', async () => {
  const { serial, avdName } = phone;
  await phone.connect('unplugged');
  const failing = vi
    .spyOn(phones.emulators, 'ensureEmulatorRunning')
    .mockRejectedValue(new Error(`The emulator "${avdName}" has not started yet.`));
  // The name of the emulator makes the recovery call ensureEmulatorRunning, whose failure is then
  // wrapped as an unreachable phone.
  phones.agents.setDevice('s2', serial, avdName, 'android');
  const message = await phones.agents.takeScreenshot('s2').then(() => '', failureText);
  failing.mockRestore();
  await phone.connect('device');
  expect(phoneTroubleIn(message)).toContain('Start the emulator again');
});

test('live pictures of a lost phone restart the server of adb once, and cut nobody off', async () => {
  const other = await startStandPhone({ beside: phone });
  const restart = vi.spyOn(phones.adb, 'restartServer');
  // Keeps the list of apps under way while the pictures fail, so a restart at the wrong moment
  // would break it off.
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
  // Unlike restartServer, this leaves no server running, so listing has to start one and still
  // find the phone.
  await phones.adb.run(['kill-server'], { limitMs: 5000 });
  expect(await phones.adb.listDevices(), 'the list starts the server').toHaveLength(1);
});

test('a phone that is reached by network is found without its owner, also by a new server of adb', async () => {
  const deviceId = `127.0.0.1:${Number(/\d+$/.exec(phone.serial)) + 1}`;
  // A new server knows no network addresses, so validateDevice has to connect to this one itself.
  await phones.adb.run(['kill-server'], { limitMs: 5000 });
  await phones.devices.validateDevice(deviceId);
  expect(await phones.adb.ask(deviceId, ['wm', 'size'], { limitMs: 5000 })).toContain('Physical size');
});
