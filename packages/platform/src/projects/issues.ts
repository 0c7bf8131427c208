import { copiesToChange, isOfDefect } from '@zorvanta/engine-core';
import type { IssueRecord, IssueStatus } from '@zorvanta/shared-types';
import { atom, type Getter } from 'jotai';
import { postUserActivity } from '../bridge/activityReports.ts';
import { logOf } from '../bridge/telemetry.ts';
import { isSame } from '../records/cloud/mergeChange.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { failureText } from '../state/failureText.ts';
import { loadRecords, showingFailure } from '../state/projectRecords.ts';
import { dropFromProject, type PerProject, putInProject } from '../state/recordLists.ts';
import { showToast } from '../state/toasts.ts';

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
    let before: IssueRecord | undefined;
    const changed = await getPlatform().data.issues.change(issueId, stored => {
      before = stored;
      const edited = edit(stored);
      // An agent that only looks at it may give a copy, and tells the user nothing of what others have decided.
      return isSame(edited, stored) ? stored : edited;
    });
    if (changed && changed !== before) set(showIssueAction, changed);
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
  async (_get, set, decision: IssueDecision): Promise<IssueRecord | null> => {
    const stored = await set(storeIssueDecisionAction, decision);
    return (await stored?.settleCopies()) ?? null;
  },
);

interface StoredDecision {
  /** Brings all records of the same defect in line, for which the web service is asked. Gives the one that tells of it. */
  settleCopies(): Promise<IssueRecord>;
}

/** Done as soon as the decision is safe: whoever closes the page then has decided. Null when there is no such issue. */
export const storeIssueDecisionAction = atom(
  null,
  (get, set, { issueId, status, fallbackIssue }: IssueDecision): Promise<StoredDecision | null> =>
    showingFailure(set, issuesErrorAtom, 'Failed to update issue status', async () => {
      try {
        const edit = decidedAs(status);
        let before = fallbackIssue;
        const stored = await set(changeIssueAction, {
          issueId,
          edit(issue) {
            before = issue;
            if (issue.status === status || isShownAsStored(get, issue)) return edit(issue);
            set(showIssueAction, issue);
            throw new Error(`Somebody else has changed it to “${issue.status}” meanwhile.`);
          },
        });
        const source = stored ? 'api' : fallbackIssue ? 'fallback' : 'none';
        log('info', `updateIssueStatus: get(${issueId}) → ${OUTCOMES[source]}`, { issueId, status, source });
        const changed = stored ?? (fallbackIssue && edit(fallbackIssue));
        if (!changed || !before) return null;
        if (!stored) await set(saveIssueAction, changed);
        const { projectId, title } = changed;
        log('info', `updateIssueStatus: upsert OK → ${status}`, { issueId, projectId, title });
        postUserActivity('issue_status_changed', projectId, { issueId, status, title });
        const wasListed = before.status === 'confirmed' || before.status === 'resolved';
        return { settleCopies: () => set(settleCopiesAction, { changed, wasListed }) };
      } catch (error) {
        const message = `updateIssueStatus: failed — ${failureText(error, String(error))}`;
        log('error', message, { issueId, status });
        throw error;
      }
    }),
);

function decidedAs(status: IssueStatus): (issue: IssueRecord) => IssueRecord {
  const now = Date.now();
  return issue => ({
    ...issue,
    ...{ status, updatedAt: now },
    ...(status === 'resolved' && { resolvedAt: now }),
    ...(status === 'dismissed' && { dismissedAt: now }),
  });
}

interface Decided {
  changed: IssueRecord;
  /** It was confirmed before, and is no second issue of its defect. */
  wasListed: boolean;
}

const settleCopiesAction = atom(
  null,
  (get, set, { changed, wasListed }: Decided): Promise<IssueRecord> =>
    // Two that are confirmed at once would each make way for the other.
    navigator.locks.request(`zorvanta:issues:${changed.projectId}`, async () => {
      const { id, projectId, status } = changed;
      // A decision on one issue does not fail because the others cannot be read.
      const all = await getPlatform()
        .data.issues.list({ projectId })
        .catch(() => []);
      // The user may have decided otherwise since.
      if (all.some(issue => issue.id === id && issue.status !== status)) return changed;
      const reported = { ...changed, repro_steps: changed.reproSteps };
      const isNews = status === 'confirmed' && !wasListed;
      const known = isNews
        ? all.find(each => each.id !== id && each.status === status && isOfDefect(reported, each))
        : undefined;
      const copies = copiesToChange(changed, status, all);
      // Whoever has confirmed it meanwhile would lose it without a word.
      const unseen = copies.find(
        ({ copy }) => copy.status === 'confirmed' && !isShownAsStored(get, copy),
      )?.copy;
      if (unseen) {
        set(showIssueAction, unseen);
        showToast(appStore, `“${unseen.title}” was confirmed elsewhere meanwhile, and stays in the list.`);
      }
      const listed = known ?? unseen;
      const changes = unseen ? [] : copies;
      // The list has it already, by another chat.
      if (listed) changes.push({ copy: changed, status: 'pending' });
      for (const { copy, status: fate } of changes) {
        const edit = decidedAs(fate);
        await set(changeIssueAction, {
          issueId: copy.id,
          edit: issue => (issue.status === copy.status ? edit(issue) : issue),
        });
      }
      return listed ?? changed;
    }),
);

/** Whoever decides has to know what others have decided. Lists that were never read tell nothing. */
function isShownAsStored(get: Getter, { id, projectId, status }: IssueRecord): boolean {
  const isListed = (issues: readonly ListedIssue[]) => issues.some(issue => issue.id === id);
  const shown = LISTS.map(list => ({ status: list.status, issues: get(list.lists)[projectId] }));
  if (shown.some(({ issues }) => !issues)) return true;
  return shown.every(list => isListed(list.issues!) === (list.status === status));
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
