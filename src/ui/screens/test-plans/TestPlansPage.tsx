import {
  appStore,
  canReadRecordsAtom,
  loadLabelsAction,
  loadProjectTestPlansAction,
  testPlansAtom,
} from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { ClipboardList } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { useNavigate, useParams } from 'react-router';
import { Button } from '../../kit/Button.tsx';
import { EmptyState } from '../../kit/EmptyState.tsx';
import { Notice } from '../../kit/Notice.tsx';
import { PageColumn } from '../../kit/PageColumn.tsx';
import { PageHeader } from '../../kit/PageHeader.tsx';
import { useGoBack } from '../../parts/project/useGoBack.ts';
import { routePaths } from '../../routePaths.ts';
import { PlanList } from './PlanList.tsx';
import styles from './TestPlansPage.module.css';

/** All saved plans of a project, to be found, sorted and run. */
export function TestPlansPage() {
  const { projectId = '' } = useParams();
  const navigate = useNavigate();
  const chatPath = routePaths.projectAssistant(projectId);
  const goBack = useGoBack(chatPath);
  const { load, reload } = useLists(projectId);
  const plans = useAtomValue(testPlansAtom)[projectId] ?? [];
  return (
    <PageColumn className={styles.page}>
      {load === 'failed' && (
        <Notice
          tone="danger"
          className={styles.failure}
          actions={
            <Button size="sm" onClick={reload}>
              Try again
            </Button>
          }
        >
          The test plans could not be loaded.
        </Notice>
      )}
      {plans.length > 0 ? (
        <PlanList key={projectId} projectId={projectId} plans={plans} onBack={goBack} />
      ) : (
        <>
          <PageHeader title="Test plans" divider={false} onBack={goBack} />
          {load === 'loading' && <p className={styles.loading}>Loading test plans…</p>}
          {load === 'loaded' && (
            <EmptyState
              icon={<ClipboardList size={28} />}
              title="No test plans yet"
              action={<Button onClick={() => navigate(chatPath)}>Go to Agent</Button>}
            >
              Use the Agent to create test plans.
            </EmptyState>
          )}
        </>
      )}
    </PageColumn>
  );
}

function useLists(projectId: string) {
  const canRead = useAtomValue(canReadRecordsAtom);
  const [load, setLoad] = useState<'loading' | 'loaded' | 'failed'>('loading');
  const read = useCallback(async () => {
    setLoad('loading');
    // Plans can be read without their labels.
    appStore.set(loadLabelsAction, projectId).catch(() => {});
    try {
      await appStore.set(loadProjectTestPlansAction, projectId);
      setLoad('loaded');
    } catch {
      setLoad('failed');
    }
  }, [projectId]);
  useEffect(() => {
    if (canRead) void read();
  }, [canRead, read]);
  return { load, reload: read };
}
