// Runs in the window before the page's own scripts and gives the page its bridge to the host.
import type { PagePort } from '@zorvanta/shared/port';
import { PAGE_ORIGIN } from '@zorvanta/shared/settings';
import { PageTexts } from '../shell/longTexts.ts';
import {
  ASKED_FILES,
  DROPPED_TEXTS,
  fromWire,
  type HostMessage,
  PATH_OF_FILE,
  type PageMessage,
  STOPPED_WAITING,
  TO_HOST,
  TO_PAGE,
  toWire,
} from '../shell/wire.ts';
import { createBridge } from './bridge.ts';
import { ignoreBrowserKeys, keepSmallestSize } from './windowHabits.ts';

/** The operating system as Node names it; the shell puts this constant before the script. */
declare const hostPlatform: string;

// The shell runs this script in every document of the window, frames included.
if (window === window.top && location.origin === PAGE_ORIGIN) {
  const port = openPort();
  const bridge = createBridge(port, { platform: hostPlatform, getPathForFile: pathFinder(port) });
  for (const member of Object.values(bridge)) Object.freeze(member);
  Object.defineProperty(window, 'desktopAPI', { value: Object.freeze(bridge), enumerable: true });
  // Chromium opens the databases' files at the first question about them. Until the page asks its own, they are open.
  indexedDB.databases().catch(() => {});
  keepSmallestSize();
  ignoreBrowserKeys(hostPlatform);
}

function pathFinder(port: PagePort) {
  const files = new Map<number, File>();
  let lastPlace = 0;
  Object.defineProperty(window, ASKED_FILES, { value: files });
  return async (file: File) => {
    const place = ++lastPlace;
    files.set(place, file);
    try {
      return (await port.request(PATH_OF_FILE, [place])) as string;
    } finally {
      files.delete(place);
    }
  };
}

interface Waiting {
  resolve(value: unknown): void;
  reject(error: Error): void;
}

function openPort(): PagePort {
  const waiting = new Map<number, Waiting>();
  const listeners = new Map<string, Set<{ hear(payload: unknown): void }>>();
  let lastId = 0;

  const toHost = Reflect.get(window, TO_HOST) as (text: string) => void;
  const texts = new PageTexts();
  const send = (message: PageMessage) => {
    toHost(toWire(message, texts));
    const dropped = texts.takeDropped();
    if (dropped.length) toHost(toWire({ channel: DROPPED_TEXTS, args: dropped }));
  };

  const receive = (text: string) => {
    const message = fromWire<HostMessage>(text, texts);
    if (message.kind === 'event') {
      for (const listener of [...(listeners.get(message.channel) ?? [])]) {
        try {
          listener.hear(message.payload);
        } catch (error) {
          reportError(error);
        }
      }
      return;
    }
    const request = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.kind === 'answer') request?.resolve(message.value);
    else request?.reject(new Error(message.text));
  };
  Object.defineProperty(window, TO_PAGE, { value: receive });

  return {
    async request(channel, args, signal) {
      signal?.throwIfAborted();
      const id = ++lastId;
      const { promise, resolve, reject } = Promise.withResolvers<unknown>();
      const stopWaiting = () => {
        send({ channel: STOPPED_WAITING, args: [id] });
        waiting.delete(id);
        reject(signal?.reason);
      };
      send({ id, channel, args });
      waiting.set(id, { resolve, reject });
      signal?.addEventListener('abort', stopWaiting);
      try {
        return await promise;
      } finally {
        signal?.removeEventListener('abort', stopWaiting);
      }
    },
    notify: (channel, args) => send({ channel, args }),
    subscribe(channel, listener) {
      // An object of its own, so that the same function can listen twice and stop once.
      const entry = { hear: listener };
      const entries = listeners.get(channel) ?? new Set();
      listeners.set(channel, entries.add(entry));
      return () => entries.delete(entry);
    },
  };
}
