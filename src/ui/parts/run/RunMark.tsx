/*
 * Draws the state of a run as an icon with a spoken label, or as a spinner while it runs. The
 * state also goes into `data-mark`, beside the shared colour class.
 */
import { CircleCheck, CircleSlash, CircleX, TriangleAlert } from 'lucide-react';
import { classNames } from '../../kit/classNames.ts';
import { Spinner } from '../../kit/Spinner.tsx';
import colors from './markColors.module.css';
import styles from './RunMark.module.css';
import type { RunMark as Mark } from './runMarks.ts';

/**
 * `running` has no icon on purpose: the missing `Icon` is what makes the component draw the
 * spinner.
 */
const MARKS = {
  running: { Icon: undefined, label: 'Running' },
  passed: { Icon: CircleCheck, label: 'Passed' },
  failed: { Icon: CircleX, label: 'Failed' },
  warning: { Icon: TriangleAlert, label: 'Look at it' },
  stopped: { Icon: CircleSlash, label: 'Stopped' },
};

interface RunMarkProps {
  mark: Mark;
  size?: number;
  label?: string;
  /** For whoever points at it: more than the label. */
  hint?: string;
}

/** How a run stands, for the eye and the ear. */
export function RunMark({ mark, size = 16, hint, ...props }: RunMarkProps) {
  const { Icon, label: usual } = MARKS[mark];
  // The default applies only to an undefined label, so an empty string given by the caller stays
  // empty.
  const { label = usual } = props;
  return (
    <span
      role="img"
      aria-label={label}
      title={hint ?? label}
      className={classNames(styles.mark, colors.marked)}
      data-mark={mark}
    >
      {Icon ? <Icon size={size} /> : <Spinner size={size} />}
    </span>
  );
}
