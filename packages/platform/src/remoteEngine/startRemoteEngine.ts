// For a page in an ordinary browser: its agents work on an engine elsewhere, and go on when the page goes away.
import { pause } from '@zorvanta/engine-core';
import { type AgentOrchestrator, getAgentOrchestrator, setAgentOrchestrator } from '../chats/chatAgents.ts';
import { resumeTurns } from '../chats/turnsUnderWay.ts';
import { llmAccessService } from '../llm/llmAccess.ts';
import { upsertTestPlanInCache } from '../projects/testPlans.ts';
import { chatRepo } from '../records/index.ts';
import { resumeBatch, setBatchRunner } from '../runs/batches.ts';
import { resumePlanRun } from '../runs/planRuns.ts';
import { forgetRunner, getOrCreateRunner, setRunners } from '../runs/runnerRegistry.ts';
import { takeOverRuns } from '../runs/runsUnderWay.ts';
import { getPlatform } from '../services/platformServices.ts';
import { hasAuthSessionAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { BATCH_LOCK } from './batchLock.ts';
import type { EngineAddress } from './engineClient.ts';
import type { WebAgentRuntime } from './webAgentRuntime.ts';
import type { WebRunnerRuntime } from './webRunnerRuntime.ts';

const BATCH_NEWS_MS = 500;

/** The first screen needs none of the agents, and they are loaded when it stands. */
export function startRemoteEngine(address: EngineAddress): void {
  llmAccessService.othersPay = true;
  setAgentOrchestrator(new RemoteAgents(address));
  setRunners(async session => {
    const { WebRunnerRuntime } = await import('./webRunnerRuntime.ts');
    const runner = new WebRunnerRuntime(session.id, address);
    void runner.reconnectToExistingSession();
    return runner;
  });
  setBatchRunner(async (batch, signal, tell) => {
    const { runBatchOnEngine } = await import('./engineBatches.ts');
    return runBatchOnEngine(address, batch, signal, tell);
  });
}

/** Takes up what earlier pages have left at work, as soon as somebody is signed in: the engine answers nobody else. */
export function resumeRemoteWork(): void {
  if (appStore.get(hasAuthSessionAtom)) {
    resumeAll();
    return;
  }
  const stopWaiting = appStore.sub(hasAuthSessionAtom, () => {
    if (!appStore.get(hasAuthSessionAtom)) return;
    stopWaiting();
    resumeAll();
  });
}

function resumeAll(): void {
  resumeTurns(async sessionId => {
    const session = await chatRepo.getSession(sessionId);
    if (!session) return;
    const agent =
      session.kind === 'test_case_chat'
        ? await getOrCreateRunner(session)
        : await getAgentOrchestrator()?.getOrCreateAgent(sessionId);
    await (agent as WebAgentRuntime | WebRunnerRuntime | undefined)?.untilDone();
  });
  takeOverRuns(resumeRun);
  // As soon as no other window follows it. One that has, lets go a moment before it tells of the end.
  void navigator.locks.request(BATCH_LOCK, async () => {
    await pause(BATCH_NEWS_MS);
    resumeBatch();
  });
}

async function resumeRun(runId: string, testPlanId: string): Promise<void> {
  const plan = await getPlatform().data.testPlans.get(testPlanId);
  const session = plan?.chatSessionId ? await chatRepo.getSession(plan.chatSessionId) : null;
  if (!plan || !session) return;
  // The window that has begun it has given the plan a new chat.
  upsertTestPlanInCache(plan);
  if (session.activeRunId === runId) {
    await resumePlanRun(session, plan, runId);
    return;
  }
  // Its end is known, and its agent was about to leave.
  await getOrCreateRunner(session);
  await forgetRunner(session.id);
}

interface HeldAgent {
  /** Kept from the first moment: whoever asks meanwhile gets the same one. */
  creation: Promise<WebAgentRuntime>;
  agent?: WebAgentRuntime;
}

/** Keeps one agent for each chat. */
class RemoteAgents implements AgentOrchestrator {
  readonly areElsewhere = true;
  readonly #held = new Map<string, HeldAgent>();
  readonly #address: EngineAddress;

  constructor(address: EngineAddress) {
    this.#address = address;
  }

  getOrCreateAgent(sessionId: string): Promise<WebAgentRuntime> {
    const known = this.#held.get(sessionId);
    if (known) return known.creation;
    const held: HeldAgent = { creation: this.#create(sessionId) };
    this.#held.set(sessionId, held);
    held.creation.then(
      agent => {
        held.agent = agent;
      },
      // The next message tries again.
      () => this.#held.delete(sessionId),
    );
    return held.creation;
  }

  async #create(sessionId: string): Promise<WebAgentRuntime> {
    const { WebAgentRuntime } = await import('./webAgentRuntime.ts');
    const agent = new WebAgentRuntime(sessionId, this.#address);
    void agent.reconnectToExistingSession();
    return agent;
  }

  getExistingAgent(sessionId: string): WebAgentRuntime | null {
    return this.#held.get(sessionId)?.agent ?? null;
  }

  removeAgent(sessionId: string): void {
    const held = this.#held.get(sessionId);
    this.#held.delete(sessionId);
    held?.creation
      .then(agent => agent.close())
      .catch((error: unknown) => console.warn('[agents] Closing a chat:', error));
  }
}
