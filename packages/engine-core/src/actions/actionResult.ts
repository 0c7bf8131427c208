// What an action brings back to the agent's loop.
import type {
  ActionExecution,
  SupervisorActionEntry,
  ToolCall,
  ToolCallContext,
  ToolCallResult,
} from '../contracts/loop.ts';

/**
 * Builds on the execution by spreading it first, so `parts` and `supervisorEntry` replace any
 * fields of those names. An empty screenshot or a `snapshotOnly` call yields no `parts` key at
 * all.
 */
export function resultOf(
  call: ToolCall,
  { snapshotOnly }: ToolCallContext,
  execution: ActionExecution,
): ToolCallResult {
  const { screenshot: data } = execution.observation;
  return {
    ...execution,
    ...(data && !snapshotOnly && { parts: [{ inlineData: { mimeType: 'image/png', data } }] }),
    supervisorEntry: supervisorEntry(call, execution),
  };
}

function supervisorEntry(
  { name, args }: ToolCall,
  { observation, drainResult }: ActionExecution,
): SupervisorActionEntry {
  const { intent, screen, label, ref, x, y } = args;
  // Only x decides whether there is a point, and 0 counts as given: x 0 with y 5 becomes `(0,5)`.
  const point = x === undefined || x === null ? undefined : `(${x},${y})`;
  // A label wins over a ref, and a ref over the point.
  return {
    action: name,
    intent: typeof intent === 'string' ? intent.trim() : undefined,
    screen: typeof screen === 'string' ? screen : undefined,
    target: label ? String(label) : ref ? `ref=${ref}` : point,
    activeTab: observation.metadata?.activeTab,
    drainMs: drainResult?.waitedMs,
  };
}
