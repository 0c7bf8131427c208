import { textOf } from '@zorvanta/engine-core';
import type { ChatMessage } from '@zorvanta/shared-types';
import { useState } from 'react';
import { type GalleryScreenshot, ScreenshotGallery } from '../media/ScreenshotGallery.tsx';
import { type ChatTurn, picturesOf } from './chatTurns.ts';
import type { Pictures } from './transcriptContext.ts';

export interface TranscriptGalleryProps extends Pictures {
  turn: ChatTurn;
  /** The turn's first picture when absent. */
  firstShown?: ChatMessage;
  onClose: () => void;
}

/** The screenshots of one turn; those that are not loaded come when they are shown. */
export function TranscriptGallery({ turn, screenshots, ...props }: TranscriptGalleryProps) {
  const steps = picturesOf(turn);
  const [soughtIds, setSoughtIds] = useState<ReadonlySet<string>>(new Set());
  const load = async (around: ChatMessage[]) => {
    await props.onScreenshotsNeeded(around);
    setSoughtIds(ids => new Set([...ids, ...around.map(({ id }) => id)]));
  };
  const [initialIndex] = useState(() => steps.findIndex(({ id }) => id === props.firstShown?.id));
  return (
    <ScreenshotGallery
      screenshots={steps.map(step =>
        toGalleryScreenshot(step, screenshots[step.id] ?? (soughtIds.has(step.id) ? null : undefined)),
      )}
      initialIndex={Math.max(0, initialIndex)}
      onShow={index => void load(steps.slice(Math.max(0, index - 1), index + 2))}
      onClose={props.onClose}
    />
  );
}

function toGalleryScreenshot(
  { actionName = '', actionArgs = {} }: ChatMessage,
  objectUrl: string | null | undefined,
): GalleryScreenshot {
  if (actionName === 'assistant_v2_report') {
    return { objectUrl, actionName: 'final_state', intent: 'Final state' };
  }
  const { intent, stepText, planStepIndex } = actionArgs;
  return {
    objectUrl,
    actionName,
    intent: textOf(intent) || undefined,
    stepText: textOf(stepText) || undefined,
    planStepIndex: typeof planStepIndex === 'number' ? planStepIndex : undefined,
  };
}
