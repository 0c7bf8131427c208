// An agent whose tools answer at once, for tests of what the loop makes of their results.
import type { FunctionResponsePart } from '@zorvanta/shared-types';
import type { RunLoopOptions, ToolCall, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import { newSmallAgent } from '../runtime/runtime.fixture.ts';

type Tool = (call: ToolCall, context: ToolCallContext) => Partial<ToolCallResult>;

export function newLoopAgent(tool: Tool = () => ({})) {
  const small = newSmallAgent();
  const { agent, session } = small;
  agent.handleToolCall = async (call, context) => ({ response: { status: 'ok' }, ...tool(call, context) });
  return {
    ...small,
    async run(options: Partial<RunLoopOptions> = {}) {
      agent.beginRun();
      agent.conversationTrace.push({ role: 'user', parts: [{ text: 'Test the shop' }] });
      try {
        return await agent.runLoop({
          session,
          maxIterations: 5,
          isMobile: false,
          snapshotOnly: false,
          ...options,
        });
      } finally {
        agent.endRun();
      }
    },
    /** What the model reads of its tool calls, in order. */
    toolResponses: (): FunctionResponsePart['functionResponse'][] =>
      agent.conversationTrace
        .flatMap(entry => entry.parts)
        .flatMap(part => ('functionResponse' in part ? [part.functionResponse] : [])),
  };
}
