import type { ReactNode } from 'react';
import styles from './LoadingText.module.css';

/** Stands where a list will be. Most are there before anybody could read it, so it shows a moment later. */
export const LoadingText = ({ children }: { children: ReactNode }) => (
  <p className={styles.text}>{children}</p>
);
