// Which addresses an app shows inside itself. The phone names only the app, but builds that may be debugged tell, and so does
// every app on most emulators.
import { type Adb, PhoneUnreachableError } from './adb.ts';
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

/** Whether an app shows a web page, be it beneath a dialog: pages ask by dialogs that look like the app's. */
export async function showsPage(
  adb: Adb,
  deviceId: string,
  app: string,
  signal?: AbortSignal,
): Promise<boolean> {
  const run = { limitMs: 30_000, signal };
  const told = await adb.ask(deviceId, ['dumpsys', 'activity', 'top'], run);
  const own = told.split(/^\s*ACTIVITY /m).filter(each => each.startsWith(`${app}/`));
  // Busy apps do not tell their views.
  return own.length === 0 || own.some(each => VISIBLE_PAGE.test(each) || !each.includes('View Hierarchy'));
}

/** "android.webkit.WebView{5a1d4e0 VFEDHVC.. …}" */
const VISIBLE_PAGE = /(?:Web|Gecko)View\w*\{\w+ V/;

function isThere({ type, url, description }: ToldPage, at: Point | undefined): boolean {
  if (type !== 'page' || !url) return false;
  const place: Place = description ? JSON.parse(description) : {};
  const { attached, visible, screenX: x = 0, screenY: y = 0, width, height } = place;
  if (attached === false || visible === false) return false;
  if (!at || !width || !height) return true;
  return at.x >= x && at.x <= x + width && at.y >= y && at.y <= y + height;
}
