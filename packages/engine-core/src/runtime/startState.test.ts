import { type ChatSession, chooseReinstall, type MobileConfig } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import type { ActiveDevice, IMobileMcpService, MobileSessionConfig } from '../contracts/mobileService.ts';
import { leavePhone } from './phoneLine.ts';
import { readMobileStartState } from './startState.ts';

/**
 * `active` is the device that the service reports on a later turn, and `appLaunched` is what
 * preparing it answers. On a first turn `active` has no effect, as the service is not asked.
 */
async function start(
  mobileConfig: MobileConfig,
  isFirstMessage: boolean,
  active?: Partial<ActiveDevice>,
  appLaunched = true,
  beginsAnew?: boolean,
) {
  // One entry for each call of `initializeSession`, so an empty list means that the device was
  // left alone.
  const prepared: MobileSessionConfig[] = [];
  const picture = (base64: string) => ({ base64, mimeType: 'image/png' });
  const phones: Partial<IMobileMcpService> = {
    getActiveDevice: async () => ({ deviceId: null, avdName: null, platform: null, ...active }),
    initializeSession: async (_id, config) => {
      prepared.push(config);
      const screenSize = { width: 1, height: 1 };
      // This picture is called 'first' and the one from `look` 'now', so the tests can tell which
      // of them reaches the agent.
      return { screenSize, screenshot: picture('first'), initWarnings: ['Slow device'], appLaunched };
    },
  };
  const host = {
    sessionId: 'chat',
    runtimeName: 'Test',
    log() {},
    emit: () => false,
    runAbortSignal: undefined,
    baseDeps: { mobileMcpService: phones as IMobileMcpService },
    mobileActionExecutor: { look: async () => ({ screenshot: 'now', url: '', aiSnapshot: '- text: Hello' }) },
  };
  const session = { id: 'chat', config: { mobileConfig } } as ChatSession;
  const request = { opening: 'Test it.', isFirstMessage, beginsAnew, task: 'Test it' };
  const state = await readMobileStartState(host, session, request);
  // `readMobileStartState` takes the phone and does not give it back, and every test here uses the
  // same session id.
  leavePhone(host);
  return { prepared, ...state };
}

// The config sets no waiting time, so the 5 seconds are the default. The text is compared line by
// line, which also shows that nothing about kept data is said where the app is reinstalled.
test('the first turn prepares the device and tells how', async () => {
  const config: MobileConfig = { deviceMode: 'avd', avdName: 'Pixel', appIdentifier: 'test.shop' };
  const { prepared, contextText, ...seen } = await start(config, true);
  expect(prepared).toMatchObject([
    { deviceType: 'android', shouldReinstallApp: true, appLoadWaitSeconds: 5 },
  ]);
  expect(seen).toEqual({ screenshot: 'now', page: { url: '', pageSnapshot: '- text: Hello' } });
  expect(contextText.split('\n')).toEqual([
    'Test it.',
    'Platform: mobile (Android)',
    'Device: Pixel',
    'App under test: test.shop (freshly launched)',
    '',
    'INIT WARNINGS:',
    'Slow device',
  ]);
});

// No app identifier is set, so the general advice is expected both times. A saved plan is told to
// restart the app, as another may be open; otherwise the agent is told to begin the plans it
// writes with a step that opens it.
test.each([false, true])('of an unnamed app, nobody starts in the middle, saved plan: %s', async isPlan => {
  const config: MobileConfig = { deviceMode: 'avd', avdName: 'Pixel' };
  const { contextText } = await start(config, true, undefined, false, isPlan);
  expect(contextText).toContain('If the phone shows its home screen, open it from there first');
  expect(contextText.includes('`mobile_restart_app` before the first step')).toBe(isPlan);
  expect(contextText.includes('may be another one than the plan is for')).toBe(isPlan);
  expect(contextText.includes('begins with a "setup" step that opens this app')).toBe(!isPlan);
});

/**
 * A config in which the user has chosen to reinstall on this very device. One row below puts
 * another device id on top of it, and the choice no longer holds.
 */
const chosenFor = (deviceId: string): MobileConfig => {
  const config: MobileConfig = { deviceMode: 'connected', appIdentifier: 'test.shop', deviceId };
  return { ...config, ...chooseReinstall(config, true) };
};

// The flag is whether the app is reinstalled on the first turn. The third row sets
// `shouldReinstallApp` by itself, which is not enough on a connected phone.
test.each<[string, MobileConfig, boolean]>([
  ["an app on a person's own phone keeps its data", { deviceId: 'R5CT' }, false],
  ['also when it gets a new build', { deviceId: 'R5CT', apkPath: '/shop.apk' }, false],
  ['and where an older version has ticked it', { deviceId: 'R5CT', shouldReinstallApp: true }, false],
  ['and on each iPhone', { platform: 'ios', deviceMode: 'device', deviceUdid: 'p' }, false],
  ['none does on an emulator', { deviceId: 'emulator-5554' }, true],
  ['unless the user has chosen it', chosenFor('R5CT'), true],
  ['for just this phone', { ...chosenFor('R6'), deviceId: 'R5CT' }, false],
])('%s', async (_, config, isReinstalled) => {
  // Spread before the row's config, so that the iPhone row can replace the device mode.
  const common = { deviceMode: 'connected', appIdentifier: 'test.shop' } as const;
  const { prepared, contextText } = await start({ ...common, ...config }, true);
  expect(prepared).toMatchObject([{ shouldReinstallApp: isReinstalled }]);
  // The note on kept data has to appear exactly when the app is not reinstalled.
  expect(contextText.includes('may be signed in already')).toBe(!isReinstalled);
});

const ios = { platform: 'ios' } as const;

// In the first row the config has no device id, so the name of the virtual device has to do for
// the match. In the last one the service answers with nulls only, which fits no device, so it is
// prepared again.
test.each<[string, MobileConfig, Partial<ActiveDevice>, boolean]>([
  ['a virtual device', { deviceMode: 'avd', avdName: 'Pixel' }, { deviceId: 'e-1', avdName: 'Pixel' }, true],
  ['a connected device', { deviceMode: 'connected', deviceId: 'a' }, { deviceId: 'a' }, true],
  ['a simulator', { ...ios, deviceMode: 'simulator', simulatorUdid: 's' }, { deviceId: 's' }, true],
  ['an iPhone', { ...ios, deviceMode: 'device', deviceUdid: 'p' }, { deviceId: 'p' }, true],
  ['another device than before', { deviceMode: 'connected', deviceId: 'b' }, { deviceId: 'a' }, false],
  ['no device after a restart', { deviceMode: 'avd' }, {}, false],
])('a later turn on %s', async (_, config, active, isKept) => {
  const { prepared } = await start(config, false, active);
  // Kept means no preparation at all. Otherwise there is exactly one, and it does not reinstall,
  // as that happens on a first message only.
  expect(prepared.map(({ shouldReinstallApp }) => shouldReinstallApp)).toEqual(isKept ? [] : [false]);
});

// With an `apkPath` on Android, even a ready device goes through `initializeSession`, marked
// `isAsLeft`. If that launched nothing, the result is dropped and the text has no launch note.
test.each([true, false])('a later turn finds out whether the app was built anew: %s', async isNew => {
  const config: MobileConfig = { deviceId: 'a', appIdentifier: 'test.shop', apkPath: '/shop.apk' };
  const { prepared, contextText } = await start(config, false, { deviceId: 'a' }, isNew);
  expect(prepared).toMatchObject([{ isAsLeft: true, shouldReinstallApp: false }]);
  expect(contextText.includes('freshly launched')).toBe(isNew);
});
