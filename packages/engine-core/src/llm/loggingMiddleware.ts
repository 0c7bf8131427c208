import type { LanguageModelV3CallOptions, LanguageModelV3Middleware } from '@ai-sdk/provider';
import type { ModelCallAnswer } from './modelClient.ts';

// For the whole process, so that the numbers tell the calls of all agents apart.
let callCount = 0;
let currentModelId = '';

/** Prints one line for each answer: its tokens, and what the model chose to do. */
export function createLoggingMiddleware(): LanguageModelV3Middleware {
  return {
    specificationVersion: 'v3',
    async wrapGenerate({ doGenerate, params, model }) {
      const call = ++callCount;
      const fullModelId = `${model.provider}:${model.modelId}`;
      if (fullModelId !== currentModelId) {
        currentModelId = fullModelId;
        console.log(`[llm] model: ${fullModelId}`);
      }
      const answer = await doGenerate();
      console.log(`${tagOf(params)} #${call} ${describeAnswer(answer)}`);
      return answer;
    },
  };
}

/** Judges and other overseers ask a single question without a system text. */
function tagOf({ prompt }: LanguageModelV3CallOptions): string {
  return prompt.length === 1 && prompt[0]?.role === 'user' ? '[supervisor]' : '[llm]';
}

/** Servers that only resemble a known service leave out what the types promise; a log line must not fail for it. */
function describeAnswer({ content, finishReason, usage }: ModelCallAnswer): string {
  const tokens = `${usage?.inputTokens?.total ?? '?'}→${usage?.outputTokens?.total ?? '?'}`;
  const items = (content ?? []).flatMap(part => {
    if (part.type === 'tool-call') return [describeCall(part.toolName, part.input)];
    return part.type === 'text' && part.text ? [part.text.slice(0, 80).replaceAll('\n', ' ')] : [];
  });
  return `${tokens} ${finishReason?.unified ?? finishReason ?? '?'} [${items.join(', ')}]`;
}

function describeCall(toolName: string, input: unknown): string {
  const { intent, x, y } = parseArguments(input);
  const purpose = intent ? ` "${intent}"` : '';
  const place = x !== undefined && y !== undefined ? ` @${x},${y}` : '';
  return toolName + purpose + place;
}

function parseArguments(input: unknown): Record<string, unknown> {
  try {
    return (typeof input === 'string' ? JSON.parse(input) : input) ?? {};
  } catch {
    return {};
  }
}
