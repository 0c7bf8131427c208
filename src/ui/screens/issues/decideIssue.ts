/*
 * Stores an issue's new status and turns either way of failing into a message, so that callers
 * need only a yes or no.
 */
import { appStore, hostFailureText, showToast, updateIssueStatus } from '@zorvanta/platform';
import type { IssueRecord } from '@zorvanta/shared-types';

/** Tells whether it is done; if not, the user has been told. */
export async function decideIssue(
  { id, title }: Pick<IssueRecord, 'id' | 'title'>,
  status: 'resolved' | 'confirmed',
): Promise<boolean> {
  try {
    // A falsy answer is taken to mean that the issue is gone; an exception gets its own message.
    if (await appStore.set(updateIssueStatus, { issueId: id, status })) return true;
    showToast(appStore, `"${title}" has been deleted meanwhile.`, { kind: 'error' });
  } catch (error) {
    const deed = status === 'resolved' ? 'resolve' : 're-open';
    showToast(appStore, `Couldn't ${deed} "${title}". ${hostFailureText(error)}`, { kind: 'error' });
  }
  return false;
}
