/*
 * Checks that no screen falls over when the web service answers with records of unexpected shapes.
 * Each case picks a value and a way to put it into sound records, and a fake service damages
 * whatever it is asked for. Every screen is then opened against that service, and those that show
 * the general error text are collected.
 */
import { appStore, createPlatform, setPlatform, setWebClient, testPlansAtom } from '@zorvanta/platform';
import { isRecord } from '@zorvanta/shared-types';
import { afterEach, beforeAll, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { cleanup } from 'vitest-browser-react';
import { deleteCloudCache } from '../../../packages/platform/src/records/cloud/cloudCache.ts';
import { createEntityRepositories } from '../../../packages/platform/src/records/cloud/cloudEntityRepositories.ts';
import { FakeWebService, json } from '../../../packages/platform/src/records/cloud/webService.fixture.ts';
import { routePaths } from '../routePaths.ts';
import { SOUND_RECORDS } from './soundRecords.fixture.ts';
import { openWindow, projectId, startStage } from './stage.fixture.tsx';

beforeAll(startStage);
// The client and the cache outlast a test, so both are cleared; otherwise a case could read
// records damaged by the one before.
afterEach(async () => {
  setWebClient(undefined);
  await deleteCloudCache();
});

const SCREENS: readonly ((projectId: string) => string)[] = [
  () => '/',
  routePaths.dashboard,
  routePaths.testPlans,
  routePaths.issues,
  routePaths.resolvedIssues,
  routePaths.projectSettings,
  routePaths.projectAssistant,
  routePaths.activity,
  id => routePaths.issue(id, 'issues'),
  id => routePaths.testPlan(id, 'plan'),
  id => routePaths.testPlanHistory(id, 'plan'),
  id => routePaths.testPlanRunDetail(id, 'plan', 'run'),
  id => routePaths.batchRun(id, 'batch'),
];

/** Whoever asks for a record finds it by these, whatever else is wrong with it. */
const KEPT = new Set(['id', 'projectId', 'testPlanId', 'sessionId']);

/**
 * Replaces whole fields: with 7, { id: 'a', steps: [{ text: 'b' }] } becomes { id: 'a', steps: 7
 * }.
 */
const inEachField = (record: object, value: unknown) =>
  Object.fromEntries(Object.entries(record).map(([name, own]) => [name, KEPT.has(name) ? own : value]));

/** What holds others stays, and only what stands in it is replaced. */
function atEachEnd(part: unknown, value: unknown): unknown {
  // Lists keep their length and records their names: with 7, { id: 'a', steps: [{ text: 'b' }] }
  // becomes { id: 'a', steps: [{ text: 7 }] }. This gets damage past code that checks only the
  // outer shape.
  if (Array.isArray(part)) return part.map(item => atEachEnd(item, value));
  if (!isRecord(part)) return value;
  return Object.fromEntries(
    Object.entries(part).map(([name, own]) => [name, KEPT.has(name) ? own : atEachEnd(own, value)]),
  );
}

const VALUES: [string, unknown][] = [
  ['nothing', null],
  ['a number', 7],
  ['a word of a newer version', 'hibernating'],
  ['a list', [null, 7, 'x', {}]],
  ['a record', { a: { b: 1 } }],
];

// Five values in two ways make ten cases.
test.each([
  ...VALUES.map(([what, value]) => [what, 'in each field', inEachField, value] as const),
  ...VALUES.map(([what, value]) => [what, 'at each end', atEachEnd, value] as const),
])('records with %s %s shut no screen', async (_what, _where, damage, value) => {
  const service = new FakeWebService();
  service.answer = ({ path }) => {
    // Drops the query and everything up to "/entities/", then takes the last one or two parts:
    // "issues/42" gives the kind "issues" and the id "42", and "issues" alone gives no id.
    const [, kind = '', id] = /([\w-]+)(?:\/([^/?]+))?$/.exec(path.replace(/\?.*|.*\/entities\//g, '')) ?? [];
    const recordOf = (name: string) => damage(SOUND_RECORDS[name] ?? {}, value);
    // One answer serves requests for an entity and for a batch run with its runs, as each reader
    // takes the field it knows.
    if (id && kind in SOUND_RECORDS) {
      return json({ entity: recordOf(kind), batchRun: recordOf(kind), runs: [recordOf('test-plan-runs')] });
    }
    // Anything else is answered as a list named by the last part of the path. The null beside the
    // record tests that a list survives an item that is no record at all.
    const items = [recordOf(id ?? kind), null];
    return json({ items, files: items });
  };
  setWebClient(service);
  setPlatform(createPlatform(createEntityRepositories(service, () => {})).service);
  // Collected and not asserted one by one, so a failure names every screen that broke under this
  // damage.
  const shut: string[] = [];
  for (const pathOf of SCREENS) {
    // What earlier tests have shown was sound.
    appStore.set(testPlansAtom, {});
    await openWindow(pathOf(projectId));
    await new Promise(resolve => setTimeout(resolve, 100));
    if (page.getByText('Something went wrong').query()) shut.push(pathOf(projectId));
    await cleanup();
  }
  expect(shut).toEqual([]);
});
