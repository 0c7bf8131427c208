/*
 * Shows the network responses, failed requests, console errors and page errors recorded before an
 * issue was detected. The evidence is first sorted into these groups, then each group is turned
 * into lines and drawn by one common list. A group without entries is left out, and the whole
 * panel is when they are all empty.
 */
import type { IssueRecord } from '@zorvanta/shared-types';
import type { ReactNode } from 'react';
import { Panel } from '../../kit/Panel.tsx';
import { evidenceEvents } from '../../parts/transcript/issueEvidence.ts';
import styles from './RawEvidence.module.css';

/** What the browser itself noticed while the agent worked up to the issue. */
export function IssueRawEvidencePanel({ issue: { evidence } }: { issue: IssueRecord }) {
  // Below, a response is marked as bad when its status is 0 or at least 500, so a 404 stays
  // unmarked. The trailing undefined drops the attribute instead of writing "false".
  const { responses, failedRequests, consoleErrors, pageErrors } = evidenceEvents(evidence);
  // Counts actions, not events, so an action without events counts as well. Missing evidence gives
  // 0.
  const count = evidence?.actions.length ?? 0;
  // Tests the sorted groups and not the count, since actions may have been recorded with nothing
  // to show.
  if (![responses, failedRequests, consoleErrors, pageErrors].some(({ length }) => length > 0)) return null;
  return (
    <Panel>
      <h2 className={styles.title}>
        Raw evidence{' '}
        <span className={styles.source}>
          captured by runtime across {count} action{count !== 1 && 's'} before detection
        </span>
      </h2>
      <Events
        title="Network responses"
        events={responses.map(({ status, method, url, durationMs }) => (
          <>
            <b className={styles.status} data-bad={status === 0 || status >= 500 || undefined}>
              {status}
            </b>{' '}
            {method} {url} <span className={styles.quiet}>{durationMs}ms</span>
          </>
        ))}
      />
      <Events
        title="Failed requests"
        events={failedRequests.map(({ method, url, error }) => (
          <>
            {method} {url} <span className={styles.error}>{error}</span>
          </>
        ))}
      />
      <Events title="Console errors" events={consoleErrors.map(({ text }) => text)} />
      <Events
        title="Page errors"
        events={pageErrors.map(({ name, message }) => (
          <>
            <b>{name}</b> {message}
          </>
        ))}
      />
    </Panel>
  );
}

/**
 * The lines arrive ready to draw, so this needs no knowledge of their kinds.
 */
function Events({ title, events }: { title: string; events: readonly ReactNode[] }) {
  if (events.length === 0) return null;
  return (
    <section>
      <h3 className={styles.heading}>
        {title} ({events.length})
      </h3>
      <ul className={styles.events}>
        {events.map((event, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the events never change, and many are alike.
          <li key={index}>{event}</li>
        ))}
      </ul>
    </section>
  );
}
