import type { ChatSession } from '@zorvanta/shared-types';
import type { EnvState } from '../contracts/browserService.ts';
import { recoverPageGuardError } from '../errors/blockErrors.ts';
import { messageOf } from '../errors/errorText.ts';
import type { IssueHost } from './issueHost.ts';

/** The page as it is now, in the runtime's own eyes. Nothing when it cannot be had: a claim counts without it too. */
export async function lookAtPage(
  runtime: IssueHost,
  { id: sessionId, config }: ChatSession,
  args: { fullSnapshot?: true; afterLoading?: boolean } = {},
): Promise<EnvState | undefined> {
  const { computerUseService } = runtime.baseDeps;
  const page = await unlessTurnEnds(runtime, async () =>
    computerUseService?.invoke({ sessionId, action: 'screenshot', args, config }, runtime.runAbortSignal),
  );
  runtime.loopEvidence.noteLateChanges(page?.changes);
  runtime.loopEvidence.lateWrites.push(...(page?.metadata?.events?.recentWrites ?? []));
  runtime.loopEvidence.noteLoss(page?.metadata?.note);
  return page;
}

/** Base64; nothing when no picture can be had. */
export async function photographPhone(runtime: IssueHost, sessionId: string): Promise<string | undefined> {
  const { mobileMcpService } = runtime.baseDeps;
  return unlessTurnEnds(runtime, async () => (await mobileMcpService?.takeScreenshot(sessionId))?.base64);
}

async function unlessTurnEnds<Picture>(
  runtime: IssueHost,
  take: () => Promise<Picture | undefined>,
): Promise<Picture | undefined> {
  try {
    return await take();
  } catch (error) {
    if (!runtime.isRunning || recoverPageGuardError(error)) throw error;
    runtime.log('warn', runtime.runtimeName, 'issue_capture: screenshot failed', { error: messageOf(error) });
    return undefined;
  }
}
