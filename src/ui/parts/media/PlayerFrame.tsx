import { X } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { IconButton } from '../../kit/Button.tsx';
import { classNames } from '../../kit/classNames.ts';
import styles from './PlayerFrame.module.css';

export interface PlayerFrameProps extends Omit<ComponentProps<'div'>, 'title'> {
  title: string;
  /** What the agent does in the picture. */
  action?: string;
  buttons?: ReactNode;
  onClose: () => void;
  /** The picture. */
  children: ReactNode;
  /** Keeps its height when it is empty. */
  controls: ReactNode;
}

/** Live pictures and recordings have the same place and shape in it, so one can follow the other. */
export function PlayerFrame({
  title,
  action,
  buttons,
  onClose,
  children,
  controls,
  className,
  ...others
}: PlayerFrameProps) {
  return (
    <div {...others} tabIndex={-1} className={classNames(styles.frame, className)}>
      <header className={styles.header}>
        <h2 className={styles.title} dir="auto">
          {title}
        </h2>
        <p className={styles.action} dir="auto">
          {action}
        </p>
        {buttons}
        <IconButton label="Close (Esc)" onClick={onClose}>
          <X size={18} />
        </IconButton>
      </header>
      <div className={styles.stage}>{children}</div>
      <footer className={styles.controls}>{controls}</footer>
    </div>
  );
}
