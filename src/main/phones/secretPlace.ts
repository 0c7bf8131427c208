// Links in an app lead to browsers and other apps. A stored secret is for the app under test alone.
import type { ScreenElement } from '@zorvanta/engine-core';
import { asksForSecret, isNamedAddress } from '@zorvanta/engine-core/browser';
import type { Adb } from './adb.ts';
import { inspect, viewsIn } from './androidScreen.ts';
import { requireAppName } from './apps.ts';
import type { DeviceManagerService } from './deviceManager.ts';
import type { IosDeviceService } from './iosDevice.ts';
import { runTool, ToolError } from './runTool.ts';
import type { SessionPhone } from './sessionPhone.ts';
import type { Point } from './trail.ts';
import { addressesInApp, addressesOnSimulator, showsOwnPagesAlone, showsPage } from './webPages.ts';

/** The phone's own sign-in with its maker: nobody else can put a page there. */
const SYSTEM_SIGN_IN = ['com.google.android.gms', 'com.apple.AuthKitUIService'];

/** How browsers name the place where they show the address. */
const ADDRESS_BAR =
  /:id\/(?:url_bar|location_bar_edit_text|url_field|mozac_browser_toolbar_url_view|omnibarTextInput)$/;

export interface SecretPlace {
  /** Under test. */
  app?: unknown;
  /** Which may have the secret as well. Absent where nobody can tell. */
  hosts?: unknown;
}

export interface PlaceOptions {
  adb: Adb;
  devices: Pick<DeviceManagerService, 'findProcess'>;
  iphones: Pick<IosDeviceService, 'isDriven'>;
  /** Nothing where the phone does not tell, as of a list that opens from a field. */
  findAppInFront(phone: SessionPhone, signal?: AbortSignal): Promise<string | undefined>;
}

/** What can be typed into. */
export interface Sight {
  /** By Android's own inspector. Empty where it does not tell. */
  dump: string;
  /** Of an iPhone. Absent where it does not tell, as simulators don't: they leave out passwords and what is a page. */
  fields?: readonly ScreenElement[];
}

/** Why the secret must not be typed into what the phone shows, or nothing. */
export async function refuseOnPhone(
  options: PlaceOptions,
  phone: SessionPhone,
  { app, hosts }: SecretPlace,
  sight: Sight,
  signal?: AbortSignal,
): Promise<string | undefined> {
  const { trail } = phone;
  // Where the project names no app, and no phone tells which one is open, nobody knows what belongs to it.
  if (!(trail?.app ?? app) || !Array.isArray(hosts)) return undefined;
  const tested = requireAppName(trail?.app ?? app);
  const { dump } = sight;
  const field = focusedField(dump);
  const shown = (await options.findAppInFront(phone, signal)) ?? field?.told.get('package');
  if (!shown || SYSTEM_SIGN_IN.includes(shown)) return undefined;
  const isInApp = shown === tested;
  // A browser under test begins with the page that was open last, whoever has led there.
  const isBrowser = isInApp && shownAddress(dump) !== undefined;
  const isLedByApp = !isBrowser && (trail ? trail.isLedByApp(shown) : isInApp);
  const isSignIn = isLedByApp && (trail?.signsIn ?? true);
  if (isInApp && isSignIn) return undefined;
  const { deviceId, platform } = phone;
  const isOnSimulator = isInApp && platform === 'ios' && !options.iphones.isDriven(deviceId);
  const pages = isOnSimulator ? await addressesOnSimulator(deviceId, signal) : undefined;
  const isPage = pages
    ? pages.length > 0
    : await goesIntoPage(options.adb, phone, sight, { shown, isInApp }, signal);
  if (!isPage) return isInApp ? undefined : refusalOfApp(shown);
  if (isSignIn) return undefined;

  const told =
    pages ?? (await readAddresses(options, phone, { shown, tested, at: field?.centre, dump }, signal));
  const addresses = told.length > 0 || isInApp ? told : [trail?.opened ?? []].flat();
  const before = isBrowser ? [] : (trail?.own ?? []);
  const own = [...hosts, ...before.map(address => URL.parse(address)?.host || address)];
  const seen = { app: tested, hosts: own, isInApp, isLedByApp };
  const foreign = await findForeign(options, phone, addresses, seen, signal);
  if (foreign) {
    const { from = [] } = trail ?? {};
    const isFromApp =
      isLedByApp && from.length > 0 && !(await findForeign(options, phone, from, seen, signal));
    return isFromApp ? undefined : refusalAt(URL.parse(foreign)?.host || foreign);
  }
  // Simulators do not always tell what is a page.
  const mayBeNative = platform === 'ios' && !sight.fields;
  if (addresses.length > 0 || (isLedByApp && (mayBeNative || trail?.isOnOwnPage !== false))) return undefined;
  if (!isInApp && !isLedByApp) return refusalOfApp(shown);
  if (trail?.login && hosts.includes(trail.login)) return undefined;
  const isOwn = dump && (await showsOwnPagesAlone(options.adb, deviceId, { app: tested, dump }, signal));
  return isOwn ? undefined : refusalOfPage(phone);
}

