import type { ChatSession } from '@zorvanta/shared-types';
import { keepPlaces } from '../chat/unfinishedWork.ts';
import { changeTarget, isForbidden, isSameSite } from '../hearing/targetAddress.ts';
import type { LeadAgent } from '../lead.ts';
import { foreignAddresses, isInLeftApp } from './ownSite.ts';

/**
 * Where the user means a place that nobody knew, the lead agent names it with the first thing that it wants tested, and the
 * chat stays there. The reason why nothing can be tested yet, or nothing.
 */
export async function settlePlace(
  runtime: LeadAgent,
  session: ChatSession,
  named: readonly (string | undefined)[] = [],
): Promise<string | undefined> {
  const { turn } = runtime;
  const places = named.filter(entry => /^https?:\/\//i.test(entry ?? '') && URL.canParse(entry!));
  if (!turn.isPlaceUnclear) {
    const isOpen = places.length === 0 && !turn.wasPlaceUnclear && turn.alsoAt?.length;
    return isOpen ? NAME_PLACE : undefined;
  }
  // Everybody knows the chat's own address, and who means another place would have production tested.
  const place = places.find(entry => !isSameSite(entry, session.config.initialUrl));
  if (!place) return ASK_WHERE;
  const [foreign] = await foreignAddresses(runtime, session, [place]);
  if (foreign) return whyForeign(runtime, session, foreign);
  // Whatever the user wants next is meant for the same place.
  turn.isPlaceUnclear = false;
  await keepPlaces(runtime, undefined);
  await changeTarget(runtime, session, new URL(place).origin, { isCorrection: false });
  return undefined;
}

const NAME_PLACE =
  'the user means several places. Name the address of the one where this agent is to work in `scope`.';
const ASK_WHERE =
  'it is not clear at which address the user wants this tested. Ask the user with ask_user, or name the whole address in `scope` if the user or the project memory has told it.';

export function whyForeign(runtime: LeadAgent, session: ChatSession, address: string): string {
  if (isForbidden(runtime, address)) return `the user wants nothing tested at ${address}.`;
  return isInLeftApp(runtime, session, address)
    ? `the user has gone on from ${address} to ${session.config.initialUrl}. If the message may mean the former again, ask with ask_user which of them to test.`
    : `${address} is no address of the app, and the user has not named it. Send the agent to the app's own pages, or ask the user for the address.`;
}
