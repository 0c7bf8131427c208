import type { PlanItem } from '../../contracts/checkpoints.ts';
import type { DiscoveredArea } from '../../contracts/explorer.ts';
import { cardsOf, lastFindingsAt } from '../chat/cards.ts';
import type { LeadAgent } from '../lead.ts';
import { matchesOfArea } from '../project/areaNames.ts';
import { comparableUrl } from '../project/webAddresses.ts';

/**
 * What agents have found in the whole app, and no area of its scope goes by that name or begins there. It may have been tested
 * with another one, or the user does not want it.
 */
export function forgottenPages(runtime: LeadAgent): DiscoveredArea[] {
  const { turn } = runtime;
  const plans = approvedPlans(runtime);
  if (hasPickedAreas(runtime)) return [];
  const pages = new Set(plans.map(({ url }) => comparableUrl(url)));
  const found = [...turn.childStates.values()].flatMap(({ result }) => result?.discoveredAreas ?? []);
  return found.filter(
    ({ name, url, interactive }) =>
      // Whoever has opened a page without controls has seen all of it.
      interactive.length > 0 && !pages.has(comparableUrl(url)) && !isPlanned(plans, name),
  );
}

/** Whoever has picked some of the areas of a scope wants no others. */
export function hasPickedAreas(runtime: LeadAgent): boolean {
  const { turn } = runtime;
  const plans = approvedPlans(runtime);
  // Once its findings stand in the chat, a scope is no choice for what is tested next.
  const open = turn.messages.filter(({ timestamp }) => timestamp > lastFindingsAt(turn));
  const proposed = cardsOf(open, 'scope').at(-1)?.data.areas ?? [];
  return plans.length > 0 && !proposed.every(({ name }) => isPlanned(plans, name));
}

const approvedPlans = ({ chat }: LeadAgent): PlanItem[] =>
  chat.unfinished?.approved?.map(({ plan }) => plan) ?? [];

const isPlanned = (plans: readonly PlanItem[], name: string): boolean =>
  matchesOfArea(plans, name, ({ area }) => area).length > 0;
