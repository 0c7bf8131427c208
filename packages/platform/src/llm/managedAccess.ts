// The key that the web service gives to whoever is signed in.
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { type ApiClient, isWebPage, toRequestError, WEB_PAGE_ANSWERED } from '../bridge/webClient.ts';

/** What the web service grants: a key of its own, or the use of the user's keys. */
export interface LlmGrant {
  mode: 'byok' | 'managed';
  apiKey?: string;
  /** Why there is no key. */
  error?: string;
}

const PATIENCE_MS = 8000;
const PAUSE_MS = 1500;

/** Asks once more when the service did not answer. */
export async function fetchLlmAccess(client: ApiClient, path: string): Promise<LlmGrant> {
  try {
    return await ask(client, path);
  } catch (error) {
    const { status = 500 } = error as { status?: number };
    if (status < 500) throw error;
    await new Promise(resolve => setTimeout(resolve, PAUSE_MS));
    return ask(client, path);
  }
}

async function ask(client: ApiClient, path: string): Promise<LlmGrant> {
  const response = await client.fetch(path, { signal: AbortSignal.timeout(PATIENCE_MS) });
  const body = await response.json().catch(() => ({}));
  if (!response.ok) throw toRequestError(response.status, body, 'The model access could not be read');
  // Else the key of the web service would be given up because a network wants its users to sign in.
  if (isWebPage(response)) throw new Error(WEB_PAGE_ANSWERED);
  return body;
}

/** For as long as calls go on without an answer of the web service. */
const OFFLINE_MAX_AGE_MS = 24 * 60 * 60_000;

/** The host's copy serves while the web service cannot be reached. */
export async function keepManagedKey(key: string | undefined): Promise<void> {
  const secrets = getDesktopApi()?.secrets;
  await (key ? secrets?.setManagedGeminiKey(key) : secrets?.clearManagedGeminiKey())?.catch(() => {});
}

export async function readManagedKey(): Promise<string | undefined> {
  const kept = await getDesktopApi()
    ?.secrets.getManagedGeminiKey()
    .catch(() => null);
  return kept && Date.now() - kept.timestamp < OFFLINE_MAX_AGE_MS ? kept.key : undefined;
}
