import styles from './DiscoveryIntro.module.css';

/** The first agent of a new project works for minutes, so it says what it does. */
export function DiscoveryIntro({ label, isActive = true }: { label: string; isActive?: boolean }) {
  if (!isActive || !label.trim().toLowerCase().startsWith('discovery')) return null;
  return (
    <div className={styles.intro}>
      <p className={styles.title}>The check takes about 3–5 minutes</p>
      <p>
        Zorvanta tests your website in real time using visual testing. You can watch the agent go through
        scenarios, inspect the interface, and analyze the results.
      </p>
    </div>
  );
}
