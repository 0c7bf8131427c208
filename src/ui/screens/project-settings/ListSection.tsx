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

/** Things that a project has some of: open if there are any, until the user decides. */
export function ListSection({ label, load, count, children }: ListSectionProps) {
  const [hadSome, setHadSome] = useState(count > 0);
  // It stays open when the last of them is deleted.
  if (count > 0 && !hadSome) setHadSome(true);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each project, whose page is a new one.
  useEffect(() => {
    load().catch((error: unknown) => console.warn(`[ProjectSettingsPage] Failed to load "${label}":`, error));
  }, []);
  return (
    <CollapsibleSection label={label} collapsible defaultExpanded={hadSome} itemCount={count}>
      <div className={styles.group}>{children}</div>
    </CollapsibleSection>
  );
}
