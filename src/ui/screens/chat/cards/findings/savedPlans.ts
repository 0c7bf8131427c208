import type { TestedArea } from '@zorvanta/engine-core';
import {
  appStore,
  createTestPlanAction,
  decide,
  deleteTestPlan,
  getPlatform,
  testPlansAtom,
  trackEvent,
  uniqueChatTitle,
} from '@zorvanta/platform';
import { type ChatMessage, screenOf } from '@zorvanta/shared-types';
import { usePlans } from '../../../../parts/plan/usePlans.ts';
import type { CardChat } from '../../../../parts/transcript/cardChat.ts';

/** "gone": it was saved, and deleted since. */
export type SavedPlan = 'saved' | 'gone' | undefined;

/** Tells what has become of plans that were saved from a card. */
export function useSavedPlans(projectId: string): (planId: string | undefined) => SavedPlan {
  const { plans } = usePlans(projectId);
  return planId => {
    if (!planId) return undefined;
    return !plans || plans.some(({ id }) => id === planId) ? 'saved' : 'gone';
  };
}

interface DraftPlan {
  title: string;
  steps: NonNullable<TestedArea['draft_steps']>;
  labels?: string[];
  /** What a menu is on a phone may be a row of links elsewhere, so the plan runs in the size that it was made in. */
  layout?: TestedArea['layout'];
}

/** Saves a plan from a card, and lets `mark` note its id on the card's message. All of it or nothing. */
export async function savePlan<Args extends object>(
  chat: CardChat,
  message: ChatMessage,
  { title, steps, labels, layout }: DraftPlan,
  mark: (args: Args, planId: string) => Args,
): Promise<void> {
  const { projectId, sessionId } = chat;
  // Two explorations tend to call their plans the same, and nobody could tell them apart in a list.
  const taken = (appStore.get(testPlansAtom)[projectId] ?? []).map(plan => plan.title);
  const config = chat.readSession()?.config;
  const { id } = await appStore.set(createTestPlanAction, {
    projectId,
    title: uniqueChatTitle(title, taken),
    steps: steps.map(({ area: _, ...step }) => step),
    labels,
    sourceSessionId: sessionId,
    config: layout ? { ...config, ...screenOf(layout) } : config,
  });
  try {
    await decide<Args>(message, args => mark(args, id));
  } catch (error) {
    // Whoever tries again would have it twice.
    await appStore.set(deleteTestPlan, { projectId, testPlanId: id }).catch(() => {});
    throw error;
  }
  trackEvent('test_plan_saved', sessionId, {
    test_plan_id: id,
    step_count: steps.length,
    source: 'coordinator_draft',
  });
}

/** Somebody has worked with the plan since it was saved, so it is not to be deleted without a question. */
export async function isPlanInUse(planId: string): Promise<boolean> {
  const { testPlans, testPlanRuns } = getPlatform().data;
  const [plan, runs] = await Promise.all([testPlans.get(planId), testPlanRuns.list({ testPlanId: planId })]);
  return runs.length > 0 || (plan !== null && plan.updatedAt > plan.createdAt);
}
