import { messageOf } from '../errors/errorText.ts';
import { isTextPart } from '../trace/parts.ts';
import { splitPageSnapshotTextSection } from '../trace/snapshotPruning.ts';
import type { IssueHost } from './issueHost.ts';

/**
 * All pages that the agent has seen. The stored steps keep them whole; the conversation and the recent actions have lost
 * most of them by now, but only there are the pages on which earlier turns began. Nothing when the steps cannot be read:
 * then a missing text proves nothing.
 */
export async function readShownPages(
  runtime: IssueHost,
  /** In a batch, each plan has a session of its own. */
  sessionId: string,
): Promise<string[] | undefined> {
  try {
    const messages = await runtime.baseDeps.chatRepo.listMessages(sessionId);
    const starts = runtime.conversationTrace.flatMap(({ parts }) =>
      parts.filter(isTextPart).flatMap(({ text }) => splitPageSnapshotTextSection(text)?.snapshot ?? []),
    );
    const startPage = runtime.turn.startPage?.pageSnapshot ?? '';
    return [startPage, ...starts, ...messages.flatMap(({ a11ySnapshotText }) => a11ySnapshotText ?? [])];
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', runtime.runtimeName, 'The pages that were shown could not be read', details);
    return undefined;
  }
}
