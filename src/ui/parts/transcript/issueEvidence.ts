import type { IssueEvidence } from '@zorvanta/shared-types';

/** The answer to a writing request says that it was not carried out. */
export const isRefused = ({ status }: { status: number }): boolean => status < 200 || status >= 400;

/** What the browser noticed around an issue. Of the answers to writing requests only those that refused. */
export function evidenceEvents(evidence: IssueEvidence | undefined) {
  const events = (evidence?.actions ?? []).map(action => action.events ?? {});
  return {
    responses: events.flatMap(({ recentWrites = [] }) => recentWrites).filter(isRefused),
    failedRequests: events.flatMap(event => event.failedRequests ?? []),
    consoleErrors: events.flatMap(event => event.consoleErrors ?? []),
    pageErrors: events.flatMap(event => event.pageErrors ?? []),
  };
}

/** The same in a few words; nothing when it noticed nothing. */
export function summarizeEvidence(evidence: IssueEvidence | undefined): string {
  const { responses, consoleErrors, pageErrors } = evidenceEvents(evidence);
  const statuses = [...new Set(responses.map(({ status }) => status))].join(', ');
  return [
    responses.length > 0 && `${responses.length}× HTTP ${statuses}`,
    consoleErrors.length > 0 && counted(consoleErrors.length, 'console error'),
    pageErrors.length > 0 && counted(pageErrors.length, 'page error'),
  ]
    .filter(Boolean)
    .join(' · ');
}

const counted = (count: number, name: string) => `${count} ${name}${count > 1 ? 's' : ''}`;
