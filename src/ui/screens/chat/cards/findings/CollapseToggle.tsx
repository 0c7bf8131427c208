/*
 * Draws a chevron button that opens or closes one place in the transcript. It keeps no state
 * itself: the transcript's context holds the opened places, so whatever reads the same place there
 * follows the click.
 */
import { ChevronDown } from 'lucide-react';
import { IconButton } from '../../../../kit/Button.tsx';
import { useTranscript } from '../../../../parts/transcript/transcriptContext.ts';
import styles from './CollapseToggle.module.css';

interface CollapseToggleProps {
  /** What it opens and closes, in one word. */
  of: string;
  /**
   * Must equal the key by which the folded content looks itself up.
   */
  place: string;
}

export function CollapseToggle({ of, place }: CollapseToggleProps) {
  const { opened, toggle } = useTranscript();
  const isOpen = opened.has(place);
  return (
    <IconButton
      size="sm"
      label={`${isOpen ? 'Collapse' : 'Expand'} ${of}`}
      aria-expanded={isOpen}
      onClick={() => toggle(place)}
    >
      <ChevronDown size={16} className={styles.chevron} />
    </IconButton>
  );
}
