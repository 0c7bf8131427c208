import type { MouseEvent } from 'react';
import styles from './DashboardLink.module.css';
import { Logo } from './Logo.tsx';

export interface DashboardLinkProps {
  destination: string;
  /** Opens the destination outside the window. Without it the browser opens a new one. */
  onOpen?: (destination: string) => void;
}

/** The logo at the top left of pages outside a project. It never leads away from the application itself. */
export function DashboardLink({ destination, onOpen }: DashboardLinkProps) {
  const open = (event: MouseEvent) => {
    if (!onOpen) return;
    event.preventDefault();
    onOpen(destination);
  };
  return (
    <a href={destination} target="_blank" rel="noopener noreferrer" onClick={open} className={styles.link}>
      <Logo style={{ height: 30 }} />
    </a>
  );
}
