// The pictures of a run lie on the machine that has made it. Its record is for everybody, and says where else they are.
import type { ChatMessage, TestPlanV2Run } from '@zorvanta/shared-types';
import { getWebClient } from '../bridge/webClient.ts';
import type { PictureAddresses } from '../reports/remoteAnalyticsSink.ts';
import { ScreenshotUpload } from '../reports/screenshotUpload.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { durableRecordsAtom } from '../state/durableRecords.ts';
import { runsByChat } from './runsUnderWay.ts';

/** By id: ended runs of which the web service may still lack pictures. It may have been away. */
const runsToShareAtom = durableRecordsAtom<true>('runsToShare');

/** As soon as it has ended: its window may be closed before the service has answered anything. */
export function noteRunToShare(runId: string): void {
  if (getWebClient()) appStore.set(runsToShareAtom, runs => ({ ...runs, [runId]: true }));
}

/** For the chat of a run that has ended. Never fails: the run is complete without it. */
export async function noteRunPictures(sessionId: string, addresses: PictureAddresses): Promise<void> {
  const runId = runsByChat.get(sessionId);
  if (!runId) return;
  noteRunToShare(runId);
  await noteAddresses(runId, addresses);
  await shareLatePictures();
}

let sharing: Promise<void> | undefined;

/** For whenever the web service may be back. Never fails. */
export function shareLatePictures(): Promise<void> {
  sharing ??= shareAll().finally(() => {
    sharing = undefined;
  });
  return sharing;
}

async function shareAll(): Promise<void> {
  for (const runId of Object.keys(appStore.get(runsToShareAtom))) {
    // Where one picture is not taken, the others would only take time as well.
    if (!(await shareMissing(runId).catch(() => false))) return;
    appStore.set(runsToShareAtom, ({ [runId]: _done, ...others }) => others);
  }
}

/** Tells whether the service has all that this machine has. */
async function shareMissing(runId: string): Promise<boolean> {
  const client = getWebClient();
  const run = await getPlatform().data.testPlanRuns.get(runId);
  if (!client || !run?.messages) return true;
  const upload = new ScreenshotUpload(client);
  const addresses = new Map<string, string>();
  let isWhole = true;
  for (const message of run.messages.filter(isMissing)) {
    const { projectId, sessionId } = run;
    const image = { type: 'message', projectId, sessionId, messageId: message.id } as const;
    const picture = await getPlatform().imageStorage.get(image);
    const url = picture ? await upload.upload(sessionId, picture) : undefined;
    if (url) addresses.set(message.id, url);
    isWhole = !picture || url !== undefined;
    if (!isWhole) break;
  }
  await noteAddresses(runId, addresses);
  return isWhole;
}

type RunMessage = Omit<ChatMessage, 'sessionId'>;

const isMissing = ({ hasScreenshot, screenshotUrl }: RunMessage): boolean =>
  hasScreenshot === true && !screenshotUrl;

async function noteAddresses(runId: string, addresses: PictureAddresses): Promise<void> {
  if (addresses.size === 0) return;
  try {
    await getPlatform().data.testPlanRuns.change(runId, run => withPictures(run, addresses));
  } catch (error) {
    console.warn('[runs] Other machines will not find the pictures of a run:', error);
  }
}

function withPictures(run: TestPlanV2Run, addresses: PictureAddresses): TestPlanV2Run {
  const isNews = ({ id, screenshotUrl }: RunMessage) => !screenshotUrl && addresses.has(id);
  if (!run.messages?.some(isNews)) return run;
  const messages = run.messages.map(message =>
    isNews(message) ? { ...message, screenshotUrl: addresses.get(message.id) } : message,
  );
  return { ...run, messages, updatedAt: Date.now() };
}
