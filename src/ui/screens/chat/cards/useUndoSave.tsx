import { appStore, decide, getPlatform, showToast } from '@zorvanta/platform';
import type { ChatMessage, TestPlanRecord } from '@zorvanta/shared-types';
import { type ReactNode, useState } from 'react';
import { DeletePlan, deletePlan } from '../../../parts/plan/DeletePlan.tsx';
import { isPlanInUse } from './findings/savedPlans.ts';

interface UndoSave {
  undoSave: (planId: string) => Promise<void>;
  /** To be drawn with the card. */
  question: ReactNode;
}

/** Deletes a plan that was saved from a card; one that somebody has worked with since only after a question. */
export function useUndoSave<Args extends object>(
  message: ChatMessage,
  unmark: (args: Args) => Args,
): UndoSave {
  const [toDelete, setToDelete] = useState<TestPlanRecord>();
  const forget = () => decide<Args>(message, unmark);
  const undoSave = async (planId: string) => {
    try {
      const plan = await getPlatform().data.testPlans.get(planId);
      if (plan && (await isPlanInUse(planId))) return setToDelete(plan);
      if (!plan || (await deletePlan(plan))) await forget();
    } catch {
      showToast(appStore, 'Could not delete test plan. Please try again.', { kind: 'error' });
    }
  };
  return {
    undoSave,
    question: toDelete && (
      <DeletePlan
        plan={toDelete}
        onClose={() => setToDelete(undefined)}
        // A card whose plan is gone offers to save it again in any case.
        onDeleted={() => void forget().catch(() => {})}
      />
    ),
  };
}
