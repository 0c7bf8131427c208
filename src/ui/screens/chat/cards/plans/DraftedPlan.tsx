/*
 * Shows the closing words of an agent, if there are any, and below them the plan drafted from its
 * work, which the user can save, dismiss or bring back. The user's decision lives in the arguments
 * of the message and not in component state, so each handler rewrites those and the card is drawn
 * from them. A saved id is also looked up among the project's plans, which tells a plan that still
 * exists from one deleted since.
 */
import type { DraftTestCase } from '@zorvanta/engine-core';
import { appStore, decide, hostFailureText, showToast, trackEvent } from '@zorvanta/platform';
import type { PlanStep } from '@zorvanta/shared-types';
import { useMemo } from 'react';
import { TestPlanCard } from '../../../../parts/plan/TestPlanCard.tsx';
import { AnswerView } from '../../../../parts/transcript/AnswerView.tsx';
import { useCardChat } from '../../../../parts/transcript/cardChat.ts';
import type { CardProps } from '../../../../parts/transcript/transcriptContext.ts';
import { stepsOf } from '../findings/cardData.ts';
import { savePlan, useSavedPlans } from '../findings/savedPlans.ts';
import { useUndoSave } from '../useUndoSave.tsx';

/** Arguments of a report that ends with a plan. */
interface DraftArgs {
  draftTestCase: DraftTestCase;

  // Decided by the user:
  savedTestPlanId?: string;
  /**
   * Becomes `false`, not absent, when a dismissal is taken back.
   */
  testPlanDismissed?: boolean;
}

/** What an agent says at the end of its work, and the plan that it made of it. */
export function DraftedPlan({ message, isLatest }: CardProps) {
  const { draftTestCase, savedTestPlanId, testPlanDismissed } = message.actionArgs as unknown as DraftArgs;
  const { title = 'Untitled' } = draftTestCase;
  // Keeps the same array between renders for as long as the draft is the same object.
  const steps = useMemo(() => stepsOf<PlanStep>(draftTestCase.steps), [draftTestCase]);
  const chat = useCardChat();
  const plan = useSavedPlans(chat.projectId)(savedTestPlanId);
  // Undoing a save takes the id out of the arguments, which makes the plan count as never saved.
  const { undoSave, question } = useUndoSave<DraftArgs>(message, ({ savedTestPlanId: _, ...args }) => args);

  const save = async (labels: string[]) => {
    try {
      // When the id cannot be noted on the message, `savePlan` tries to delete the new plan and
      // throws, so only the toast is left to do here.
      await savePlan<DraftArgs>(chat, message, { title, steps, labels }, (args, planId) => ({
        ...args,
        savedTestPlanId: planId,
      }));
    } catch (error) {
      showToast(appStore, `Couldn't save test plan: ${hostFailureText(error)}`, { kind: 'error' });
    }
  };
  // Works both ways: the undo of the card calls it with `false` when the plan had been dismissed.
  const dismiss = async (isDismissed: boolean) => {
    try {
      await decide<DraftArgs>(message, args => ({ ...args, testPlanDismissed: isDismissed }));
    } catch (error) {
      // Returns early, so a dismissal that was not stored is not tracked either.
      return showToast(appStore, `Nothing was changed: ${hostFailureText(error)}`, { kind: 'error' });
    }
    if (isDismissed) {
      trackEvent('test_plan_dismissed', chat.sessionId, {
        step_count: steps.length,
        source: 'coordinator_draft',
      });
    }
  };
  return (
    <>
      {message.text && <AnswerView block={{ kind: 'answer', message }} />}
      <TestPlanCard
        title={title}
        steps={steps}
        projectId={chat.projectId}
        place={`${message.id}/steps`}
        savedPlanId={plan === 'saved' ? savedTestPlanId : undefined}
        isGone={plan === 'gone'}
        isDismissed={testPlanDismissed}
        isNext={isLatest}
        onSave={save}
        onDismiss={() => void dismiss(true)}
        onUndo={() => void (testPlanDismissed ? dismiss(false) : undoSave(savedTestPlanId!))}
      />
      {question}
    </>
  );
}
