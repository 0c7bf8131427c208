import { type SessionStatusEvent, TypedEmitter } from '@zorvanta/engine-core';
import type { ChatSession } from '@zorvanta/shared-types';
import { logRunLifecycle } from '../bridge/telemetry.ts';
import type { ChatAgentEvents } from '../chats/turns/chatAgent.ts';
import { chatRepo } from '../records/index.ts';

export type TurnEnd = Omit<Extract<SessionStatusEvent, { status: 'idle' }>, 'sessionId' | 'status'>;

const FAILED: TurnEnd = { terminationReason: 'error', endKind: 'error' };
export const STOPPED: TurnEnd = { terminationReason: 'user_stopped', endKind: 'user_stopped' };
export const COMPLETED: TurnEnd = { terminationReason: 'completed', endKind: 'completed' };

/** In the engine's own words, or those of whoever stands before it. */
const SAYS_LOST = /engine is restarting|engine disconnected|lost connection to execution engine/i;

/** The turns of an agent elsewhere, as this page and its chat's record know them. Each begins and ends once. */
export abstract class RemoteTurns extends TypedEmitter<ChatAgentEvents> {
  protected readonly sessionId: string;
  #isRunning = false;
  /** The engine has taken what it works on. */
  #isTaken = false;
  /** The screens know that it works. After a reload they do not. */
  #isShown = false;

  constructor(sessionId: string) {
    super();
    this.sessionId = sessionId;
  }

  get isRunning(): boolean {
    return this.#isRunning;
  }

  protected get isTaken(): boolean {
    return this.#isTaken;
  }

  /** An earlier page has begun it. */
  protected resumeTurn(): void {
    this.#isRunning = this.#isTaken = true;
  }

  /** From the moment in which the user asks for it. */
  protected beginTurn(): void {
    if (this.#isRunning && this.#isShown) return;
    if (!this.#isRunning) this.#isTaken = false;
    this.#isRunning = this.#isShown = true;
    this.note('setRunning:false->true');
    this.emit('session:status-changed', { sessionId: this.sessionId, status: 'running' });
  }

  /** From now on a page that comes after this one waits for the end. */
  protected async noteTaken(): Promise<void> {
    if (!this.#isRunning || this.#isTaken) return;
    this.#isTaken = true;
    await this.record({ status: 'running' });
  }

  protected async endTurn({ terminationReason, endKind }: TurnEnd): Promise<void> {
    const { sessionId } = this;
    if (!this.#isRunning) {
      // It has ended with an error or a stop, and the engine knows better why.
      if (endKind !== 'completed') this.emit('session:end-kind', { sessionId, endKind });
      return;
    }
    this.#isRunning = this.#isTaken = this.#isShown = false;
    // First in the record: the next page must not tell of it again.
    await this.record({ status: 'idle' });
    this.note('setRunning:true->false', { endKind });
    this.emit('session:status-changed', { sessionId, status: 'idle', terminationReason, endKind });
  }

  protected async fail(error: string): Promise<void> {
    this.emit('session:error', { sessionId: this.sessionId, error });
    await this.endWithError(error);
  }

  /** The error itself was told. */
  protected async endWithError(error: string): Promise<void> {
    const { sessionId } = this;
    if (this.#isRunning && SAYS_LOST.test(error)) {
      this.emit('session:end-kind', { sessionId, endKind: 'engine_lost' });
    }
    await this.endTurn(FAILED);
  }

  protected async tellLoss(error: string): Promise<void> {
    const { sessionId } = this;
    const messages = await chatRepo.listMessages(sessionId, { withOutlines: false }).catch(() => []);
    const request = messages.findLast(({ role, text }) => role === 'user' && text?.trim());
    const recovery = {
      kind: 'engine-disconnected-mid-run',
      lastUserPrompt: request?.text ?? null,
    } as const;
    this.emit('session:error', { sessionId, error, recovery });
    await this.endTurn(FAILED);
  }

  protected async untilIdle(): Promise<void> {
    while (this.#isRunning) {
      await new Promise<unknown>(resolve => this.once('session:status-changed', resolve));
    }
  }

  protected record(fields: Partial<ChatSession>): Promise<void> {
    return chatRepo.updateSessionFields(this.sessionId, fields).catch(() => {});
  }

  protected note(event: string, data: Record<string, unknown> = {}): void {
    logRunLifecycle('WebRuntimeBase', event, { sessionId: this.sessionId, data });
  }
}
