// Saved plans in the window, with agents that play recorded runs.
import { appStore, createTestPlanAction, getPlatform } from '@zorvanta/platform';
import type { PlanStep } from '@zorvanta/shared-types';
import { page } from 'vitest/browser';
import { installReplayAgents } from '../../../../tests/stand/replay/replayAgent.ts';
import { installReplayRunners } from '../../../../tests/stand/replay/replayRunner.ts';
import { routePaths } from '../../routePaths.ts';
import { openWindow, projectId, startStage } from '../stage.fixture.tsx';

/**
 * With a string the whole name has to match, capitals included, so "Run" does not find "Re-run
 * test plan". A pattern is matched as it is, and exact has no effect on it.
 */
export const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });

export async function startPlansStage(): Promise<void> {
  await startStage();
  installReplayAgents({ stepMs: 10 });
  installReplayRunners({ stepMs: 40 });
}

export async function savePlan(title: string, steps: PlanStep[], labels?: string[]): Promise<string> {
  return (await appStore.set(createTestPlanAction, { projectId, title, steps, labels })).id;
}

/**
 * Saves a plan and opens its page. The returned stored() asks the repository anew at each call, so
 * a test sees what has really been saved, and null once the plan is deleted.
 */
export async function openPlan(title: string, steps: PlanStep[]) {
  const id = await savePlan(title, steps);
  const path = routePaths.testPlan(projectId, id);
  const router = await openWindow(path);
  return { id, router, path, stored: () => getPlatform().data.testPlans.get(id) };
}
