import {
  addToAccount,
  appStore,
  hostFailureText,
  localProjectsAtom,
  type SyncStatus,
  showToast,
  syncStatusAtom,
} from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { Cloud, CloudOff, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '../../kit/Button.tsx';
import { CollapsibleSection } from '../../kit/CollapsibleSection.tsx';
import { Notice } from '../../kit/Notice.tsx';
import { Spinner } from '../../kit/Spinner.tsx';
import { RefusedChanges } from '../../parts/page/RefusedChanges.tsx';
import styles from './sections.module.css';

/** Whether the user's changes reach the web service. */
export function SyncStatusIndicator() {
  const { icon, colour, words } = describeSync(useAtomValue(syncStatusAtom));
  return (
    <CollapsibleSection label="Sync">
      <div className={styles.sync} style={{ color: `var(${colour})` }}>
        {icon}
        {words}
      </div>
      <RefusedChanges />
      <LocalProjects />
    </CollapsibleSection>
  );
}

/** Nothing of them is in the account, and nobody else sees them. */
function LocalProjects() {
  return useAtomValue(localProjectsAtom).map(project => (
    <Notice
      key={project.id}
      actions={
        <Button size="sm" onClick={() => void showOutcome(addToAccount(project))}>
          Add to account
        </Button>
      }
    >
      “{project.name}” was made before you signed in, and is only on this machine.
    </Notice>
  ));
}

function showOutcome(work: Promise<void>): Promise<void> {
  return work.catch((error: unknown) => void showToast(appStore, hostFailureText(error), { kind: 'error' }));
}

type Counts = Pick<SyncStatus, 'isOnline' | 'pendingCount' | 'failedCount'>;

function describeSync({ isOnline, pendingCount, failedCount }: Counts): {
  icon: ReactNode;
  colour: string;
  words: string;
} {
  if (failedCount > 0 && pendingCount === 0) {
    return {
      icon: <TriangleAlert size={14} />,
      colour: '--danger-text',
      words: `${failedCount} failed to sync`,
    };
  }
  if (isOnline && pendingCount > 0) {
    return { icon: <Spinner size={14} />, colour: '--text-3', words: `Syncing ${pendingCount}...` };
  }
  if (isOnline) return { icon: <Cloud size={14} />, colour: '--success', words: 'Connected' };
  if (pendingCount > 0) {
    const words = `Offline — ${pendingCount + failedCount} queued`;
    return { icon: <CloudOff size={14} />, colour: '--warning', words };
  }
  return { icon: <CloudOff size={14} />, colour: '--text-3', words: 'Offline' };
}
