import { isRecord } from '@zorvanta/shared-types';
import { actionsOf } from '../contracts/actionKinds.ts';
import { messageOf } from '../errors/errorText.ts';
import { readFile, readSourceDocument } from '../tools/agentToolDefs.ts';
import { isFunctionResponsePart, isTextPart } from '../trace/parts.ts';
import { splitPageSnapshotTextSection } from '../trace/snapshotTexts.ts';
import type { IssueHost } from './issueHost.ts';

/** Their answers show what no page does: a file, a script's result, what a server said. */
const READERS: ReadonlySet<string> = new Set([
  ...actionsOf('ask', 'script'),
  readFile.name,
  readSourceDocument.name,
]);

/**
 * All that the agent has seen: pages, files and answers to its own requests. The stored steps keep them whole; the conversation and the recent actions have lost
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
    const read = runtime.conversationTrace.flatMap(({ parts }) =>
      parts
        .filter(isFunctionResponsePart)
        .flatMap(({ functionResponse: { name, response } }) => (READERS.has(name) ? textsIn(response) : [])),
    );
    const startPage = runtime.turn.startPage?.pageSnapshot ?? '';
    return [
      startPage,
      ...starts,
      read.join('\n'),
      ...messages.flatMap(({ a11ySnapshotText }) => a11ySnapshotText ?? []),
    ];
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', runtime.runtimeName, 'The pages that were shown could not be read', details);
    return undefined;
  }
}

function textsIn(value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap(textsIn);
  if (isRecord(value)) return Object.values(value).flatMap(textsIn);
  return typeof value === 'string' || typeof value === 'number' ? [String(value)] : [];
}
