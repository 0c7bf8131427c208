// Links in an app lead to browsers and other apps. A stored secret is for the app under test alone.
import { asksForSecret, isNamedAddress } from '@zorvanta/engine-core/browser';
import type { Adb } from './adb.ts';
import { inspect, readAttributes, TAG } from './androidScreen.ts';
import { requireAppName } from './apps.ts';
import { ToolError } from './runTool.ts';
import type { SessionPhone } from './sessionPhone.ts';

/** The phone's own sign-in with its maker: nobody else can put a page there. */
const SYSTEM_SIGN_IN = ['com.google.android.gms', 'com.apple.AuthKitUIService'];

/** How browsers name the place where they show the address. */
const ADDRESS_BAR =
  /:id\/(?:url_bar|location_bar_edit_text|url_field|mozac_browser_toolbar_url_view|omnibarTextInput)$/;

export interface SecretPlace {
  /** Under test. */
  app?: unknown;
  /** Which may have the secret as well. Absent when the app itself has led to what the phone shows. */
  hosts?: unknown;
}

/** Nothing where the phone does not tell, as of a list that opens from a field. */
export type FindAppInFront = (phone: SessionPhone, signal?: AbortSignal) => Promise<string | undefined>;

/** Why the secret must not be typed into what the phone shows, or nothing. */
export async function refuseOnPhone(
  { adb, findAppInFront }: { adb: Adb; findAppInFront: FindAppInFront },
  phone: SessionPhone,
  { app, hosts }: SecretPlace,
  signal?: AbortSignal,
): Promise<string | undefined> {
  if (!app || !Array.isArray(hosts)) return undefined;
  const shown = await findAppInFront(phone, signal);
  if (!shown || shown === app || SYSTEM_SIGN_IN.includes(shown)) return undefined;
  const isIphone = phone.platform === 'ios';
  // Of an iPhone's browser nobody can tell the address.
  const address = isIphone ? undefined : shownAddress(await inspect(adb, phone.deviceId, signal));
  if (address && isNamedAddress({ hosts }, address)) return undefined;
  const { host: place = shown, hostname = '' } = URL.parse(address ?? '') ?? {};
  const own = hostname ? await domainsOf(adb, phone, requireAppName(app), signal) : [];
  if (own.some(domain => `.${hostname}`.endsWith(`.${domain}`))) return undefined;
  return `The phone shows ${place}, for which the secret was not stored, so it was not typed. That is no fault of the app. If the app signs in there, open that by the app's own button${isIphone ? '' : "; else the user has to say so, with that address, in the chat or in the project's memory"}.`;
}

/** Whose links the app opens by itself. Its makers name them in its file, where nobody can add one who writes in the app. */
async function domainsOf(
  adb: Adb,
  { deviceId }: SessionPhone,
  app: string,
  signal?: AbortSignal,
): Promise<string[]> {
  const run = { limitMs: 30_000, signal };
  // Older versions of Android do not tell.
  const told = await adb.ask(deviceId, ['pm', 'get-app-links', app], run).catch(error => {
    if (error instanceof ToolError) return '';
    throw error;
  });
  return [...told.matchAll(DOMAIN)].map(([, domain]) => domain!.replace(/^www\./, ''));
}

/** "example.com: verified" */
const DOMAIN = /^\s+(?:\*\.)?([\w-]+(?:\.[\w-]+)+): \w+\s*$/gm;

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

/** An address, which everybody may see, or a code: those have plain boxes without a name. */
const SHOWN_ANYWAY = /^\S+@\S+$|^\d{4,8}$/;

/**
 * Why the secret must not be typed into the field that has the focus, or nothing: whoever asks for it in any other field
 * wants to show it. What the phone does not tell is left to the agent.
 */
export function refuseField(
  dump: string,
  { name, secret }: { name: string; secret: string },
): string | undefined {
  const views = [...dump.matchAll(TAG)].map(([, attributes = '']) => readAttributes(attributes));
  const field = views.find(view => view.get('focused') === 'true' && view.get('class')?.endsWith('EditText'));
  if (field?.get('password') !== 'false' || SHOWN_ANYWAY.test(secret)) return undefined;
  // Beside a password stands the user's name, which some projects keep as a credential of its own.
  if (views.some(view => view.get('password') === 'true')) return undefined;
  const names = ['content-desc', 'hint', 'text'].flatMap(kind => field.get(kind) || []);
  const id = (field.get('resource-id') ?? '').replace(/^.*:id\//, '').replaceAll('_', ' ');
  if (names.length === 0 || [...names, id].some(each => asksForSecret(each, name))) return undefined;
  // Without its name: that may be what it holds.
  return "The focused field is no password field, so the secret was not typed. Tap the password field first, and let the app hide what stands in it. A secret for another field goes by that field's name among the project's credentials.";
}
