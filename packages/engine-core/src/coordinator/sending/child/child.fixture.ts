import type { ExplorerResult, ReportedIssue } from '../../../contracts/explorer.ts';
import type { EndedChild } from './testedAreas.ts';

/** An Explorer that has tested its area and found nothing, unless its result says otherwise. */
export const endedChild = (label: string, result: Partial<ExplorerResult> = {}): EndedChild => ({
  id: `child-${label}`,
  label,
  result: {
    status: 'completed',
    reportedStatus: 'done',
    summary: `${label} works. Nothing else to tell.`,
    issues: [],
    deeds: ['click_at Pay'],
    observationCount: 3,
    ...result,
  },
});

export const reportedIssue = (title: string, more: Partial<ReportedIssue> = {}): ReportedIssue => ({
  id: title,
  title,
  description: `${title}, as seen on the page.`,
  severity: 'medium',
  repro_steps: [],
  hasScreenshot: false,
  ...more,
});
