import type { LucideIcon } from 'lucide-react';
import type { CSSProperties, ReactNode } from 'react';
import { classNames } from '../../kit/classNames.ts';
import styles from './InfoCard.module.css';

export interface InfoCardProps {
  icon: LucideIcon;
  label: string;
  children: ReactNode;
  /** Of the icon too. */
  borderColor?: string;
  background?: string;
  /** Draws a box; without it the card is a row of the transcript like an agent's text. */
  inline?: boolean;
  hideHeader?: boolean;
  /** At the right end of the header. */
  headerRight?: ReactNode;
}

/** The titled frame of questions, checkpoints and results. */
export function InfoCard(props: InfoCardProps) {
  const { icon: Icon, borderColor = 'var(--info)', background = 'var(--info-30)' } = props;
  const colours = { '--card-tone': borderColor, '--card-ground': background } as CSSProperties;
  return (
    <fieldset aria-label={props.label} style={colours} className={classNames(props.inline && styles.box)}>
      {!props.hideHeader && (
        <div className={styles.header}>
          <Icon size={16} className={styles.icon} />
          {props.label}
          {props.headerRight && <div className={styles.right}>{props.headerRight}</div>}
        </div>
      )}
      {props.children}
    </fieldset>
  );
}
