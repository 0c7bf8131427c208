import { isMobileAction } from '@zorvanta/engine-core';
import { Camera } from 'lucide-react';
import { Button } from '../../kit/Button.tsx';
import styles from './PlanSteps.module.css';
import type { StepScreenshot } from './stepPictures.ts';

interface StepPictureProps {
  screenshot: StepScreenshot;
  /** In the whole plan, from 1. */
  stepNumber: number;
  /** The message with the picture that the step was judged by. */
  judgedId?: string;
  onOpen: () => void;
}

/**
 * What the page showed when a step failed. Checks of the same page share the picture of the first of them. One that only
 * may tell something is behind a button.
 */
export function StepPicture({ screenshot, stepNumber, judgedId, onOpen }: StepPictureProps) {
  const { objectUrl, messageId, stepIndex, actionName } = screenshot;
  const isJudged = judgedId !== undefined && messageId === judgedId;
  const isEarlier = stepIndex !== undefined && stepIndex < stepNumber;
  if (objectUrl && (isJudged || isEarlier || stepIndex === stepNumber)) {
    return (
      <button
        type="button"
        className={styles.picture}
        data-phone={isMobileAction(actionName) || undefined}
        title="Open the screenshot"
        onClick={onOpen}
      >
        <img
          src={objectUrl}
          alt={`The page ${isJudged ? 'that the step was judged by' : isEarlier ? 'before this step' : 'at this step'}`}
          decoding="async"
        />
      </button>
    );
  }
  return (
    <Button
      size="sm"
      variant="ghost"
      icon={<Camera size={14} />}
      className={styles.screenshot}
      onClick={onOpen}
    >
      View screenshot
    </Button>
  );
}
