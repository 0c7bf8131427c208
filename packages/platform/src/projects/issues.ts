import { copiesToChange, isOfDefect } from '@zorvanta/engine-core';
import type { IssueRecord, IssueStatus } from '@zorvanta/shared-types';
import { atom, type Getter } from 'jotai';
import { postUserActivity } from '../bridge/activityReports.ts';
import { logOf } from '../bridge/telemetry.ts';
import { getPlatform } from '../services/platformServices.ts';
import { failureText } from '../state/failureText.ts';
import { loadRecords, showingFailure } from '../state/projectRecords.ts';
import { dropFromProject, type PerProject, putInProject } from '../state/recordLists.ts';

const log = logOf('issues', 'issues');

/** An issue in a list. Its evidence, which is most of it, stays with the stored record. */
export type ListedIssue = Omit<IssueRecord, 'evidence'>;

/** Those that the user has confirmed. In memory only: local storage has no room for the issues of a large project. */
export const issuesAtom = atom<PerProject<ListedIssue[]>>({});
export const resolvedIssuesAtom = atom<PerProject<ListedIssue[]>>({});
/** No screen lists them. Cards of other chats may show the same defects. */
export const dismissedIssuesAtom = atom<PerProject<ListedIssue[]>>({});
/** True only while there is nothing to show yet. */
export const issuesLoadingAtom = atom(false);
export const issuesErrorAtom = atom<string | null>(null);

/** All other issues are shown by the chats alone that found them. */
const LISTS = [
  { status: 'confirmed', lists: issuesAtom, isLoading: issuesLoadingAtom },
  { status: 'resolved', lists: resolvedIssuesAtom, isLoading: atom(false) },
  { status: 'dismissed', lists: dismissedIssuesAtom, isLoading: atom(false) },
] as const;

export const loadIssuesAction = atom(null, async (get, set, projectId: string) => {
  const load = ({ status, lists, isLoading }: (typeof LISTS)[number]) =>
    loadRecords(
      { get, set },
      { lists, isLoading, error: issuesErrorAtom },
      projectId,
      'Failed to load issues',
      async () => (await getPlatform().data.issues.list({ projectId, status })).map(withoutEvidence),
    );
  try {
    await Promise.all(LISTS.map(load));
  } catch (error) {
    log('error', `loadIssues(${projectId}): ${failureText(error, String(error))}`, { projectId });
    throw error;
  }
});

const withoutEvidence = ({ evidence: _, ...issue }: IssueRecord): ListedIssue => issue;

/** Stores an issue as it is, new or changed. */
export const saveIssueAction = atom(null, async (_get, set, issue: IssueRecord) => {
  await getPlatform().data.issues.upsert(issue);
  set(showIssueAction, issue);
});

const showIssueAction = atom(null, (_get, set, issue: IssueRecord) => {
  for (const { status, lists } of LISTS) {
    set(lists, all =>
      issue.status === status
        ? putInProject(all, withoutEvidence(issue))
        : dropFromProject(all, issue.projectId, issue.id),
    );
  }
});

/** Changes an issue as it is stored by now: somebody else may be writing to it. Null when it is gone. */
export const changeIssueAction = atom(
  null,
  async (
    _get,
    set,
    { issueId, edit }: { issueId: string; edit: (stored: IssueRecord) => IssueRecord },
  ): Promise<IssueRecord | null> => {
    const changed = await getPlatform().data.issues.change(issueId, edit);
    if (changed) set(showIssueAction, changed);
    return changed;
  },
);

/** As it stands by now, for whoever looks at it alone. The lists follow. */
export const readIssueAction = atom(null, async (_get, set, issueId: string): Promise<IssueRecord | null> => {
  const issue = await getPlatform().data.issues.get(issueId, { bypassCache: true });
  if (issue) set(showIssueAction, issue);
  return issue;
});

export interface IssueDecision {
  issueId: string;
  status: IssueStatus;
  /** The issue as the chat tells it, in case that it was never stored. */
  fallbackIssue?: IssueRecord;
}

