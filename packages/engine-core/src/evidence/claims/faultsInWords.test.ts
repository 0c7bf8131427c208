import { expect, test } from 'vitest';
import { fakeModel, modelAnswer } from '../../llm/fakeModel.fixture.ts';
import { callTool } from '../../runtime/runtime.fixture.ts';
import { readReports } from './faultsInWords.ts';

test.each([
  ['under its own name', ['Cart (2)'], ['Cart (2)'], []],
  ['without our number', ['Cart (2)'], ['Cart'], []],
  ['not at all', ['Cart (2)'], ['Search'], ['Cart (2)']],
  ['and only one of two', ['Cart', 'Cart (2)'], ['Cart'], ['Cart (2)']],
])('an area that was left over is answered for %s', async (_, leftOver, answered, missing) => {
  const parts = answered.map(part => ({ part, takes: 'Use it', deeds: [1] }));
  const model = fakeModel(async () => modelAnswer(callTool('return_answer', { faults: [], parts })));
  const told = { reports: ['It works.'], work: [{ by: 'Cart', deeds: ['click_at Pay'] }], issues: [] };
  const read = await readReports({ ...told, leftOver, request: 'Test the cart' }, { model });
  expect(read?.missing).toEqual(missing);
});
