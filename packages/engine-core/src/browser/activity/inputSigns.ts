import type { Download, Page, Request } from 'playwright-core';
import { frameOf, isForDocument, type SentRequest } from './requestLog.ts';

/** Answers that leave the page where it is. */
const NO_CONTENT = [204, 205];

/** They bring something that shows. Pictures alone are also sent for to count visits. */
const TELLING = ['document', 'script', 'stylesheet', 'xhr', 'fetch'];

/** What the browser reports after an input, apart from changes inside the document. */
export class InputSigns {
  hasReacted = false;
  hasTravelled = false;
  /** Opened since the input. Agents follow it there. */
  newTab: Page | undefined;
  download: Download | undefined;
  /** The server has answered with a file that is not shown; the browser has yet to say what it does with it. */
  expectsDownload = false;
  /** On the way to another document, in this tab or in a new one. */
  private readonly journeys = new Map<Request, SentRequest>();
  private readonly unanswered = new Set<object>();
  /** Those of them that somebody waits for. */
  private readonly awaited = new Set<object>();
  /** Those whose answer has begun. */
  private readonly arriving = new Set<object>();
  /** Parts of the application itself. Without them a page may look complete, but none of its controls works. */
  private readonly code = new Set<object>();
  /** When the latest of them was sent. One answer often leads to the next question. */
  askedAt = Number.NEGATIVE_INFINITY;
  /** When the last answer came that somebody waited for, from the clock of `performance.now`. */
  answeredAt = Number.NEGATIVE_INFINITY;
  private wake: (sign: undefined) => void = () => {};
  /** When a request failed that somebody waited for. People are told of it a little later. */
  failedAt = Number.NEGATIVE_INFINITY;
  /** Settles with the next sign that makes a difference. */
  next = this.nextSign();

  get isTravelling(): boolean {
    return this.journeys.size > 0;
  }

  /** The server has not said a word about the next document of the page. A new window comes by itself, whenever that is. */
  get awaitsServer(): boolean {
    return [...this.journeys].some(([request, { status }]) => status === undefined && frameOf(request));
  }

  get hasUnanswered(): boolean {
    return this.unanswered.size > 0;
  }

  /** Pages that read no more than the status of an answer leave the rest of it where it is, for ever. */
  get hasOnlyRests(): boolean {
    return this.unanswered.size === this.arriving.size;
  }

  get awaitsAnswer(): boolean {
    return this.awaited.size > 0;
  }

  get awaitsCode(): boolean {
    return this.code.size > 0;
  }

  sent(request: Request, details: SentRequest): void {
    if (details.isRoutine) return;
    const isJourney = isForDocument(request);
    if (isJourney) {
      // A server has sent it on, and only the last one says how it ends.
      const before = request.redirectedFrom();
      if (before) this.journeys.delete(before);
      this.journeys.set(request, details);
    } else this.unanswered.add(request);
    if (!isJourney && details.isAwaited) {
      this.awaited.add(request);
      this.askedAt = details.sentAt;
    }
    if (details.type === 'script' && details.isAwaited) this.code.add(request);
    this.hasTravelled ||= isJourney;
    if (!this.hasReacted && TELLING.includes(details.type)) this.react();
    else if (isJourney) this.signal();
  }

  ended(request: Request, { status }: SentRequest, hasFailed: boolean): void {
    if (hasFailed && request.isNavigationRequest() && status && !NO_CONTENT.includes(status)) {
      this.expectsDownload = true;
    }
    const wasJourney = hasFailed && this.journeys.delete(request);
    if (wasJourney) this.signal();
    this.answered(request);
  }

  /** Sockets have no requests: whatever comes after a message counts as its answer. */
  asked(socket: object, isAwaited: boolean): void {
    this.unanswered.add(socket);
    if (isAwaited) {
      this.awaited.add(socket);
      this.askedAt = performance.now();
    }
    if (!this.hasReacted) this.react();
  }

  /** Comes before the end of that request. */
  failed(question: object): void {
    if (this.awaited.has(question) || this.arriving.has(question)) this.failedAt = performance.now();
  }

  /** The browser never tells of the end of an answer that the page does not read, and many read no more than its status. */
  beginsToAnswer(question: object): void {
    if (!this.awaited.delete(question)) return;
    this.arriving.add(question);
    this.answeredAt = performance.now();
    if (!this.awaitsAnswer) this.signal();
  }

  answered(question: object): void {
    const wasAwaited = this.awaited.delete(question) || this.arriving.delete(question);
    if (wasAwaited) this.answeredAt = performance.now();
    const wasUnanswered = this.unanswered.delete(question);
    const wasLastCode = this.code.delete(question) && !this.awaitsCode;
    if ((wasAwaited && !this.awaitsAnswer) || (wasUnanswered && !this.hasUnanswered) || wasLastCode)
      this.signal();
  }

  tabOpened(page: Page): void {
    this.newTab = page;
    this.tabChanged();
  }

  /** A tab has come, gone, or moved to another address. */
  tabChanged(): void {
    if (this.newTab?.isClosed()) this.newTab = undefined;
    for (const [request, { status }] of this.journeys) {
      if (status !== undefined || frameOf(request)?.page().isClosed()) this.journeys.delete(request);
    }
    this.react();
  }

  /** Whatever there was to say stood in it. */
  dialogClosed(): void {
    this.failedAt = Number.NEGATIVE_INFINITY;
    this.react();
  }

  downloads(download: Download): void {
    this.download = download;
    this.react();
  }

  react(): void {
    this.hasReacted = true;
    this.signal();
  }

  private signal(): void {
    this.wake(undefined);
    this.next = this.nextSign();
  }

  private nextSign(): Promise<undefined> {
    return new Promise(resolve => {
      this.wake = resolve;
    });
  }
}
