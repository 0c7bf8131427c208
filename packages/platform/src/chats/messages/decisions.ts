import type { ChatMessage, IssueRecord } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { joinOtherWindows } from '../../bridge/otherWindows.ts';
import { storeIssueDecisionAction } from '../../projects/issues.ts';
import { chatRepo } from '../../records/index.ts';
import { appStore } from '../../state/appStore.ts';
import { chatNotes } from './chatNotes.ts';

/** The same card may stand in two windows, and its plan would be saved twice. */
const otherWindows = joinOtherWindows('zorvanta-decisions', (message: ChatMessage) =>
  chatNotes.emit('message:added', { sessionId: message.sessionId, message }),
);

/**
 * Writes what the user decided on a card onto its message, where the card and the agent read it. `change` gets the
 * arguments as they are stored at that moment, so quick decisions in a row all stay. Rejects when nothing was stored.
 */
export async function decide<Args extends object>(
  { id, sessionId }: Pick<ChatMessage, 'id' | 'sessionId'>,
  change: (args: Args) => Args,
): Promise<void> {
  const message = await chatRepo.changeMessage(sessionId, id, stored => ({
    ...stored,
    actionArgs: { ...change((stored.actionArgs ?? {}) as Args) } as Record<string, unknown>,
  }));
  if (!message) throw new Error('This message is no longer in the chat.');
  chatNotes.emit('message:added', { sessionId, message });
  otherWindows?.postMessage(message);
}

/** What the user says of an issue that agents have reported. */
export type IssueDecision = 'confirmed' | 'dismissed';

export interface IssueDecisions {
  /** By issue id; an undecided issue has no entry. */
  issueDecisions?: Record<string, IssueDecision>;
  /** Ids of the issues that were confirmed on this very card. Agents note there what was confirmed elsewhere, too. */
  confirmedHere?: string[];
}

/**
 * So many decisions on issues are shown and not yet stored. What agents elsewhere have found lies with the web service alone,
 * which has to answer first.
 */
export const decisionsUnderWayAtom = atom(0);

/**
 * Decides on an issue, or takes a decision back, in the list of issues and on the card. When one of the two cannot be
 * stored, both stay as they were, and it rejects.
 */
export async function decideOnIssue(
  message: Pick<ChatMessage, 'id' | 'sessionId'>,
  fallbackIssue: IssueRecord,
  { before, now }: { before?: IssueDecision; now?: IssueDecision },
): Promise<void> {
  const issueId = fallbackIssue.id;
  const store = (status: IssueRecord['status']) =>
    appStore.set(storeIssueDecisionAction, { issueId, status, fallbackIssue });
  const stored = await store(now ?? 'pending');
  try {
    await decide<IssueDecisions>(message, ({ issueDecisions = {}, confirmedHere = [], ...args }) => {
      const { [issueId]: _, ...others } = issueDecisions;
      const othersHere = confirmedHere.filter(id => id !== issueId);
      return {
        ...args,
        issueDecisions: now ? { ...others, [issueId]: now } : others,
        confirmedHere: now === 'confirmed' ? [...othersHere, issueId] : othersHere,
      };
    });
  } catch (error) {
    await store(before ?? 'pending').catch(() => {});
    throw error;
  }
  // The next decision does not wait for a slow service.
  stored
    ?.settleCopies()
    .catch((error: unknown) =>
      console.warn('[findings] Issues of the same defect stay as they were:', error),
    );
}
