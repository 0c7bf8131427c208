/*
 * Pairs the screenshots held in one atom with a callback that starts loading more of them through
 * another, for one project.
 */
import { loadMessageScreenshotsAction, messageScreenshotUrlsAtom } from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { useAtomValue, useSetAtom } from 'jotai';
import { useCallback } from 'react';
import type { Pictures } from './transcriptContext.ts';

/** For a transcript whose pictures load where the user looks. */
export function useMessageScreenshots(projectId: string): Pictures {
  const screenshots = useAtomValue(messageScreenshotUrlsAtom);
  const load = useSetAtom(loadMessageScreenshotsAction);
  // Stays the same function until the project changes, so effects that depend on it do not rerun.
  const onScreenshotsNeeded = useCallback(
    (steps: ChatMessage[]) => load({ messages: steps, projectId }),
    [load, projectId],
  );
  return { screenshots, onScreenshotsNeeded };
}
