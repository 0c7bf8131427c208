/*
 * Draws one test plan as a row of a list: a mark, the title as a link, a line of facts, and tools
 * to change the labels or delete the plan. The plan comes in as a prop, but the row subscribes on
 * its own to the plan's standing and to the drafts of unsaved steps, so it redraws when those
 * change though its props stay the same. New labels go straight to changePlanLabels, whereas a
 * deletion is handed to the owner through onDelete.
 */
import { hasUnsavedSteps, planDraftsAtom } from '@zorvanta/platform';
import type { LabelRecord, TestPlanRecord } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { Trash2 } from 'lucide-react';
import { memo } from 'react';
import { IconButton } from '../../kit/Button.tsx';
import { LabelChip } from '../../kit/LabelChip.tsx';
import { ListRow } from '../../kit/ListRow.tsx';
import { DATE } from '../../kit/times.ts';
import { changePlanLabels } from '../../parts/plan/changePlan.ts';
import { LabelPicker } from '../../parts/plan/LabelPicker.tsx';
import { type PlanStanding, usePlanStanding } from '../../parts/run/planStandings.ts';
import { formatRelativeTime } from '../../parts/run/runTimes.ts';
import { StandingMark } from '../../parts/run/StandingMark.tsx';
import { routePaths } from '../../routePaths.ts';
import styles from './TestPlansPage.module.css';

interface PlanRowProps {
  plan: TestPlanRecord;
  /** Of the project. */
  labels: readonly LabelRecord[];
  onDelete: (plan: TestPlanRecord) => void;
}

/** So many can be told apart beside each other. */
const MAX_LABELS = 3;

/**
 * memo skips a redraw while plan, labels and onDelete keep their references, so an owner that
 * passes a new closure as onDelete each time loses that gain.
 */
export const PlanRow = memo(function PlanRow({ plan, labels, onDelete }: PlanRowProps) {
  const standing = usePlanStanding(plan);
  const { id, projectId, title, steps, labels: labelIds = [], updatedAt } = plan;
  const isEdited = hasUnsavedSteps(useAtomValue(planDraftsAtom)[id]);
  // Filtering the project's labels, not the plan's ids, gives the chips the project's order and
  // drops an id that has no label there. With five labels of its own, the row shows three chips
  // and "+2 more"; with three, the chips alone.
  const own = labels.filter(label => labelIds.includes(label.id));
  return (
    <ListRow
      mark={
        <StandingMark planId={id} standing={standing}>
          <span className={styles.dot} />
        </StandingMark>
      }
      title={title}
      to={routePaths.testPlan(projectId, id)}
      facts={[
        own.length > 0 && (
          <span key="labels" className={styles.labels}>
            {own.slice(0, MAX_LABELS).map(label => (
              <LabelChip key={label.id} label={label} />
            ))}
            {own.length > MAX_LABELS && `+${own.length - MAX_LABELS} more`}
          </span>
        ),
        `${steps.length} ${steps.length === 1 ? 'step' : 'steps'}`,
        isEdited && 'Unsaved changes',
        standing ? <Standing key="standing" {...standing} /> : `Updated ${DATE.format(updatedAt)}`,
        standing?.endedAt && formatRelativeTime(standing.endedAt),
      ]}
      tools={
        <>
          <LabelPicker
            projectId={projectId}
            selectedLabelIds={labelIds}
            onChange={next => changePlanLabels(id, next)}
          />
          <IconButton label="Delete test plan" data-testid="test-plan-delete" onClick={() => onDelete(plan)}>
            <Trash2 size={16} />
          </IconButton>
        </>
      }
    />
  );
});

/**
 * A failure takes the place of the label, and its full text is the tooltip too.
 */
const Standing = ({ label, failure }: PlanStanding) =>
  failure ? <span title={failure}>Did not start: {failure}</span> : label;
