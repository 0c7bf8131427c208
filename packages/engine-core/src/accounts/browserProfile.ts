// A project's saved sign-in on its way into a new session.
import type { ChatSession, SessionConfig } from '@zorvanta/shared-types';
import type { StorageState } from '../contracts/browserService.ts';
import type { BaseDeps } from '../contracts/runtime.ts';

const NOTHING_SEEDED = { seeded: false, cookies: 0, origins: 0 };

/** Lets the session begin signed in, as the project's last one ended, unless it has to begin signed out. */
export async function seedSessionAuthProfile(
  session: ChatSession,
  projectId: string,
  { computerUseService }: Pick<BaseDeps, 'computerUseService'>,
): Promise<typeof NOTHING_SEEDED> {
  const { config } = session;
  if (!config || config.persistBrowserProfile === false || config.forceLoggedOut) return NOTHING_SEEDED;
  const profile = await computerUseService?.getProjectProfile?.(projectId).catch(() => null);
  const seed = storageStateToSeed(profile);
  const counts = { cookies: seed.seedCookies.length, origins: seed.seedLocalStorage.length };
  if (counts.cookies + counts.origins === 0) return NOTHING_SEEDED;
  session.config = { ...config, ...seed };
  return { seeded: true, ...counts };
}

/** What a browser exported, as a session's configuration holds it. */
export function storageStateToSeed(
  state: Partial<StorageState> | null | undefined,
): Required<Pick<SessionConfig, 'seedCookies' | 'seedLocalStorage'>> {
  const cookies = Array.isArray(state?.cookies) ? state.cookies : [];
  const origins = Array.isArray(state?.origins) ? state.origins : [];
  return {
    seedCookies: cookies,
    seedLocalStorage: origins
      .filter(({ localStorage }) => localStorage?.length > 0)
      .map(({ origin, localStorage }) => ({
        url: origin,
        items: Object.fromEntries(localStorage.map(({ name, value }) => [name, value])),
      })),
  };
}
