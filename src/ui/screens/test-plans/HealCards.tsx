import {
  acceptHealProposal,
  appStore,
  type HealProposalItem,
  healProposalsOf,
  hostFailureText,
  showToast,
} from '@zorvanta/platform';
import type { TestPlanV2StepResult } from '@zorvanta/shared-types';
import { useState } from 'react';
import { HealCard, type HealDecision } from '../../parts/plan/HealCard.tsx';

interface HealCardsProps {
  planId: string;
  stepResults?: readonly TestPlanV2StepResult[];
}

/** Values that look different since the last run and mean the same. What is declined comes back with the page. */
export function HealCards({ planId, stepResults }: HealCardsProps) {
  const [decisions, setDecisions] = useState<Readonly<Record<string, HealDecision>>>({});
  const decide = async (item: HealProposalItem, decision: HealDecision) => {
    try {
      if (decision === 'accepted') await acceptHealProposal(planId, item);
      setDecisions(known => ({ ...known, [keyOf(item)]: decision }));
    } catch (error) {
      showToast(appStore, `The value was not updated: ${hostFailureText(error)}`, { kind: 'error' });
    }
  };
  return healProposalsOf(stepResults).map(item => (
    <HealCard key={keyOf(item)} item={item} decision={decisions[keyOf(item)]} onDecide={decide} />
  ));
}

const keyOf = ({ stepIndex, check }: HealProposalItem): string => `${stepIndex}::${check}`;
