/*
 * Draws the frame of a child agent's work: a header with status, label and duration, an
 * introduction, and below it the content that the caller passes in. The status picks icon, spoken
 * name and wording from one table. The card holds no state: the caller says whether it is expanded
 * and leaves the content out while it is folded.
 */
import { Ban, Check, ChevronRight, CircleX, type LucideIcon, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { classNames } from '../../kit/classNames.ts';
import { Spinner } from '../../kit/Spinner.tsx';
import { actionCount } from './ActionGroupHeader.tsx';
import blockHeader from './blockHeader.module.css';
import styles from './ChildAgentCard.module.css';
import { DiscoveryIntro } from './DiscoveryIntro.tsx';
import type { ChildSpanStatus } from './turnModel.ts';

interface StatusLook {
  Icon?: LucideIcon;
  /** For screen readers, which cannot see the icon. */
  name: string;
  /**
   * Follows the count in the header, as in '4 actions completed'.
   */
  verb: string;
}

/**
 * The Record type makes the compiler ask for an entry when a status is added. Running has no icon
 * on purpose of the lookup below, which then shows the spinner.
 */
const STATUSES: Record<ChildSpanStatus, StatusLook> = {
  running: { name: 'Running', verb: 'recorded' },
  failed: { Icon: CircleX, name: 'Failed', verb: 'recorded' },
  interrupted: { Icon: Ban, name: 'Interrupted', verb: 'recorded' },
  blocked: { Icon: TriangleAlert, name: 'Blocked', verb: 'recorded (blocked)' },
  completed: { Icon: Check, name: 'Completed', verb: 'completed' },
};

export interface ChildAgentCardProps {
  label: string;
  status: ChildSpanStatus;
  durationSec?: number;
  actionCount: number;
  isExpanded: boolean;
  onToggleExpand?: () => void;
  /** At the right end of the header. */
  headerAction?: ReactNode;
  children?: ReactNode;
}

export function ChildAgentCard(props: ChildAgentCardProps) {
  const { label, status, durationSec, isExpanded, children } = props;
  const { Icon, name, verb } = STATUSES[status];
  // Built once, as it goes either into a button or into a plain element. The duration uses a
  // conditional because && would print a bare 0 for zero seconds.
  const title = (
    <>
      <span className={classNames(styles.status, styles[status])}>
        {Icon ? <Icon size={16} role="img" aria-label={name} /> : <Spinner size={14} label={name} />}
      </span>
      <span className={styles.label}>
        {label}
        {durationSec ? <span className={styles.detail}> ({durationSec}s)</span> : null}
      </span>
    </>
  );
  // The header is a button only with actions to unfold and a handler to do it; otherwise the
  // keyboard would stop at something that does nothing. The header action stands beside that
  // button, since HTML does not allow one button inside another.
  return (
    <div>
      <div className={blockHeader.header}>
        {props.actionCount > 0 && props.onToggleExpand ? (
          <button
            type="button"
            className={styles.title}
            aria-expanded={isExpanded}
            onClick={props.onToggleExpand}
          >
            {title}
            <span className={styles.actions}>
              <span className={styles.count}>
                {actionCount(props.actionCount)} {verb}
              </span>
              <ChevronRight size={14} className={styles.chevron} />
            </span>
          </button>
        ) : (
          <div className={styles.title}>{title}</div>
        )}
        {props.headerAction}
      </div>
      <DiscoveryIntro label={label} isActive={status === 'running'} />
      {children && <div className={styles.content}>{children}</div>}
    </div>
  );
}
