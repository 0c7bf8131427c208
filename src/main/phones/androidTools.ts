/*
 * Builds candidate paths for a tool of Android's development kit and answers with the first that
 * exists, asking the environment and the disk anew at each call.
 */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';

/** The folder of Android's development kit that holds the tool. */
const FOLDERS = { adb: 'platform-tools', emulator: 'emulator' };

/** Where the tool lies; nothing where it is not installed. */
export function findAndroidTool(name: keyof typeof FOLDERS, platform = process.platform): string | undefined {
  const { ANDROID_HOME, ANDROID_SDK_ROOT, LOCALAPPDATA, PATH = '' } = process.env;
  const program = platform === 'win32' ? `${name}.exe` : name;
  const usualKit: Partial<Record<NodeJS.Platform, string | undefined>> = {
    darwin: join(homedir(), 'Library', 'Android', 'sdk'),
    linux: join(homedir(), 'Android', 'Sdk'),
    win32: LOCALAPPDATA && join(LOCALAPPDATA, 'Android', 'Sdk'),
  };
  // Kits come before PATH, and a named kit before the usual one: with ANDROID_HOME=/opt/sdk on
  // Linux, adb is first sought at /opt/sdk/platform-tools/adb.
  const inKits = [ANDROID_HOME || ANDROID_SDK_ROOT, usualKit[platform]]
    .filter(kit => kit !== undefined)
    .map(kit => join(kit, FOLDERS[name]));
  const shared = platform === 'darwin' ? ['/opt/homebrew/bin', '/usr/local/bin'] : ['/usr/local/bin'];
  // An empty entry of PATH would make join give the bare program name, which means the working
  // directory.
  return [...inKits, ...shared, ...PATH.split(delimiter).filter(Boolean)]
    .map(folder => join(folder, program))
    .find(path => existsSync(path));
}
