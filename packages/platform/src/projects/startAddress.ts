// The address that somebody has typed on the maker's website before they signed in. The web service keeps it for them.
import { askWebService, getWebClient } from '../bridge/webClient.ts';

/** Gives it once. Never fails: without it, the user types it here. */
export async function takeStartAddress(): Promise<string | undefined> {
  if (!getWebClient()) return undefined;
  try {
    const path = '/api/auth/pending-start-url/consume';
    return (
      (await askWebService<{ startUrl?: string | null }>(path, { method: 'POST' })).startUrl || undefined
    );
  } catch {
    return undefined;
  }
}
