import type { ReactNode } from 'react';
import { Button } from '../../kit/Button.tsx';
import styles from './DesignPage.module.css';

interface DesignPageProps<Value> {
  caption: string;
  /** Samples to look at, one at a time. */
  options: readonly { value: Value; label: string }[];
  value: Value;
  onChange: (value: Value) => void;
  children: ReactNode;
}

/** A screen of the application with samples in place of a user's data. */
export function DesignPage<Value>({ caption, options, value, onChange, children }: DesignPageProps<Value>) {
  return (
    <main className={styles.page}>
      <div className={styles.bar}>
        <h1 className={styles.caption}>{caption}</h1>
        {options.map(option => (
          <Button
            key={option.label}
            size="sm"
            aria-pressed={option.value === value}
            variant={option.value === value ? 'default' : 'ghost'}
            onClick={() => onChange(option.value)}
          >
            {option.label}
          </Button>
        ))}
      </div>
      <div className={styles.screen}>{children}</div>
    </main>
  );
}
