import type { ComponentProps } from 'react';
import { classNames } from './classNames.ts';
import styles from './Panel.module.css';

export interface PanelProps extends ComponentProps<'div'> {
  /** Tints background and border. */
  variant?: 'default' | 'success' | 'warning' | 'error';
}

/** The framed box of every screen. */
export function Panel({ variant = 'default', className, ...others }: PanelProps) {
  return <div {...others} className={classNames(styles.panel, styles[variant], className)} />;
}
