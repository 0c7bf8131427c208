import { appStore, createPlatform, setPlatform, testPlansAtom } from '@zorvanta/platform';
import { afterEach, beforeAll, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { cleanup } from 'vitest-browser-react';
import { deleteCloudCache } from '../../../packages/platform/src/records/cloud/cloudCache.ts';
import { createEntityRepositories } from '../../../packages/platform/src/records/cloud/cloudEntityRepositories.ts';
import { FakeWebService, json } from '../../../packages/platform/src/records/cloud/webService.fixture.ts';
import { routePaths } from '../routePaths.ts';
import { openWindow, projectId, startStage } from './stage.fixture.tsx';

beforeAll(startStage);
afterEach(deleteCloudCache);

/** Every field that any kind of record has. */
const FIELDS =
  `name defaultUrl targetType mobileConfig extensionPath orgShared title steps authMode config labels sortIndices
  teamAccess status stepResults batchSeq summary errorMessage terminationReason videoUrl messages ranBy description severity
  category confidence reproSteps hasScreenshot screenshotUrl url detectedAt evidence resolvedAt dismissedAt color text source
  login data goal lane coverage proposals timestamp createdAt updatedAt endedAt origin mode planCount`.split(
    /\s+/,
  );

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

test.each([
  ['nothing', null],
  ['a number', 7],
  ['a word of a newer version', 'hibernating'],
  ['a list', [null, 7, 'x', {}]],
])('records with %s in every field shut no screen', async (_, value) => {
  const record = (id: string) => ({
    ...Object.fromEntries(FIELDS.map(field => [field, value])),
    ...{ id, projectId, testPlanId: 'plan', sessionId: 'chat' },
  });
  const service = new FakeWebService();
  service.answer = ({ path }) => {
    const [, kind = '', id] = /entities\/([\w-]+)(?:\/([^?]+))?/.exec(path) ?? [];
    const own = { 'test-plans': 'plan', projects: projectId }[kind] ?? kind;
    return json(
      id
        ? { entity: record(id), batchRun: record(id), runs: [record('run')] }
        : { items: [record(own), null] },
    );
  };
  setPlatform(createPlatform(createEntityRepositories(service, () => {})).service);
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
