// One chat whose agent works on an engine elsewhere. What the engine tells reaches the screens as the events of an agent in
// this page would.
import { within } from '@zorvanta/engine-core';
import { type ChatMessage, type ChatSession, resolveCredentialRoleScope } from '@zorvanta/shared-types';
import { chatRepo } from '../records/index.ts';
import { currentUserAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { showToast } from '../state/toasts.ts';
import { AccountLease, type ScopeOfRoles } from './accountLease.ts';
import {
  type EngineAddress,
  EngineClient,
  logEngine,
  refusalText,
  toEngineErrorMessage,
} from './engineClient.ts';
import { EngineSession } from './engineSession.ts';
import type { EngineFrame, EngineLoss } from './engineSocket.ts';
import { COMPLETED, RemoteTurns, STOPPED, type TurnEnd } from './remoteTurns.ts';
import { createEngineSession, type EngineConfig, engineConfigOf } from './sessionRequest.ts';

/** An engine that has taken a stop says so itself. */
const STOP_ECHO_MS = 3000;

const LOSSES: Record<EngineLoss, (engineSessionId: string) => string> = {
  gone: () => 'Run interrupted — engine disconnected mid-task.',
  expired: () => '',
  unreachable: id => `Lost connection to execution engine (session ${id})`,
  silent: () => 'The engine connection was lost — this session ended unexpectedly.',
};

export abstract class WebRuntimeBase extends RemoteTurns {
  protected readonly lease: AccountLease;
  protected abstract readonly engineSessionKind: 'agent' | 'runner';
  protected engine: EngineSession | undefined;
  readonly #client: EngineClient;
  /** Whatever an earlier page has left is told. */
  attached: Promise<void> = Promise.resolve();
  #opening: Promise<void> | undefined;
  /** What the engine goes by. */
  #config: EngineConfig | undefined;
  #isWaitingForUser = false;

  constructor(sessionId: string, address: EngineAddress) {
    super(sessionId);
    this.#client = new EngineClient(address);
    this.lease = new AccountLease(sessionId);
  }

  // ---- The engine's session

  /** Which shared accounts the work may need. */
  protected scopeOfRoles: ScopeOfRoles = poolNames => resolveCredentialRoleScope([], poolNames);

  protected extraSessionFields(_session: ChatSession): Record<string, unknown> {
    return { sessionId: this.sessionId };
  }

  /** Gives the engine's session for this chat when everything that happens in it can be seen. */
  protected async open(session: ChatSession): Promise<EngineSession> {
    await this.attached;
    if (!this.engine) {
      this.#opening ??= this.#create(session).finally(() => {
        this.#opening = undefined;
      });
      await this.#opening;
    }
    const { engine } = this;
    if (!engine) throw new Error('The chat was closed');
    await engine.connect();
    return engine;
  }

  async #create(session: ChatSession): Promise<void> {
    const { projectId } = session;
    const { engineSessionKind } = this;
    this.note('createSession:request', { projectId, kind: engineSessionKind });
    const accounts = await this.lease.acquire(projectId, this.scopeOfRoles);
    try {
      const kind = { engineSessionKind, ...this.extraSessionFields(session) };
      const id = await createEngineSession(this.#client, session, accounts, kind);
      this.note('createSession:response:ok', { engineSessionId: id });
      this.#config = engineConfigOf(session);
      this.#follow(id, projectId);
      await this.record({ engineSessionId: id });
    } catch (error) {
      void this.lease.release('create-session-failed');
      throw error;
    }
  }

  /** Whether the engine has taken what the user wants. What goes wrong is told as an event. */
  protected async ask(session: ChatSession, path: string, body: object, wordless: string): Promise<boolean> {
    const wasRunning = this.isRunning;
    this.beginTurn();
    try {
      let response = await (await this.#openUpToDate(session)).send('POST', path, body);
      if (response.status === 404 && wasRunning) {
        await this.loseForgottenSession();
        return false;
      }
      if (response.status === 404) {
        // It was forgotten while nobody used it.
        this.dropEngine();
        response = await (await this.open(session)).send('POST', path, body);
      }
      if (!response.ok) throw new Error(await refusalText(response, wordless));
      await this.noteTaken();
      return true;
    } catch (error) {
      await this.fail(toEngineErrorMessage(error));
      return false;
    }
  }

  /** With everything that the user has changed since the last message. */
  async #openUpToDate(session: ChatSession): Promise<EngineSession> {
    await this.attached;
    const isNew = !this.engine;
    const engine = await this.open(session);
    if (isNew) return engine;
    const config = engineConfigOf(session);
    const known = this.#config;
    this.#config = config;
    const names = Object.keys(config) as (keyof EngineConfig)[];
    const changed = names.filter(name => config[name] !== known?.[name]);
    if (changed.length > 0) {
      await engine.send('PATCH', '/config', Object.fromEntries(changed.map(name => [name, config[name]])));
    }
    await this.bringAccounts(engine, session);
    return engine;
  }

  /** To a session that may have been made before they were there, or before others had given them back. */
  protected async bringAccounts(engine: EngineSession, { projectId }: ChatSession): Promise<void> {
    const accounts = await this.lease.renew(projectId, this.scopeOfRoles);
    if (accounts && accounts.credentials.length > 0) await engine.addCredentials(accounts);
  }

  /** Goes on with what an earlier page has left. Never fails; resolves when all of it is told. */
  reconnectToExistingSession(): Promise<void> {
    this.attached = this.#reattach().catch(error => {
      console.warn('[remoteEngine] The last session was not taken up:', error);
    });
    return this.attached;
  }

  async #reattach(): Promise<void> {
    const session = await chatRepo.getSession(this.sessionId);
    if (!session) return;
    const { engineSessionId: id, projectId, credentialLeaseId } = session;
    if (credentialLeaseId) this.lease.adopt({ id: credentialLeaseId, projectId });
    if (!id) return this.lease.release('reattach-no-engine-session');
    if (session.status === 'running') this.resumeTurn();
    // Without an answer the socket finds out whether the engine comes back.
    const response = await this.#client.send('GET', `/${id}`).catch(() => undefined);
    const { userId, running } = response?.ok ? await response.json() : {};
    const ownId = appStore.get(currentUserAtom)?.id;
    const isForeign = ownId && userId && userId !== ownId;
    if (isForeign) {
      logEngine(this.sessionId, 'warn', 'engine_session_user_mismatch', { engineSessionId: id });
    }
    if (response?.status === 404 || isForeign) return this.#lose('gone', id);
    if (running) this.resumeTurn();
    await this.#follow(id, projectId).caughtUp;
  }

  #follow(id: string, projectId: string): EngineSession {
    const runtime = this;
    const engine = new EngineSession(
      this.#client,
      id,
      { sessionId: this.sessionId, projectId },
      {
        get isRunning() {
          return runtime.isRunning;
        },
        get isTaken() {
          return runtime.isTaken;
        },
        hear: frame => this.#hear(frame),
        hearNothingMore: () => this.endTurn(COMPLETED),
        onReopened: () => this.emit('session:reconnected', { sessionId: this.sessionId }),
        onLost: loss => this.#lose(loss, id),
      },
    );
    this.engine = engine;
    return engine;
  }

  /** The next message begins with a new session. */
  protected dropEngine(): void {
    this.engine?.close();
    this.engine = undefined;
    void this.record({ engineSessionId: undefined });
  }

  protected async deleteEngine(): Promise<void> {
    const { engine } = this;
    if (!engine) return;
    this.dropEngine();
    await engine.delete();
  }

  async close(): Promise<void> {
    if (this.isRunning) await this.stop();
    await this.cleanup();
  }

  /** The chat is closed: nothing of it stays on the engine. */
  async cleanup(): Promise<void> {
    await this.attached;
    await this.#opening?.catch(() => {});
    await this.deleteEngine();
    await this.lease.release('cleanup');
  }

  // ---- What the engine tells

  async #hear({ type, payload }: EngineFrame): Promise<void> {
    const { planSeq, status, message } = payload;
    const isOfSession = planSeq === undefined;
    if (type === 'session:status-changed' && isOfSession) {
      if (status !== 'running') return this.endTurn(payload as unknown as TurnEnd);
      this.beginTurn();
      return this.noteTaken();
    }
    if (type === 'message:added' && isOfSession) this.#isWaitingForUser = asksUser(message as ChatMessage);
    if (!this.react(type, payload)) return;
    this.emit(type as 'session:blocked', payload as { sessionId: string });
    if (type === 'session:error' && isOfSession) await this.endWithError(String(payload.error));
    if (type === 'session:stopped' && isOfSession) await this.endTurn(STOPPED);
  }

  /** Called with each event before anybody else hears of it; false keeps it from them. */
  protected abstract react(type: string, payload: Record<string, unknown>): boolean;

  // ---- For the user

  /** Resolves when nothing of it works any more, or the user knows that it may. */
  async stop(_reason?: string): Promise<void> {
    const { sessionId, engine } = this;
    if (engine && !(await engine.stopWork())) {
      const error = 'The engine did not take the stop, and the agent may still be working.';
      this.emit('session:error', { sessionId, error });
      // Nobody may be looking at the plan.
      if (this.engineSessionKind === 'runner') showToast(appStore, error, { kind: 'error' });
      return;
    }
    if (engine) await within(STOP_ECHO_MS, this.untilIdle());
    if (!this.isRunning) return;
    this.emit('session:stopped', { sessionId });
    await this.endTurn(STOPPED);
  }

  /** Resolves when nothing is under way, of earlier pages as well. */
  async untilDone(): Promise<void> {
    await this.attached;
    await this.untilIdle();
  }

  // ---- When the engine is lost

  async #lose(loss: EngineLoss, id: string): Promise<void> {
    const { engine } = this;
    this.dropEngine();
    const wasRunning = this.isRunning;
    logEngine(this.sessionId, 'warn', 'engine_session_gone', { engineSessionId: id, loss, wasRunning });
    if (loss === 'expired' || (loss === 'gone' && this.#isWaitingForUser)) {
      this.#isWaitingForUser = false;
      void this.lease.release('idle-expiry');
      this.emit('session:idle-expired', { sessionId: this.sessionId });
      if (wasRunning) await this.endTurn(COMPLETED);
    } else if (wasRunning) {
      await this.loseWork(LOSSES[loss](id), loss === 'gone' ? undefined : engine);
    } else if (loss === 'gone') void this.lease.release('engine-session-gone-idle');
  }

  /** `engine` may still work, and nobody can see what it does, and with whose accounts. */
  protected async loseWork(error: string, engine: EngineSession | undefined): Promise<void> {
    void Promise.resolve(engine?.stopWork()).then(() => {
      if (!this.engine) void this.lease.release('engine-session-gone-mid-run');
    });
    await this.tellLoss(error);
  }

  /** The engine does not know the session that it was asked about. */
  protected async loseForgottenSession(): Promise<void> {
    const { engine } = this;
    if (engine) await this.#lose('gone', engine.id);
  }
}

/** Whoever has answered by themselves goes on. */
function asksUser({ actionName, actionArgs }: ChatMessage): boolean {
  if (actionArgs?.autoApproved) return false;
  return actionName === 'ask_user' || actionName === 'present_checkpoint';
}
