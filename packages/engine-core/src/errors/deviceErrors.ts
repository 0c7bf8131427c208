// Why a phone or simulator did not get ready, told from the texts of the tools that start it.

export type DeviceErrorCategory =
  | 'adb_unavailable'
  | 'adb_device_offline'
  | 'ios_go_ios_missing'
  | 'ios_tunnel_unavailable'
  | 'ios_wda_unavailable'
  | 'ios_simctl_unavailable'
  | 'device_init_other';

export interface DeviceInitError {
  category: DeviceErrorCategory;
  platform: 'android' | 'ios' | 'unknown';
  /** For the user. */
  sanitized: string;
  raw: string;
}

/** The first rule whose conditions all hold decides. */
const DEVICE_START_RULES: (Pick<DeviceInitError, 'category' | 'platform'> & { conditions: RegExp[] })[] = [
  {
    category: 'adb_device_offline',
    platform: 'android',
    conditions: [/\badb\b/i, /\b(?:offline|unauthorized|disconnected|devices?\s+not\s+found)\b|\(adb: /i],
  },
  {
    category: 'adb_unavailable',
    platform: 'android',
    conditions: [
      /\badb\b/i,
      // What was said to one phone ("-s") has failed there.
      /daemon|server|command\s+failed(?!.*\s-s\s)|not\s+(?:running|found|installed)|cannot\s+find|enoent|no\s+such\s+file/i,
    ],
  },
  { category: 'ios_go_ios_missing', platform: 'ios', conditions: [/\bgo-ios\b/i] },
  { category: 'ios_tunnel_unavailable', platform: 'ios', conditions: [/\bios[ -]tunnel\b/i] },
  { category: 'ios_wda_unavailable', platform: 'ios', conditions: [/\b(?:webdriveragent|wda)\b/i] },
  {
    category: 'ios_simctl_unavailable',
    platform: 'ios',
    conditions: [
      /\b(?:simctl|xcrun|simulator)\b/i,
      /not (?:running|booted|found|installed)|unavailable|\bcan(?:not|'?t)\b|could ?n(?:o|')?t\s+find|no such|failed to/i,
    ],
  },
];

export const GENERIC_INIT_MARKERS: readonly RegExp[] = [
  /\bmobile[-_:.\s]?session[-_:.\s]?init(?:ialize)?\b/i,
  /\bdevice[-_\s]?(?:unavailable|offline|disconnected|unauthorized|not[-_\s]?found)\b/i,
  /\bno (?:device|devices available)\b/i,
  /\b(?:emulator|simulator)\s+(?:not (?:running|booted|found)|failed to (?:start|boot))\b/i,
  /\bfailed to (?:initialize|connect to)\s+(?:mobile|device|emulator|simulator)\b/i,
];

/** By this the host says that an error is about a device. */
const HOSTS_MARK = /^Failed to initialize device: /;
/** And so how adb calls it that a phone is out of reach. */
const ADBS_WORD = / \(adb: [a-z ]+\)$/;

/** Nothing when the text is not about a device that did not start. */
export function classifyDeviceInitError(raw: string | undefined): DeviceInitError | undefined {
  if (!raw) return undefined;
  const rule = DEVICE_START_RULES.find(({ conditions }) =>
    conditions.every(condition => condition.test(raw)),
  );
  if (!rule && !GENERIC_INIT_MARKERS.some(marker => marker.test(raw))) return undefined;
  return {
    category: rule?.category ?? 'device_init_other',
    platform: rule?.platform ?? 'unknown',
    sanitized: sanitizeShellErrorForUser(withoutName(raw)).replace(HOSTS_MARK, '').replace(ADBS_WORD, ''),
    raw,
  };
}

/** As the host and the device server word it, at the very beginning or end: an agent may have typed the same words. */
const LOST_PHONE =
  /^Device "[^"]*" .* \(adb: [a-z ]+\)$|^Device "[^"]*" not found|^(?:iOS tunnel|Port forwarding to WebDriverAgent|WebDriverAgent) is not running/;

export const isPhoneLost = (text: string): boolean => LOST_PHONE.test(withoutName(text));

/** For people: what keeps a phone out of reach. Nothing when the text is about something else. */
export const phoneTroubleIn = (text: string): string | undefined =>
  isPhoneLost(text) ? classifyDeviceInitError(text)?.sanitized : undefined;

/** An error of the host comes with its name in front. */
const withoutName = (text: string): string => text.trim().replace(/^\w*Error: /, '');

const USER_MESSAGES: Record<Exclude<DeviceErrorCategory, 'device_init_other'>, string> = {
  adb_unavailable:
    "I couldn't reach ADB to talk to the Android device. Check that ADB is installed and the daemon is running (try `adb kill-server && adb start-server`), then send the message again.",
  adb_device_offline:
    "The Android device shows up but isn't ready for ADB commands (offline or unauthorized). Reconnect the device over USB, accept the debugging prompt, and resend the message.",
  ios_go_ios_missing:
    "I can't drive the iOS device because `go-ios` isn't installed. Install it (`npm install -g go-ios`) and try again.",
  ios_tunnel_unavailable:
    "The iOS USB tunnel isn't running, so I can't reach the device. Start it in a separate terminal with `sudo ios tunnel start`, then resend.",
  ios_wda_unavailable:
    "WebDriverAgent isn't ready on the iOS device, so I can't drive it. Open the WDA setup guide in project settings or start WDA from Xcode, then resend.",
  ios_simctl_unavailable:
    "I couldn't reach the iOS simulator toolchain (`xcrun simctl`). Make sure Xcode command-line tools are installed and the simulator is booted, then resend.",
};
const PLATFORM_LABELS = { android: 'Android device', ios: 'iOS device', unknown: 'device' };

/** What the host itself says of a phone or an app tells what to do, and of which one. */
const IN_OWN_WORDS =
  /^(?:Device "[^"]+" (?:is|waits for you)|The (?:app|emulator) "|The app could not|No \w+ is chosen|iOS device \S+ not found|Android emulator not found)/;

