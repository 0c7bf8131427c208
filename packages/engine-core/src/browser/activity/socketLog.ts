// What pages and their servers say to each other over sockets. There are no requests: whatever comes after a message counts as its
// answer.
import type { Page, WebSocket } from 'playwright-core';
import { Rhythm } from '../../inPage/changes/rhythm.ts';
import type { InputSigns } from './inputSigns.ts';
import { ANSWER_LIMIT_MS, isOwnServer } from './requestLog.ts';

/** Some answers come word by word, and nothing says which is the last. */
const NEXT_WORDS_MS = 250;
/** What is longer is no word, but all there is to show. */
const LONGEST_WORD = 500;
/** Chats tell others that somebody types, and nobody answers that. What comes next is news, which would pass for answers. */
const MOST_SILENCES = 3;
const MOST_KINDS = 200;

export class SocketLog {
  /** Those that owe the latest input an answer. */
  readonly unanswered = new Set<WebSocket>();
  private readonly open = new Map<WebSocket, Page>();
  /** How often a server has left such a question open, by the address of its sockets: every page has a new one. */
  private readonly silences = new Map<string, number>();
  private signs: InputSigns;
  private lastInput = Number.NEGATIVE_INFINITY;

  constructor(signs: InputSigns) {
    this.signs = signs;
  }

  get areOpen(): boolean {
    return this.open.size > 0;
  }

  /** From now on, messages belong to this input. */
  beginInput(signs: InputSigns, at: number): void {
    this.signs = signs;
    this.lastInput = at;
    this.unanswered.clear();
  }

  /** The browser does not say that they close with their document. */
  documentLeft(page: Page): void {
    for (const [socket, owner] of this.open) if (owner === page) this.end(socket);
  }

  listen(page: Page): void {
    page.on('websocket', socket => {
      this.open.set(socket, page);
      const [sent, received] = [new Messages(), new Messages()];
      const address = socket.url().split('?')[0]!;
      let asked = { by: this.signs, at: Number.NEGATIVE_INFINITY };
      socket.on('framesent', ({ payload }) => {
        const { signs } = this;
        if (sent.isRoutine(payload, this.lastInput)) return;
        const now = performance.now();
        const followsInput = now - this.lastInput < ANSWER_LIMIT_MS;
        // What follows an answer may only confirm it.
        if (followsInput && asked.by !== signs) {
          asked = { by: signs, at: now };
          if (this.silencesOf(address) < MOST_SILENCES && isOwnServer(page, address)) {
            this.unanswered.add(socket);
            this.silences.set(address, this.silencesOf(address) + 1);
          }
        }
        signs.asked(socket, followsInput && this.unanswered.has(socket));
      });
      socket.on('framereceived', ({ payload }) => {
        const { signs } = this;
        if (received.isRoutine(payload, this.lastInput)) return;
        if (this.unanswered.delete(socket) && performance.now() - asked.at < ANSWER_LIMIT_MS)
          this.silences.set(address, this.silencesOf(address) - 1);
        if (payload.length > LONGEST_WORD) signs.answered(socket);
        else setTimeout(() => signs.answered(socket), NEXT_WORDS_MS);
      });
      socket.on('close', () => this.end(socket));
    });
  }

  private end(socket: WebSocket): void {
    this.open.delete(socket);
    this.unanswered.delete(socket);
    this.signs.answered(socket);
  }

  private silencesOf(address: string): number {
    return this.silences.get(address) ?? 0;
  }
}

/** Signs of life go the same way as questions and answers, but always say the same. */
class Messages {
  private readonly rhythms = new Map<string, Rhythm>();

  isRoutine(payload: string | Buffer, lastInput: number): boolean {
    const kind = `${payload.slice(0, LONGEST_WORD)}`.replace(/\d+/g, '');
    const rhythm = this.rhythms.get(kind) ?? new Rhythm();
    this.rhythms.set(kind, rhythm);
    if (this.rhythms.size > MOST_KINDS) this.rhythms.delete(this.rhythms.keys().next().value!);
    return rhythm.isRoutine(performance.now(), lastInput);
  }
}
