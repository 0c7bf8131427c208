import type { TestPlanV2Run } from '@zorvanta/shared-types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { answerPage, SERVICE_URL } from '../../../../tests/stand/service/inPage.ts';
import { json, StandService, silence } from '../../../../tests/stand/service/service.ts';
import { createApiClient } from '../bridge/webClient.ts';
import { createEntityRepositories, deleteCloudCache } from '../records/index.ts';
import { createPlatform } from '../services/PlatformProvider.ts';
import { setPlatform } from '../services/platformServices.ts';
import { storeRun } from './runsUnderWay.ts';

const times = { createdAt: 1, updatedAt: 1 };
let runs = 0;
let stand: StandService;

beforeEach(async () => {
  await deleteCloudCache();
  stand = new StandService();
  const { accessToken } = stand.accounts.issue(stand.accounts.named('Ben'));
  answerPage(stand);
  const client = createApiClient(SERVICE_URL, {
    userId: () => 'u-ben',
    getToken: async () => accessToken,
    replaceToken: async () => null,
  });
  setPlatform(createPlatform(createEntityRepositories(client, () => {})).service);
  const project = { ...times, id: 'p1', name: 'Lamp shop', orgShared: true };
  stand.records.put(stand.accounts.named('Anna'), 'projects', project);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  stand.demandRightUse();
});

const newRun = (): TestPlanV2Run => ({
  ...times,
  id: `run-${++runs}`,
  testPlanId: 'plan',
  projectId: 'p1',
  sessionId: 'chat',
  status: 'running',
  stepResults: [],
});
const storedRuns = () => stand.records.all<TestPlanV2Run>('test-plan-runs').map(({ id }) => id);

test('while a colleague’s run holds the project, another is refused with their name and leaves nothing', async () => {
  const held = newRun();
  stand.records.put(stand.accounts.named('Anna'), 'test-plan-runs', held);
  const refused = newRun();
  await expect(storeRun(refused)).rejects.toThrow('a run in progress, started by Anna');
  expect(storedRuns()).toEqual([held.id]);

  held.status = 'passed';
  stand.records.put(stand.accounts.named('Anna'), 'test-plan-runs', held);
  const admitted = newRun();
  await storeRun(admitted);
  await storeRun({ ...admitted, status: 'passed' });
  await expect.poll(storedRuns).toEqual([held.id, admitted.id]);
});

test.each([
  ['fails', () => json({}, 503)],
  ['says nothing', silence],
])('a service that %s stops no run', async (_, answer) => {
  stand.disturb = answer;
  vi.useFakeTimers({
    toFake: ['setTimeout', 'clearTimeout'],
    shouldAdvanceTime: true,
    advanceTimeDelta: 1000,
  });
  const run = newRun();
  await storeRun(run);
  stand.disturb = () => undefined;
  await storeRun({ ...run, status: 'passed' });
});
