/*
 * Turns the closing message of a run's agent into the props of `RunCompleteSummary`, adding what
 * the transcript's host and the run page know.
 */
import { textOf } from '@zorvanta/engine-core';
import type { TestPlanV2StepResult } from '@zorvanta/shared-types';
import { type CardProps, useTranscript } from '../transcript/transcriptContext.ts';
import { RunCompleteSummary } from './RunCompleteSummary.tsx';
import { useRunPage } from './runContext.ts';

/** The last word of a run's agent. */
export function RunResultCard({ message: { text, actionArgs = {}, runId } }: CardProps) {
  const { openLink } = useTranscript().host;
  const { stepResultsOf } = useRunPage();
  // Results in the message win, even as an empty list. Only when they are no array are those of
  // the run looked up by `runId`.
  const own = Array.isArray(actionArgs.stepResults)
    ? (actionArgs.stepResults as TestPlanV2StepResult[])
    : undefined;
  return (
    <RunCompleteSummary
      status={textOf(actionArgs.status)}
      terminationReason={textOf(actionArgs.terminationReason)}
      text={text}
      stepResults={own ?? stepResultsOf(runId)}
      onOpenLink={openLink}
    />
  );
}
