import { setTimeout as pause } from 'node:timers/promises';
import type { ScreenElement } from '@zorvanta/engine-core';
import type { Adb } from './adb.ts';

const LIMIT_MS = 30_000;
const ATTEMPTS = 3;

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
  deviceId: string,
  signal?: AbortSignal,
): Promise<ScreenElement[]> {
  for (let attempt = 1; ; attempt += 1) {
    const { stdout } = await adb.onDevice(deviceId, ['exec-out', 'uiautomator', 'dump', '/dev/tty'], {
      limitMs: LIMIT_MS,
      signal,
    });
    const answer = String(stdout);
    if (answer.includes('<hierarchy')) return elementsIn(answer);
    // A screen that has just come has no views yet, and one that never rests gives none.
    if (attempt === ATTEMPTS) throw new Error(`The phone did not tell what it shows: ${answer.trim()}`);
    await pause(300, undefined, { signal });
  }
}

function elementsIn(dump: string): ScreenElement[] {
  const tags = [...dump.matchAll(TAG)];
  return tags.flatMap(([, attributes, isClosed], index) => {
    if (attributes === undefined) return [];
    const isLeaf = Boolean(isClosed) || tags[index + 1]?.[0] === '</node>';
    const element = readElement(attributes, isLeaf);
    return element ?? [];
  });
}

function readElement(attributes: string, isLeaf: boolean): ScreenElement | undefined {
  const values = new Map([...attributes.matchAll(ATTRIBUTE)].map(([, name, value]) => [name, plain(value!)]));
  const told = (name: string) => values.get(name) ?? '';
  const is = (name: string) => told(name) === 'true';
  const [left = 0, top = 0, right = 0, bottom = 0] = (BOUNDS.exec(told('bounds')) ?? []).slice(1).map(Number);
  if (right <= left || bottom <= top) return undefined;
  const hint = told('hint');
  // An empty field says what it asks for.
  const text = told('text') === hint ? '' : told('text');
  const label = told('content-desc') || hint;
  // What has no parts and no words may be a picture.
  if (!text && !label && !is('checkable') && !is('focused') && !isLeaf) return undefined;
  return {
    type: told('class'),
    text,
    label,
    rect: { x: left, y: top, width: right - left, height: bottom - top },
    ...(is('focused') && { focused: true }),
    ...(is('checkable') && { checked: is('checked') }),
    ...(is('selected') && { selected: true }),
    ...(!is('enabled') && { enabled: false }),
    ...(is('clickable') && { clickable: true }),
  };
}

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

const plain = (text: string): string =>
  text.replace(/&(?:#(x?)([\da-f]+)|(\w+));/gi, (entity, isHex: string, code: string, name: string) =>
    name ? (ENTITIES[name] ?? entity) : String.fromCodePoint(Number.parseInt(code, isHex ? 16 : 10)),
  );
