import type { ReactNode } from 'react';
import styles from './DiscoveryIntro.module.css';

export interface DiscoveryIntroProps {
  label: string;
  isActive?: boolean;
  liveButton?: ReactNode;
}

/** The first agent of a new project works for minutes, so it says what it does. */
export function DiscoveryIntro({ label, isActive = true, liveButton }: DiscoveryIntroProps) {
  if (!isActive || !isDiscovery(label)) return null;
  return (
    <div className={styles.intro}>
      <p className={styles.title}>The check takes about 3–5 minutes</p>
      <p>
        Zorvanta tests your website in real time using visual testing. You can watch the agent go through
        scenarios, inspect the interface, and analyze the results.
      </p>
      {liveButton && <div className={styles.live}>{liveButton}</div>}
    </div>
  );
}

export const isDiscovery = (label: string): boolean => label.trim().toLowerCase().startsWith('discovery');
