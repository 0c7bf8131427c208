import type { ChatMessage } from '@zorvanta/shared-types';
import { useState } from 'react';
import { type GalleryScreenshot, ScreenshotGallery } from '../media/ScreenshotGallery.tsx';
import type { ChatTranscriptProps, GalleryRequest } from './ChatTranscript.tsx';
import { galleryMessages } from './transcriptTurns.ts';

type FromTranscript = Pick<ChatTranscriptProps, 'allMessages' | 'messageScreenshots' | 'onScreenshotsNeeded'>;

export interface TranscriptGalleryProps extends FromTranscript {
  /** What the transcript handed to `onScreenshotClick`. */
  request: GalleryRequest;
  onClose: () => void;
}

/** The screenshots of one turn; those that are not loaded come when they are shown. */
export function TranscriptGallery(props: TranscriptGalleryProps) {
  const { request, messageScreenshots = {}, onScreenshotsNeeded } = props;
  const steps = galleryMessages(props.allMessages, request);
  const [soughtIds, setSoughtIds] = useState<ReadonlySet<string>>(new Set());
  const load = async (around: ChatMessage[]) => {
    await onScreenshotsNeeded?.(around);
    setSoughtIds(ids => new Set([...ids, ...around.map(({ id }) => id)]));
  };
  return (
    <ScreenshotGallery
      screenshots={steps.map(step =>
        toGalleryScreenshot(step, messageScreenshots[step.id] ?? (soughtIds.has(step.id) ? null : undefined)),
      )}
      initialIndex={request.initialIndex}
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
    intent: typeof intent === 'string' ? intent : undefined,
    stepText: typeof stepText === 'string' ? stepText : undefined,
    planStepIndex: typeof planStepIndex === 'number' ? planStepIndex : undefined,
  };
}
