import type { ReactNode } from 'react';
import { classNames } from './classNames.ts';
import styles from './SettingRow.module.css';

export interface SettingRowProps {
  title: ReactNode;
  /** What the setting is for, or how it stands. */
  description?: ReactNode;
  /** A dot before the title; "off" is an empty ring. */
  mark?: 'on' | 'off' | 'muted' | 'warning' | 'danger';
  /** The controls at the end; they move below the words where the row is narrow. */
  children?: ReactNode;
}

/** One thing that can be set, with its words on one side and its controls on the other. */
export function SettingRow({ title, description, mark, children }: SettingRowProps) {
  return (
    <div className={styles.row}>
      <div className={styles.words}>
        <div className={styles.title}>
          {mark && <span className={classNames(styles.mark, styles[mark])} />}
          {title}
        </div>
        {description && <div className={styles.description}>{description}</div>}
      </div>
      {children && <div className={styles.controls}>{children}</div>}
    </div>
  );
}
