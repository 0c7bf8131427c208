import type { LayoutPreset, PlanStep } from '@zorvanta/shared-types';
import type { FindingsCheckpointData } from '../../contracts/checkpoints.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import type { DraftTestCase } from '../../contracts/explorer.ts';
import { cardsOf } from '../chat/cards.ts';
import { SMOKE_PREFIX } from '../project/areaNames.ts';
import { decisiveTry } from '../sending/child/testedAreas.ts';
import { SIGNING_IN } from '../sending/order.ts';
import type { CoordinatorTurn } from '../turn.ts';

/** Of this turn's agents, or else of the latest findings card: what the model goes by when it writes a plan. */
export function draftedSteps({ childStates, messages }: CoordinatorTurn): PlanStep[] {
  const drafts = [...childDraftTestCases(childStates.values()).values()].flatMap(({ steps }) => steps);
  return drafts.length > 0
    ? drafts
    : collectPriorDraftSteps(cardsOf(messages, 'findings').at(-1)?.data.tested_areas);
}

export const collectPriorDraftSteps = (areas: FindingsCheckpointData['tested_areas'] = []): PlanStep[] =>
  areas.flatMap(({ draft_steps = [] }) => draft_steps);

/** The size in which an agent went the way that these steps tell. The address alone, with which all begin, is no way. */
export function layoutOfDraft(
  { childStates, messages }: CoordinatorTurn,
  steps: readonly PlanStep[],
): LayoutPreset | undefined {
  const sharedWith = (draft: readonly PlanStep[] = []) => countShared(steps, draft);
  const [closest] = [
    ...cardsOf(messages, 'findings')
      .flatMap(({ data }) => data.tested_areas ?? [])
      .map(({ draft_steps, layout }) => ({ layout, shared: sharedWith(draft_steps) })),
    ...[...childStates.values()].map(({ result, intent }) => ({
      layout: intent?.area.layout,
      shared: sharedWith(result?.draftTestCase?.steps),
    })),
  ]
    // Of equals the latest.
    .toReversed()
    .toSorted((one, other) => other.shared - one.shared);
  return closest && closest.shared > 1 ? closest.layout : undefined;
}

/**
 * A plan that the model has put together from several drafts holds each of them. The way to where they begin tells none from
 * the `others`.
 */
export function holdsDraft(
  steps: readonly PlanStep[],
  draft: readonly PlanStep[] = [],
  others: readonly PlanStep[] = [],
): boolean {
  const known = new Set(others.map(({ text }) => text));
  const own = draft.filter(({ text }) => !known.has(text));
  const telling = own.length > 0 ? own : draft;
  return countShared(steps, telling) > telling.length / 2;
}

function countShared(steps: readonly PlanStep[], draft: readonly PlanStep[]): number {
  const texts = new Set(steps.map(({ text }) => text));
  return draft.filter(({ text }) => texts.has(text)).length;
}

/** Of several tries at an area the one that counts: who is sent there again and fails has a plan of its first steps only. */
export function childDraftTestCases(children: Iterable<ChildState>): Map<string, DraftTestCase> {
  // The plans of the others hold its way, too.
  const drafted = [...children].filter(({ label, result }) => result?.draftTestCase && label !== SIGNING_IN);
  const byLabel = Map.groupBy(drafted, ({ label, intent }) =>
    intent?.area.isDiscovery ? SMOKE_PREFIX + label : label,
  );
  return new Map(
    [...byLabel].map(([label, tries]) => [label, decisiveTry(tries).result!.draftTestCase!] as const),
  );
}
