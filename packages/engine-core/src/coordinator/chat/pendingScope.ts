// The scope that waits for the user's approval, with what the user changed on its card.
import type { ChatMessage } from '@zorvanta/shared-types';
import type { ScopeCheckpointData, ScopeMessageArgs } from '../../contracts/checkpoints.ts';
import type { LeadAgent } from '../lead.ts';
import { areaLabelKey } from '../project/areaNames.ts';
import { cardsOf } from './cards.ts';
import { childOf } from './childNumbers.ts';

/** A scope is pending only until its fan-out starts, also after a restart: then a child was sent out behind its card. */
export function restorePendingScope({ turn, chat }: LeadAgent): void {
  const { card, index } = latestScope(turn.messages);
  const later = turn.messages.slice(index + 1);
  const isTested = later.some(childOf) || cardsOf(later, 'findings').length > 0;
  if (card) chat.scopeCheckpointPresented = true;
  chat.pendingScope = card && !isTested ? withAdjustments(card) : undefined;
}

/** Takes over what the user changed on the stored card. The names of the areas that stay, or nothing. */
export function applyPersistedScopeAdjustments({ turn, chat }: LeadAgent): string | undefined {
  const { card } = latestScope(turn.messages);
  if (!card?.adjustedPlans?.length || !chat.pendingScope) return undefined;
  chat.pendingScope = withAdjustments(card);
  return (
    card.adjustedPlans
      .map(({ area }) => area)
      .filter(Boolean)
      .join(', ') || undefined
  );
}

interface LatestScope {
  card?: ScopeMessageArgs;
  /** Of the message behind which its test begins. */
  index: number;
}

/** A later plan card stands for the scope, or is one by itself. */
export function latestScope(messages: readonly ChatMessage[]): LatestScope {
  const placeOf = (card: unknown) => messages.findLastIndex(({ actionArgs }) => actionArgs === card);
  const card = cardsOf(messages, 'scope').at(-1);
  const index = card ? placeOf(card) : -1;
  const plan = cardsOf(messages.slice(index + 1), 'plan').at(-1);
  if (!plan) return { card, index };
  const { title, adjustedPlans } = plan;
  const data = { areas: [], needs: [], ...card?.data, initial_plans: plan.data.plans };
  return { card: { type: 'scope', title, data, adjustedPlans }, index: placeOf(plan) };
}

/** A copy: what the turn narrows down must not change the card. */
function withAdjustments({ data, adjustedPlans }: ScopeMessageArgs): ScopeCheckpointData {
  const scope = structuredClone(data);
  if (!adjustedPlans?.length) return scope;
  const kept = new Set(adjustedPlans.map(({ area }) => areaLabelKey(area)));
  return {
    ...scope,
    initial_plans: structuredClone(adjustedPlans),
    areas: scope.areas.filter(({ name }) => kept.has(areaLabelKey(name))),
  };
}
