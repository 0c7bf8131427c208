/*
 * Looks up the plan that the message's action arguments name among the project's plans, and hands
 * its steps to ProposalCard through RunPageContext. useProposals works on the same id and steps,
 * and the question it returns is drawn below the card. While no plan is found the card still
 * renders, with no steps and without decideProposal in the context.
 */
import { useMemo } from 'react';
import { usePlans } from '../../../../parts/plan/usePlans.ts';
import { ProposalCard } from '../../../../parts/run/ProposalCard.tsx';
import { type RunPage, RunPageContext } from '../../../../parts/run/runContext.ts';
import { useProposals } from '../../../../parts/run/useProposals.tsx';
import { useCardChat } from '../../../../parts/transcript/cardChat.ts';
import type { CardProps } from '../../../../parts/transcript/transcriptContext.ts';

/**
 * One shared array, because a fresh [] on each render would count as new steps and rebuild the
 * memoized context value.
 */
const NO_STEPS: never[] = [];
const stepResultsOf = () => undefined;

/** A change to a saved plan that nobody has asked for in this chat, for the user to apply or not. */
export function PlanProposal(props: CardProps) {
  const { projectId } = useCardChat();
  const { testPlanId = '' } = (props.message.actionArgs ?? {}) as { testPlanId?: string };
  const plan = usePlans(projectId).plans?.find(({ id }) => id === testPlanId);
  const steps = plan?.steps ?? NO_STEPS;
  const { decideProposal, question } = useProposals({ id: testPlanId, steps });
  const isKnown = plan !== undefined;
  const page = useMemo<RunPage>(
    () => ({ steps, stepResultsOf, ...(isKnown && { decideProposal }) }),
    [steps, isKnown, decideProposal],
  );
  return (
    <RunPageContext value={page}>
      <ProposalCard {...props} />
      {question}
    </RunPageContext>
  );
}
