// The project's saved plans, as the model reads and changes them.
import {
  type ChatSession,
  checkIn,
  fileNamesOf,
  type PlanStep,
  type TestPlanRecord,
  textWithInput,
  toldStep,
  withText,
} from '@zorvanta/shared-types';
import type { z } from 'zod';
import { withNamedFiles } from '../../plans/planFileAssets.ts';
import { textArgument } from '../../runtime/toolAnswer.ts';
import type { saved_step_schema } from '../../tools/planStepSchemas.ts';
import type { LeadAgent } from '../lead.ts';

/** As people choose them: "run the smoke tests" may mean a label. */
export async function listPlans(
  { testPlanV2Repo: repo }: Pick<LeadAgent['baseDeps'], 'testPlanV2Repo'>,
  projectId: string,
): Promise<LabelledPlan[]> {
  const [plans = [], labels = []] = await Promise.all([
    repo?.list?.(projectId),
    repo?.listLabels?.(projectId).catch(() => []),
  ]);
  return plans.map(({ id, title, steps, labels: own = [] }) => ({
    ...{ id, title, stepCount: steps?.length ?? 0 },
    labels: labels.flatMap(label => (own.includes(label.id) ? label.name : [])),
  }));
}

export interface LabelledPlan {
  id: string;
  title: string;
  stepCount: number;
  labels: string[];
}

/** The model changes a plan by what it has read of it. */
export function showPlan({ chat }: LeadAgent, plan: TestPlanRecord) {
  const { id, title, authMode, steps } = plan;
  chat.readPlans.set(id, wordsOfPlan(plan));
  return { id, title, authMode, steps: steps.map(toldStep) };
}

/** What people write of a plan. Runs add to the rest. */
export const wordsOfPlan = ({ title, steps }: TestPlanRecord): string =>
  JSON.stringify([title, wordsOfSteps(steps)]);

export const wordsOfSteps = (steps: readonly PlanStep[]): string =>
  JSON.stringify(
    steps.map(({ criteria = [], ...step }) => [
      step.type,
      textWithInput(step),
      ...fileNamesOf(step),
      ...criteria.map(({ check, expectedValue }) => [check, expectedValue]),
    ]),
  );

export const planNotFound = (id: unknown): string =>
  `Test plan not found: ${textArgument(id) || '(no id)'}. \`list_test_plans\` shows all.`;

/** Models mix up ids, also with those of other projects. */
export async function findPlan(
  { baseDeps: { testPlanV2Repo } }: LeadAgent,
  { projectId }: Pick<ChatSession, 'projectId'>,
  id: string,
): Promise<TestPlanRecord | undefined> {
  const plan = testPlanV2Repo?.get
    ? await testPlanV2Repo.get(id)
    : (await testPlanV2Repo?.list?.(projectId))?.find(each => each.id === id);
  return plan?.projectId === projectId ? plan : undefined;
}

export function toPlanStep(step: z.infer<typeof saved_step_schema>): PlanStep {
  // "Verify the total" is none of the things that are to be done.
  const isCheck = step.criteria?.length || checkIn(step.text) !== step.text.trim();
  return withNamedFiles({ ...withText(step), type: step.type ?? (isCheck ? 'verify' : 'action') });
}
