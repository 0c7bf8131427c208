// A small client of Chromium's debugging pipe.
import type { Readable, Writable } from 'node:stream';
import type { CDPSession } from 'playwright-core';
import { decode, ENVELOPE_SIZE, encode, messageSize } from './cbor.ts';

export interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
  /** The page that asked for this one. */
  openerId?: string;
}

/** The events that the shell listens to, with the fields it reads. */
export interface CdpEvents {
  'Target.attachedToTarget': { sessionId: string; targetInfo: TargetInfo };
  'Target.detachedFromTarget': { sessionId: string };
  'Inspector.targetCrashed': Record<string, never>;
  'Page.windowOpen': { url: string };
  'Page.javascriptDialogOpening': { type: 'alert' | 'confirm' | 'prompt' | 'beforeunload' };
  'Page.javascriptDialogClosed': { result: boolean };
  'Browser.downloadWillBegin': { guid: string; url: string };
  'Browser.downloadProgress': {
    guid: string;
    state: 'inProgress' | 'completed' | 'canceled';
    filePath?: string;
  };
  'Fetch.requestPaused': {
    requestId: string;
    frameId: string;
    resourceType: string;
    request: {
      url: string;
      method: string;
      headers: Record<string, string>;
      /**
       * Already bytes rather than Base64, because the pipe speaks CBOR.
       */
      postDataEntries?: { bytes: Buffer }[];
    };
  };
  'Runtime.bindingCalled': { name: string; payload: string; executionContextId: number };
  'Runtime.executionContextCreated': {
    context: {
      id: number;
      uniqueId: string;
      origin: string;
      auxData: { isDefault: boolean; frameId: string };
    };
  };
  'Runtime.executionContextsCleared': Record<string, never>;
}

/**
 * `never` lets listeners of different events share one map; `CdpSession.on` gives each its real
 * type.
 */
type Listener = (parameters: never) => void;

interface Waiting {
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** An answer, which has an id, or an event. */
interface Message {
  id?: number;
  result?: unknown;
  error?: { message: string };
  method?: string;
  params?: unknown;
  sessionId?: string;
}

/**
 * Numbers each command and keeps its promise until the answer with that number arrives. Messages
 * without a number go to the listeners of their session and event.
 */
export class CdpConnection {
  /** Resolves when the pipe is dead; everything that still waited has failed by then. */
  readonly closed: Promise<void>;
  readonly browser: CdpSession;
  dead = false;
  #input: Writable;
  #lastId = 0;
  #waiting = new Map<number, Waiting>();
  /**
   * The key is session id, space, event name; the browser's own events have an empty id before the
   * space.
   */
  #listeners = new Map<string, Set<Listener>>();

  constructor(input: Writable, output: Readable) {
    this.#input = input;
    // Field initialisers run before the constructor's body, so `session` exists here although it
    // is declared further down.
    this.browser = this.session();
    this.closed = new Promise(resolve => {
      // May run more than once, as an error is often followed by a close: the second run finds
      // nothing waiting, and resolving again has no effect.
      const die = () => {
        this.dead = true;
        for (const { reject } of this.#waiting.values()) reject(new Error('Chromium has ended'));
        this.#waiting.clear();
        resolve();
      };
      // A write to a broken pipe reports its error here; without a listener, Node would throw it
      // and end the host.
      input.on('error', die);
      output.on('error', die).on('close', die);
    });
    readMessages(output, message => this.#receive(decode(message) as Message));
  }

  /** Without an id: the browser itself. */
  readonly session = (id?: string): CdpSession => new CdpSession(this, id);

  send(method: string, params: unknown, sessionId?: string): Promise<unknown> {
    return new Promise((resolve, reject) => {
      // After `die` has emptied the map nobody would settle a new entry, and its caller would wait
      // for ever.
      if (this.dead) return reject(new Error('Chromium has ended'));
      const id = ++this.#lastId;
      this.#waiting.set(id, { resolve, reject });
      // For the browser itself `sessionId` is undefined, and `encode` leaves it out.
      this.#input.write(encode({ id, method, params, sessionId }));
    });
  }

  /**
   * The key must be built as in `#receive`. A function added twice under one key is held once, so
   * either returned function removes it.
   */
  listen(event: string, listener: Listener, sessionId = ''): () => void {
    const key = `${sessionId} ${event}`;
    const listeners = this.#listeners.get(key) ?? new Set();
    this.#listeners.set(key, listeners.add(listener));
    return () => listeners.delete(listener);
  }

  #receive(message: Message): void {
    if (message.id === undefined) {
      const listeners = this.#listeners.get(`${message.sessionId ?? ''} ${message.method}`) ?? [];
      for (const listener of listeners) listener(message.params as never);
      return;
    }
    const waiting = this.#waiting.get(message.id);
    this.#waiting.delete(message.id);
    // An answer whose number is not waiting is ignored.
    if (message.error) waiting?.reject(new Error(message.error.message));
    else waiting?.resolve(message.result);
  }
}

/** The browser or one page of it. */
export class CdpSession {
  /**
   * Playwright's type ties each method name to its parameters and result for the compiler only;
   * nothing checks them at run time.
   */
  readonly send: CDPSession['send'];
  #connection: CdpConnection;
  #id: string | undefined;

  constructor(connection: CdpConnection, id?: string) {
    this.#connection = connection;
    this.#id = id;
    this.send = ((method: string, params: unknown) =>
      connection.send(method, params, id)) as CDPSession['send'];
  }

  /** The returned function removes the listener. */
  on<Name extends keyof CdpEvents>(event: Name, listener: (parameters: CdpEvents[Name]) => void): () => void {
    return this.#connection.listen(event, listener, this.#id);
  }
}

/**
 * Cuts the stream into whole messages by the length in each envelope. `length` is always the sum
 * of the chunks in `begun`.
 */
function readMessages(output: Readable, receive: (message: Buffer) => void): void {
  // A long message comes in many chunks; they are joined once, at its end.
  let begun: Buffer[] = [];
  let length = 0;
  output.on('data', (chunk: Buffer) => {
    begun.push(chunk);
    length += chunk.length;
    while (length >= ENVELOPE_SIZE) {
      // The size can be read only when the whole envelope head lies in one buffer.
      if (begun[0]!.length < ENVELOPE_SIZE) begun = [Buffer.concat(begun)];
      const size = messageSize(begun[0]!);
      if (length < size) return;
      const all = begun.length === 1 ? begun[0]! : Buffer.concat(begun);
      length -= size;
      // With 1000 bytes held and a first message of 300, 700 stay for the next round. They are
      // stored before `receive` runs, so a listener that throws leaves the position right. Both
      // parts are views of the same memory, not copies.
      begun = length ? [all.subarray(size)] : [];
      receive(all.subarray(0, size));
    }
  });
}
