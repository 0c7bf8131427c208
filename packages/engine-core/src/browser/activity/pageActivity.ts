import type { BrowserContext, Download, Request, Response } from 'playwright-core';
import type { PageEvents } from '../../contracts/browserService.ts';
import { isOfPdfViewer } from '../capture/pdf.ts';
import { ConsoleErrors } from './consoleErrors.ts';
import { InputSigns } from './inputSigns.ts';
import { RecentList } from './recentList.ts';
import { frameOf, RequestLog, type SentRequest } from './requestLog.ts';
import { SocketLog } from './socketLog.ts';

const MOST_ITEMS = 20;
const LONGEST_TEXT = 500;

/** Browsers report it as an error of the page, though nothing is wrong. */
const HARMLESS = /^ResizeObserver loop/;
/** The page or the browser has changed its mind: no failure of either. */
const CALLED_OFF = 'net::ERR_ABORTED';

/** The browser tells a little later of what it has called off. */
const CUT_OFF_MS = 500;
const CUT_OFF = 'cut off before the server had answered, so it may not be saved';

/** Editors start their workers with scripts that they have written a moment before, and no server is asked. */
const isOfPageItself = (request: Request): boolean =>
  /^(?:blob|data):/.test(request.url()) && !request.isNavigationRequest();

const cut = (text: string): string => text.slice(0, LONGEST_TEXT);

const newLists = () => ({
  consoleErrors: new RecentList<{ text: string }>(MOST_ITEMS),
  pageErrors: new RecentList<{ name: string; message: string }>(MOST_ITEMS),
  failedRequests: new RecentList<{ method: string; url: string; error: string }>(MOST_ITEMS),
  recentWrites: new RecentList<NonNullable<PageEvents['recentWrites']>[number]>(MOST_ITEMS),
});

/** What the session's pages write to the console and ask of the network. */
export class PageActivity {
  private readonly requests = new RequestLog();
  private readonly console: ConsoleErrors;
  private readonly untold: ReturnType<typeof newLists>;
  private signs = new InputSigns();
  private readonly sockets = new SocketLog(this.signs);
  private downloads: Download[] = [];
  private lastInput = Number.NEGATIVE_INFINITY;
  /** On the way to another document. What the old one has begun ends when the new one comes. */
  private isLeaving = false;
  private leftAt = Number.NEGATIVE_INFINITY;

  /** A payment that the server has taken matters all the more when the browser was lost right after it. */
  constructor(context: BrowserContext, before?: PageActivity) {
    this.untold = before?.untold ?? newLists();
    this.console = new ConsoleErrors(
      context,
      text => this.untold.consoleErrors.add({ text: cut(text) }),
      () => {
        this.isLeaving = true;
      },
    );
    context.on('weberror', webError => {
      const { name, message } = webError.error();
      if (!HARMLESS.test(message)) this.untold.pageErrors.add({ name: cut(name), message: cut(message) });
    });
    context.on('request', request => {
      if (isOfPdfViewer(request.url()) || isOfPageItself(request)) return;
      if (request.isNavigationRequest() && !frameOf(request)?.parentFrame()) this.isLeaving = true;
      this.signs.sent(request, this.requests.start(request, this.lastInput));
    });
    context.on('response', response => this.receive(response));
    context.on('requestfinished', request => this.end(request));
    context.on('requestfailed', request => this.end(request, request.failure()?.errorText ?? 'failed'));
    context.on('framenavigated', frame => {
      if (frame.parentFrame()) return;
      if (this.isLeaving) {
        this.leftAt = performance.now();
        this.sockets.documentLeft(frame.page());
      }
      this.isLeaving = false;
      this.signs.tabChanged();
    });
    context.on('pageclose', page => {
      for (const [request, sent] of this.requests.forget(page)) {
        if (sent.isWrite && sent.status === undefined) this.reportCutOff(sent);
        this.signs.answered(request);
      }
      this.sockets.documentLeft(page);
      this.signs.tabChanged();
    });
    context.on('dialogclosed', () => this.signs.dialogClosed());
    context.on('download', download => this.refuse(download));
    context.on('page', page => {
      this.sockets.listen(page);
      this.signs.tabOpened(page);
    });
    for (const page of context.pages()) this.sockets.listen(page);
  }

