import { type ReactNode, useEffect, useState } from 'react';
import { CollapsibleSection } from '../../kit/CollapsibleSection.tsx';
import styles from './settings.module.css';

interface ListSectionProps {
  label: string;
  /** Fills the shared list. What could not be loaded stays as it was last time. */
  load: () => Promise<unknown>;
  count: number;
  children: ReactNode;
}

/** Things that a project has some of: open at first if there are any. */
export function ListSection({ label, load, count, children }: ListSectionProps) {
  const [isLoaded, setLoaded] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each project, whose page is a new one.
  useEffect(() => {
    load()
      .catch((error: unknown) => console.warn(`[ProjectSettingsPage] Failed to load "${label}":`, error))
      .then(() => setLoaded(true));
  }, []);
  return (
    <CollapsibleSection
      // Whether it is open is decided anew by what was loaded, and then left to the user.
      key={String(isLoaded)}
      label={label}
      collapsible
      defaultExpanded={count > 0}
      itemCount={count}
    >
      <div className={styles.group}>{children}</div>
    </CollapsibleSection>
  );
}
