import type { ComponentProps, ReactNode } from 'react';
import { classNames } from '../../../kit/classNames.ts';
import styles from './SuggestionRow.module.css';

export interface SuggestionRowProps extends ComponentProps<'button'> {
  /** A number or a letter. */
  index: ReactNode;
  label: string;
  description?: string;
  hideIndex?: boolean;
  /** It is the user's choice. Absent where a click chooses nothing. */
  active?: boolean;
}

/** One of the choices that a question or a card offers. */
export function SuggestionRow({
  index,
  label,
  description,
  hideIndex = false,
  active,
  children,
  ...others
}: SuggestionRowProps) {
  return (
    <button
      type="button"
      aria-pressed={others.role ? undefined : active}
      {...others}
      className={classNames(styles.row, active && styles.active)}
    >
      {!hideIndex && (
        <span className={styles.badge} aria-hidden>
          {index}
        </span>
      )}
      <span className={styles.words}>
        {label}
        {description && <span className={styles.description}>{description}</span>}
        {children}
      </span>
    </button>
  );
}
