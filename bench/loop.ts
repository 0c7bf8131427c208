// What an agent's loop costs beside the model and the browser. So far that is the way into and out of a model call.
import {
  type AssistantModelMessage,
  generate,
  type LanguageModel,
  type ModelMessage,
} from '@zorvanta/engine-core';
import { median, type Report } from './figure.ts';

const ITERATIONS = 300;
const OUTLINE = '- button "Add to cart" [ref=e12]\n'.repeat(60_000 / 33);

export async function measure(report: Report): Promise<void> {
  const messages: ModelMessage[] = [{ role: 'user', content: 'Test the shop.' }];
  const times: number[] = [];
  for (let iteration = 0; iteration < ITERATIONS; iteration++) {
    const started = performance.now();
    const { responseMessages } = await generate({ model: instantModel, messages });
    times.push(performance.now() - started);
    messages.push(...responseMessages, ...resultsOf(responseMessages));
  }
  report({ name: 'model call, median of 300', value: median(times), unit: 'ms' });
  report({ name: 'model call, last 30 of 300', value: median(times.slice(-30)), unit: 'ms' });
}

/** Always wants another look at the page. */
const instantModel: LanguageModel = {
  specificationVersion: 'v3',
  provider: 'bench',
  modelId: 'instant',
  supportedUrls: {},
  doGenerate: async () => ({
    content: [
      { type: 'tool-call', toolCallId: `call-${performance.now()}`, toolName: 'snapshot', input: '{}' },
    ],
    finishReason: { unified: 'tool-calls', raw: 'tool_calls' },
    usage: {
      inputTokens: { total: 1, noCache: 1, cacheRead: 0, cacheWrite: 0 },
      outputTokens: { total: 1, text: 1, reasoning: 0 },
    },
    warnings: [],
  }),
  doStream: () => Promise.reject(new Error('The agents never stream.')),
};

function resultsOf(answers: AssistantModelMessage[]): ModelMessage[] {
  const calls = answers
    .flatMap(({ content }) => (typeof content === 'string' ? [] : content))
    .filter(part => part.type === 'tool-call');
  return calls.map(({ toolCallId, toolName }) => ({
    role: 'tool',
    content: [
      {
        type: 'tool-result',
        toolCallId,
        toolName,
        output: { type: 'json', value: { pageSnapshot: OUTLINE } },
      },
    ],
  }));
}
