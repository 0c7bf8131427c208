import type { DiscoveredArea } from '../../contracts/explorer.ts';
import { cardsOf } from '../chat/cards.ts';
import type { LeadAgent } from '../lead.ts';
import { matchesOfArea } from '../project/areaNames.ts';
import { comparableUrl } from '../project/webAddresses.ts';

/**
 * What agents have found in the whole app, and no area of its scope goes by that name or begins there. It may have been tested
 * with another one, or the user does not want it.
 */
export function forgottenPages({ chat, turn }: LeadAgent): DiscoveredArea[] {
  const plans = chat.unfinished?.approved?.map(({ plan }) => plan) ?? [];
  const isPlanned = (name: string) => matchesOfArea(plans, name, ({ area }) => area).length > 0;
  const proposed = cardsOf(turn.messages, 'scope').at(-1)?.data.areas ?? [];
  // Whoever has picked some of the areas wants no others.
  if (!proposed.every(({ name }) => isPlanned(name))) return [];
  const pages = new Set(plans.map(({ url }) => comparableUrl(url)));
  const found = [...turn.childStates.values()].flatMap(({ result }) => result?.discoveredAreas ?? []);
  return found.filter(
    ({ name, url, interactive }) =>
      // Whoever has opened a page without controls has seen all of it.
      interactive.length > 0 && !pages.has(comparableUrl(url)) && !isPlanned(name),
  );
}
