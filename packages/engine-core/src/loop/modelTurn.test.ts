import { expect, test, vi } from 'vitest';
import { callTool, say } from '../runtime/runtime.fixture.ts';
import { newLoopAgent } from './loop.fixture.ts';

test('a run outlives a model that reads less than others', async () => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  const { agent, run, script, stored } = newLoopAgent(() => ({ isMetaTool: true }));
  const { model } = agent.baseDeps;
  agent.baseDeps.model = {
    ...model,
    async doGenerate(request) {
      if (request.prompt.length > 30) throw new Error('prompt is too long: 200001 tokens > 200000 maximum');
      const answer = await model.doGenerate(request);
      const isSummary = JSON.stringify(request.prompt).includes('NEW MESSAGES TO SUMMARIZE');
      return isSummary ? { ...answer, content: say('A few looks so far') } : answer;
    },
  };
  script(...Array.from({ length: 16 }, () => callTool('screenshot', {})), say('Done.'));
  expect(await run({ maxIterations: 25 })).toMatchObject({ reported: true, blocked: false });
  expect(stored.messages.map(({ text }) => text)).toEqual(['Chat context summarized', 'Done.']);
});
