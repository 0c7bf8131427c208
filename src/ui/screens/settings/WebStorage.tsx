import {
  appStore,
  clearCachedLocalStorage,
  clearPictures,
  clearProjectDataAction,
  deleteLocalDatabase,
  measureWebStorage,
  type ProjectUse,
  projectsAtom,
} from '@zorvanta/platform';
import { useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { SettingRow } from '../../kit/SettingRow.tsx';
import { DeletionDialog } from '../../parts/page/DeletionDialog.tsx';
import styles from './storage.module.css';
import { formatBytes, useMeasured } from './storageMeasures.tsx';

const measure = () => measureWebStorage(appStore.get(projectsAtom));

/** What an ordinary browser keeps for this page. */
export function WebStorage() {
  const { measured, notice, again } = useMeasured(measure);
  const [toClear, setToClear] = useState<ProjectUse | 'everything'>();
  if (!measured) return notice;

  const { totalUsageBytes, projectBreakdown } = measured;
  const close = () => setToClear(undefined);
  return (
    <div className={styles.rows}>
      {notice}
      <SettingRow
        title="IndexedDB Usage"
        description="Data is stored in your browser and persists across sessions."
      >
        {formatBytes(totalUsageBytes)}
      </SettingRow>
      {projectBreakdown.length === 0 ? (
        <p className={styles.quiet}>No project data stored yet.</p>
      ) : (
        <>
          <section>
            <h3 className={styles.heading}>By Project</h3>
            <ul className={styles.projects}>
              {projectBreakdown.map(use => (
                <li key={use.projectId}>
                  <SettingRow
                    title={<span className={styles.name}>{use.projectName}</span>}
                    description={countsOf(use)}
                  >
                    <Button
                      size="sm"
                      variant="ghost"
                      aria-label={`Clear "${use.projectName}"`}
                      onClick={() => setToClear(use)}
                    >
                      Clear
                    </Button>
                  </SettingRow>
                </li>
              ))}
            </ul>
          </section>
          <Button className={styles.clear} onClick={() => setToClear('everything')}>
            Clear All Data
          </Button>
        </>
      )}
      {toClear === 'everything' && (
        <DeletionDialog
          title="Clear All Data?"
          accept="Clear All Data"
          busy="Clearing..."
          onAccept={clearEverything}
          onClose={close}
        >
          This will <b>permanently delete all data</b> including projects, sessions, test plans, and issues.
          The page will reload after clearing. This action cannot be undone.
        </DeletionDialog>
      )}
      {toClear && toClear !== 'everything' && (
        <DeletionDialog
          title="Clear Project Data?"
          accept="Clear Data"
          busy="Clearing..."
          onAccept={async () => {
            await appStore.set(clearProjectDataAction, toClear.projectId);
            await again();
          }}
          onClose={close}
        >
          {`This will permanently delete all sessions, messages, test plans, runs, issues, labels, and memory for "${toClear.projectName}". This action cannot be undone.`}
        </DeletionDialog>
      )}
    </div>
  );
}

async function clearEverything(): Promise<void> {
  for (const { id } of appStore.get(projectsAtom)) await clearPictures(id);
  await deleteLocalDatabase();
  clearCachedLocalStorage();
  location.reload();
}

function countsOf({ sessionCount, messageCount, testPlanCount, issueCount }: ProjectUse): string {
  const counts: [number, string][] = [
    [sessionCount, 'session'],
    [messageCount, 'message'],
    [testPlanCount, 'test plan'],
  ];
  if (issueCount > 0) counts.push([issueCount, 'issue']);
  return counts.map(([count, noun]) => `${count} ${noun}${count === 1 ? '' : 's'}`).join(' / ');
}
