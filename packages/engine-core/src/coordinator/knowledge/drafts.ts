import type { PlanStep } from '@zorvanta/shared-types';
import type { FindingsCheckpointData } from '../../contracts/checkpoints.ts';
import { cardsOf } from '../results/storedCards.ts';
import type { CoordinatorTurn } from '../turn.ts';

/** Of this turn's agents, or else of the latest findings card: what the model goes by when it writes a plan. */
export function draftedSteps({ childDraftTestCases, messages }: CoordinatorTurn): PlanStep[] {
  const drafts = [...childDraftTestCases.values()].flatMap(({ steps }) => steps);
  return drafts.length > 0
    ? drafts
    : collectPriorDraftSteps(cardsOf(messages, 'findings').at(-1)?.data.tested_areas);
}

export const collectPriorDraftSteps = (areas: FindingsCheckpointData['tested_areas'] = []): PlanStep[] =>
  areas.flatMap(({ draft_steps = [] }) => draft_steps);
