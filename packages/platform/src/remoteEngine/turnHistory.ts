import type { EngineFrame } from './engineSocket.ts';

interface ToldFrame extends EngineFrame {
  /** A message that was not stored yet. */
  isNew: boolean;
}

/** Pictures and steps of the past. */
const OUTDATED = new Set(['screencast:frame', 'action:progress', 'tap:indicator']);

/** With each connection the engine tells all of its session again. This finds in it what nobody here has heard. */
export class TurnHistory {
  /** Of the turn under way. */
  readonly #heard = new Set<string>();
  #told: ToldFrame[] = [];
  /** Messages that were stored before the connection broke in the middle of the telling. */
  #unheard = new Set<string>();

  noteHeard(frame: EngineFrame): void {
    const status = statusIn(frame);
    // The next turn may tell the same in the same words.
    if (status) this.#heard.clear();
    if (status !== 'idle' && !OUTDATED.has(frame.type)) this.#heard.add(keyOf(frame));
  }

  /** The engine begins at the beginning. */
  startAnew(): void {
    for (const frame of this.#told) if (frame.isNew) this.#unheard.add(keyOf(frame));
    this.#told = [];
  }

  noteTold(frame: EngineFrame, isStoredNow: boolean): void {
    if (OUTDATED.has(frame.type)) return;
    const isNew = isStoredNow || this.#unheard.has(keyOf(frame));
    // Of earlier turns only what they said is of interest.
    if (statusIn(frame) === 'running') this.#told = this.#told.filter(told => told.isNew);
    this.#told.push({ ...frame, isNew });
  }

  /**
   * The news in their order, and whether the engine is at work; undefined when it did not tell. How a turn went is news only
   * when somebody waits for it, or it goes on.
   */
  catchUp(isAwaited: boolean): { news: EngineFrame[]; isAtWork: boolean | undefined } {
    const told = this.#told;
    this.#told = [];
    this.#unheard.clear();
    const status = told.map(statusIn).findLast(Boolean);
    const isWanted = isAwaited || status === 'running';
    const news = told.filter(
      (frame, place) =>
        frame.isNew || (isWanted && !this.#heard.has(keyOf(frame)) && !isOverSince(frame, told.slice(place))),
    );
    return { news, isAtWork: status ? status === 'running' : undefined };
  }
}

function keyOf({ type, payload }: EngineFrame): string {
  const { message } = payload as { message?: { id?: string } };
  return type === 'message:added' ? `${message?.id}` : JSON.stringify([type, payload]);
}

/** Plans of a batch have a status of their own, which is not that of the session. */
function statusIn({ type, payload }: EngineFrame): string | undefined {
  if (type !== 'session:status-changed' || payload.planSeq !== undefined) return undefined;
  return payload.status as string;
}

/** A camera that has been turned off again would be waited for. */
function isOverSince({ type, payload }: EngineFrame, later: readonly EngineFrame[]): boolean {
  if (type !== 'screencast:started') return false;
  const agentOf = ({ childAgent, planSeq }: Record<string, unknown>) =>
    `${(childAgent as { id?: string } | undefined)?.id} ${planSeq}`;
  return later.some(
    frame => frame.type === 'screencast:stopped' && agentOf(frame.payload) === agentOf(payload),
  );
}
