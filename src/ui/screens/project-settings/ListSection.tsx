import { type ReactNode, useEffect, useRef, useState } from 'react';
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
  const [hadSome, setHadSome] = useState(count > 0);
  const newestCount = useRef(count);
  newestCount.current = count;
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each project, whose page is a new one.
  useEffect(() => {
    load()
      .catch((error: unknown) => console.warn(`[ProjectSettingsPage] Failed to load "${label}":`, error))
      .then(() => setHadSome(had => had || newestCount.current > 0));
  }, []);
  return (
    <CollapsibleSection
      // What was loaded opens it. Otherwise the user may have done so meanwhile, and it stays as it is.
      key={String(hadSome)}
      label={label}
      collapsible
      defaultExpanded={hadSome}
      itemCount={count}
    >
      <div className={styles.group}>{children}</div>
    </CollapsibleSection>
  );
}
