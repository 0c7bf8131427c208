/*
 * Draws a card with an icon, a title and two buttons. It keeps no state, so whoever shows it must
 * take it away again in the callbacks. The status role lets a screen reader announce it without
 * moving the focus.
 */
import type { LucideIcon } from 'lucide-react';
import { Button } from '../kit/Button.tsx';
import styles from './PromptCard.module.css';

interface PromptCardProps {
  icon: LucideIcon;
  title: string;
  accept: string;
  onAccept: () => void;
  onLater: () => void;
}

/** Something new that can wait. It stands above the user menu. */
export function PromptCard({ icon: Icon, title, accept, onAccept, onLater }: PromptCardProps) {
  return (
    <div role="status" className={styles.card}>
      <Icon size={18} className={styles.icon} />
      <span className={styles.title}>{title}</span>
      <div className={styles.buttons}>
        <Button size="sm" variant="ghost" onClick={onLater}>
          Later
        </Button>
        <Button size="sm" variant="primary" onClick={onAccept}>
          {accept}
        </Button>
      </div>
    </div>
  );
}
