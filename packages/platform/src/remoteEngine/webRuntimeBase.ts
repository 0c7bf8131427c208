// One chat whose agent works on an engine elsewhere. What the engine tells reaches the screens as the events of an agent in
// this page would.
import { unlessAborted, within } from '@zorvanta/engine-core';
import {
  type ChatMessage,
  type ChatSession,
  isProjectRunInProgressError,
  resolveCredentialRoleScope,
} from '@zorvanta/shared-types';
import { credentialsAtom } from '../projects/credentials.ts';
import { chatRepo } from '../records/index.ts';
import { endLostHolder } from '../runs/lostWork.ts';
import { currentUserAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { showToast } from '../state/toasts.ts';
import { AccountLease, type ScopeOfRoles } from './accountLease.ts';
import { ChatHold } from './chatHold.ts';
import {
  type EngineAddress,
  EngineClient,
  logEngine,
  refusalText,
  toEngineErrorMessage,
} from './engineClient.ts';
import { EngineSession } from './engineSession.ts';
import type { EngineFrame, EngineLoss } from './engineSocket.ts';
import { hasNewsForEngine, noteLearned } from './projectKnowledge.ts';
import { COMPLETED, RemoteTurns, STOPPED, type TurnEnd } from './remoteTurns.ts';
import type { RunCompletion } from './runCompletion.ts';
import { createEngineSession, type EngineConfig, engineConfigOf } from './sessionRequest.ts';
import { untilAnswered } from './untilAnswered.ts';

/** An engine that has taken a stop says so itself. */
const STOP_ECHO_MS = 3000;
/** For what is just on its way to an engine: it would begin after the stop. */
const SENDING_PATIENCE_MS = 3000;
/** For a network that is gone for a moment. */
const ANSWER_PATIENCE_MS = 15_000;
/** Nobody waits longer for an engine to tell what it has done while there was no page. */
const ATTACHING_PATIENCE_MS = 30_000;
export const LEAVING_PATIENCE_MS = 5000;

const LOST = 'Run interrupted — engine disconnected mid-task.';

export abstract class WebRuntimeBase extends RemoteTurns {
  protected readonly lease: AccountLease;
  protected abstract readonly engineSessionKind: 'agent' | 'runner';
  protected engine: EngineSession | undefined;
  /** Of the run or batch under way. */
  protected completion:
    | Pick<RunCompletion<never>, 'noteWork' | 'noteRest' | 'noteLoss' | 'noteConnection' | 'settle'>
    | undefined;
  readonly #client: EngineClient;
  readonly #hold: ChatHold;
  #attaching: Promise<void> = Promise.resolve();
  #opening: Promise<void> | undefined;
  #renewing: Promise<void> | undefined;
  #learning: Promise<void> = Promise.resolve();
  #sending: Promise<unknown> = Promise.resolve();
  /** So many messages wait for the end of their turns. */
  #waiting = 0;
  /** For whatever waits until the user stops everything. */
  #stopping = new AbortController();
  /** The user has stopped it, and the engine does not know yet. */
  #owesStop = false;
  /** What the engine goes by. */
  #config: EngineConfig | undefined;
  #isWaitingForUser = false;

  constructor(sessionId: string, address: EngineAddress) {
    super(sessionId);
    this.#client = new EngineClient(address);
    this.lease = new AccountLease(sessionId);
    this.#hold = new ChatHold(sessionId, () => this.#leaveToOthers());
  }

  // ---- Which window speaks with the engine

  /** Resolves when all that an earlier page has left is told. Another window may follow it: then there is nothing to tell. */
  get attached(): Promise<void> {
    return this.attach(false);
  }

  /** `insists`: the user works with the chat here, whichever window did before. Never fails. */
  protected attach(insists = true): Promise<void> {
    const take = async () => {
      if (this.#hold.isHeld || !(await this.#hold.take(insists))) return;
      await this.reattach();
    };
    this.#attaching = this.#attaching
      .then(take)
      .catch(error => console.warn('[remoteEngine] The last session was not taken up:', error));
    return this.#attaching;
  }

  /** Goes on with what an earlier page has left. */
  protected async reattach(): Promise<void> {
    const session = await chatRepo.getSession(this.sessionId);
    if (!session) return;
    const { engineSessionId: id, projectId, credentialLeaseId } = session;
    if (credentialLeaseId) this.lease.adopt({ id: credentialLeaseId, projectId });
    if (!id) return void this.lease.release('reattach-no-engine-session');
    const wasRunning = session.status === 'running';
    if (wasRunning) this.resumeTurn();
    // Without an answer the socket finds out whether the engine comes back.
    const response = await this.#client.send('GET', `/${id}`).catch(() => undefined);
    const { userId, running } = response?.ok ? await response.json() : {};
    const ownId = appStore.get(currentUserAtom)?.id;
    const isForeign = ownId && userId && userId !== ownId;
    if (isForeign) {
      logEngine(this.sessionId, 'warn', 'engine_session_user_mismatch', { engineSessionId: id });
    }
    // What the user has just asked for is not lost with it.
    if (response?.status === 404 || isForeign) return this.#lose('gone', id, wasRunning);
    if (running) this.resumeTurn();
    await within(ATTACHING_PATIENCE_MS, this.#follow(id, projectId).caughtUp);
    // That page may have gone away before it could do it.
    this.#giveAccountsBack();
  }

  /** With the run or batch that an earlier page has begun. */
  protected async goOnWithWork(what: string): Promise<void> {
    await this.attach();
    if (!this.isRunning) this.completion?.noteLoss(`The window was closed before the ${what} began.`);
    // If the engine has lost it, its record is being read by now.
    else if (this.engine) this.completion?.noteWork();
  }

  #leaveToOthers(): void {
    this.engine?.close();
    this.engine = undefined;
    this.lease.leaveToOthers();
    if (!this.isRunning) return;
    // As for any message that does not wait for the end.
    this.emit('session:interrupt-requested', { sessionId: this.sessionId, reason: 'user-followup' });
    void this.endTurn(COMPLETED);
  }

  // ---- The engine's session

  /** Which shared accounts the work may need. */
  protected scopeOfRoles: ScopeOfRoles = poolNames => resolveCredentialRoleScope([], poolNames);

  protected extraSessionFields(_session: ChatSession): Record<string, unknown> {
    return { sessionId: this.sessionId };
  }

  /**
   * Makes the engine work, when everything that happens there can be seen. Gives its answer; nothing when the user has stopped
   * it before. `mayRepeat`: the engine may have forgotten the session while nobody used it, and gets another one.
   */
  protected async begin(
    session: ChatSession,
    path: string,
    body: object,
    mayRepeat: boolean,
  ): Promise<Response | undefined> {
    const { signal } = this.#stopping;
    this.#owesStop = false;
    // Messages that follow at once wait for it as well, or would go to the old one.
    if (mayRepeat) {
      this.#renewing ??= this.#followProject(session).finally(() => {
        this.#renewing = undefined;
      });
      // After a stop nobody waits for it.
      this.#renewing.catch(() => {});
    }
    try {
      for (let isLast = !mayRepeat; ; isLast = true) {
        // What it borrows after a stop, nobody else would give back.
        const open = () => this.#open(session).finally(() => this.#giveAccountsBack());
        const engine = await unlessAborted(signal, open);
        const sending = engine.send('POST', path, body);
        this.#sending = sending.catch(() => {});
        const wasTaken = this.isTaken;
        const response = await sending.catch(async (error: unknown) => {
          // What it tells from now on counts.
          await this.noteTaken();
          if (wasTaken || !(await isAtWork(engine))) throw error;
          return new Response();
        });
        // A browser sends a request once more when it gets no answer. The second one is refused because of the first.
        const isRefused = !response.ok && response.status !== 404;
        if (isRefused && this.completion && !wasTaken && (await isAtWork(engine))) return new Response();
        if (!isLast && (await hasFreedProject(response))) continue;
        if (response.status !== 404 || isLast) return response;
        this.#dropEngine();
      }
    } catch (error) {
      // Whatever fails after a stop fails because of it.
      if (signal.aborted) return undefined;
      throw error;
    }
  }

  /** Gives the engine's session for this chat, with everything that the user has changed since the last message. */
  async #open(session: ChatSession, before?: number): Promise<EngineSession> {
    await this.attach();
    await this.#renewing;
    // One that a stopped message has asked for may have lost its accounts since.
    const isNew = !this.engine && !this.#opening;
    if (!this.engine) {
      this.#opening ??= this.#create(session, before).finally(() => {
        this.#opening = undefined;
      });
      await this.#opening;
    }
    const { engine } = this;
    if (!engine) throw new Error('The execution engine is restarting. Please try again.');
    await engine.connect();
    if (isNew) return engine;
    const config = engineConfigOf(session);
    const known = this.#config;
    this.#config = config;
    const names = Object.keys(config) as (keyof EngineConfig)[];
    const changed = names.filter(name => config[name] !== known?.[name]);
    if (changed.length > 0) {
      await engine.send('PATCH', '/config', Object.fromEntries(changed.map(name => [name, config[name]])));
    }
    await this.#bringAccounts(engine);
    return engine;
  }

  /** In place of the engine's session comes one that knows no more than what stood in the chat before that time. */
  protected async startAnew(session: ChatSession, before: number): Promise<void> {
    await this.attach();
    const left = this.deleteEngine().then(() => true);
    if (!(await within(LEAVING_PATIENCE_MS, left))) {
      throw new Error('Could not connect to the execution engine');
    }
    await this.#open(session, before);
  }

  /** An engine at rest that does not know what the user has noted since makes way for one that does. */
  async #followProject(session: ChatSession): Promise<void> {
    await this.attach();
    const { engine } = this;
    if (!engine || this.isTaken) return;
    await this.#learning;
    if (!(await hasNewsForEngine(session))) return;
    // Out of reach, it is better than none.
    await engine.connect();
    if (engine !== this.engine || this.isTaken) return;
    // It is at rest, so nobody has to know that it has gone.
    await within(LEAVING_PATIENCE_MS, this.deleteEngine());
  }

  async #create(session: ChatSession, before?: number): Promise<void> {
    const { projectId } = session;
    const { engineSessionKind } = this;
    this.note('createSession:request', { projectId, kind: engineSessionKind });
    await this.#learning;
    const accounts = await this.lease.acquire(projectId, this.scopeOfRoles);
    try {
      const kind = { engineSessionKind, ...this.extraSessionFields(session) };
      const made = await createEngineSession(this.#client, session, accounts, kind, before);
      const { engineSessionId } = made;
      this.note('createSession:response:ok', { engineSessionId });
      this.#config = engineConfigOf(session);
      this.#follow(engineSessionId, projectId);
      await this.record(made);
    } catch (error) {
      void this.lease.release('create-session-failed');
      throw error;
    }
  }

  /** To a session that may have been made before they were there, or before others had given them back. */
  async #bringAccounts(engine: EngineSession): Promise<void> {
    const accounts = await this.lease.renew(engine.projectId, this.scopeOfRoles);
    if (!accounts || accounts.credentials.length === 0) return;
    let isBrought = false;
    try {
      isBrought = await engine.addCredentials(accounts);
    } finally {
      // Else it would sign in with an old password for as long as it lives.
      if (!isBrought) this.lease.bringAgain();
    }
  }

  /** Whether the engine has taken what the user wants. What goes wrong is told as an event. */
  protected async ask(session: ChatSession, path: string, body: object, wordless: string): Promise<boolean> {
    const wasRunning = this.isRunning;
    this.beginTurn();
    try {
      const response = await this.begin(session, path, body, !wasRunning);
      if (response?.status === 404) await this.loseForgottenSession();
      if (!response || response.status === 404) return false;
      if (!response.ok) throw new Error(await refusalText(response, wordless));
      await this.noteTaken();
      return true;
    } catch (error) {
      await this.fail(toEngineErrorMessage(error));
      return false;
    }
  }

  /** A turn that a message has interrupted ends when the next one uses them already. */
  protected async withAccounts(work: () => Promise<void>): Promise<void> {
    this.#waiting++;
    try {
      await work();
    } finally {
      this.#waiting--;
      this.#giveAccountsBack();
    }
  }

  /** A chat stays open for days, and others wait for them. Runs and batches keep them until their engine rests. */
  #giveAccountsBack(): void {
    if (this.#waiting === 0 && !this.isRunning && !this.completion) void this.lease.release('turn-end');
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
        onConnection: isThere => {
          this.completion?.noteConnection(isThere);
          if (isThere && this.#owesStop && this.isRunning) void this.stop();
        },
        onLost: loss => this.#lose(loss, id),
      },
    );
    this.engine = engine;
    // An agent may be waiting for the very account that the user has just added.
    const stopWatching = appStore.sub(credentialsAtom, () => {
      if (engine !== this.engine) stopWatching();
      else if (this.isRunning) this.#bringAccounts(engine).catch(() => {});
    });
    return engine;
  }

  /** The next message begins with a new session. */
  #dropEngine(): void {
    this.engine?.close();
    this.engine = undefined;
    void this.record({ engineSessionId: undefined });
  }

  /** Resolves when nothing of it is left there. */
  protected async deleteEngine(): Promise<void> {
    const { engine } = this;
    if (!engine) return;
    this.#dropEngine();
    await engine.delete();
  }

  async close(): Promise<void> {
    if (this.isRunning) await this.stop();
    await this.cleanup();
  }

  /** The chat is closed: nothing of it stays on the engine, as soon as that can be reached. */
  async cleanup(): Promise<void> {
    this.completion?.settle('left');
    const leave = async () => {
      await this.attach();
      await this.#opening?.catch(() => {});
      await this.deleteEngine();
      await this.lease.release('cleanup');
      this.#hold.release();
    };
    await within(LEAVING_PATIENCE_MS, leave());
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

  protected override async endTurn(end: TurnEnd): Promise<void> {
    this.completion?.noteRest();
    if (this.isRunning && this.engine && !this.completion) {
      this.#learning = noteLearned({ id: this.sessionId, projectId: this.engine.projectId });
    }
    await super.endTurn(end);
    this.#giveAccountsBack();
  }

  // ---- For the user

  /** Resolves when nothing of it works any more, or the user knows that it may. */
  async stop(_reason?: string): Promise<void> {
    this.#stopping.abort();
    this.#stopping = new AbortController();
    await within(SENDING_PATIENCE_MS, this.#sending);
    const { sessionId, engine } = this;
    this.#owesStop = engine !== undefined && !(await engine.stopWork());
    if (this.#owesStop) {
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

  // ---- When the engine has lost the session

  async #lose(loss: EngineLoss, id: string, wasRunning = this.isRunning): Promise<void> {
    this.#dropEngine();
    logEngine(this.sessionId, 'warn', 'engine_session_gone', { engineSessionId: id, loss, wasRunning });
    void this.lease.release(`engine-session-${loss}`);
    // The record may know how the work has ended, and that is worth more than the news of a loss.
    if (wasRunning && this.completion) return this.completion.noteLoss(LOST);
    if (loss === 'expired' || this.#isWaitingForUser) {
      this.#isWaitingForUser = false;
      this.emit('session:idle-expired', { sessionId: this.sessionId });
      if (wasRunning) await this.endTurn(COMPLETED);
    } else if (wasRunning) await this.tellLoss(LOST);
  }

  /** The engine does not know the session that it was asked about. */
  protected async loseForgottenSession(): Promise<void> {
    const { engine } = this;
    if (engine) await this.#lose('gone', engine.id);
  }
}

/** Whether it has taken what it was asked, although its answer does not say so. */
async function isAtWork(engine: EngineSession): Promise<boolean> {
  let state: Response | undefined;
  const ask = async () => (state = await engine.send('GET', ''));
  await within(ANSWER_PATIENCE_MS, untilAnswered(ask));
  return state?.ok === true && (await state.json()).running;
}

/** The engine has refused to work beside somebody who is not at work any more. */
async function hasFreedProject(response: Response): Promise<boolean> {
  if (response.status !== 409) return false;
  const body = await response
    .clone()
    .json()
    .catch(() => undefined);
  const refusal = isProjectRunInProgressError({ reason: body?.code, body });
  return refusal !== null && endLostHolder(refusal);
}

/** Whoever has answered by themselves goes on. */
function asksUser({ actionName, actionArgs }: ChatMessage): boolean {
  if (actionArgs?.autoApproved) return false;
  return actionName === 'ask_user' || actionName === 'present_checkpoint';
}
