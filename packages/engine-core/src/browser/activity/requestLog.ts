import type { Frame, Page, Request } from 'playwright-core';
import { Rhythm } from '../../inPage/changes/rhythm.ts';
import { registrableDomain } from '../../scope/navigationBoundary.ts';

export interface SentRequest {
  method: string;
  url: string;
  type: string;
  /** From the clock of `performance.now`. */
  sentAt: number;
  /** Changes data on the server. */
  isWrite: boolean;
  /** The agent's own input has set it off: a form is sent, and not a log. */
  followsInput: boolean;
  /** The page asks this again and again, whatever anybody does. */
  isRoutine: boolean;
  /** Somebody waits for the answer: the page asks its own server for what it shows next, or to change something. */
  isAwaited: boolean;
  /** The server has news at its leisure, or takes its time. */
  isLasting: boolean;
  /** Answer of the server, of which the rest may still be on its way. */
  status?: number;
  /** When that answer began. */
  answeredAt?: number;
  /** The server writes that answer while people read it. */
  isWriting?: boolean;
}

const WRITES = ['POST', 'PUT', 'PATCH', 'DELETE'];

/** Requests about which nobody waits for an answer, or whose answer never ends. */
const BACKGROUND = [
  'ping',
  'eventsource',
  'websocket',
  'media',
  'texttrack',
  'manifest',
  'cspreport',
  'other',
];

/** They bring what a page shows next: also the part of an application that only loads when it is needed. */
const CONTENT = ['document', 'xhr', 'fetch', 'script'];
/** A header by which pages say that they fetch in advance what somebody might want to see. */
const IN_ADVANCE = /^[\w-]*(?:prefetch|purpose,prefetch)/i;

/** Nobody is kept waiting for an answer longer than this. */
export const ANSWER_LIMIT_MS = 2000;

/** What a page does at once, or as soon as the typing pauses. */
const FOLLOWS_MS = 1000;

/** Assistants answer so. */
const WRITTEN = /event-stream|ndjson|text\/plain/i;
/** What goes on for longer only brings news, now and then. */
const LONGEST_WRITING_MS = 60_000;

const MOST_OPEN = 500;
const MOST_KINDS = 200;

/** What is known of requests for one address. */
interface RequestKind {
  rhythm: Rhythm;
  /** The server answers when it has news, or takes its time. */
  isLasting: boolean;
}

/** The requests under way in a session. It holds none for longer than that. */
export class RequestLog {
  private readonly open = new Map<Request, SentRequest>();
  private readonly kinds = new Map<string, RequestKind>();
  private newPageAt = Number.NEGATIVE_INFINITY;

  start(request: Request, lastInput: number): SentRequest {
    const method = request.method();
    const url = request.url();
    const type = request.resourceType();
    const sentAt = performance.now();
    const isWrite = WRITES.includes(method) && !BACKGROUND.includes(type);
    const kind = this.kindOf(method, url);
    if (isForDocument(request)) {
      this.forgetRhythms(kind);
      this.newPageAt = sentAt;
    }
    const { rhythm, isLasting } = kind;
    const followsInput = sentAt - lastInput < FOLLOWS_MS;
    // What a page subscribes to as it begins never ends.
    const mayAnswer = type === 'eventsource' && followsInput && this.newPageAt < lastInput && !isLasting;
    const isBackground = BACKGROUND.includes(type) && !mayAnswer;
    const isRoutine = isBackground || rhythm.isRoutine(sentAt, lastInput);
    // A save that was slow once is as important the next time, and no server keeps a script back until there is news.
    const isAwaited =
      !isRoutine &&
      (!isLasting || type === 'script' || (isWrite && followsInput)) &&
      CONTENT.includes(type) &&
      isToOwnServer(request) &&
      !isInAdvance(request);
    const sent = { method, url, type, sentAt, isWrite, followsInput, isRoutine, isAwaited, isLasting };
    this.open.set(request, sent);
    if (this.open.size > MOST_OPEN) this.open.delete(this.open.keys().next().value!);
    return sent;
  }

