import type { AuthCheck } from '@zorvanta/shared-types';
import type { StorageState } from '../../contracts/browserService.ts';
import { withLimit } from '../limits.ts';
import type { BrowserSession } from './session.ts';

const LOOK_LIMIT_MS = 5_000;
const STATE_LIMIT_MS = 15_000;

/** What another browser context needs to be signed in as well. */
export function readStorageState({ context }: BrowserSession): Promise<StorageState> {
  return withLimit('storage state', STATE_LIMIT_MS, context.storageState());
}

export async function isSignedIn(
  session: BrowserSession,
  { kind, pattern = '', text = '' }: AuthCheck,
): Promise<boolean> {
  if (kind === 'urlMatches') return new RegExp(pattern).test(session.page.url());
  const looking = session.page.getByText(text).first().isVisible();
  const isVisible = await withLimit('text', LOOK_LIMIT_MS, looking).catch(() => false);
  return kind === 'textVisible' ? isVisible : !isVisible;
}
