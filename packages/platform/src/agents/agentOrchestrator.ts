/*
 * Makes, hands out and ends the lead agents of chats, keyed by session id. A new agent needs its
 * chat, from the cache or else from the records, and the engine module, which is loaded on demand;
 * both are fetched side by side. Closing a chat releases its agent first, then stops it, then
 * leaves the phone app.
 */
import { type CoordinatorRuntime, within } from '@zorvanta/engine-core';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import { chatSessionCacheAtom } from '../chats/tabs/chatSessions.ts';
import type { AgentOrchestrator } from '../chats/turns/chatAgents.ts';
import { chatRepo } from '../records/index.ts';
import { STOP_PATIENCE_MS } from '../runs/runnerRegistry.ts';
import { leaveApp } from '../services/agentPhones.ts';
import { appStore } from '../state/appStore.ts';
import { OnePerId } from '../state/onePerId.ts';

/** Keeps the lead agent of each chat, in this very page. */
export class LocalAgents implements AgentOrchestrator {
  readonly #agents: OnePerId<CoordinatorRuntime>;

  constructor(host: DesktopAPI) {
    this.#agents = new OnePerId(sessionId => createAgent(host, sessionId));
  }

  getOrCreateAgent(sessionId: string): Promise<CoordinatorRuntime> {
    return this.#agents.get(sessionId);
  }

  getExistingAgent(sessionId: string): CoordinatorRuntime | null {
    return this.#agents.made(sessionId);
  }

  removeAgent(sessionId: string): void {
    // Released before anything is awaited, so that a chat opened again meanwhile does not get the
    // agent that is being stopped.
    const released = this.#agents.release(sessionId);
    void this.#end(sessionId, released).catch(error => console.warn('[agents] Closing a chat:', error));
  }

  async #end(sessionId: string, released: Promise<CoordinatorRuntime> | undefined): Promise<void> {
    // If making the agent failed, there is nothing to stop, but the app is still left below.
    const agent = await released?.catch(() => undefined);
    if (agent) await within(STOP_PATIENCE_MS, agent.stop());
    // Somebody may have opened the chat again.
    if (!this.#agents.has(sessionId)) await leaveApp(sessionId);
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
