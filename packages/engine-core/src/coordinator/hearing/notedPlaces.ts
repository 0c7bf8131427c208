import type { ChatSession } from '@zorvanta/shared-types';
import { addressesIn } from '../../scope/addressesInText.ts';
import { withoutTypedSecrets } from '../chat/typedCredentials.ts';
import type { LeadAgent } from '../lead.ts';

export interface NotedPlaces {
  notes: readonly string[];
  addresses: readonly string[];
}

const NONE: NotedPlaces = { notes: [], addresses: [] };
const MOST_NOTES = 10;

/**
 * "Always test on staging.shop.test": what the user has noted for the project tells where a new chat begins. From then on the
 * chat itself does.
 */
export async function notedPlaces(runtime: LeadAgent, session: ChatSession): Promise<NotedPlaces> {
  const { baseDeps, chat } = runtime;
  if (chat.unfinished?.asked?.length) return NONE;
  const items = await baseDeps.memoryRepo.list(session.projectId).catch(() => []);
  const notes = items
    .filter(({ source }) => source === 'user')
    .map(({ text }) => withoutTypedSecrets(runtime, text))
    .filter(text => addressesIn(text).length > 0);
  if (notes.length === 0) return NONE;
  // Other members may have written some of them.
  const { entrances = [] } = await runtime.readUserPlaces(session);
  const own = notes
    .filter(text => addressesIn(text).every(url => entrances.includes(url)))
    .slice(0, MOST_NOTES);
  return { notes: own, addresses: [...new Set(own.flatMap(addressesIn))] };
}
