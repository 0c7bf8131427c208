// For a page in an ordinary browser: its agents work on an engine elsewhere, and go on when the page goes away.
import {
  type AgentOrchestrator,
  getAgentOrchestrator,
  setAgentOrchestrator,
} from '../chats/turns/chatAgents.ts';
import { resumeTurns } from '../chats/turns/turnsUnderWay.ts';
import { llmAccessService } from '../llm/llmAccess.ts';
import { upsertTestPlanInCache } from '../projects/testPlans.ts';
import { chatRepo } from '../records/index.ts';
import { setBatchRunner, takeOverBatch } from '../runs/batches.ts';
import { findPlanChat } from '../runs/planChats.ts';
import { resumePlanRun } from '../runs/planRuns.ts';
import { forgetRunner, getOrCreateRunner, setRunners } from '../runs/runnerRegistry.ts';
import { takeOverRuns } from '../runs/runsUnderWay.ts';
import { getPlatform } from '../services/platformServices.ts';
import { hasAuthSessionAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { OnePerId } from '../state/onePerId.ts';
import type { EngineAddress } from './engineClient.ts';
import type { WebAgentRuntime } from './webAgentRuntime.ts';
import type { WebRunnerRuntime } from './webRunnerRuntime.ts';

/** The first screen needs none of the agents, and they are loaded when it stands. */
export function startRemoteEngine(address: EngineAddress): void {
  llmAccessService.othersPay = true;
  setAgentOrchestrator(new RemoteAgents(address));
  setRunners(async session => {
    const { WebRunnerRuntime } = await import('./webRunnerRuntime.ts');
    return new WebRunnerRuntime(session.id, address);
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
  takeOverBatch();
  void import('./accountLease.ts').then(({ giveBackLeftAccounts }) => giveBackLeftAccounts());
}

async function resumeRun(runId: string, testPlanId: string): Promise<void> {
  const plan = await getPlatform().data.testPlans.get(testPlanId);
  const session = plan && (await findPlanChat(plan));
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

/** Keeps one agent for each chat. */
class RemoteAgents implements AgentOrchestrator {
  readonly areElsewhere = true;
  readonly #agents: OnePerId<WebAgentRuntime>;

  constructor(address: EngineAddress) {
    this.#agents = new OnePerId(async sessionId => {
      const { WebAgentRuntime } = await import('./webAgentRuntime.ts');
      return new WebAgentRuntime(sessionId, address);
    });
  }

  getOrCreateAgent(sessionId: string): Promise<WebAgentRuntime> {
    return this.#agents.get(sessionId);
  }

  getExistingAgent(sessionId: string): WebAgentRuntime | null {
    return this.#agents.made(sessionId);
  }

  removeAgent(sessionId: string): void {
    this.#agents
      .release(sessionId)
      ?.then(agent => agent.close())
      .catch((error: unknown) => console.warn('[agents] Closing a chat:', error));
  }
}
