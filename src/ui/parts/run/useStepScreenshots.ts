/*
 * Pairs the screenshots found in a run's messages with the URLs loaded for them so far. Loading
 * goes through the store, while a local set remembers which ids have been asked for, so that a
 * picture that is missing can be told from one not yet sought.
 */
import { loadMessageScreenshotsAction, messageScreenshotUrlsAtom } from '@zorvanta/platform';
import {
  type ChatMessage,
  displayedStepStatus,
  type PlanStep,
  type TestPlanV2StepResult,
} from '@zorvanta/shared-types';
import { useAtomValue, useSetAtom } from 'jotai';
import { useCallback, useEffect, useMemo, useState } from 'react';
import { stepScreenshotIndex } from '../plan/stepPictures.ts';
import { mapStepResultsToSteps } from '../plan/stepResults.ts';
import { stepScreenshotsOf } from './runMessages.ts';

interface ShownRun {
  projectId: string;
  steps: readonly PlanStep[];
  stepResults?: readonly TestPlanV2StepResult[];
  messages: readonly ChatMessage[];
}

/** The pictures of a run. Those of steps that went wrong load at once, the others when they are looked at. */
export function useStepScreenshots({ projectId, steps, stepResults, messages }: ShownRun) {
  const urls = useAtomValue(messageScreenshotUrlsAtom);
  const loadMissing = useSetAtom(loadMessageScreenshotsAction);
  const [soughtIds, setSoughtIds] = useState<ReadonlySet<string>>(new Set());
  // The effect below depends on this array. Made anew at each render, it would start a load, whose
  // new set renders again, and so on without end. Callers need to keep `messages`, `steps` and
  // `stepResults` stable for the same reason.
  const taken = useMemo(() => stepScreenshotsOf(messages), [messages]);

  const load = useCallback(
    async (wanted: ChatMessage[]) => {
      await loadMissing({ messages: wanted, projectId });
      // Added only after the load has ended, and to the latest set, so that loads running side by
      // side do not drop each other's ids.
      setSoughtIds(ids => new Set([...ids, ...wanted.map(({ id }) => id)]));
    },
    [loadMissing, projectId],
  );
  useEffect(() => {
    const wrong = Array.from(mapStepResultsToSteps(steps, stepResults)).filter(([, result]) =>
      ['failed', 'warning'].includes(displayedStepStatus(result)),
    );
    const telling = wrong.flatMap(([place, result]) => {
      const index = stepScreenshotIndex(taken, result, steps[place]!.text, place + 1);
      // A step without a picture gives an empty array, which flatMap drops.
      return taken[index]?.message ?? [];
    });
    if (telling.length > 0) void load(telling);
  }, [steps, stepResults, taken, load]);

  const screenshots = useMemo(
    () =>
      taken.map(screenshot => {
        const { id } = screenshot.message;
        // A string is ready to show, null was sought without a result, undefined has not been
        // sought or is still loading.
        return { ...screenshot, objectUrl: urls[id] ?? (soughtIds.has(id) ? null : undefined) };
      }),
    [taken, urls, soughtIds],
  );
  const onShowScreenshot = (index: number) =>
    void load(taken.slice(Math.max(0, index - 1), index + 2).map(({ message }) => message));
  // `onShowScreenshot` loads the neighbours too: index 4 asks for 3, 4 and 5. At index 0 the lower
  // bound stays 0, as slice would count -1 from the end.
  return { screenshots, onShowScreenshot };
}
