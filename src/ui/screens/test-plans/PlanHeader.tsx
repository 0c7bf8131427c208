import {
  appStore,
  canRunPlans,
  changeTestPlanAction,
  hostFailureText,
  labelsAtom,
  llmKeyMissingAtom,
  showToast,
  stopPlanRun,
  useIsNarrowScreen,
} from '@zorvanta/platform';
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { History, Play, Square, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { Button, IconButton } from '../../kit/Button.tsx';
import { LabelChip } from '../../kit/LabelChip.tsx';
import { PageHeader } from '../../kit/PageHeader.tsx';
import { DeletePlan } from '../../parts/plan/DeletePlan.tsx';
import { LabelPicker } from '../../parts/plan/LabelPicker.tsx';
import { routePaths } from '../../routePaths.ts';
import { SetupAccess } from './SetupAccess.tsx';
import styles from './TestPlanPage.module.css';
import type { ShownRun } from './usePlanRun.ts';

interface PlanHeaderProps {
  plan: TestPlanRecord;
  shown: ShownRun;
  onRun: () => Promise<void>;
}

export function PlanHeader({ plan, shown, onRun }: PlanHeaderProps) {
  const { id, projectId, title, labels: labelIds = [], updatedAt } = plan;
  const navigate = useNavigate();
  const { key } = useLocation();
  // There the top bar leads back.
  const isNarrow = useIsNarrowScreen();
  const chatPath = routePaths.projectAssistant(projectId);
  const labels = useAtomValue(labelsAtom)[projectId] ?? [];
  const [isDeleting, setIsDeleting] = useState(false);

  const change = async (changes: Pick<Partial<TestPlanRecord>, 'title' | 'labels'>) => {
    try {
      const edit = (stored: TestPlanRecord): TestPlanRecord => ({ ...stored, ...changes });
      await appStore.set(changeTestPlanAction, { testPlanId: id, edit });
    } catch (error) {
      showToast(appStore, `Couldn't change the plan: ${hostFailureText(error)}`, { kind: 'error' });
      throw error;
    }
  };
  return (
    <>
      <PageHeader
        className={styles.header}
        title={title}
        onTitleEdit={next => change({ title: next })}
        onBack={isNarrow ? undefined : () => (key === 'default' ? navigate(chatPath) : navigate(-1))}
        subtitle={
          <span className={styles.facts}>
            Updated {new Date(updatedAt).toLocaleDateString()}
            {labels
              .filter(label => labelIds.includes(label.id))
              .map(label => (
                <LabelChip key={label.id} label={label} />
              ))}
          </span>
        }
      >
        <LabelPicker
          projectId={projectId}
          selectedLabelIds={labelIds}
          onChange={next => void change({ labels: next }).catch(() => {})}
        />
        <IconButton
          label="Run history"
          onClick={() =>
            navigate(routePaths.testPlanHistory(projectId, id), { state: { testPlanTitle: title } })
          }
        >
          <History size={16} />
        </IconButton>
        <IconButton
          label="Delete test plan"
          data-testid="plan-menu-delete"
          onClick={() => setIsDeleting(true)}
        >
          <Trash2 size={16} />
        </IconButton>
        <RunButton plan={plan} shown={shown} onRun={onRun} />
      </PageHeader>
      {isDeleting && (
        <DeletePlan
          plan={plan}
          onClose={() => setIsDeleting(false)}
          onDeleted={() => navigate(chatPath, { replace: true })}
        />
      )}
    </>
  );
}

/** One button for both, so that the keyboard keeps its place. */
function RunButton({ plan, shown: { isRunning, isQueued }, onRun }: PlanHeaderProps) {
  const needsKey = useAtomValue(llmKeyMissingAtom);
  const [isStopping, setIsStopping] = useState(false);
  if (!canRunPlans()) return null;
  if (needsKey && !isRunning) return <SetupAccess projectId={plan.projectId} />;
  const stop = async () => {
    setIsStopping(true);
    await stopPlanRun(plan.id);
    setIsStopping(false);
  };
  return (
    <Button
      variant={isRunning || isQueued ? 'default' : 'primary'}
      icon={isRunning ? <Square size={12} fill="currentColor" /> : <Play size={14} fill="currentColor" />}
      loading={isStopping}
      disabled={isQueued}
      className={styles.run}
      data-testid={isRunning ? 'stop-run-header' : 'run-test-plan'}
      // The second half of a double click on "Run" must not stop what the first has begun.
      onClick={({ detail }) => detail < 2 && void (isRunning ? stop() : onRun())}
    >
      {isStopping ? 'Stopping' : isRunning ? 'Stop' : isQueued ? 'Queued' : 'Run'}
    </Button>
  );
}
