import { X } from 'lucide-react';
import type { CSSProperties } from 'react';
import { classNames } from './classNames.ts';
import styles from './LabelChip.module.css';

export interface LabelChipProps {
  /** `color` is "#" and six hexadecimal digits. */
  label: { name: string; color: string };
  size?: 'sm' | 'md';
  /** Adds a small cross. */
  onRemove?: () => void;
}

export function LabelChip({ label, size = 'sm', onRemove }: LabelChipProps) {
  return (
    <span
      className={classNames(styles.chip, size !== 'sm' && styles.larger)}
      style={{ '--label': label.color } as CSSProperties}
    >
      <span className={styles.name} title={label.name}>
        {label.name}
      </span>
      {onRemove && (
        <button
          type="button"
          title={`Remove ${label.name}`}
          className={styles.remove}
          onClick={event => {
            // The chip may lie on something that can be clicked itself.
            event.stopPropagation();
            event.preventDefault();
            onRemove();
          }}
        >
          <X size={12} />
        </button>
      )}
    </span>
  );
}
