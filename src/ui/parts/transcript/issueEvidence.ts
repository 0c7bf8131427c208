import type { IssueEvidence } from '@zorvanta/shared-types';

/** What the browser noticed around the issue, in a few words; nothing when it noticed nothing. */
export function summarizeEvidence(evidence: IssueEvidence | undefined): string {
  const events = (evidence?.actions ?? []).map(action => action.events ?? {});
  const failedWrites = events
    .flatMap(({ recentWrites = [] }) => recentWrites)
    .filter(({ status }) => status < 200 || status >= 400);
  const statuses = [...new Set(failedWrites.map(({ status }) => status))].join(', ');
  const consoleErrors = events.flatMap(event => event.consoleErrors ?? []).length;
  const pageErrors = events.flatMap(event => event.pageErrors ?? []).length;
  return [
    failedWrites.length > 0 && `${failedWrites.length}× HTTP ${statuses}`,
    consoleErrors > 0 && counted(consoleErrors, 'console error'),
    pageErrors > 0 && counted(pageErrors, 'page error'),
  ]
    .filter(Boolean)
    .join(' · ');
}

const counted = (count: number, name: string) => `${count} ${name}${count > 1 ? 's' : ''}`;
