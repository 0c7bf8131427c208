import type { ComponentProps, ReactNode } from 'react';
import styles from './Button.module.css';
import { classNames } from './classNames.ts';
import { Spinner } from './Spinner.tsx';

export type ButtonVariant = 'default' | 'primary' | 'ghost' | 'danger';
export type ButtonSize = 'default' | 'sm' | 'lg';

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: ButtonVariant;
  size?: ButtonSize;
  /** Shown before the label. */
  icon?: ReactNode;
  /** Disables the button and turns a ring in the icon's place. */
  loading?: boolean;
}

export function Button({
  variant = 'default',
  size = 'default',
  icon,
  loading = false,
  disabled = false,
  className,
  children,
  type = 'button',
  ...others
}: ButtonProps) {
  return (
    <button
      {...others}
      type={type}
      disabled={disabled || loading}
      aria-busy={loading || undefined}
      className={classNames(styles.button, styles[variant], size !== 'default' && styles[size], className)}
    >
      {loading ? <Spinner size={14} /> : icon}
      {children}
    </button>
  );
}

export interface IconButtonProps extends Omit<ComponentProps<'button'>, 'title' | 'aria-label'> {
  /** The button's name, and its tooltip. */
  label: string;
  /** The icon. */
  children: ReactNode;
  variant?: ButtonVariant;
  size?: ButtonSize;
}

/** A square button with an icon alone. */
export function IconButton({
  label,
  variant = 'ghost',
  size = 'default',
  className,
  type = 'button',
  ...others
}: IconButtonProps) {
  return (
    <button
      {...others}
      type={type}
      // The title alone names the button; an equal aria-label would make screen readers say it twice.
      title={label}
      className={classNames(
        styles.button,
        styles.square,
        styles[variant],
        size !== 'default' && styles[size],
        className,
      )}
    />
  );
}
