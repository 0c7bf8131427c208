/*
 * Checks two readings of tool output: which category of device trouble a text belongs to, and what
 * is left of it once folders are cut out for the user.
 */
import { expect, test } from 'vitest';
import { classifyDeviceInitError, sanitizeShellErrorForUser } from './deviceErrors.ts';

// The first matching rule decides, and texts that only fit a generic marker become
// "device_init_other". "-s R5" keeps a failed command from counting as adb being unavailable.
test.each([
  ['adb: device offline', 'adb_device_offline'],
  ['adb server not running', 'adb_unavailable'],
  ['Command failed: /sdk/adb devices -l', 'adb_unavailable'],
  // Here the phone has failed, and adb works.
  ['Failed to initialize device: Command failed: /sdk/adb -s R5 shell am start', 'device_init_other'],
  ['spawn go-ios ENOENT', 'ios_go_ios_missing'],
  ['dial tcp: is the iOS tunnel started?', 'ios_tunnel_unavailable'],
  ['WebDriverAgent did not answer', 'ios_wda_unavailable'],
  ['simulator not booted', 'ios_simctl_unavailable'],
  ["xcrun couldn't find simctl", 'ios_simctl_unavailable'],
  ['mobile-session:initialize rejected', 'device_init_other'],
  ['no devices available', 'device_init_other'],
  ['The badge shows 3 servers', undefined],
  ['', undefined],
])('"%s" is %s', (text, category) => {
  expect(classifyDeviceInitError(text)?.category).toBe(category);
});

// A path with a single folder is shortened only below roots such as /home, so "/home/ann" becomes
// "ann" while "and/or" stays. Web addresses keep their host and last part. The line break before
// "at x" shrinks to one blank with the spaces after it.
test.each([
  [
    'Command failed: C:\\Program Files\\Android SDK\\adb.exe devices -l',
    'Command failed: adb.exe devices -l',
  ],
  ['copy C:\\Users\\ann\\a.apk to D:\\b\\c.apk', 'copy a.apk to c.apk'],
  ['spawn /Users/ann/sdk/adb ENOENT\n  at x', 'spawn adb ENOENT at x'],
  ['no /home/ann, no "/srv/my/tools/adb"', 'no ann, no "adb"'],
  ['see ~/Library/Android/sdk/adb', 'see adb'],
  ['GET http://127.0.0.1:8100/session/1/status gave 500', 'GET http://127.0.0.1:8100/status gave 500'],
  ['read/write error on and/or', 'read/write error on and/or'],
])('people read %j without folders', (text, shown) => {
  expect(sanitizeShellErrorForUser(text)).toBe(shown);
});
