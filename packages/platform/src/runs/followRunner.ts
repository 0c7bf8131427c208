import type { AgentSessionEvents, PlanRunner } from '@zorvanta/engine-core';
import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { type ActivityNews, chatActivityOf, nextActivity } from '../chats/turns/chatActivity.ts';
import { recordAgent } from '../media/turnRecorder.ts';
import { appStore } from '../state/appStore.ts';
import { atomPerKey } from '../state/atomPerKey.ts';
import { type WindowRun, windowRunOf } from './whatRuns.ts';

/** What the agents of plans have said since the window was opened. All of it is stored as well. */
export const liveMessagesOf = atomPerKey((_sessionId: string) => atom<readonly ChatMessage[]>([]));

/** In place of its earlier version, if there is one. */
export function showLiveMessage(sessionId: string, message: ChatMessage): void {
  appStore.set(liveMessagesOf(sessionId), messages => [
    ...messages.filter(({ id }) => id !== message.id),
    message,
  ]);
}

/**
 * Keeps account of what a plan's agent does, whichever page is on the screen, for as long as the agent lives. Whoever
 * makes one for a plan calls this before its first turn.
 */
export function followRunner({ id: sessionId, testPlanId }: ChatSession, runner: PlanRunner): void {
  recordAgent(sessionId, runner);
  const hear = <Name extends keyof AgentSessionEvents>(
    type: Name,
    listener: (event: AgentSessionEvents[Name]) => void,
  ) =>
    runner.on(type, event => {
      if (event.sessionId === sessionId) listener(event);
    });
  const updateActivity = (news: ActivityNews) =>
    appStore.set(chatActivityOf(sessionId), activity => nextActivity(activity, news));
  /** A late word of an earlier run says nothing of the one that has taken its place. */
  const note = (facts: Partial<WindowRun>) => {
    if (!testPlanId) return;
    appStore.set(windowRunOf(testPlanId), run => (run?.sessionId === sessionId ? { ...run, ...facts } : run));
  };

  hear('session:status-changed', event => updateActivity({ type: 'session:status-changed', event }));
  hear('message:added', event => {
    updateActivity({ type: 'message:added', event });
    // Only agents read the outlines of pages, and they are most of a long chat.
    const { a11ySnapshotText: _, ...message } = event.message;
    showLiveMessage(sessionId, message);
  });
  hear('action:progress', event => {
    updateActivity({ type: 'action:progress', event });
    const { planStepIndex } = event.action;
    if (planStepIndex !== undefined) note({ currentStep: planStepIndex });
  });
  hear('run:started', ({ runId }) => note({ runId }));
  hear('session:error', ({ error }) => note({ failure: error }));
  hear('auth:required', () => note({ failure: 'Sign in to run this plan.' }));
}
