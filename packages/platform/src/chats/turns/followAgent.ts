import { type ChatMessage, newId } from '@zorvanta/shared-types';
import { recordAgent } from '../../media/turnRecorder.ts';
import { appStore } from '../../state/appStore.ts';
import { cardNameOf } from '../messages/cards.ts';
import { needsUser } from '../messages/waiting.ts';
import { type ActivityNews, chatActivityOf, nextActivity } from './chatActivity.ts';
import type { ChatAgent, ChatAgentEvents } from './chatAgent.ts';
import { addNews, forgetNews, noteTurnEnding, type TurnEnding } from './turnEndings.ts';
import { noteResult } from './turnsUnderWay.ts';

const followed = new WeakSet<ChatAgent>();

/** Keeps account of what an agent does and how its turns end, for as long as it lives. */
export function followAgent(sessionId: string, agent: ChatAgent): void {
  if (followed.has(agent)) return;
  followed.add(agent);
  recordAgent(sessionId, agent);
  const turn = new FollowedTurn(sessionId);
  const hear = <Name extends keyof ChatAgentEvents>(
    type: Name,
    listener: (event: ChatAgentEvents[Name]) => void,
  ) =>
    agent.on(type, event => {
      if (event.sessionId === sessionId) listener(event);
    });
  const updateActivity = (news: ActivityNews) =>
    appStore.set(chatActivityOf(sessionId), activity => nextActivity(activity, news));

  hear('action:progress', event => updateActivity({ type: 'action:progress', event }));
  hear('message:added', event => {
    updateActivity({ type: 'message:added', event });
    turn.hearMessage(event.message, event.childAgent !== undefined);
  });
  hear('session:status-changed', event => {
    updateActivity({ type: 'session:status-changed', event });
    if (event.status === 'running') turn.begin();
    else turn.end(event.endKind);
  });
  hear('session:interrupt-requested', () => turn.stop({ isFollowedUp: true }));
  hear('session:stopped', () => turn.stop({ isStopped: true }));
  hear('session:error', ({ error, recovery }) =>
    turn.note({ error, endKind: recovery?.kind === 'engine-disconnected-mid-run' ? 'engine_lost' : 'error' }),
  );
  hear('session:end-kind', ({ endKind }) => turn.note({ endKind }));
  hear('session:idle-expired', () => turn.note({ endKind: 'idle_expired' }));
}

interface Stop {
  isStopped?: boolean;
  /** The user did not wait for the end: their next message tells what happened. */
  isFollowedUp?: boolean;
}

class FollowedTurn {
  readonly #sessionId: string;
  #id = newId('end');
  #facts: Stop & Partial<TurnEnding> = {};
  /** By the clock of the agent, which may be on another machine. */
  #lastSaidAt: number | undefined;
  #isRunning = false;

  constructor(sessionId: string) {
    this.#sessionId = sessionId;
  }

  begin(): void {
    this.#isRunning = true;
    this.#forget();
  }

  end(endKind: string): void {
    this.#isRunning = false;
    if (!this.#facts.isFollowedUp) noteResult(this.#sessionId);
    this.note({ endKind });
  }

  hearMessage(message: ChatMessage, isOfChild: boolean): void {
    this.#lastSaidAt = Math.max(message.timestamp, this.#lastSaidAt ?? 0);
    if (message.childAgent || isOfChild) return;
    if (message.role === 'user') this.#forget();
    else if (cardNameOf(message) === 'findings') noteResult(this.#sessionId);
    else if (needsUser(message)) addNews(this.#sessionId, { isAsking: true });
  }

  /** An agent at rest is stopped as well, when its chat is closed. */
  stop(how: Stop): void {
    if (this.#isRunning) this.#facts = { ...this.#facts, ...how };
  }

  /** Facts come in any order, and some of them after the end. */
  note({ endKind, error }: TurnEnding): void {
    const known = this.#facts;
    this.#facts = { ...known, error: error ?? known.error, endKind: mostExact([known.endKind, endKind]) };
    if (!this.#isRunning && !known.isFollowedUp) this.#write(this.#facts);
  }

  #write({ isStopped, endKind = 'completed', error }: Stop & Partial<TurnEnding>): void {
    const ending = {
      // An agent that is stopped with its chat gives no reason.
      endKind: isStopped && endKind === 'completed' ? 'user_stopped' : endKind,
      ...(error && { error }),
    };
    noteTurnEnding(this.#id, this.#sessionId, ending, this.#lastSaidAt).catch((cause: unknown) =>
      console.error('[chat] How the turn ended was not stored:', cause),
    );
  }

  #forget(): void {
    this.#id = newId('end');
    this.#facts = {};
    forgetNews(this.#sessionId);
  }
}

/** "completed" and "error" only tell that the agent knows nothing better. */
function mostExact(endKinds: (string | undefined)[]): string | undefined {
  const isExact = (endKind?: string) => endKind && endKind !== 'completed' && endKind !== 'error';
  return endKinds.find(isExact) ?? (endKinds.includes('error') ? 'error' : endKinds.findLast(Boolean));
}
