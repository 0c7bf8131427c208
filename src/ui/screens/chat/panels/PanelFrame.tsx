import { X } from 'lucide-react';
import type { ReactNode } from 'react';
import { IconButton } from '../../../kit/Button.tsx';
import styles from './PanelFrame.module.css';

export interface PanelFrameProps {
  title: string;
  /** The title only names what follows, which speaks for itself. */
  isQuiet?: boolean;
  /** Beside the title. */
  detail?: string;
  /** A button, before the one that closes. */
  action?: ReactNode;
  closeLabel: string;
  onClose: () => void;
  /** Scrolls by itself. */
  children?: ReactNode;
}

/** Something to answer above the message box, on the same surface. */
export function PanelFrame({
  title,
  isQuiet = false,
  detail,
  action,
  closeLabel,
  onClose,
  children,
}: PanelFrameProps) {
  return (
    <section aria-label={title} className={styles.panel}>
      <div className={styles.inner}>
        <header className={styles.header}>
          <div className={styles.words}>
            <h2 className={isQuiet ? styles.label : styles.title}>{title}</h2>
            {detail && <span className={styles.detail}>{detail}</span>}
          </div>
          <div className={styles.actions}>
            {action}
            <IconButton label={closeLabel} size="sm" onClick={onClose}>
              <X size={16} />
            </IconButton>
          </div>
        </header>
        {children}
      </div>
    </section>
  );
}
