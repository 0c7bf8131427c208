// What a keyboard would do on an Android phone.
import { type Adb, PhoneUnreachableError } from './adb.ts';
import { tellQuietly } from './quietShell.ts';
import { ToolError } from './runTool.ts';

const KEYS = { BACK: '4', A: '29', ENTER: '66', DELETE: '67', CTRL_LEFT: '113', MOVE_END: '123' };

/** A busy phone takes seconds for a key, and would press it after all when nobody waits for it any more. */
const LIMIT_MS = 30_000;
/** More than people enter in one line. Each key takes its time. */
const LONGEST_FIELD = 100;

/** Android's own command knows no letters but those of a keyboard in the United States. Line breaks are a key. */
export const lettersWithoutKey = (text: string): string[] => [
  ...new Set(text.match(/[^\x20-\x7e\r\n]/gu) ?? []),
];

export async function typeOnAndroid(
  adb: Adb,
  deviceId: string,
  text: string,
  signal?: AbortSignal,
): Promise<void> {
  // "%s" would become a blank.
  for (const part of text.split(/(?<=%)(?=s)/)) {
    if (part) await tellQuietly(adb, deviceId, ['input', 'text', part], signal);
  }
}

export async function pressEnter(adb: Adb, deviceId: string, signal?: AbortSignal): Promise<void> {
  await adb.tell(deviceId, ['input', 'keyevent', KEYS.ENTER], { limitMs: LIMIT_MS, signal });
}

/** Unknown where the phone does not tell. */
export async function hasKeyboard(
  adb: Adb,
  deviceId: string,
  signal?: AbortSignal,
): Promise<boolean | undefined> {
  const run = { limitMs: LIMIT_MS, signal };
  const told = await adb.ask(deviceId, ['dumpsys', 'input_method'], run).catch(error => {
    if (error instanceof ToolError) return undefined;
    throw error;
  });
  if (told === undefined) return undefined;
  // The system may still wait for a keyboard that has gone, and BACK would leave the screen then.
  return /\bmInputShown=true\b/.test(told) && /\bmIsInputViewShown=true\b/.test(told);
}

/** For one that is there: BACK does nothing else then. */
export async function hideKeyboard(adb: Adb, deviceId: string, signal?: AbortSignal): Promise<void> {
  await adb.tell(deviceId, ['input', 'keyevent', KEYS.BACK], { limitMs: LIMIT_MS, signal });
}

export async function emptyFocusedField(adb: Adb, deviceId: string, signal?: AbortSignal): Promise<void> {
  const input = (...words: string[]) =>
    adb.tell(deviceId, ['input', ...words], { limitMs: LIMIT_MS, signal });
  try {
    await input('keycombination', KEYS.CTRL_LEFT, KEYS.A);
  } catch (error) {
    if (error instanceof PhoneUnreachableError || signal?.aborted) throw error;
    // Older versions of Android cannot press two keys together.
    return input('keyevent', KEYS.MOVE_END, ...Array<string>(LONGEST_FIELD).fill(KEYS.DELETE));
  }
  await input('keyevent', KEYS.DELETE);
}