/** Decides on the defect, however many chats have met it. Gives the issue that tells of it, or null when there is none. */
export const updateIssueStatus = atom(
  null,
  (get, set, { issueId, status, fallbackIssue }: IssueDecision): Promise<IssueRecord | null> =>
    showingFailure(set, issuesErrorAtom, 'Failed to update issue status', async () => {
      try {
        const { known, readCopies } = await findDefect(issueId, status, fallbackIssue);
        const now = Date.now();
        const decide =
          (decision: IssueStatus) =>
          (issue: IssueRecord): IssueRecord => ({
            ...issue,
            status: decision,
            updatedAt: now,
            ...(decision === 'resolved' && { resolvedAt: now }),
            ...(decision === 'dismissed' && { dismissedAt: now }),
          });
        // The list has it already, by another chat.
        const edit = decide(known ? 'pending' : status);
        const stored = await set(changeIssueAction, {
          issueId,
          edit(issue) {
            if (issue.status === status || isShownAsStored(get, issue)) return edit(issue);
            set(showIssueAction, issue);
            throw new Error(`Somebody else has changed it to “${issue.status}” meanwhile.`);
          },
        });
        const source = stored ? 'api' : fallbackIssue ? 'fallback' : 'none';
        log('info', `updateIssueStatus: get(${issueId}) → ${OUTCOMES[source]}`, { issueId, status, source });
        const changed = stored ?? (fallbackIssue && edit(fallbackIssue));
        if (!changed) return null;
        if (!stored) await set(saveIssueAction, changed);
        // Only now: a slow service must not keep the decision from being stored.
        for (const { copy, status: fate } of await readCopies()) {
          await set(changeIssueAction, { issueId: copy.id, edit: decide(fate) });
        }
        const { projectId, title } = changed;
        log('info', `updateIssueStatus: upsert OK → ${status}`, { issueId, projectId, title });
        postUserActivity('issue_status_changed', projectId, { issueId, status, title });
        return known ?? changed;
      } catch (error) {
        const message = `updateIssueStatus: failed — ${failureText(error, String(error))}`;
        log('error', message, { issueId, status });
        throw error;
      }
    }),
);

/** Whoever decides has to know what others have decided. Lists that were never read tell nothing. */
function isShownAsStored(get: Getter, { id, projectId, status }: IssueRecord): boolean {
  const isListed = (issues: readonly ListedIssue[]) => issues.some(issue => issue.id === id);
  const shown = LISTS.map(list => ({ status: list.status, issues: get(list.lists)[projectId] }));
  if (shown.some(({ issues }) => !issues)) return true;
  return shown.every(list => isListed(list.issues!) === (list.status === status));
}

/** Other records of the same defect. A decision on one issue does not fail because they cannot be read. */
async function findDefect(issueId: string, status: IssueStatus, fallbackIssue: IssueRecord | undefined) {
  const { issues } = getPlatform().data;
  const issue = (await issues.get(issueId).catch(() => null)) ?? fallbackIssue;
  if (!issue) return { readCopies: async () => [] };
  const reading = issues.list({ projectId: issue.projectId }).catch(() => []);
  const reported = { ...issue, repro_steps: issue.reproSteps };
  const isNews = status === 'confirmed' && issue.status !== 'confirmed' && issue.status !== 'resolved';
  const known = isNews
    ? (await reading).find(
        each => each.id !== issueId && each.status === 'confirmed' && isOfDefect(reported, each),
      )
    : undefined;
  return { known, readCopies: async () => copiesToChange(issue, status, await reading) };
}

const OUTCOMES = { api: 'found', fallback: 'miss, using fallback', none: 'miss, no issue available' };

export interface IssueRef {
  projectId: string;
  issueId: string;
}

/** Takes an issue out of the lists. Nothing is stored. */
export const dropIssueFromCacheAction = atom(null, (_get, set, { projectId, issueId }: IssueRef) => {
  for (const { lists } of LISTS) set(lists, all => dropFromProject(all, projectId, issueId));
});

export const deleteIssueAtom = atom(null, async (_get, set, issue: IssueRef) => {
  const { data, imageStorage } = getPlatform();
  await showingFailure(set, issuesErrorAtom, 'Failed to delete issue', () =>
    data.issues.delete(issue.issueId),
  );
  imageStorage.delete({ ...issue, type: 'issue' }).catch((error: unknown) => {
    console.warn('[deleteIssueAtom] Failed to delete issue screenshot:', error);
  });
  set(dropIssueFromCacheAction, issue);
});
