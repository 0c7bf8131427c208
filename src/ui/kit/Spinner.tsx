import { classNames } from './classNames.ts';
import styles from './Spinner.module.css';

export interface SpinnerProps {
  /** Edge length in pixels. */
  size?: number;
  /** Says what is awaited, to screen readers; without it the ring is decoration beside words. */
  label?: string;
  className?: string;
}

export function Spinner({ size = 16, label, className }: SpinnerProps) {
  const ring = (
    <span
      className={classNames(styles.spinner, className)}
      style={{ width: size, height: size }}
      aria-hidden
    />
  );
  if (!label) return ring;
  return (
    <span role="status" className={styles.labelled}>
      {ring}
      <span className="visually-hidden">{label}</span>
    </span>
  );
}
