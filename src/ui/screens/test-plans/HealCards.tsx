/*
 * Offers a card for each changed value found in the step results, and records what the user
 * decides on it. Accepting writes to the plan first, while declining is kept only in this
 * component's state.
 */
import {
  acceptHealProposal,
  appStore,
  type HealProposalItem,
  healProposalsOf,
  hostFailureText,
  isHealOpen,
  showToast,
} from '@zorvanta/platform';
import type { TestPlanRecord, TestPlanV2StepResult } from '@zorvanta/shared-types';
import { useState } from 'react';
import { HealCard, type HealDecision } from '../../parts/plan/HealCard.tsx';

interface HealCardsProps {
  plan: TestPlanRecord;
  stepResults?: readonly TestPlanV2StepResult[];
}

/** Values that look different since the last run and mean the same. What is declined comes back with the page. */
export function HealCards({ plan, stepResults }: HealCardsProps) {
  const [decisions, setDecisions] = useState<Readonly<Record<string, HealDecision>>>({});
  const decide = async (item: HealProposalItem, decision: HealDecision) => {
    try {
      if (decision === 'accepted') await acceptHealProposal(plan.id, item);
      // Reached only when accepting did not throw, so after a failure the card stays undecided.
      setDecisions(known => ({ ...known, [keyOf(item)]: decision }));
    } catch (error) {
      showToast(appStore, `The value was not updated: ${hostFailureText(error)}`, { kind: 'error' });
    }
  };
  // A decided item stays in the list even when it is no longer open, so that its card can show the
  // decision.
  return healProposalsOf(stepResults)
    .filter(item => decisions[keyOf(item)] || isHealOpen(plan, item))
    .map(item => (
      <HealCard key={keyOf(item)} item={item} decision={decisions[keyOf(item)]} onDecide={decide} />
    ));
}

const keyOf = ({ stepIndex, check }: HealProposalItem): string => `${stepIndex}::${check}`;
