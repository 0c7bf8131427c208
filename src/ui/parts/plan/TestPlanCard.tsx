import { labelsAtom } from '@zorvanta/platform';
import type { PlanStep } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { ArrowRight, Check, X } from 'lucide-react';
import { type CSSProperties, useState } from 'react';
import { Link } from 'react-router';
import { Button, IconButton } from '../../kit/Button.tsx';
import { routePaths } from '../../routePaths.ts';
import { FoldToggle } from '../transcript/FoldToggle.tsx';
import { useTranscript } from '../transcript/transcriptContext.ts';
import { LabelPicker } from './LabelPicker.tsx';
import { PlanSteps } from './PlanSteps.tsx';
import styles from './TestPlanCard.module.css';

/** As many as fit on the screen beside what was said of them. */
const SHOWN_AT_FIRST = 6;

export interface TestPlanCardProps {
  title: string;
  steps: readonly PlanStep[];
  projectId: string;
  /** Names the card in the whole transcript. */
  place: string;
  /** The plan that it was saved as. */
  savedPlanId?: string;
  /** It was saved, and deleted since. */
  isGone?: boolean;
  isDismissed?: boolean;
  /** What the user is most likely to decide on next. */
  isNext: boolean;
  /** Resolves in any case. */
  onSave: (labelIds: string[]) => Promise<void>;
  onDismiss: () => void;
  /** Takes back what was decided. */
  onUndo: () => void;
}

/** A plan that an agent has drafted, for the user to keep or not. */
export function TestPlanCard(props: TestPlanCardProps) {
  const { title, steps, projectId, place, savedPlanId, onSave, onUndo } = props;
  const { opened } = useTranscript();
  const known = useAtomValue(labelsAtom)[projectId] ?? [];
  const [labelIds, setLabelIds] = useState<string[]>([]);
  const [isSaving, setIsSaving] = useState(false);
  const undo = (
    <Button size="sm" variant="ghost" onClick={onUndo}>
      Undo
    </Button>
  );

  if (props.isDismissed) {
    return (
      <fieldset aria-label="Test plan" className={styles.decided}>
        <s className={styles.dismissed}>{title}</s>
        {undo}
      </fieldset>
    );
  }
  if (savedPlanId) {
    return (
      <fieldset aria-label="Test plan" className={styles.decided}>
        <Check size={16} className={styles.saved} />
        <Link to={routePaths.testPlan(projectId, savedPlanId)} className={styles.open}>
          {title}
          <ArrowRight size={14} />
        </Link>
        {undo}
      </fieldset>
    );
  }
  const isLong = steps.length > SHOWN_AT_FIRST;
  const save = async () => {
    setIsSaving(true);
    await onSave(labelIds);
    setIsSaving(false);
  };
  return (
    <fieldset aria-label="Test plan" className={styles.card}>
      <h3 className={styles.title}>{title}</h3>
      <PlanSteps
        steps={isLong && !opened.has(place) ? steps.slice(0, SHOWN_AT_FIRST) : steps}
        projectId={projectId}
      />
      {isLong && <FoldToggle place={place}>All {steps.length} steps</FoldToggle>}
      <div className={styles.actions}>
        <LabelPicker projectId={projectId} selectedLabelIds={labelIds} onChange={setLabelIds} />
        <IconButton label="Dismiss test plan" onClick={props.onDismiss}>
          <X size={16} />
        </IconButton>
        <Button variant={props.isNext ? 'primary' : 'default'} loading={isSaving} onClick={save}>
          {props.isGone ? 'Save again' : 'Save'}
          {known
            .filter(({ id }) => labelIds.includes(id))
            .map(({ id, color }) => (
              <span key={id} className={styles.dot} style={{ '--label': color } as CSSProperties} />
            ))}
        </Button>
      </div>
    </fieldset>
  );
}
