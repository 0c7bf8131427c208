/*
 * Draws the head of a plan's page: the editable title, labels, links and tools, and the button
 * that starts or stops a run. Changes go straight to the stored plan, and the header shows what
 * comes back through its `plan` prop. The run button takes its face from the state of the run, the
 * missing key and its own short stopping phase. Starting is left to the page through `onRun`,
 * while stopping is done here.
 */
import {
  appStore,
  canRunPlans,
  hostFailureText,
  labelsAtom,
  llmKeyMissingAtom,
  showToast,
  stopPlanRun,
} from '@zorvanta/platform';
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { History, Play, Square, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { Button, IconButton } from '../../kit/Button.tsx';
import { LabelChip } from '../../kit/LabelChip.tsx';
import { PageHeader } from '../../kit/PageHeader.tsx';
import { Spinner } from '../../kit/Spinner.tsx';
import { DATE } from '../../kit/times.ts';
import { SetupAccess } from '../../parts/account/SetupAccess.tsx';
import { RunFromCli } from '../../parts/cli/RunFromCli.tsx';
import { useGoBack } from '../../parts/page/useGoBack.ts';
import { changePlan, changePlanLabels } from '../../parts/plan/changePlan.ts';
import { DeletePlan } from '../../parts/plan/DeletePlan.tsx';
import { LabelPicker } from '../../parts/plan/LabelPicker.tsx';
import { routePaths } from '../../routePaths.ts';
import { LastEditedBy, TeamAccess } from './TeamAccess.tsx';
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
  // Serves both as the target for going back and as the page after a deletion. In the second case
  // it replaces the history entry, so that the browser's Back does not lead to the deleted plan.
  const listPath = routePaths.testPlans(projectId);
  const goBack = useGoBack(listPath);
  const labels = useAtomValue(labelsAtom)[projectId] ?? [];
  const [isDeleting, setIsDeleting] = useState(false);

  const rename = async (next: string) => {
    try {
      await changePlan(id, { title: next });
    } catch (error) {
      showToast(appStore, `Couldn't rename the plan: ${hostFailureText(error)}`, { kind: 'error' });
      // Thrown again after the toast, so that the title field which called this sees a rejected
      // promise and not a successful rename.
      throw error;
    }
  };
  return (
    <>
      <PageHeader
        className={styles.header}
        title={title}
        onTitleEdit={rename}
        onBack={goBack}
        subtitle={
          <span className={styles.facts}>
            Updated {DATE.format(updatedAt)}
            <LastEditedBy plan={plan} />
            {labels
              .filter(label => labelIds.includes(label.id))
              .map(label => (
                <LabelChip key={label.id} label={label} />
              ))}
          </span>
        }
      >
        <TeamAccess plan={plan} />
        <LabelPicker
          projectId={projectId}
          selectedLabelIds={labelIds}
          onChange={next => changePlanLabels(id, next)}
        />
        <IconButton
          label="Run history"
          onClick={() =>
            navigate(routePaths.testPlanHistory(projectId, id), { state: { testPlanTitle: title } })
          }
        >
          <History size={16} />
        </IconButton>
        <RunFromCli projectId={projectId} plan={plan} />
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
          onDeleted={() => navigate(listPath, { replace: true })}
        />
      )}
    </>
  );
}

/** One button for both, so that the keyboard keeps its place. */
function RunButton({ plan, shown: { isRunning, isElsewhere, isQueued }, onRun }: PlanHeaderProps) {
  const needsKey = useAtomValue(llmKeyMissingAtom);
  const [isStopping, setIsStopping] = useState(false);
  // These checks depend on their order, and they come after the hooks, which have to run on every
  // render.
  if (!canRunPlans()) return null;
  // A missing key replaces the button only while nothing runs. A run that is already going keeps
  // its Stop button.
  if (needsKey && !isRunning) return <SetupAccess projectId={plan.projectId} />;
  // A run on another machine cannot be stopped from here, so the button is disabled and its title
  // says where to do it.
  if (isElsewhere) {
    return (
      <Button disabled className={styles.run} title="It runs on another machine, and can be stopped there.">
        Running
      </Button>
    );
  }
  // `isStopping` spans the whole wait. Clicks in that time are ignored, so the stop is sent once.
  const stop = async () => {
    setIsStopping(true);
    await stopPlanRun(plan.id);
    setIsStopping(false);
  };
  // The run may end before the call to stop it has returned. Without `isStopping` here the button
  // would already offer "Run" while it still ignores clicks. Queued is looked at last, so a run or
  // a stop under way decides the label first.
  const isStop = isRunning || isStopping;
  return (
    <Button
      variant={isStop || isQueued ? 'default' : 'primary'}
      icon={isStopping ? <Spinner size={14} /> : isStop ? STOP_ICON : RUN_ICON}
      // Disabled, it would lose the focus.
      aria-busy={isStopping}
      disabled={isQueued}
      className={styles.run}
      data-testid={isStop ? 'stop-run-header' : 'run-test-plan'}
      onClick={({ detail }) => {
        // The second half of a double click on "Run" must not stop what the first has begun.
        if (detail < 2 && !isStopping) void (isStop ? stop() : onRun());
      }}
    >
      {isStopping ? 'Stopping' : isStop ? 'Stop' : isQueued ? 'Queued' : 'Run'}
    </Button>
  );
}

/**
 * Created once for the module, as these elements depend on no props. The components read them only
 * when they render, by which time the module has been evaluated.
 */
const STOP_ICON = <Square size={12} fill="currentColor" />;
const RUN_ICON = <Play size={14} fill="currentColor" />;
