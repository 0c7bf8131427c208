/*
 * Draws a section heading with a small icon before its label, and below it a paragraph that is
 * left out when the subtitle is missing or empty.
 */
import type { LucideIcon } from 'lucide-react';
import { bindShortWords } from '../../../../kit/bindShortWords.ts';
import styles from './SectionHeader.module.css';

interface SectionHeaderProps {
  icon: LucideIcon;
  label: string;
  subtitle?: string;
}

export function SectionHeader({ icon: Icon, label, subtitle }: SectionHeaderProps) {
  return (
    <header className={styles.header}>
      <h3 className={styles.label}>
        <Icon size={14} />
        {label}
      </h3>
      {subtitle && <p className={styles.subtitle}>{bindShortWords(subtitle)}</p>}
    </header>
  );
}
