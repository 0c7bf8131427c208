// Carries requests of the page to the host, and answers and events back. Only the top frame of the application's own
// origin takes part: messages from any other document are not even read.
import { randomUUID } from 'node:crypto';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { PAGE_ORIGIN } from '@zorvanta/shared/settings';
import type { CdpSession } from './cdp.ts';
import { HostTexts } from './longTexts.ts';
import type { AnswerPage } from './shell.ts';
import {
  ASKED_FILES,
  DROPPED_TEXTS,
  fromWire,
  PATH_OF_FILE,
  type PageMessage,
  STOPPED_WAITING,
  TO_HOST,
  TO_PAGE,
  toWire,
} from './wire.ts';

/** Longer texts go by file: the debugging pipe needs more than 100 ms for a megabyte, a file about 10. */
const LONGEST_BY_PIPE = 64 * 1024;

export interface TransportOptions {
  /** The window's own frame. */
  topFrame: string;
  /** Folder for long texts on their way to the page; the transport owns it. */
  folder: string;
  answer: AnswerPage;
  /** The document that had the bridge is gone. */
  onPageGone?(): void;
}

interface PageDocument {
  id: number;
  /** Unlike the id, never used again: a late answer must not reach the document that came after. */
  uniqueId: string;
  texts: HostTexts;
  /** The requests at work, by their ids. */
  requests: Map<number, AbortController>;
}

export class Transport {
  #page: CdpSession;
  #options: TransportOptions;
  /** The document that has the bridge; a reload brings a new one. */
  #document: PageDocument | undefined;
  /** Keeps messages in order although some of them take the way by file. */
  #lastDelivery: Promise<unknown> = Promise.resolve();

  constructor(page: CdpSession, options: TransportOptions) {
    this.#page = page;
    this.#options = options;
  }

  /** To be called before the page loads. */
  async open(earlyScript: string): Promise<void> {
    const { folder, topFrame } = this.#options;
    this.#page.on('Runtime.executionContextsCleared', () => this.#leaveDocument());
    this.#page.on('Inspector.targetCrashed', () => this.#leaveDocument());
    this.#page.on('Runtime.executionContextCreated', ({ context }) => {
      const { isDefault, frameId } = context.auxData;
      if (isDefault && frameId === topFrame) {
        const isOurs = context.origin === PAGE_ORIGIN;
        this.#document = isOurs ? { ...context, texts: new HostTexts(), requests: new Map() } : undefined;
      }
    });
    this.#page.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === TO_HOST && executionContextId === this.#document?.id) {
        this.#hear(payload, this.#document).catch(error => console.error('[shell]', error));
      }
    });
    await Promise.all([
      makeEmpty(folder),
      this.#page.send('Runtime.enable'),
      // Else Chromium notes for every error that is created where it came from, and parses whole scripts anew for it.
      // Nobody reads that here.
      this.#page.send('Runtime.setMaxCallStackSizeToCapture', { size: 0 }).catch(() => {}),
      this.#page.send('Runtime.addBinding', { name: TO_HOST }),
      this.#page.send('Page.addScriptToEvaluateOnNewDocument', { source: earlyScript }),
    ]);
  }

  /** Without a page, the event is dropped. */
  send(channel: string, payload: unknown): void {
    if (this.#document) {
      this.#deliver(toWire({ kind: 'event', channel, payload }), this.#document);
    }
  }

  /** Nobody waits for the answers to its requests any more. */
  #leaveDocument(): void {
    const document = this.#document;
    if (!document) return;
    this.#document = undefined;
    for (const request of document.requests.values()) request.abort(new Error('The page that asked is gone'));
    this.#options.onPageGone?.();
  }

  async #hear(payload: string, document: PageDocument): Promise<void> {
    const { id, channel, args } = fromWire<PageMessage>(payload, document.texts);
    if (channel === DROPPED_TEXTS) {
      document.texts.drop(args as number[]);
      return;
    }
    if (channel === STOPPED_WAITING) {
      for (const stopped of args) document.requests.get(stopped as number)?.abort();
      return;
    }
    const request = new AbortController();
    const answer =
      channel === PATH_OF_FILE
        ? this.#pathOfFile(args[0], document)
        : this.#options.answer(channel, args, request.signal);
    if (id === undefined) {
      await answer;
      return;
    }
    document.requests.set(id, request);
    const reply = await answer
      .then(value => toWire({ kind: 'answer', id, value }, document.texts))
      .catch(error => toWire({ kind: 'failure', id, text: error.message }));
    document.requests.delete(id);
    if (!request.signal.aborted) this.#deliver(reply, document);
  }

  /** Only Chromium knows where a file of the page lies on the disk. */
  async #pathOfFile(place: unknown, document: PageDocument): Promise<string> {
    const { result } = await this.#page.send('Runtime.callFunctionOn', {
      uniqueContextId: document.uniqueId,
      functionDeclaration: `place => ${ASKED_FILES}.get(place)`,
      arguments: [{ value: place }],
    });
    const { path } = await this.#page.send('DOM.getFileInfo', { objectId: result.objectId as string });
    if (!path) throw new Error('This file does not lie on the disk');
    return path;
  }

  #deliver(text: string, document: PageDocument): void {
    const file = text.length > LONGEST_BY_PIPE ? this.#putIntoFile(text, document) : undefined;
    // A page that has gone meanwhile needs no message any more.
    this.#lastDelivery = this.#lastDelivery.then(async () => {
      if (!file || !(await this.#readInPage(file))) this.#call(text, document).catch(() => {});
    });
  }

  #call(text: string, document: PageDocument): Promise<unknown> {
    return this.#page.send('Runtime.callFunctionOn', {
      uniqueContextId: document.uniqueId,
      functionDeclaration: `text => ${TO_PAGE}(text)`,
      arguments: [{ value: text }],
    });
  }

  /** Gives a file input of the page that holds the text; the input is in no document, so nobody sees it. */
  async #putIntoFile(text: string, document: PageDocument): Promise<LongText | undefined> {
    const path = join(this.#options.folder, randomUUID());
    try {
      const [{ result }] = await Promise.all([
        this.#page.send('Runtime.callFunctionOn', {
          uniqueContextId: document.uniqueId,
          functionDeclaration: `() => Object.assign(document.createElement('input'), { type: 'file' })`,
        }),
        writeFile(path, text, { mode: 0o600 }),
      ]);
      const input = result.objectId as string;
      await this.#page.send('DOM.setFileInputFiles', { files: [path], objectId: input });
      return { path, input };
    } catch {
      await rm(path, { force: true });
      return undefined;
    }
  }

  /** False when the page could not read the text: the disk may be full, or Chromium may not look into the folder. */
  async #readInPage(file: Promise<LongText | undefined>): Promise<boolean> {
    const longText = await file;
    if (!longText) return false;
    const { path, input } = longText;
    try {
      const { exceptionDetails } = await this.#page.send('Runtime.callFunctionOn', {
        objectId: input,
        functionDeclaration: `async function () { ${TO_PAGE}(await this.files[0].text()) }`,
        awaitPromise: true,
      });
      return !exceptionDetails;
    } catch {
      return false;
    } finally {
      this.#page.send('Runtime.releaseObject', { objectId: input }).catch(() => {});
      await rm(path, { force: true });
    }
  }
}

interface LongText {
  path: string;
  /** The page's file input, by its number in the debugging protocol. */
  input: string;
}

/** Texts that a killed host left behind may hold screenshots of the user's work. */
async function makeEmpty(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { recursive: true, mode: 0o700 });
}
