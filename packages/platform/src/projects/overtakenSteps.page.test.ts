/*
 * Checks what becomes of a plan that is changed here while the service is silent and a teammate's
 * version is stored there. Both tests load the plan, hold back the service's answers, write the
 * other version straight into the stand's records and then make their own change. Once the answers
 * are let go, the queued change meets the teammate's. The tests wait for the sync queue to empty
 * before they load the plans again, so that the result is what the service holds.
 */
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { answerPage } from '../../../../tests/stand/service/inPage.ts';
import { StandService } from '../../../../tests/stand/service/service.ts';
import { clientOf } from '../bridge/standClient.fixture.ts';
import { setWebClient } from '../bridge/webClient.ts';
import { CloudCacheDatabase } from '../records/cloud/cloudCache.ts';
import { countSyncEntries, deleteSyncQueueDatabase } from '../records/cloud/syncQueue.ts';
import { createEntityRepositories, deleteCloudCache } from '../records/index.ts';
import { readRecords } from '../records/recordStore.ts';
import { createPlatform } from '../services/PlatformProvider.ts';
import { setPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { keepOvertakenSteps, overtakenStepsAtom } from './overtakenSteps.ts';
import { changeTestPlanAction, loadProjectTestPlansAction, testPlansAtom } from './testPlans.ts';

const projectId = 'p1';
const times = { createdAt: 1, updatedAt: 1 };
const stepsOf = (text: string): TestPlanRecord['steps'] => [{ type: 'action', text }];
const plan: TestPlanRecord = { ...times, id: 'plan', projectId, title: 'Buy tea', steps: stepsOf('Open') };
let stand: StandService;

beforeEach(async () => {
  // The cache and the queue are databases that outlast a test, so a change left waiting in them
  // could reach the next test's stand.
  await Promise.all([deleteCloudCache(), deleteSyncQueueDatabase()]);
  stand = new StandService();
  answerPage(stand);
  const client = clientOf(stand, 'Anna');
  setWebClient(client);
  setPlatform(createPlatform(createEntityRepositories(client, () => {})).service);
});
afterEach(() => {
  setWebClient(undefined);
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/**
 * Looks at the first plan alone, which is enough as showPlan stores just one. Undefined until the
 * plans are loaded.
 */
const shown = () => appStore.get(testPlansAtom)[projectId]?.[0]?.steps;

/** As somebody sees it whose changes have to wait from then on. */
async function showPlan(): Promise<PromiseWithResolvers<undefined>> {
  const anna = stand.accounts.named('Anna');
  stand.records.put(anna, 'projects', { ...times, id: projectId, name: 'Tea shop' });
  stand.records.put(anna, 'test-plans', plan);
  await appStore.set(loadProjectTestPlansAction, projectId);
  // The plan has to be in the cache before the service falls silent.
  await expect.poll(() => readRecords(CloudCacheDatabase, 'testPlans')).toHaveLength(1);
  const answers = Promise.withResolvers<undefined>();
  // Every call gets the same promise, so a single resolve releases all that wait, and later calls
  // pass without delay.
  stand.disturb = () => answers.promise;
  return answers;
}

/**
 * Bypasses the client, so it is stored at once even while answers are held back. Fields that are
 * not given stay as in the original plan.
 */
const changeElsewhere = (fields: Partial<TestPlanRecord>) =>
  stand.records.put(stand.accounts.named('Anna'), 'test-plans', { ...plan, ...fields, updatedAt: 5 });

test('a plan shows the steps with which it runs when a teammate was faster, and keeps the user’s as a draft', async () => {
  keepOvertakenSteps();
  const answers = await showPlan();
  changeElsewhere({ steps: stepsOf('Theirs') });
  const edit = (stored: TestPlanRecord) => ({ ...stored, steps: stepsOf('Mine') });
  await appStore.set(changeTestPlanAction, { testPlanId: plan.id, edit });
  expect(shown()).toEqual(stepsOf('Mine'));
  answers.resolve(undefined);
  // No reload has happened yet: the handler of keepOvertakenSteps puts the merged plan into the
  // list.
  await expect.poll(shown).toEqual(stepsOf('Theirs'));
  expect(appStore.get(overtakenStepsAtom)[plan.id]?.steps).toEqual(stepsOf('Mine'));
  await expect.poll(() => countSyncEntries()).toBe(0);
  await appStore.set(loadProjectTestPlansAction, projectId);
  expect(shown()).toEqual(stepsOf('Theirs'));
});

test('a plan that was run here shows what a teammate has made of it before, although it was changed here later', async () => {
  const answers = await showPlan();
  changeElsewhere({ steps: stepsOf('Theirs'), chatSessionId: 'theirs' });
  // Only the chat session changes here, and the steps are still “Open” in this copy. Sending the
  // whole record as it is would undo the teammate's steps.
  const edit = (stored: TestPlanRecord) => ({ ...stored, chatSessionId: 'mine' });
  await appStore.set(changeTestPlanAction, { testPlanId: plan.id, edit });
  answers.resolve(undefined);
  await expect.poll(() => countSyncEntries()).toBe(0);
  await appStore.set(loadProjectTestPlansAction, projectId);
  expect(shown()).toEqual(stepsOf('Theirs'));
});
