/*
 * Draws a button whose open state lives in the transcript context, not here. Toggles with the same
 * `place` therefore open and close together, and a place needs a string of its own to fold alone.
 */
import { ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import styles from './FoldToggle.module.css';
import { useTranscript } from './transcriptContext.ts';

/** A line that stands for more, and opens it at `place`. */
export function FoldToggle({ place, children }: { place: string; children: ReactNode }) {
  const { opened, toggle } = useTranscript();
  return (
    <button
      type="button"
      className={styles.toggle}
      aria-expanded={opened.has(place)}
      onClick={() => toggle(place)}
    >
      {children}
      <ChevronRight size={14} className={styles.chevron} />
    </button>
  );
}
