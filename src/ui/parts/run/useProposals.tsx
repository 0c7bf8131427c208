/*
 * Carries out what the user decides on a message that proposes changes to a plan's steps. Applying
 * and undoing edit the stored plan and then write the new state into the message's actionArgs
 * through `note`; cancelling touches only the message. The two are tied by `originalSteps`, kept
 * in the message so that a later undo can put them back. The caller has to render `question`, or
 * an undo that asks first waits for an answer that cannot come.
 */
import {
  appStore,
  changeTestPlanAction,
  decide,
  hostFailureText,
  postPlanEdited,
  showLiveMessage,
  showToast,
} from '@zorvanta/platform';
import type { ChatMessage, TestPlanRecord } from '@zorvanta/shared-types';
import { type ReactNode, useCallback, useState } from 'react';
import { QuestionDialog } from '../../kit/QuestionDialog.tsx';
import {
  applyStepProposals,
  hasChangedSince,
  isAppliedUnnoted,
  type StepChangeProposal,
} from '../plan/proposals.ts';
import type { ProposalDecision } from './runContext.ts';

const GONE = 'The plan has changed, and a step that was meant is no longer there. Ask for the change anew.';

/** What the user decides on proposed changes. `question` is what they are asked before something is lost. */
export function useProposals({ id, steps }: Pick<TestPlanRecord, 'id' | 'steps'>): {
  decideProposal: (message: ChatMessage, decision: ProposalDecision) => Promise<void>;
  question: ReactNode;
} {
  const [answer, setAnswer] = useState<(isSure: boolean) => void>();
  const decideProposal = useCallback(
    async (message: ChatMessage, decision: ProposalDecision) => {
      // React calls a function that is handed to a state setter, so the resolver is wrapped in
      // another one. Passed bare, it would be run as an updater and settle the promise before
      // anybody was asked.
      const ask = () => new Promise<boolean>(resolve => setAnswer(() => resolve));
      const proposal = (message.actionArgs ?? {}) as StepChangeProposal;
      // An undo of a proposal that was not applied takes the last branch: it writes `cancelled:
      // false` and leaves the plan alone.
      const isTakenBack = decision === 'undo' && proposal.applied;
      try {
        if (decision === 'apply') {
          // Noted before the plan is touched: if the work breaks off between the edit and the
          // second note, the message still holds the steps to go back to. Where the change is in
          // the plan already, `steps` are the changed ones and would overwrite the originals.
          if (!isAppliedUnnoted(steps, proposal)) await note(message, { originalSteps: steps });
          const originalSteps = await apply(id, proposal);
          await note(message, { applied: true, cancelled: false, originalSteps });
        } else if (isTakenBack) {
          if (hasChangedSince(steps, proposal) && !(await ask())) return;
          await restore(id, proposal);
          await note(message, { applied: false, originalSteps: undefined });
        } else {
          await note(message, { cancelled: decision === 'cancel' });
        }
      } catch (error) {
        const what = isTakenBack ? "Couldn't undo the change" : "Couldn't apply the proposed change";
        showToast(appStore, `${what}: ${hostFailureText(error)}`, { kind: 'error' });
      }
    },
    [id, steps],
  );

  const question = answer && (
    <QuestionDialog
      title="Undo the change?"
      text="The plan has been changed since. Undo brings its steps back as they were before the proposal, and the later changes are lost."
      accept="Undo"
      isDangerous
      onAnswer={isSure => {
        answer(isSure);
        setAnswer(undefined);
      }}
    />
  );
  return { decideProposal, question };
}

/** Gives the steps as they were before. */
async function apply(testPlanId: string, proposal: StepChangeProposal): Promise<TestPlanRecord['steps']> {
  let before: TestPlanRecord['steps'] = [];
  let isGone = false;
  const edit = (stored: TestPlanRecord): TestPlanRecord => {
    // A repeat after an attempt that broke off: the change is not made twice, and the originals
    // come from the proposal, as the stored steps are no longer the old ones.
    if (isAppliedUnnoted(stored.steps, proposal)) {
      before = proposal.originalSteps!;
      return stored;
    }
    const steps = applyStepProposals(stored.steps, proposal);
    before = stored.steps;
    // `edit` has to return a plan, so it hands back the stored one unchanged and leaves the error
    // to be thrown after the action.
    isGone = !steps;
    return steps ? { ...stored, steps } : stored;
  };
  const changed = await appStore.set(changeTestPlanAction, { testPlanId, edit });
  if (!changed || isGone) throw new Error(GONE);
  return before;
}

async function restore(testPlanId: string, { originalSteps }: StepChangeProposal): Promise<void> {
  if (!originalSteps) throw new Error('Nobody knows any more how the plan was before.');
  // Replaces the whole list of steps, later edits included, and keeps the plan's other fields as
  // stored.
  const edit = (stored: TestPlanRecord): TestPlanRecord => ({ ...stored, steps: originalSteps });
  const changed = await appStore.set(changeTestPlanAction, { testPlanId, edit });
  if (!changed) throw new Error('This test plan has been deleted.');
  postPlanEdited(changed);
}

/** The plan counts: a card that could not be written down still shows what was decided. */
async function note(message: ChatMessage, decided: Partial<StepChangeProposal>): Promise<void> {
  // The error ends here. Passed on, it would make `decideProposal` report a change as failed that
  // the plan already has.
  try {
    await decide<StepChangeProposal>(message, args => ({ ...args, ...decided }));
  } catch (error) {
    console.error('[test plan] A decision was not stored:', error);
    showLiveMessage(message.sessionId, { ...message, actionArgs: { ...message.actionArgs, ...decided } });
  }
}
