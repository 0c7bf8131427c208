/*
 * Shows an issue's evidence as a row of small chips, or nothing if no chip can be built. Network
 * requests are laid out differently from the other kinds.
 */
import type { IssueEvidence } from '@zorvanta/shared-types';
import styles from './EvidenceChips.module.css';
import { buildEvidenceChips } from './evidenceChips.ts';

const MAX_LABEL = 14;

export function EvidenceChips({ evidence }: { evidence?: IssueEvidence }) {
  const chips = buildEvidenceChips(evidence);
  if (chips.length === 0) return null;
  return (
    <ul className={styles.chips}>
      {chips.map(({ kind, label, detail }) => {
        // For a request, "GET /api/cart" splits into "GET" and "/api/cart", and the detail follows
        // in bold.
        const [method = '', ...url] = label.split(' ');
        const isRequest = kind === 'network';
        return (
          <li key={`${label} ${detail}`} title={`${label} — ${detail}`}>
            <span className={styles.source}>{isRequest ? method : label.slice(0, MAX_LABEL)}</span>
            <span className={styles.text}>{isRequest ? url.join(' ') : detail}</span>
            {isRequest && <b>{detail}</b>}
          </li>
        );
      })}
    </ul>
  );
}
