import { hostFailureText } from '@zorvanta/platform';
import { type ReactNode, useEffect, useState } from 'react';
import { CollapsibleSection } from '../../kit/CollapsibleSection.tsx';
import { Notice } from '../../kit/Notice.tsx';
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
  const [failure, setFailure] = useState<string>();
  const read = () => {
    setFailure(undefined);
    load().catch((error: unknown) => setFailure(hostFailureText(error)));
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each project, whose page is a new one.
  useEffect(read, []);
  return (
    <CollapsibleSection
      label={label}
      collapsible
      defaultExpanded={hadSome || failure !== undefined}
      itemCount={count}
    >
      <div className={styles.group}>
        {failure && (
          <Notice tone="danger" title="This list could not be read" onRetry={read}>
            {failure}
          </Notice>
        )}
        {children}
      </div>
    </CollapsibleSection>
  );
}
