import type { ChatAgent } from './chatAgent.ts';
import { followAgent } from './followAgent.ts';

/** Keeps one agent for each chat. */
export interface AgentOrchestrator {
  getOrCreateAgent(sessionId: string): Promise<ChatAgent>;
  /** Null when the chat has had no agent since the page was opened. */
  getExistingAgent(sessionId: string): ChatAgent | null;
  /** Stops the agent if it is working, closes its browsers, and forgets it. */
  removeAgent(sessionId: string): void;
  /** On another machine than the user's. */
  readonly areElsewhere?: boolean;
}

let orchestrator: AgentOrchestrator | undefined;

/** Called once, before the first chat is shown. */
export function setAgentOrchestrator(agents: AgentOrchestrator): void {
  orchestrator = {
    async getOrCreateAgent(sessionId) {
      const agent = await agents.getOrCreateAgent(sessionId);
      followAgent(sessionId, agent);
      return agent;
    },
    getExistingAgent: sessionId => agents.getExistingAgent(sessionId),
    removeAgent: sessionId => agents.removeAgent(sessionId),
    areElsewhere: agents.areElsewhere,
  };
}

/** Nothing where no agents can run. */
export function getAgentOrchestrator(): AgentOrchestrator | undefined {
  return orchestrator;
}
