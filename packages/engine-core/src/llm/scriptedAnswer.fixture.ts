import { fakeModel } from './fakeModel.fixture.ts';
import type { ModelCallOptions } from './modelClient.ts';

/** A model that answers each request with the arguments of the one tool it is offered. */
export function modelThatAnswers(answer: (question: string) => unknown) {
  const requests: ModelCallOptions[] = [];
  const model = fakeModel(async request => {
    requests.push(request);
    const input = JSON.stringify(answer(JSON.stringify(request.prompt)));
    const toolName = request.tools?.[0]?.name ?? '';
    return {
      content: [{ type: 'tool-call', toolCallId: '1', toolName, input }],
      finishReason: { unified: 'tool-calls', raw: 'tool-calls' },
      usage: {
        inputTokens: { total: 9, noCache: 9, cacheRead: 0, cacheWrite: 0 },
        outputTokens: { total: 3, text: 3, reasoning: 0 },
      },
      warnings: [],
    };
  });
  return { model, requests };
}
