import { type CoordinatorRuntime, within } from '@zorvanta/engine-core';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import type { AgentOrchestrator } from '../chats/chatAgents.ts';
import { chatSessionCacheAtom } from '../chats/chatSessions.ts';
import { chatRepo } from '../records/index.ts';
import { STOP_PATIENCE_MS } from '../runs/runnerRegistry.ts';
import { leaveApp } from '../services/agentPhones.ts';
import { appStore } from '../state/appStore.ts';

interface HeldAgent {
  /** Kept from the first moment: a chat asks when it opens and when it sends, and both must get the same agent. */
  creation: Promise<CoordinatorRuntime>;
  agent?: CoordinatorRuntime;
}

/** Keeps the lead agent of each chat, in this very page. */
export class LocalAgents implements AgentOrchestrator {
  readonly #held = new Map<string, HeldAgent>();
  readonly #host: DesktopAPI;

  constructor(host: DesktopAPI) {
    this.#host = host;
  }

  getOrCreateAgent(sessionId: string): Promise<CoordinatorRuntime> {
    const known = this.#held.get(sessionId);
    if (known) return known.creation;
    const held: HeldAgent = { creation: createAgent(this.#host, sessionId) };
    this.#held.set(sessionId, held);
    held.creation.then(
      agent => {
        held.agent = agent;
      },
      // The next message tries again.
      () => this.#forget(sessionId, held),
    );
    return held.creation;
  }

  getExistingAgent(sessionId: string): CoordinatorRuntime | null {
    return this.#held.get(sessionId)?.agent ?? null;
  }

  removeAgent(sessionId: string): void {
    const held = this.#held.get(sessionId);
    if (held) this.#forget(sessionId, held);
    void this.#end(sessionId, held).catch(error => console.warn('[agents] Closing a chat:', error));
  }

  async #end(sessionId: string, held: HeldAgent | undefined): Promise<void> {
    const agent = await held?.creation.catch(() => undefined);
    if (agent) await within(STOP_PATIENCE_MS, agent.stop());
    // Somebody may have opened the chat again.
    if (!this.#held.has(sessionId)) await leaveApp(sessionId);
  }

  #forget(sessionId: string, held: HeldAgent): void {
    if (this.#held.get(sessionId) === held) this.#held.delete(sessionId);
  }
}

async function createAgent(host: DesktopAPI, sessionId: string): Promise<CoordinatorRuntime> {
  const [session, { createLeadAgent }] = await Promise.all([
    appStore.get(chatSessionCacheAtom)[sessionId] ?? chatRepo.getSession(sessionId),
    // The first screen needs none of the engine.
    import('./agentDependencies.ts'),
  ]);
  if (!session) throw new Error(`The chat does not exist: ${sessionId}`);
  return createLeadAgent(host, session);
}