export function deviceInitErrorUserMessage(
  error: Pick<DeviceInitError, 'category' | 'platform'> & Partial<Pick<DeviceInitError, 'sanitized'>>,
): string {
  const { sanitized = '' } = error;
  if (IN_OWN_WORDS.test(sanitized)) return `${sanitized} Then send the message again.`;
  if (error.category !== 'device_init_other') return USER_MESSAGES[error.category];
  return `I couldn't set up the ${PLATFORM_LABELS[error.platform]} for testing (mobile session init failed). Check that the device is connected, the emulator/simulator is running, and the device tooling is installed, then resend the message.`;
}

// Folder names may hold blanks, but no colon: otherwise two paths in one sentence would pass for one.
const WINDOWS_PATH = /\b[a-z]:\\(?:[^\\:\n"']+\\)+([^\\\s"']+)/gi;
// Begins with the host of a web address, or with what a path has before its first slash.
const SLASH_PATH = /(:\/\/[^\s"'/]+|(?<![\w.~-])[\w.~-]*)((?:\/[^\s"'/]+)+)\/([^\s"'/]+)/g;
const PRIVATE_ROOT = /^\/(?:Users|home|private|var|tmp|opt|usr|root)(?:\/|$)/;

/** Folders tell the user nothing and may hold a name, so of every path only the last part stays. */
export function sanitizeShellErrorForUser(text: string | undefined): string {
  return (text ?? '')
    .replace(WINDOWS_PATH, '$1')
    .replace(SLASH_PATH, (path, start: string, folders: string, file: string) => {
      const isLong = folders.lastIndexOf('/') > 0;
      if (start.startsWith('://')) return isLong ? `${start}/${file}` : path;
      return isLong || PRIVATE_ROOT.test(folders) ? file : path;
    })
    .replace(/\b[a-z]:\\/gi, '')
    .replace(/\s{2,}/g, ' ')
    .trim();
}