  answer(request: Request, status: number, headers: Record<string, string>): SentRequest | undefined {
    const sent = this.open.get(request);
    const isOpenEnded = WRITTEN.test(headers['content-type'] ?? '') && !headers['content-length'];
    const isWriting = sent?.isAwaited && sent.followsInput && isOpenEnded;
    if (sent) Object.assign(sent, { status, answeredAt: performance.now(), isWriting });
    return sent;
  }

  end(request: Request, isCalledOff: boolean): SentRequest | undefined {
    const sent = this.open.get(request);
    if (!sent) return undefined;
    this.open.delete(request);
    const kind = this.kindOf(sent.method, sent.url);
    // Answers come to their end, and news are called off.
    const isNews = isCalledOff && (sent.isWriting || sent.type === 'eventsource');
    const answeredAt = isNews ? undefined : sent.answeredAt;
    const tookLong = (answeredAt ?? performance.now()) - sent.sentAt > ANSWER_LIMIT_MS;
    // A change may be slow only once. A server that waits for news also has some at once, now and then.
    kind.isLasting = tookLong || (kind.isLasting && !sent.isWrite);
    return sent;
  }

  /** The browser says nothing of requests whose page has closed. Returns them. */
  forget(page: Page): [Request, SentRequest][] {
    const ofPage = [...this.open].filter(([request]) => frameOf(request)?.page() === page);
    for (const [request] of ofPage) this.open.delete(request);
    return ofPage;
  }

  /** For those of which the browser says nothing more. */
  forgetAddress(url: string): void {
    for (const [request, sent] of this.open) if (sent.url === url) this.open.delete(request);
  }

  /** Also those whose answer has only begun. */
  underWay(): SentRequest[] {
    return [...this.open.values()];
  }

  unanswered(): SentRequest[] {
    return this.underWay().filter(({ status }) => status === undefined);
  }

  /** Also those whose answer is still being written. */
  unfinished(): SentRequest[] {
    const start = performance.now() - LONGEST_WRITING_MS;
    return this.underWay().filter(
      ({ status, isWriting, sentAt }) => status === undefined || (isWriting && sentAt > start),
    );
  }

  /** What every page asks for as it begins comes as often as an agent opens one, and is no less waited for. */
  private forgetRhythms(ofDocument: RequestKind): void {
    for (const kind of this.kinds.values()) if (kind !== ofDocument) kind.rhythm = new Rhythm();
  }

  private kindOf(method: string, url: string): RequestKind {
    const name = `${method} ${url.split('?')[0]}`;
    const kind = this.kinds.get(name) ?? { rhythm: new Rhythm(), isLasting: false };
    this.kinds.set(name, kind);
    if (this.kinds.size > MOST_KINDS) this.kinds.delete(this.kinds.keys().next().value!);
    return kind;
  }
}

/** For a new page, not for what stands in a frame. */
export const isForDocument = (request: Request): boolean =>
  request.isNavigationRequest() && !frameOf(request)?.parentFrame();

/** Its data often come from another port, or from a host of their own. */
export const isOwnServer = (page: Page, address: string): boolean =>
  domainOf(page.url()) === domainOf(address);

const domainOf = (address: string): string => registrableDomain(URL.parse(address)?.hostname ?? '');

function isToOwnServer(request: Request): boolean {
  const page = frameOf(request)?.page();
  return page !== undefined && isOwnServer(page, request.url());
}

const isInAdvance = (request: Request): boolean =>
  Object.entries(request.headers()).some(header => IN_ADVANCE.test(header.join()));

/** Workers have none, and the request for a new tab comes before the tab. */
export function frameOf(request: Request): Frame | undefined {
  try {
    return request.frame();
  } catch {
    return undefined;
  }
}
