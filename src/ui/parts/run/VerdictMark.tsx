import type { RunVerdict } from '@zorvanta/shared-types';
import styles from './VerdictMark.module.css';

/** Beside `data-verdict`, gives an element the verdict's colour as its own. */
export const VERDICT_TONE = styles.tone;

const WARNING = 'M5 1.2L9 8.5H1z';

/** In a square of 10. */
const SHAPES: Readonly<Record<RunVerdict, string>> = {
  pass: 'M5 1.5a3.5 3.5 0 1 0 0 7a3.5 3.5 0 1 0 0-7z',
  fail: 'M1.9 3.3L3.3 1.9L5 3.6L6.7 1.9L8.1 3.3L6.4 5L8.1 6.7L6.7 8.1L5 6.4L3.3 8.1L1.9 6.7L3.6 5z',
  warned: WARNING,
  inconclusive: WARNING,
  infra: WARNING,
  excluded: 'M1.5 4.2h7v1.6h-7z',
  running: 'M5 1.5a3.5 3.5 0 1 0 0 7a3.5 3.5 0 1 0 0-7zM5 3a2 2 0 1 1 0 4a2 2 0 1 1 0-4z',
};

/** Words say the same beside it. */
export function VerdictMark({ verdict, size = 10 }: { verdict: RunVerdict; size?: number }) {
  return (
    <svg
      aria-hidden
      viewBox="0 0 10 10"
      width={size}
      height={size}
      fill="currentColor"
      fillRule="evenodd"
      className={VERDICT_TONE}
      data-verdict={verdict}
    >
      <path d={SHAPES[verdict]} />
    </svg>
  );
}
