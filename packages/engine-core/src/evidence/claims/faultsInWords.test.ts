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

test.each([
  ['tested', [1], ['Search']],
  ['not tested', [], ['Cart', 'Search']],
])('who forgets some areas is asked for them again: %s', async (_, deeds, missing) => {
  const search = { part: 'Search', takes: 'Search', deeds: [] };
  const answers = [[search], [{ part: 'cart', takes: 'Use it', deeds }]];
  const model = fakeModel(async () =>
    modelAnswer(callTool('return_answer', { faults: [], parts: answers.shift() })),
  );
  const told = { reports: ['It works.'], work: [{ by: 'Cart', deeds: ['click_at Pay'] }], issues: [] };
  const read = await readReports(
    { ...told, leftOver: ['Search', 'Cart'], request: 'Test it all' },
    { model },
  );
  expect(read?.missing).toEqual(missing);
});

test.each([
  ['the request', { request: 'Test the release, but not the login' }, []],
  [
    'an attached file',
    { request: 'See attached', files: ['- Search\nNot part of it: but not the login'] },
    [],
  ],
  ['nobody', { request: 'Test it all' }, ['Login']],
])('an area is left out on purpose when %s says so', async (_, said, missing) => {
  const parts = [
    { part: 'All', takes: 'Use it', deeds: [1] },
    { part: 'Login', takes: 'Log in', deeds: [], leftOutBy: 'but not the login' },
  ];
  const model = fakeModel(async () => modelAnswer(callTool('return_answer', { faults: [], parts })));
  const told = { reports: ['It works.'], work: [{ by: 'Search', deeds: ['click_at Go'] }], issues: [] };
  const read = await readReports({ ...told, ...said, leftOver: ['Login'] }, { model });
  expect(read?.missing).toEqual(missing);
});

test('a stop while they are asked for again ends it all', async () => {
  const stop = new AbortController();
  let calls = 0;
  const model = fakeModel(async () => {
    if (++calls > 1) stop.abort(new Error('Stopped'));
    const parts = [{ part: 'Search', takes: 'Search', deeds: [1] }];
    return modelAnswer(callTool('return_answer', { faults: [], parts }));
  });
  const told = { reports: ['It works.'], work: [{ by: 'Cart', deeds: ['click_at Pay'] }], issues: [] };
  const reading = readReports(
    { ...told, leftOver: ['Cart'], request: 'Test it all' },
    { model, abortSignal: stop.signal },
  );
  await expect(reading).rejects.toThrow('Stopped');
});

test.each([
  [['S2'], ['Nur die Uhrzeit ist falsch.']],
  [[2, '(S2)'], ['Nur die Uhrzeit ist falsch.']],
  [[], []],
  // Of a sentence that it has made up, or translated, nobody knows who has said it.
  [['The time is wrong.'], undefined],
  [['S9'], undefined],
])('a reader who names %j has found %j', async (named, faults) => {
  const model = fakeModel(async () => {
    const faults = named.map(sentence => ({ sentence, severity: 'low' }));
    return modelAnswer(callTool('return_answer', { faults }));
  });
  const reports = ['Termine lassen sich buchen. Nur die Uhrzeit ist falsch.'];
  const read = await readReports({ reports, issues: [] }, { model });
  expect(read?.faults.map(({ says }) => says)).toEqual(faults);
});

test.each([
  ['I1, I2', [0, 1]],
  ['', []],
  [undefined, []],
  // There is none of that number.
  ['I7', []],
])('a sentence is about the filed issues %j', async (about, places) => {
  const faults = [{ sentence: 'S1', severity: 'high', issues: about }];
  const model = fakeModel(async () => modelAnswer(callTool('return_answer', { faults })));
  const issues = [{ title: 'The total is wrong' }, { title: 'The menu is empty' }];
  const read = await readReports({ reports: ['Total and menu fail.'], issues }, { model });
  expect(read?.faults).toMatchObject([{ says: 'Total and menu fail.', issues: places }]);
});
