import { type ComponentProps, type CSSProperties, type ReactNode, useId } from 'react';
import { classNames } from './classNames.ts';
import styles from './Input.module.css';

export interface InputProps extends ComponentProps<'input'> {
  /** Marks the text as not acceptable. Say why in words beside the field: see `Field`. */
  error?: boolean;
}

export function Input({ error = false, className, type = 'text', ...others }: InputProps) {
  return (
    <input
      aria-invalid={error || undefined}
      {...others}
      type={type}
      className={classNames(styles.input, className)}
    />
  );
}

export interface TextAreaProps extends ComponentProps<'textarea'> {
  error?: boolean;
}

/** Grows with its text, from `rows` up to the `max-height` its style sets. */
export function TextArea({ error = false, className, rows = 3, style, ...others }: TextAreaProps) {
  return (
    <textarea
      aria-invalid={error || undefined}
      {...others}
      rows={rows}
      style={{ '--rows': rows, ...style } as CSSProperties}
      className={classNames(styles.input, styles.area, className)}
    />
  );
}

export interface FieldProps {
  label: ReactNode;
  /** A line under the field. */
  hint?: ReactNode;
  /** What is wrong, in words; takes the hint's place. */
  error?: ReactNode;
  /** Draws the control with what ties it to its label and its line: `{field => <Input {...field} />}`. */
  children: (field: { id: string; 'aria-describedby'?: string; error: boolean }) => ReactNode;
  className?: string;
}

/** A control with its label above and a hint or an error below. */
export function Field({ label, hint, error, children, className }: FieldProps) {
  const id = useId();
  const line = error || hint;
  return (
    <div className={classNames(styles.field, className)}>
      <label htmlFor={id} className={styles.label}>
        {label}
      </label>
      {children({ id, 'aria-describedby': line ? `${id}-line` : undefined, error: Boolean(error) })}
      {line && (
        <p
          id={`${id}-line`}
          className={error ? styles.error : styles.hint}
          role={error ? 'alert' : undefined}
        >
          {line}
        </p>
      )}
    </div>
  );
}
