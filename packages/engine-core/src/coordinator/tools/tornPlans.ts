// A model that is asked to change one step of a plan may write no more than that one, and the rest would be gone.
import type { PlanStep } from '@zorvanta/shared-types';
import type { FindingsMessageArgs } from '../../contracts/checkpoints.ts';
import { lostChecks } from '../../plans/lostChecks.ts';
import { droppedSteps, faultInFiles, keepStoredFields } from '../../plans/revisedSteps.ts';
import { cardsOf } from '../chat/cards.ts';
import type { FindingsClaims } from '../findings/claims.ts';
import { childDraftTestCases, holdsDraft } from '../findings/drafts.ts';
import type { LeadAgent } from '../lead.ts';
import { matchesOfArea } from '../project/areaNames.ts';
import { hasAskedToDrop, unaskedChecks } from './userDecisions.ts';

/** Why the plan may not read so. */
export async function refuseDroppedSteps(
  runtime: LeadAgent,
  wanted: readonly PlanStep[],
  before: readonly PlanStep[],
): Promise<string | undefined> {
  const dropped = droppedSteps(wanted, before);
  const isWanted = dropped.length === 0 || (await hasAskedToDrop(runtime, before, dropped));
  return isWanted ? undefined : tellLost(dropped.map(({ text }) => text));
}

/** The same for plans on a card, which nobody has saved yet. */
export async function refuseTornDrafts(
  runtime: LeadAgent,
  { areas }: FindingsClaims,
): Promise<string | undefined> {
  const known: FindingsMessageArgs['data']['tested_areas'] =
    cardsOf(runtime.turn.messages, 'findings').at(-1)?.data.tested_areas ?? [];
  const drafts = [...childDraftTestCases(runtime.turn.childStates.values()).values()];
  // Who has tested it again may have gone a shorter way.
  const isDraftedAnew = (wanted: readonly PlanStep[]) =>
    drafts.some(
      ({ steps }) =>
        holdsDraft(wanted, steps) && lostChecks(steps, keepStoredFields(wanted, steps)).length === 0,
    );
  for (const { name, draft_steps = [] } of areas) {
    const [{ draft_steps: before = [] } = {}] = matchesOfArea(known, name, area => area.name);
    if (draft_steps.length === 0 || isDraftedAnew(draft_steps)) continue;
    const kept = keepStoredFields(draft_steps, before);
    const refusal =
      (await refuseDroppedSteps(runtime, draft_steps, before)) ?? faultInFiles(draft_steps, before, kept);
    if (refusal) return refusal;
    const lost = lostChecks(before, kept);
    const unasked = await unaskedChecks(runtime, before, lost);
    if (unasked.length > 0) return tellLost(unasked.map(({ check }) => check));
  }
  return undefined;
}

const tellLost = (texts: readonly string[]): string =>
  `Nothing was changed, because the plan would lose what the user has not asked to remove: ${texts.map(text => `"${text}"`).join(', ')}. Send all steps with their checks, also those that stay the same. If these have to go, ask the user first, with ask_user and in these very words.`;
