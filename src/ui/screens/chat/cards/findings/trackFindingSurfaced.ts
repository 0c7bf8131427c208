/*
 * Reports an issue to the tracking when a card first shows it, and skips it from then on.
 */
import type { ReportedIssue } from '@zorvanta/engine-core';
import { trackEvent } from '@zorvanta/platform';

/**
 * Shared by all cards and sessions for as long as the module is loaded.
 */
const surfaced = new Set<string>();

/** Once for each issue, on however many cards it stands. */
export function trackFindingSurfaced(
  sessionId: string,
  issues: readonly ReportedIssue[],
  source: 'checkpoint_card' | 'task_result_card',
): void {
  for (const { id, severity, hasScreenshot } of issues) {
    if (surfaced.has(id)) continue;
    surfaced.add(id);
    trackEvent('finding_surfaced', sessionId, {
      issue_id: id,
      severity,
      source,
      has_screenshot: hasScreenshot,
    });
  }
}
