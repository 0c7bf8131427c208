/*
 * Turns page names into screencast events on the agent's emitter. The first `show` of a child
 * emits its start and then a frame, later ones just a frame, and `end` emits the stop for children
 * still in the shared map.
 */
import type { TypedEmitter } from '@zorvanta/engine-core';
import type { ChatAgentEvents } from '@zorvanta/platform';
import type { ChildInfo } from '@zorvanta/shared-types';
import { drawPagePicture } from './pagePicture.ts';

/** Announces what the children of a replayed agent see, as their browsers would. */
export class LivePictures {
  readonly #agent: Pick<TypedEmitter<ChatAgentEvents>, 'emit'>;
  readonly #sessionId: string;
  /**
   * A child stays in here from its start event to its stop event, so a second `end` for it emits
   * nothing.
   */
  readonly #watched = new Map<string, ChildInfo>();

  constructor(agent: Pick<TypedEmitter<ChatAgentEvents>, 'emit'>, sessionId: string) {
    this.#agent = agent;
    this.#sessionId = sessionId;
  }

  async show(childAgent: ChildInfo, page: string): Promise<void> {
    const event = { sessionId: this.#sessionId, childAgent };
    if (!this.#watched.has(childAgent.id)) this.#agent.emit('screencast:started', event);
    // Set before the drawing is awaited, so another `show` in the meantime emits no second start.
    this.#watched.set(childAgent.id, childAgent);
    const data = await drawPagePicture(page, 'image/jpeg');
    this.#agent.emit('screencast:frame', { ...event, data, timestamp: 0 });
  }

  /** Of this child, or of all. */
  end(childId?: string): void {
    for (const [id, childAgent] of this.#watched) {
      if (childId !== undefined && id !== childId) continue;
      this.#watched.delete(id);
      const event = { sessionId: this.#sessionId, childAgent, turnId: id };
      this.#agent.emit('screencast:stopped', { ...event, actionMarkers: [] });
    }
  }
}
