// The pictures of a run lie on the machine that has made it. Its record is for everybody, and says where else they are.
import type { TestPlanV2Run } from '@zorvanta/shared-types';
import type { PictureAddresses } from '../reports/remoteAnalyticsSink.ts';
import { getPlatform } from '../services/platformServices.ts';
import { runsByChat } from './runsUnderWay.ts';

/** For the chat of a run that has ended. Never fails: the run is complete without it. */
export async function noteRunPictures(sessionId: string, addresses: PictureAddresses): Promise<void> {
  const runId = runsByChat.get(sessionId);
  if (!runId) return;
  try {
    await getPlatform().data.testPlanRuns.change(runId, run => withPictures(run, addresses));
  } catch (error) {
    console.warn('[runs] Other machines will not find the pictures of a run:', error);
  }
}

function withPictures(run: TestPlanV2Run, addresses: PictureAddresses): TestPlanV2Run {
  const isMissing = ({ id, screenshotUrl }: { id: string; screenshotUrl?: string }) =>
    !screenshotUrl && addresses.has(id);
  if (!run.messages?.some(isMissing)) return run;
  const messages = run.messages.map(message =>
    isMissing(message) ? { ...message, screenshotUrl: addresses.get(message.id) } : message,
  );
  return { ...run, messages, updatedAt: Date.now() };
}
