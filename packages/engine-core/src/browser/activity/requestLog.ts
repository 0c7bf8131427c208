import type { Frame, Page, Request } from 'playwright-core';
import { Rhythm } from '../../inPage/changes/rhythm.ts';

export interface SentRequest {
  method: string;
  url: string;
  type: string;
  /** From the clock of `performance.now`. */
  sentAt: number;
  /** Changes data on the server. */
  isWrite: boolean;
  /** The page asks this again and again, whatever anybody does. */
  isRoutine: boolean;
  /** Answer of the server, of which the rest may still be on its way. */
  status?: number;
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

const MOST_OPEN = 500;
const MOST_RHYTHMS = 200;

/** The requests under way in a session. It holds none for longer than that. */
export class RequestLog {
  private readonly open = new Map<Request, SentRequest>();
  private readonly rhythms = new Map<string, Rhythm>();

  start(request: Request, lastInput: number): SentRequest {
    const method = request.method();
    const url = request.url();
    const type = request.resourceType();
    const sentAt = performance.now();
    const isWrite = WRITES.includes(method) && !BACKGROUND.includes(type);
    const isRoutine =
      BACKGROUND.includes(type) || this.isRepeated(`${method} ${url.split('?')[0]}`, sentAt, lastInput);
    const sent = { method, url, type, sentAt, isWrite, isRoutine };
    this.open.set(request, sent);
    if (this.open.size > MOST_OPEN) this.open.delete(this.open.keys().next().value!);
    return sent;
  }

  answer(request: Request, status: number): SentRequest | undefined {
    const sent = this.open.get(request);
    if (sent) sent.status = status;
    return sent;
  }

  end(request: Request): SentRequest | undefined {
    const sent = this.open.get(request);
    this.open.delete(request);
    return sent;
  }

  /** The browser says nothing of requests whose page has closed. */
  forget(page: Page): void {
    for (const request of this.open.keys()) if (frameOf(request)?.page() === page) this.open.delete(request);
  }

  unanswered(): SentRequest[] {
    return [...this.open.values()].filter(({ status }) => status === undefined);
  }

  private isRepeated(kind: string, time: number, lastInput: number): boolean {
    const rhythm = this.rhythms.get(kind) ?? new Rhythm();
    this.rhythms.set(kind, rhythm);
    if (this.rhythms.size > MOST_RHYTHMS) this.rhythms.delete(this.rhythms.keys().next().value!);
    return rhythm.isRoutine(time, lastInput);
  }
}

/** Workers have none, and the request for a new tab comes before the tab. */
export function frameOf(request: Request): Frame | undefined {
  try {
    return request.frame();
  } catch {
    return undefined;
  }
}
