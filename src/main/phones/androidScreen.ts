import { setTimeout as pause } from 'node:timers/promises';
import type { ScreenElement } from '@zorvanta/engine-core';
import { type Adb, PhoneUnreachableError } from './adb.ts';
import { withNames } from './androidNames.ts';
import type { DeviceManagerService } from './deviceManager.ts';

const LIMIT_MS = 30_000;
const ATTEMPTS = 3;
const UNTOLD = 'The phone did not tell what it shows';
/** Where nothing belongs to an app, the phone is locked or dark, or its notifications are open. */
const OF_AN_APP = /package="(?!com\.android\.systemui")/;

const RESTLESS = /could not get idle state/;

/** Beginnings and ends, of which only the beginnings say something. */
const TAG = /<node\b((?:[^>"]|"[^"]*")*?)(\/?)>|<\/node>/g;
const ATTRIBUTE = /([\w-]+)="([^"]*)"/g;
const BOUNDS = /\[(-?\d+),(-?\d+)\]\[(-?\d+),(-?\d+)\]/;

/**
 * What an Android phone shows, by its own inspector. The device server would leave out what is ticked, chosen or disabled,
 * and a verdict may be about just that.
 */
export async function readAndroidScreen(
  adb: Adb,
  devices: Pick<DeviceManagerService, 'unlock'>,
  deviceId: string,
  signal?: AbortSignal,
): Promise<ScreenElement[]> {
  for (let attempt = 1; ; attempt += 1) {
    const answer = await inspect(adb, deviceId, signal);
    const isApp = OF_AN_APP.test(answer);
    if (!isApp && attempt === 1) await devices.unlock(deviceId, signal);
    else if (answer.includes('<hierarchy'))
      return withNames(viewsIn(answer).flatMap(view => readElement(view) ?? []));
    // A screen that has just come has no views yet. One that never rests, as with a countdown, was waited for long enough.
    if (attempt === ATTEMPTS || RESTLESS.test(answer)) throw new Error(`${UNTOLD}: ${answer.trim()}`);
    await pause(300, undefined, { signal });
  }
}

export async function inspect(adb: Adb, deviceId: string, signal?: AbortSignal): Promise<string> {
  const command = ['exec-out', 'uiautomator', 'dump', '/dev/tty'];
  try {
    return String((await adb.onDevice(deviceId, command, { limitMs: LIMIT_MS, signal })).stdout);
  } catch (error) {
    // Some screens cannot be told, while pictures of them can be taken.
    const isSilent = error instanceof PhoneUnreachableError && error.state === 'silent';
    throw isSilent ? new Error(UNTOLD, { cause: error }) : error;
  }
}

interface View {
  told: Map<string, string>;
  isLeaf: boolean;
  isInPage: boolean;
}

/** A page may call its parts what it likes, so it counts what lies around them. */
export function viewsIn(dump: string): View[] {
  const tags = [...dump.matchAll(TAG)];
  let [depth, page] = [0, Number.POSITIVE_INFINITY];
  return tags.flatMap(([, attributes, isClosed], index) => {
    if (attributes === undefined) {
      depth -= 1;
      if (depth === page) page = Number.POSITIVE_INFINITY;
      return [];
    }
    const told = readAttributes(attributes);
    const isInPage = page < depth;
    if (!isClosed) {
      if (!isInPage && told.get('class')?.endsWith('WebView')) page = depth;
      depth += 1;
    }
    return { told, isInPage, isLeaf: Boolean(isClosed) || tags[index + 1]?.[0] === '</node>' };
  });
}

const readAttributes = (attributes: string): Map<string, string> =>
  new Map([...attributes.matchAll(ATTRIBUTE)].map(([, name, value]) => [name!, plain(value!)]));

function readElement({ told: values, isLeaf, isInPage }: View): ScreenElement | undefined {
  const told = (name: string) => values.get(name) ?? '';
  const is = (name: string) => told(name) === 'true';
  const [left = 0, top = 0, right = 0, bottom = 0] = (BOUNDS.exec(told('bounds')) ?? []).slice(1).map(Number);
  if (right <= left || bottom <= top) return undefined;
  const hint = told('hint');
  // An empty field says what it asks for.
  const text = told('text') === hint ? '' : told('text');
  const label = told('content-desc') || hint;
  const isPlain = told('class') === 'android.view.View';
  // In apps made with Compose, what is chosen already takes no taps.
  const isControl = is('clickable') || is('checkable') || (isPlain && is('selected'));
  // What has no parts and no words may be a picture. A row has its words in its parts, and takes taps beside them.
  const says = text || label || isControl || is('focused') || is('scrollable');
  if (!says && !isLeaf) return undefined;
  // Apps made with Flutter have no other texts.
  const isText = isPlain && label && !text && !isControl && !isInPage;
  return {
    type: isText ? 'android.widget.TextView' : told('class'),
    text: isText ? label : text,
    label,
    app: told('package'),
    rect: { x: left, y: top, width: right - left, height: bottom - top },
    ...(is('focused') && { focused: true }),
    ...(is('checkable') && { checked: is('checked') }),
    ...(is('selected') && { selected: true }),
    ...(!is('enabled') && { enabled: false }),
    ...(isControl && { clickable: true }),
    ...(is('scrollable') && { scrollable: true }),
    ...(isInPage && { inPage: true }),
  };
}

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

const plain = (text: string): string =>
  text.replace(/&(?:#(x?)([\da-f]+)|(\w+));/gi, (entity, isHex: string, code: string, name: string) =>
    name ? (ENTITIES[name] ?? entity) : String.fromCodePoint(Number.parseInt(code, isHex ? 16 : 10)),
  );