interface Seen {
  /** Under test. */
  app: string;
  /** Where the secret belongs, too. */
  hosts: string[];
  isInApp: boolean;
  /** By buttons alone. */
  isLedByApp: boolean;
}

/** The first of the addresses that is none of the app's. */
async function findForeign(
  options: PlaceOptions,
  phone: SessionPhone,
  addresses: readonly string[],
  { app, hosts, isInApp, isLedByApp }: Seen,
  signal?: AbortSignal,
): Promise<string | undefined> {
  const domains = addresses.length > 0 ? await domainsOf(options.adb, phone, app, signal) : [];
  for (const address of addresses) {
    const { protocol = '', hostname = '' } = URL.parse(address) ?? {};
    const isOwn =
      // Nobody but the app has such pages, while files may have come from anybody.
      (isInApp && (OWN_PAGE.test(address) || !SHARED.test(protocol))) ||
      isNamedAddress({ hosts }, address) ||
      domains.some(domain => `.${hostname}`.endsWith(`.${domain}`)) ||
      (await isNamedByApp(options.adb, phone, { app, address, isLedByApp }, signal));
    if (!isOwn) return address;
  }
  return undefined;
}

/** Within the app itself, whose makers mostly serve them under the first of these names. */
const OWN_PAGE =
  /^(?:https?:\/\/(?:localhost|appassets\.androidplatform\.net)\/|file:\/\/\/(?:android_|.*\/Bundle\/Application\/[^/]+\/[^/]+\.app\/))/;
const SHARED = /^(?:https?|about|data|blob|file|content):$/;

const NO_FAULT = 'so it was not typed. That is no fault of the app';
const BY_ITSELF = 'restart the app, and go straight there, by buttons rather than links';

const refusalAt = (place: string): string =>
  `The phone shows ${place}, for which the secret was not stored, ${NO_FAULT}. If the app signs in there, ${BY_ITSELF}; else the user has to say so, with that address, in the chat or in the project's memory.`;

const refusalOfApp = (app: string): string =>
  `The phone shows the app ${app}, for which the secret was not stored, ${NO_FAULT}. Go back to the app under test by mobile_launch_app.`;

const refusalOfPage = ({ trail }: SessionPhone): string => {
  const login = trail?.login;
  const advice = login
    ? `If nothing else leads there, ask the user in these words: "Is ${login} the app's own?" Until the user has said so, there is no verdict on what lies behind`
    : 'There is no verdict on what lies behind, until the user signs in there by hand';
  return `A link has led to this web page, and nothing tells whose it is, ${NO_FAULT}. If the app signs in there, ${BY_ITSELF}. ${advice}.`;
};

/** Of the web page at a point, or of those in view. */
export async function readAddresses(
  { adb, devices }: Pick<PlaceOptions, 'adb' | 'devices'>,
  { deviceId, platform }: SessionPhone,
  { shown, tested, at, dump }: { shown: string | undefined; tested: string; at?: Point; dump?: string },
  signal?: AbortSignal,
): Promise<string[]> {
  // Of an iPhone's pages nobody can tell the address.
  if (platform === 'ios') return [];
  // The app under test may be a browser.
  const bar = shownAddress(dump ?? (await inspect(adb, deviceId, signal).catch(() => '')));
  if (bar || shown !== tested) return [bar ?? []].flat();
  const process = await devices.findProcess(deviceId, tested, signal);
  return process ? addressesInApp(adb, deviceId, process, at, signal) : [];
}

/** Whether typing goes into a web page, which the app may show inside itself. */
async function goesIntoPage(
  adb: Adb,
  { deviceId, platform }: SessionPhone,
  { dump, fields }: Sight,
  { shown, isInApp }: { shown: string; isInApp: boolean },
  signal?: AbortSignal,
): Promise<boolean> {
  if (platform === 'ios') {
    if (!fields) return isInApp || /safari/i.test(shown);
    return /safari/i.test(shown) || (fields.length > 0 && fields.every(({ inPage }) => inPage));
  }
  const views = viewsIn(dump);
  if (!isInApp && shownAddress(dump)) return true;
  // Pages tell their fields late.
  const holdsPage = () => views.some(({ told }) => told.get('class')?.endsWith('WebView'));
  if (views.length > 0) return focusedField(dump)?.isInPage ?? holdsPage();
  // Pages that never rest keep the inspector away.
  if (!isInApp) return true;
  return showsPage(adb, deviceId, shown, signal);
}

function focusedField(dump: string) {
  const views = viewsIn(dump);
  const view = views.find(
    ({ told }) => told.get('focused') === 'true' && told.get('class')?.endsWith('EditText'),
  );
  const [left = 0, top = 0, right = 0, bottom = 0] = (view?.told.get('bounds')?.match(/-?\d+/g) ?? []).map(
    Number,
  );
  return view && { ...view, centre: { x: (left + right) / 2, y: (top + bottom) / 2 } };
}

