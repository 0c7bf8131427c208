import type { ConsoleMessage, Frame, Page } from 'playwright-core';
import type { Step } from '../../inPage/capture/trail.ts';
import type { DocumentNews, Glance } from '../../inPage/captureTools.ts';
import { formatDomEvents } from './domEvents.ts';

/** So the page's tools begin the line. */
const HAND_OVER = 'zorvanta: seen before the end ';
/** Every line costs the host something, and some pages write thousands a second. */
const MOST_LINES = 1000;
/** A page can reload itself without end. */
const MOST_DOCUMENTS = 10;

/** What happened on the pages of a session since its last picture. */
export class PageNews {
  private heard: DocumentNews[] = [];
  private readonly farewells = new Map<string, DocumentNews>();
  private scrolled = { x: 0, y: 0 };
  private lastPicture: number | undefined;
  /** Where the browser has really been since the last picture, and since the one before. */
  private visited = new Set<string>();
  private visitedBefore = new Set<string>();
  private stopListening = (): unknown => undefined;

  /** Until the next picture, documents that end hand over what they have seen. */
  listen(page: Page): void {
    this.stopListening();
    let lines = 0;
    const receive = (line: ConsoleMessage): void => {
      lines += 1;
      if (lines > MOST_LINES) this.stopListening();
      if (line.type() !== 'debug' || !line.text().startsWith(HAND_OVER)) return;
      const news = readNews(line.text().slice(HAND_OVER.length));
      if (!news) return;
      this.farewells.set(news.documentId, news);
      if (this.farewells.size > MOST_DOCUMENTS) this.farewells.delete(this.farewells.keys().next().value!);
    };
    this.visitedBefore = this.visited;
    const visited = new Set<string>();
    this.visited = visited;
    const follow = (frame: Frame) => visited.size < MOST_LINES && visited.add(frame.url());
    page.on('framenavigated', follow);
    page.on('console', receive);
    this.stopListening = () => {
      page.off('framenavigated', follow);
      page.off('console', receive);
    };
  }

  hear({ documentId, messages, steps, scrolled }: Glance): void {
    // It stayed after all, and tells again what it had handed over.
    this.farewells.delete(documentId);
    this.heard.push({ documentId, messages, steps });
    this.scrolled = { x: this.scrolled.x + scrolled.x, y: this.scrolled.y + scrolled.y };
  }

  /** Nothing before the first picture, because there is nothing to compare with. */
  describe(): string | undefined {
    const { heard, farewells, scrolled, lastPicture: since } = this;
    const handedOver = [...farewells.values()].map(each => ({
      ...each,
      steps: each.steps.filter(step => this.hasTaken(step)),
    }));
    const news = [...handedOver, ...heard];
    this.heard = [];
    farewells.clear();
    this.scrolled = { x: 0, y: 0 };
    this.lastPicture = Date.now();
    if (since === undefined) return undefined;
    const messages = news.flatMap(each => each.messages);
    const steps = news.flatMap(each => each.steps);
    return formatDomEvents({ messages, steps, scrolled, since });
  }

  /** A page may say that it was anywhere. */
  private hasTaken({ isHash, to }: Step): boolean {
    const addresses = [...this.visited, ...this.visitedBefore];
    return addresses.some(address => (isHash ? URL.parse(address)?.hash : address) === to);
  }
}

/** Any page can write such a line, so nothing about it is certain. */
function readNews(text: string): DocumentNews | undefined {
  try {
    const { documentId, messages, steps } = JSON.parse(text) as DocumentNews;
    const isSound =
      messages.every(
        ({ text, role, from, to }) => isText(text) && isText(role) && isTime(from) && isTime(to),
      ) && steps.every(({ to, at }) => isText(to) && isTime(at));
    return isSound ? { documentId: String(documentId), messages, steps } : undefined;
  } catch {
    return undefined;
  }
}

const isText = (value: unknown): boolean => typeof value === 'string' && value.length < 3000;
const isTime = (value: unknown): boolean => Number.isFinite(value);
