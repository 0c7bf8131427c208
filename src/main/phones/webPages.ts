// Which addresses an app shows inside itself. The phone names only the app, but builds that may be debugged tell, and so does
// every app on most emulators.
import { type Adb, PhoneUnreachableError } from './adb.ts';
import { viewsIn } from './androidScreen.ts';
import { runTool, ToolError } from './runTool.ts';
import { resolveMobilecliPath } from './serverProcess.ts';
import type { Point } from './trail.ts';

const LIMIT_MS = 5000;

interface ToldPage {
  type?: string;
  url?: string;
  /** Itself JSON: where the page is on the screen. */
  description?: string;
}

interface Place {
  attached?: boolean;
  visible?: boolean;
  screenX?: number;
  screenY?: number;
  width?: number;
  height?: number;
}

/** Of the pages in view, or of those at a point in the phone's pixels. None where the app does not tell. */
export async function addressesInApp(
  adb: Adb,
  deviceId: string,
  process: string,
  at?: Point,
  signal?: AbortSignal,
): Promise<string[]> {
  const run = { limitMs: LIMIT_MS, signal };
  const socket = `localabstract:webview_devtools_remote_${process}`;
  let port = '';
  try {
    port = String((await adb.onDevice(deviceId, ['forward', 'tcp:0', socket], run)).stdout).trim();
    const limit = AbortSignal.any([AbortSignal.timeout(LIMIT_MS), ...(signal ? [signal] : [])]);
    const answer = await fetch(`http://127.0.0.1:${Number(port)}/json/list`, { signal: limit });
    const pages: unknown = await answer.json();
    return Array.isArray(pages)
      ? pages.flatMap((page: ToldPage) => (isThere(page, at) ? page.url! : []))
      : [];
  } catch (error) {
    if (error instanceof PhoneUnreachableError || signal?.aborted) throw error;
    return [];
  } finally {
    if (port) await adb.onDevice(deviceId, ['forward', '--remove', `tcp:${port}`], run).catch(() => {});
  }
}

/**
 * Whether the pages that an app shows can only be its own. Capacitor, by which most web apps become phone apps, opens all other
 * sites in the browser, but for those that the app's makers have named. In-app browsers have views of their own.
 */
export async function showsOwnPagesAlone(
  adb: Adb,
  deviceId: string,
  { app, dump }: { app: string; dump: string },
  signal?: AbortSignal,
): Promise<boolean> {
  const inView = viewsIn(dump).filter(({ told, isInPage }) => !isInPage && told.get('class') === WEB_VIEW);
  const isMain = inView.length === 1 && inView[0]!.told.get('resource-id')?.endsWith(':id/webview');
  if (!isMain) return false;
  const shown = (await viewsOf(adb, deviceId, app, signal)).flatMap(each => each.match(VISIBLE_PAGES) ?? []);
  if (shown.length !== 1 || !shown[0]!.startsWith('CapacitorWebView{')) return false;
  const run = { limitMs: 30_000, signal };
  const told = await adb.ask(deviceId, ['sh', '-c', READ_SETTINGS, app], run).catch(error => {
    if (error instanceof ToolError) return '';
    throw error;
  });
  try {
    const { allowNavigation = [] } = JSON.parse(told).server ?? {};
    return [allowNavigation].flat().every(host => NAMES_SITE.test(host));
  } catch {
    return false;
  }
}

const WEB_VIEW = 'android.webkit.WebView';
const READ_SETTINGS = 'unzip -p "$(pm path "$0" | grep base.apk | cut -d: -f2)" assets/capacitor.config.json';
/** "*.shop.test", but neither "*" nor "*.test" */
const NAMES_SITE = /[^.*]\.[^.*]/;

/** Whether an app shows a web page, be it beneath a dialog: pages ask by dialogs that look like the app's. */
export async function showsPage(
  adb: Adb,
  deviceId: string,
  app: string,
  signal?: AbortSignal,
): Promise<boolean> {
  const own = await viewsOf(adb, deviceId, app, signal);
  // Busy apps do not tell their views.
  return own.length === 0 || own.some(each => each.match(VISIBLE_PAGES) || !each.includes('View Hierarchy'));
}

/** Of each of its activities. */
async function viewsOf(adb: Adb, deviceId: string, app: string, signal?: AbortSignal): Promise<string[]> {
  const run = { limitMs: 30_000, signal };
  const told = await adb.ask(deviceId, ['dumpsys', 'activity', 'top'], run);
  return told.split(/^\s*ACTIVITY /m).filter(each => each.startsWith(`${app}/`));
}

/** "android.webkit.WebView{5a1d4e0 VFEDHVC.. …}" */
const VISIBLE_PAGES = /\w*(?:Web|Gecko)View\w*\{\w+ V/g;

/**
 * Of the pages that a simulator's app shows inside itself, by Xcode's debugger. Nothing where it does not tell, nor while the
 * system shows a page for the app.
 */
export async function addressesOnSimulator(
  udid: string,
  signal?: AbortSignal,
): Promise<string[] | undefined> {
  const run = { limitMs: 60_000, signal };
  try {
    const answer = await runTool(resolveMobilecliPath(), ['webview', 'list', '--device', udid], run);
    const { data }: { data: { url: string; visible?: boolean }[] } = JSON.parse(String(answer.stdout));
    const { stdout } = await runTool('xcrun', ['simctl', 'spawn', udid, 'launchctl', 'list'], run);
    if (String(stdout).includes('com.apple.SafariViewService')) return undefined;
    return data.flatMap(({ url, visible }) => (visible === false ? [] : url));
  } catch {
    signal?.throwIfAborted();
    return undefined;
  }
}

function isThere({ type, url, description }: ToldPage, at: Point | undefined): boolean {
  if (type !== 'page' || !url) return false;
  const place: Place = description ? JSON.parse(description) : {};
  const { attached, visible, screenX: x = 0, screenY: y = 0, width, height } = place;
  if (attached === false || visible === false) return false;
  if (!at || !width || !height) return true;
  return at.x >= x && at.x <= x + width && at.y >= y && at.y <= y + height;
}
