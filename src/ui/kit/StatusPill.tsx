/*
 * Draws a short label as a pill, with the tone picking the style class and other span attributes
 * passed through.
 */
import type { ComponentProps } from 'react';
import { classNames } from './classNames.ts';
import styles from './StatusPill.module.css';

export type StatusTone = 'pass' | 'fail' | 'running' | 'neutral';

export interface StatusPillProps extends Omit<ComponentProps<'span'>, 'children'> {
  label: string;
  tone: StatusTone;
}

export function StatusPill({ label, tone, className, ...others }: StatusPillProps) {
  // The attributes are spread first, so that the joined classes win and a caller's class adds to
  // the pill's own.
  return (
    <span {...others} className={classNames(styles.pill, styles[tone], className)}>
      {label}
    </span>
  );
}
