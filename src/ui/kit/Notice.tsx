/*
 * Draws a message box whose tone picks the icon, the colours and how urgently screen readers
 * announce it: danger is an alert, the rest a status. It keeps no state, so retrying and
 * dismissing only call back.
 */
import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { Button, IconButton } from './Button.tsx';
import { classNames } from './classNames.ts';
import styles from './Notice.module.css';

export type NoticeTone = 'neutral' | 'info' | 'success' | 'warning' | 'danger';

/**
 * Needs an entry for each tone, since the icon is looked up without a fallback.
 */
const ICONS = {
  neutral: Info,
  info: Info,
  success: CircleCheck,
  warning: TriangleAlert,
  danger: CircleAlert,
};

/**
 * The native title is a plain string, so it is left out to let this one hold any content.
 */
export interface NoticeProps extends Omit<ComponentProps<'div'>, 'title'> {
  tone?: NoticeTone;
  title?: ReactNode;
  /** Buttons at the end. */
  actions?: ReactNode;
  /** For something that has failed. */
  onRetry?: () => void;
  /**
   * The notice stays until the caller stops rendering it.
   */
  onDismiss?: () => void;
}

/** Something to know about the page it stands on. What passes by itself is a toast. */
export function Notice({
  tone = 'neutral',
  title,
  actions,
  onRetry,
  onDismiss,
  className,
  children,
  ...others
}: NoticeProps) {
  const Icon = ICONS[tone];
  // The other props come after the role, so a caller can replace it; the class name is merged
  // instead.
  return (
    <div
      role={tone === 'danger' ? 'alert' : 'status'}
      {...others}
      className={classNames(styles.notice, styles[tone], className)}
    >
      <Icon size={18} className={styles.icon} />
      <div className={styles.words}>
        {title && <div className={styles.title}>{title}</div>}
        {children}
      </div>
      {(actions || onRetry) && (
        <div className={styles.actions}>
          {actions}
          {onRetry && (
            <Button size="sm" onClick={() => onRetry()}>
              Try again
            </Button>
          )}
        </div>
      )}
      {onDismiss && (
        <IconButton label="Dismiss" size="sm" className={styles.dismiss} onClick={onDismiss}>
          <X size={16} />
        </IconButton>
      )}
    </div>
  );
}
