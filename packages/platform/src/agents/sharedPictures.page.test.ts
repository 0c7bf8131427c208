import type { IssueRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { answerPage, SERVICE_URL } from '../../../../tests/stand/service/inPage.ts';
import { StandService } from '../../../../tests/stand/service/service.ts';
import { clientOf } from '../bridge/standClient.fixture.ts';
import { getTelemetrySink } from '../bridge/telemetry.ts';
import { setWebClient } from '../bridge/webClient.ts';
import { startReports } from '../lifeCycle/startReports.ts';
import { createEntityRepositories, deleteCloudCache } from '../records/index.ts';
import { storeRun } from '../runs/runsUnderWay.ts';
import { shareLatePictures } from '../runs/sharedPictures.ts';
import { createPlatform } from '../services/PlatformProvider.ts';
import { getPlatform, setPlatform } from '../services/platformServices.ts';
import { agentRepositories } from './agentRepositories.ts';
import { picturesFor, shareIssuePictures } from './issuePictures.ts';

const times = { createdAt: 1, updatedAt: 1 };
let stand: StandService;

beforeEach(async () => {
  await deleteCloudCache();
  stand = new StandService();
  answerPage(stand);
  const anna = stand.accounts.named('Anna');
  const client = clientOf(stand, 'Anna');
  setWebClient(client);
  setPlatform(createPlatform(createEntityRepositories(client, () => {})).service);
  stand.records.put(anna, 'projects', { ...times, id: 'p1', name: 'Lamp shop' });
  startReports(SERVICE_URL, client);
});
afterEach(() => {
  setWebClient(undefined);
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  stand.demandRightUse();
});

test('the record of a run tells other machines where its pictures are', async () => {
  const sessionId = 'chat:child-1';
  const look = {
    id: 'look',
    role: 'system',
    actionName: 'screenshot',
    timestamp: 2,
    hasScreenshot: true,
  } as const;
  const run: TestPlanV2Run = {
    ...{ ...times, id: 'run', projectId: 'p1', testPlanId: 'plan', sessionId, status: 'passed' },
    messages: [{ id: 'begin', role: 'user', text: 'Run test plan', timestamp: 1 }, look],
  };
  await storeRun(run);
  const sink = getTelemetrySink();
  sink.emit({ kind: 'session_start', ts: 1, sessionId, sessionMeta: { projectId: 'p1' } as never });
  sink.emit({
    ...{
      kind: 'tool_call',
      ts: 2,
      sessionId,
      toolName: 'screenshot',
      args: {},
      result: { status: 'success' },
    },
    ...{ messageId: 'look', screenshotBase64: btoa('picture') },
  });
  sink.emit({ kind: 'session_end', ts: 3, sessionId, status: 'completed', endKind: 'completed' });
  const shared = () => stand.records.all<TestPlanV2Run>('test-plan-runs')[0]?.messages;
  await expect
    .poll(shared)
    .toEqual([run.messages![0], { ...look, screenshotUrl: 'https://pictures.test/1' }]);
});

test('pictures of a run that was made while the service was away are sent when it is back', async () => {
  const run = {
    ...times,
    id: 'late',
    projectId: 'p1',
    testPlanId: 'plan',
    sessionId: 'away',
  } as TestPlanV2Run;
  const look = { id: 'look', role: 'system', timestamp: 2, hasScreenshot: true } as const;
  const picture = { type: 'message', projectId: 'p1', sessionId: 'away', messageId: 'look' } as const;
  await getPlatform().imageStorage.save({ ...picture, base64: btoa('picture') });
  stand.disturb = () => Promise.reject(new Error('There is no network'));
  // Its window may be closed before anything is reported.
  await agentRepositories.testPlanV2RunRepo.upsert({ ...run, status: 'passed', messages: [look] });

  stand.disturb = () => undefined;
  await shareLatePictures();
  const shared = () => stand.records.all<TestPlanV2Run>('test-plan-runs')[0]?.messages?.[0]?.screenshotUrl;
  await expect.poll(shared).toBe('https://pictures.test/1');
});

test('the picture of an issue goes where the issue goes, also when that takes long', async () => {
  const { data, imageStorage } = getPlatform();
  const picture = { type: 'issue', projectId: 'p1', issueId: 'i1' } as const;
  const base64 = btoa('picture');
  expect(await picturesFor('chat').save({ ...picture, base64 })).toEqual({ url: 'https://pictures.test/1' });
  expect(await imageStorage.get(picture)).toBe(base64);

  const { promise: isReady, resolve: go } = Promise.withResolvers<undefined>();
  stand.disturb = ({ path }) => (path.includes('/analytics/') ? isReady : undefined);
  expect(await picturesFor('chat').save({ ...picture, base64 })).toBe(undefined);
  await data.issues.upsert({ ...times, id: 'i1', projectId: 'p1', title: 'No lamp' } as IssueRecord);
  go(undefined);
  const shared = () => stand.records.all<IssueRecord>('issues')[0]?.screenshotUrl;
  await expect.poll(shared).toBe('https://pictures.test/2');

  stand.disturb = () => Promise.reject(new Error('There is no network'));
  await data.issues.upsert({ ...times, id: 'i2', projectId: 'p1', title: 'No bulb' } as IssueRecord);
  await picturesFor('chat').save({ ...picture, issueId: 'i2', base64 });
  stand.disturb = () => undefined;
  await shareIssuePictures();
  await expect
    .poll(() => stand.records.all<IssueRecord>('issues')[1]?.screenshotUrl)
    .toBe('https://pictures.test/3');
});
