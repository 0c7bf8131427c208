import type { ChatSession } from '@zorvanta/shared-types';
import type { EnvState } from '../contracts/browserService.ts';
import { recoverPageGuardError } from '../errors/blockErrors.ts';
import { messageOf } from '../errors/errorText.ts';
import type { IssueHost } from './issueHost.ts';

/**
 * The page, or the phone's screen, as it is now, in the runtime's own eyes. Nothing when it cannot be had: a claim counts
 * without it too.
 */
export async function lookAtPage(
  runtime: IssueHost,
  { id: sessionId, projectId, config: settings }: ChatSession,
  args: { fullSnapshot?: true; afterLoading?: boolean } = {},
): Promise<EnvState | undefined> {
  const { baseDeps, mobileActionExecutor, runAbortSignal: signal } = runtime;
  // By its project, the browser knows which stored passwords nobody is to read.
  const config = { ...settings, projectId };
  const page = await unlessTurnEnds(runtime, async () =>
    config.platform === 'mobile'
      ? mobileActionExecutor?.look({ id: sessionId, config }, signal, true)
      : baseDeps.computerUseService?.invoke({ sessionId, action: 'screenshot', args, config }, signal),
  );
  runtime.loopEvidence.noteLateChanges(page?.changes);
  runtime.loopEvidence.lateWrites.push(...(page?.metadata?.events?.recentWrites ?? []));
  runtime.loopEvidence.noteLoss(page?.metadata?.note);
  return page;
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
