// Links in an app lead to browsers and other apps. A stored secret is for the app under test alone.
import { isNamedAddress } from '@zorvanta/engine-core/browser';
import type { Adb } from './adb.ts';
import { inspect, readAttributes, TAG } from './androidScreen.ts';
import type { DeviceManagerService } from './deviceManager.ts';
import type { SessionPhone } from './sessionPhone.ts';

/** The phone's own sign-in with its maker: nobody else can put a page there. */
const SYSTEM_SIGN_IN = 'com.google.android.gms';

/** How browsers name the place where they show the address. */
const ADDRESS_BAR =
  /:id\/(?:url_bar|location_bar_edit_text|url_field|mozac_browser_toolbar_url_view|omnibarTextInput)$/;

export interface SecretPlace {
  /** Under test. */
  app?: unknown;
  /** Which may have the secret as well. Absent when the app itself has led to what the phone shows. */
  hosts?: unknown;
}

/** Why the secret must not be typed into what the phone shows, or nothing. iPhones do not tell what that is. */
export async function refuseOnPhone(
  { adb, devices }: { adb: Adb; devices: Pick<DeviceManagerService, 'getForegroundPackageName'> },
  { platform, deviceId }: SessionPhone,
  { app, hosts }: SecretPlace,
  signal?: AbortSignal,
): Promise<string | undefined> {
  if (platform !== 'android' || !app || !Array.isArray(hosts)) return undefined;
  // A list that opens from a field is a window without an app.
  const shown = await devices.getForegroundPackageName(deviceId, signal).catch(() => app);
  if (shown === app || shown === SYSTEM_SIGN_IN) return undefined;
  const address = shownAddress(await inspect(adb, deviceId, signal));
  if (address && isNamedAddress({ hosts }, address)) return undefined;
  const place = URL.parse(address ?? '')?.host ?? shown;
  return `The phone shows ${place}, for which the secret was not stored, so it was not typed. That is no fault of the app. If the app signs in there, open that by the app's own button; else the user has to name the address in the chat or in the project's memory.`;
}

/** What stands in the browser's own bar. A page may give its parts the same names. */
export function shownAddress(dump: string): string | undefined {
  let depth = 0;
  let page = Number.POSITIVE_INFINITY;
  for (const [, attributes, isClosed] of dump.matchAll(TAG)) {
    if (attributes === undefined) {
      depth -= 1;
      if (depth === page) page = Number.POSITIVE_INFINITY;
      continue;
    }
    const told = readAttributes(attributes);
    const text = told.get('text');
    if (page > depth && text && ADDRESS_BAR.test(told.get('resource-id') ?? ''))
      return /^https?:/i.test(text) ? text : `https://${text}`;
    if (isClosed) continue;
    if (page > depth && told.get('class')?.endsWith('WebView')) page = depth;
    depth += 1;
  }
  return undefined;
}
