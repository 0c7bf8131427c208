// An Explorer for tests of whole turns: its model follows a script, its browser and its store are in memory.
import type { ExplorerDeps } from '../contracts/explorer.ts';
import { newSmallAgent } from '../runtime/runtime.fixture.ts';
import { newExplorer } from './explorer.fixture.ts';
import { ExplorerRuntime } from './explorerRuntime.ts';

/** `atMoment` is called whenever the agent waits for its model, its browser or its store. */
export function newScriptedExplorer(
  options: { deps?: Partial<ExplorerDeps>; atMoment?: (name: string) => void; sessionId?: string } = {},
) {
  const { agent, ...world } = newSmallAgent({ atMoment: options.atMoment, sessionId: options.sessionId });
  const notified: string[] = [];
  const explorer = new ExplorerRuntime(world.session.id, {
    ...newExplorer().runtime.baseDeps,
    ...agent.baseDeps,
    isChildAgent: false,
    projectsRepo: { get: async id => ({ id, name: 'Shop' }) as never },
    notificationService: {
      showAgentTurnComplete: () => void notified.push('complete'),
      showAgentBlocked: () => void notified.push('blocked'),
      showTestRunComplete: () => {},
    },
    ...options.deps,
  });
  return { ...world, explorer, notified };
}
