import { fakeModel, modelAnswer } from './fakeModel.fixture.ts';
import type { ModelCallOptions } from './modelClient.ts';

/** A model that answers each request with the arguments of the one tool it is offered. */
export function modelThatAnswers(answer: (question: string) => unknown) {
  const requests: ModelCallOptions[] = [];
  const model = fakeModel(async request => {
    requests.push(request);
    const input = JSON.stringify(answer(JSON.stringify(request.prompt)));
    const toolName = request.tools?.[0]?.name ?? '';
    return modelAnswer([{ type: 'tool-call', toolCallId: '1', toolName, input }]);
  });
  return { model, requests };
}