/** Whose links the app opens by itself. Its makers name them in its file, where nobody can add one who writes in the app. */
async function domainsOf(
  adb: Adb,
  { deviceId, platform }: SessionPhone,
  app: string,
  signal?: AbortSignal,
): Promise<string[]> {
  if (platform === 'ios') return [];
  const run = { limitMs: 30_000, signal };
  // Older versions of Android do not tell.
  const told = await adb.ask(deviceId, ['pm', 'get-app-links', app], run).catch(error => {
    if (error instanceof ToolError) return '';
    throw error;
  });
  return [...told.matchAll(DOMAIN)].map(([, domain]) => domain!.replace(/^www\./, ''));
}

/**
 * Whether the app's own file names this place. Many apps draw buttons that look like links. They also name places where
 * everybody can put a page and link it, but those are not called after signing in.
 */
async function isNamedByApp(
  adb: Adb,
  { deviceId, platform }: SessionPhone,
  { app, address, isLedByApp }: Pick<Seen, 'app' | 'isLedByApp'> & { address: string },
  signal?: AbortSignal,
): Promise<boolean> {
  const { host = '' } = URL.parse(address) ?? {};
  if (!/^[\w-]+(?:\.[\w-]+)*(?::\d+)?$/.test(host) || !(isLedByApp || SIGN_IN_HOST.test(host))) return false;
  const pattern = `(^|[^a-z0-9.-])(www\\.)?${host.replaceAll('.', '\\.')}([^a-z0-9.-]|$)`;
  const run = { limitMs: 60_000, signal };
  try {
    const told =
      platform === 'ios'
        ? (await runTool('sh', ['-c', SEARCH_BUNDLE, app, pattern, deviceId], run)).stdout
        : await adb.ask(deviceId, ['sh', '-c', SEARCH_FILE, app, pattern], run);
    return String(told).trim() === 'named';
  } catch (error) {
    // Older versions of Android cannot look into it.
    if (error instanceof ToolError) return false;
    throw error;
  }
}

const SIGN_IN_HOST =
  /(?:^|[.-])(?:log-?in|sign-?in|sso|accounts?|idp?|identity)[.-]|auth|okta|cognito|onelogin|b2clogin|microsoftonline/i;

const SEARCH_FILE =
  'if for file in $(pm path "$0" | cut -d: -f2); do unzip -p "$file"; done | grep -qaiE "$1"; then echo named; fi';

/** A simulator's apps lie on this machine, in a folder each. */
const SEARCH_BUNDLE =
  'folder=$(xcrun simctl get_app_container "$2" "$0" app) && LC_ALL=C grep -rqaiE "$1" "$folder" && echo named || true';

/** "example.com: verified" */
const DOMAIN = /^\s+(?:\*\.)?([\w-]+(?:\.[\w-]+)+): \w+\s*$/gm;

/** What stands in the browser's own bar. A page may give its parts the same names. */
export function shownAddress(dump: string): string | undefined {
  const bar = viewsIn(dump).find(
    ({ told, isInPage }) => !isInPage && told.get('text') && ADDRESS_BAR.test(told.get('resource-id') ?? ''),
  );
  const text = bar?.told.get('text');
  return !text || /^https?:/i.test(text) ? text : `https://${text}`;
}

/** An address, which everybody may see, or a code: those have plain boxes without a name. */
const SHOWN_ANYWAY = /^\S+@\S+$|^\d{4,8}$/;

/**
 * Why the secret must not be typed into the field that has the focus, or nothing: whoever asks for it in any other field
 * wants to show it. What the phone does not tell is left to the agent.
 */
export function refuseField(
  { dump, fields }: Sight,
  { name, secret }: { name: string; secret: string },
): string | undefined {
  if (SHOWN_ANYWAY.test(secret)) return undefined;
  // An iPhone does not tell which of them has the focus.
  const mayAsk = ({ type = '', ...field }: ScreenElement) => {
    const names = [field.label, field.name, field.value].filter(each => each !== undefined);
    return type.startsWith('Secure') || names.length === 0 || names.some(each => asksForSecret(each, name));
  };
  if (fields?.length) return fields.some(mayAsk) ? undefined : NO_PASSWORD_FIELD;
  const field = focusedField(dump)?.told;
  if (field?.get('password') !== 'false') return undefined;
  const names = ['content-desc', 'hint', 'text'].flatMap(kind => field.get(kind) || []);
  const id = (field.get('resource-id') ?? '').replace(/^.*:id\//, '').replaceAll('_', ' ');
  if (names.length === 0 || [...names, id].some(each => asksForSecret(each, name))) return undefined;
  return NO_PASSWORD_FIELD;
}

/** Without the field's name: that may be what it holds. */
const NO_PASSWORD_FIELD =
  "The focused field is no password field, so the secret was not typed. Tap the password field first, and let the app hide what stands in it. A secret for another field goes by that field's name among the project's credentials.";
