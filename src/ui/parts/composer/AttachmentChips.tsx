/*
 * Lists the files that belong to a message: first the stored ones, each with its size and a button
 * that removes it by id, then those still on their way, with a spinner and no button. It holds no
 * state; a file moves from one group to the other when the caller's lists change.
 */
import type { AttachmentMeta } from '@zorvanta/shared-types';
import { X } from 'lucide-react';
import { Spinner } from '../../kit/Spinner.tsx';
import styles from './AttachmentChips.module.css';
import { formatFileSize } from './amounts.ts';

export interface AttachmentChipsProps {
  attachments: readonly Pick<AttachmentMeta, 'id' | 'originalName' | 'sizeBytes'>[];
  /** Names of the files that are still being copied. */
  pendingNames: readonly string[];
  /**
   * Gets the id and not the name, since two files may be called alike.
   */
  onRemove: (id: string) => void;
}

export function AttachmentChips({ attachments, pendingNames, onRemove }: AttachmentChipsProps) {
  // With both lists empty nothing is rendered, not even the labelled list.
  if (attachments.length + pendingNames.length === 0) return null;
  return (
    <ul className={styles.chips} aria-label="Attached files">
      {attachments.map(({ id, originalName, sizeBytes }) => (
        <li key={id} className={styles.chip} title={originalName}>
          <span className={styles.name}>{originalName}</span>
          <span className={styles.size}>({formatFileSize(sizeBytes)})</span>
          <button
            type="button"
            className={styles.remove}
            aria-label={`Remove ${originalName}`}
            onClick={() => onRemove(id)}
          >
            <X size={14} />
          </button>
        </li>
      ))}
      {pendingNames.map((name, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: several may have the same name.
        <li key={place} className={styles.chip} title={name}>
          <Spinner size={12} label={`Attaching ${name}`} />
          <span className={styles.name}>{name}</span>
        </li>
      ))}
    </ul>
  );
}
