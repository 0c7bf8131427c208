import { ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { Spinner } from '../../kit/Spinner.tsx';
import styles from './ActionGroupHeader.module.css';
import blockHeader from './blockHeader.module.css';

export interface ActionGroupHeaderProps {
  label: string;
  errorCount?: number;
  isExpanded: boolean;
  onToggle: () => void;
  showLoader?: boolean;
  /** Buttons at the right end. */
  action?: ReactNode;
}

export function ActionGroupHeader({
  label,
  errorCount = 0,
  isExpanded,
  onToggle,
  showLoader = false,
  action,
}: ActionGroupHeaderProps) {
  return (
    <div className={blockHeader.header}>
      <button type="button" className={styles.toggle} aria-expanded={isExpanded} onClick={onToggle}>
        {label}
        {errorCount > 0 && <span className={styles.errors}>({errorCount} failed)</span>}
        {showLoader && <Spinner size={12} />}
        <ChevronRight size={14} className={styles.chevron} />
      </button>
      {action}
    </div>
  );
}

/** The space does not break, so that a number never ends a line. */
export const actionCount = (count: number): string => `${count}\u00a0${count === 1 ? 'action' : 'actions'}`;
