// Where agents are sent. Pages name other sites, and an agent that took one of them for the app would test, and trust, that.
import type { AreaIntent, ChatSession } from '@zorvanta/shared-types';
import { appAt } from '../../scope/navigationBoundary.ts';
import { isNamedAddress, placesIn } from '../../scope/userPlaces.ts';
import { leftPlaces } from '../hearing/targetAddress.ts';
import type { LeadAgent } from '../lead.ts';

/** Those that are neither the app's nor the user's. */
export async function foreignAddresses(
  runtime: LeadAgent,
  session: ChatSession,
  addresses: readonly string[],
): Promise<string[]> {
  const { chat, turn } = runtime;
  // The app itself may have led to another site.
  const own = [session.config.initialUrl ?? '', ...chat.observedUrls].map(appAt).filter(Boolean);
  const others = addresses.filter(
    address => /^https?:/i.test(address.trim()) && !own.includes(appAt(address)),
  );
  // Without an app there is nothing yet that could have named them.
  if (own.length === 0 || others.length === 0) return [];
  const places = await runtime.readUserPlaces(session);
  // What the user has left for another app counts only when the task means it again.
  const asked = turn.isPlaceUnclear ? places : placesIn([turn.goal]);
  return others.filter(
    address => !isNamedAddress(isInLeftApp(runtime, session, address) ? asked : places, address),
  );
}

/** The user has named another app since. */
export const isInLeftApp = (runtime: LeadAgent, { config }: ChatSession, address: string): boolean =>
  leftPlaces(runtime, config).some(place => appAt(place) === appAt(address));

/** The agent begins in the app instead, and goes on from there wherever the app leads. */
export function withoutAddresses(intent: AreaIntent, foreign: readonly string[]): AreaIntent {
  if (foreign.length === 0) return intent;
  const { scope: _scope, startUrl, ...rest } = intent;
  const scope = intent.scope?.filter(address => !foreign.includes(address));
  return {
    ...rest,
    ...(scope?.length && { scope }),
    ...(startUrl && !foreign.includes(startUrl) && { startUrl }),
  };
}
