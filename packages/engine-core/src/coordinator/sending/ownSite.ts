// Where agents are sent. Pages name other sites, and an agent that took one of them for the app would test, and trust, that.
import type { AreaIntent, ChatSession } from '@zorvanta/shared-types';
import { registrableDomain } from '../../scope/navigationBoundary.ts';
import { isNamedAddress } from '../../scope/userPlaces.ts';
import type { LeadAgent } from '../lead.ts';

/** The addresses of the intent that are neither the app's nor the user's. */
export async function foreignAddresses(
  runtime: LeadAgent,
  session: ChatSession,
  { scope = [], startUrl }: Pick<AreaIntent, 'scope' | 'startUrl'>,
): Promise<string[]> {
  const domainOf = (address = '') => registrableDomain(URL.parse(address)?.hostname ?? '');
  // The app itself may have led to another domain.
  const own = [session.config.initialUrl, ...runtime.chat.observedUrls].map(domainOf).filter(Boolean);
  const others = [...scope, ...(startUrl ? [startUrl] : [])].filter(
    address => /^https?:/i.test(address.trim()) && !own.includes(domainOf(address)),
  );
  // Without an app there is nothing yet that could have named them.
  if (own.length === 0 || others.length === 0) return [];
  const places = await runtime.readUserPlaces(session);
  return others.filter(address => !isNamedAddress(places, address));
}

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