  /** Signs of an effect from now on. They replace those of the input before. */
  watchInput(): InputSigns {
    this.console.listen();
    this.lastInput = performance.now();
    this.signs = new InputSigns();
    this.sockets.beginInput(this.signs, this.lastInput);
    return this.signs;
  }

  /** The downloads that the agent has not been told of. Whoever tells them takes them. */
  takeDownloads(): Download[] {
    return this.downloads.splice(0);
  }

  /** Everything since the last call, for the model. */
  takeDigest(): PageEvents {
    this.console.listen();
    const pending = new RecentList<{ url: string }>(MOST_ITEMS);
    for (const { url, isRoutine } of this.requests.unfinished())
      if (!isRoutine) pending.add({ url: cut(url) });
    for (const socket of this.sockets.unanswered) pending.add({ url: cut(socket.url()) });
    const lists = Object.entries({ ...this.untold, pendingRequests: pending });
    return Object.fromEntries(
      lists.map(([name, list]) => [name, list.take()]).filter(([, items]) => items!.length > 0),
    );
  }

  /** The page is on its way to a document of which the server has not said a word. */
  get awaitsServer(): boolean {
    return this.signs.awaitsServer;
  }

  /** Somebody still waits for what the page will show. */
  get isLoading(): boolean {
    return this.requests.unanswered().some(({ isAwaited }) => isAwaited);
  }

  /** Its server can tell it what others have changed. */
  get hearsNews(): boolean {
    return this.sockets.areOpen || this.requests.underWay().some(({ type }) => type === 'eventsource');
  }

  /** A page may look complete long before it works. */
  get lacksCode(): boolean {
    return this.requests.underWay().some(({ type, isAwaited }) => type === 'script' && isAwaited);
  }

  /** Nobody waits for them any more, whatever the browser says. */
  forgetScripts(urls: readonly string[]): void {
    for (const url of urls) this.requests.forgetAddress(url);
  }

  /** Changes on their way to a server that has not confirmed them. */
  unansweredWrites(): SentRequest[] {
    return this.requests
      .unanswered()
      .filter(
        ({ isWrite, isRoutine, isLasting, followsInput }) =>
          isWrite && !isRoutine && (!isLasting || followsInput),
      );
  }

  private receive(response: Response): void {
    const sent = this.requests.answer(response.request(), response.status(), response.headers());
    if (sent?.isWrite) this.reportWrite(sent, response.status());
    if (response.status() >= 400) this.signs.failed(response.request());
    if (!sent?.isWriting) this.signs.beginsToAnswer(response.request());
  }

  private end(request: Request, error?: string): void {
    const sent = this.requests.end(request, error === CALLED_OFF);
    if (!sent) return;
    const isCutOff = this.isLeaving || performance.now() - this.leftAt < CUT_OFF_MS;
    if (error === CALLED_OFF && isCutOff && sent.isWrite && sent.status === undefined)
      this.reportCutOff(sent);
    if (error && error !== CALLED_OFF) {
      this.untold.failedRequests.add({ method: sent.method, url: cut(sent.url), error: cut(error) });
      if (sent.isWrite && sent.status === undefined) this.reportWrite(sent, 0);
      this.signs.failed(request);
    }
    this.signs.ended(request, sent, error !== undefined);
  }

  private reportCutOff(sent: SentRequest): void {
    const { method, url } = sent;
    this.untold.failedRequests.add({ method, url: cut(url), error: CUT_OFF });
  }

  private reportWrite({ method, url, sentAt }: SentRequest, status: number): void {
    const write = { method, url: cut(url), status, durationMs: Math.round(performance.now() - sentAt) };
    // Two equal writes are two: the second may be the fault.
    this.untold.recentWrites.add(write, write);
  }

  /** Agents learn of a file, but nothing is saved. */
  private refuse(download: Download): void {
    this.downloads.push(download);
    this.signs.downloads(download);
    download.cancel().catch(() => {}); // It was small and has arrived already, or its page is gone.
  }
}
