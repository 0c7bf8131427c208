// One defect is one issue, however many chats have met it, and what the user says of it counts in all of them.
import type { IssueRecord, IssueStatus } from '@zorvanta/shared-types';
import type { ReportedIssue } from '../contracts/explorer.ts';
import { areOnOneServer, issuesLikelyDuplicate } from './sameIssues.ts';

/** They read alike, and each is about another area or another run. */
export const isDoubt = ({ id }: Pick<IssueRecord, 'id'>): boolean =>
  /^(?:loopdetector|verification_unsatisfied|completion_ungrounded)_/.test(id);

export const isOfDefect = (reported: ReportedIssue, stored: IssueRecord): boolean =>
  reported.id === stored.id ||
  (!isDoubt(reported) &&
    !isDoubt(stored) &&
    issuesLikelyDuplicate(reported, { ...stored, repro_steps: stored.reproSteps }));

/** The user has dismissed it, or a test has shown that it is gone. */
export const isSettled = ({ status }: IssueRecord): boolean =>
  status === 'dismissed' || status === 'resolved';

/** Taken back, which says nothing of later reports. What the user has decided, or an earlier test has found, stays. */
export const withdrawn = (issue: IssueRecord): IssueRecord =>
  issue.status === 'draft' || issue.status === 'pending'
    ? { ...issue, status: 'dismissed', dismissedAt: 0, updatedAt: Date.now() }
    : issue;

/** Its agent was wrong about one moment, or its message is gone. Whoever reports the same has found something new. */
export const isTakenBack = ({ status, dismissedAt }: IssueRecord): boolean =>
  status === 'dismissed' && dismissedAt === 0;

/** By the user. */
export const isCalledRight = (issue: IssueRecord): boolean =>
  issue.status === 'dismissed' && !isTakenBack(issue);

/** At one of these addresses. "Nobody can pay" is meant to be so on a staging server, and nowhere else. */
export const isCalledRightAt = (issue: IssueRecord, addresses: readonly (string | undefined)[]): boolean =>
  isCalledRight(issue) && addresses.some(address => areOnOneServer(issue.url, address));

/**
 * For whoever has to tell whether somebody has met it again. "Saving fails" may be dismissed because the disk was full, and
 * says nothing of the day on which the server fails.
 */
export const asCalledRight = ({ title, description, url }: IssueRecord): { title: string } => ({
  title: `${title}. The user has dismissed this${url ? ` at ${url}` : ''}, and nothing else: ${description}`,
});

/** Whether it also settles what was seen at that time: a mended defect that shows again is news, and what is none stays none. */
export const settlesSighting = (issue: IssueRecord, seenAt: number): boolean =>
  isCalledRight(issue) || (issue.status === 'resolved' && (issue.resolvedAt ?? 0) >= seenAt);

/**
 * The record that has settled since then what was seen. None while one is confirmed: whatever settles a defect settles that
 * one, too, so the user has opened it again.
 */
export function settledSince(
  reported: ReportedIssue,
  seenAt: number,
  stored: readonly IssueRecord[],
): IssueRecord | undefined {
  const record = stored.find(each => settlesSighting(each, seenAt) && isOfDefect(reported, each));
  const isListed = () => stored.some(each => each.status === 'confirmed' && isOfDefect(reported, each));
  return record && !isListed() ? record : undefined;
}

export const isOpen = (issue: IssueRecord, stored: readonly IssueRecord[]): boolean =>
  !isSettled(issue) && !settledSince({ ...issue, repro_steps: issue.reproSteps }, issue.detectedAt, stored);

type Changes = Partial<Record<IssueStatus, IssueStatus>>;

/** A decision, and what it makes of the other records of the same defect. Those that nobody has judged need none. */
const COPIES_BECOME: Partial<Record<IssueStatus, Changes>> = {
  confirmed: { dismissed: 'pending' },
  dismissed: { confirmed: 'dismissed' },
  resolved: { confirmed: 'resolved' },
  pending: { confirmed: 'pending', dismissed: 'pending' },
};

/** The other records that change with the decision on an issue, each with its new status. */
export function copiesToChange(
  issue: IssueRecord,
  decision: IssueStatus,
  stored: readonly IssueRecord[],
): { copy: IssueRecord; status: IssueStatus }[] {
  const changes = COPIES_BECOME[decision] ?? {};
  const reported = { ...issue, repro_steps: issue.reproSteps };
  return stored.flatMap(copy => {
    const status = changes[copy.status];
    return status && copy.id !== issue.id && isOfDefect(reported, copy) ? [{ copy, status }] : [];
  });
}
