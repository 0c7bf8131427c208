import type { SiteSignIn } from '@zorvanta/shared/records';
import { getDesktopApi } from '../bridge/desktopApi.ts';

/** What an address holds in front of its host. `url` is where the agents go. */
export function signInOf({ username, password }: URL, url: string): SiteSignIn | undefined {
  if (!username && !password) return undefined;
  return { origin: new URL(url).origin, username: decoded(username), password: decoded(password) };
}

/** A password may hold a percent sign that encodes nothing. */
function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

const ADDRESS_WITH_SIGN_IN = /https?:\/\/[^\s/?#@]+@[^\s/?#@]+/gi;

/** From "Test https://anna:secret@staging.shop.test": agents hear the address alone, and their browser signs in. Never fails. */
export async function keepSignInOf(projectId: string, message: string): Promise<void> {
  const address = URL.parse(message.match(ADDRESS_WITH_SIGN_IN)?.at(-1) ?? '');
  const signIn = address && signInOf(address, address.href);
  if (!signIn?.password) return;
  try {
    await getDesktopApi()?.secrets.setSiteSignIn(projectId, signIn);
  } catch (error) {
    // The server will ask for it, and so will the agent.
    console.warn('[projects] A sign-in could not be stored:', error);
  }
}
