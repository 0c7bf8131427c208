import { textOf } from '@zorvanta/engine-core';
import { addRemoteRecording, usePlatform } from '@zorvanta/platform';
import type { ChatMessage, TestPlanV2Run } from '@zorvanta/shared-types';
import { useEffect } from 'react';

/** A run is recorded under the message that began it. */
export const runVideosOf = (planTitle: string) => ({
  idOf: ({ role, id }: ChatMessage) => (role === 'user' ? id : undefined),
  labelOf: () => planTitle || 'Run Recording',
});

/**
 * Runs on other machines bring the address of their recording along. It shows like any other. One whose messages are not
 * known has no place for it, and gets a function that opens it in the user's browser.
 */
export function useRemoteRecording(
  run: TestPlanV2Run | null,
  sessionId: string,
  messageId: string | undefined,
): (() => void) | undefined {
  const { openExternal } = usePlatform().service.app;
  const url = run?.videoUrl;
  useEffect(() => {
    if (!run?.videoUrl || !messageId) return;
    addRemoteRecording(sessionId, messageId, { url: run.videoUrl, markers: markersOf(run) });
  }, [run, sessionId, messageId]);
  return url ? () => openExternal(url) : undefined;
}

const markersOf = ({ createdAt, messages = [] }: TestPlanV2Run) =>
  messages.flatMap(({ role, actionName, actionArgs, hasScreenshot, screenshotUrl, timestamp }) =>
    role === 'system' && actionName && (hasScreenshot || screenshotUrl)
      ? [{ timestamp: timestamp - createdAt, actionName, label: textOf(actionArgs?.stepText) || actionName }]
      : [],
  );
