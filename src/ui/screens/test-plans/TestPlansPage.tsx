/*
 * Decides what the page of a project's test plans shows: the list, a loading text, a failure with
 * a way to retry, or a pointer to the Agent. The reading and its outcome come from useReading, but
 * the plans come from the atom, so plans that are already there stay on screen during a reading
 * and after a failed one.
 */
import { testPlansAtom } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { ClipboardList } from 'lucide-react';
import { useNavigate, useParams } from 'react-router';
import { Button } from '../../kit/Button.tsx';
import { EmptyState } from '../../kit/EmptyState.tsx';
import { LoadingText } from '../../kit/LoadingText.tsx';
import { PageColumn } from '../../kit/PageColumn.tsx';
import { PageHeader } from '../../kit/PageHeader.tsx';
import { useGoBack } from '../../parts/page/useGoBack.ts';
import { useReading } from '../../parts/page/useReading.ts';
import { RefreshFailure } from '../../parts/run/RefreshFailure.tsx';
import { routePaths } from '../../routePaths.ts';
import { PlanList } from './PlanList.tsx';
import { readPlans } from './readPlans.ts';
import styles from './TestPlansPage.module.css';

/** All saved plans of a project, to be found, sorted and run. */
export function TestPlansPage() {
  const { projectId = '' } = useParams();
  const navigate = useNavigate();
  const chatPath = routePaths.projectAssistant(projectId);
  const goBack = useGoBack(chatPath);
  const { isLoading, failure, reload } = useReading(projectId, readPlans);
  // A project without an entry looks the same as one without plans; isLoading and failure tell the
  // two apart below.
  const plans = useAtomValue(testPlansAtom)[projectId] ?? [];
  const hasPlans = plans.length > 0;
  // PlanList gets onBack itself, so the header is drawn just while there is no list. Its key gives
  // another project a fresh list. A failure stands beside the list, not in its place, and "No test
  // plans yet" waits for a reading that ended without one.
  return (
    <PageColumn className={styles.page}>
      {!hasPlans && <PageHeader title="Test plans" divider={false} onBack={goBack} />}
      {failure && <RefreshFailure failure={failure} hasData={hasPlans} what="test plans" onRetry={reload} />}
      {hasPlans && <PlanList key={projectId} projectId={projectId} plans={plans} onBack={goBack} />}
      {!hasPlans && isLoading && <LoadingText>Loading test plans…</LoadingText>}
      {!hasPlans && !isLoading && !failure && (
        <EmptyState
          icon={<ClipboardList size={28} />}
          title="No test plans yet"
          action={<Button onClick={() => navigate(chatPath)}>Go to Agent</Button>}
        >
          Use the Agent to create test plans.
        </EmptyState>
      )}
    </PageColumn>
  );
}
