// Some documents are held up on their way until somebody has looked where they go. Whoever does that has to answer for the
// driver when a server asks for a password before it shows any page.
import type { BrowserContext, BrowserContextOptions, CDPSession } from 'playwright-core';

type SignIns = BrowserContextOptions['httpCredentials'];

const signInsOf = new WeakMap<BrowserContext, SignIns>();

export const knowSignIns = (context: BrowserContext, signIns: SignIns): BrowserContext => {
  signInsOf.set(context, signIns);
  return context;
};

/**
 * When a server hands a form on to another site, the browser calls its origin "null". It then refuses to send such a form that
 * was held up, unless it is told the address once more. Nothing else about the form changes by that.
 */
export function letGo(
  devTools: CDPSession,
  { requestId, request }: { requestId: string; request: { url: string; headers: Record<string, string> } },
) {
  const url = request.headers.Origin === 'null' ? request.url : undefined;
  return devTools.send('Fetch.continueRequest', { requestId, url });
}

/**
 * To be called once the answers to "Fetch.requestPaused" are arranged. The browser tells all that a held form sends, and a large
 * file in it keeps every agent waiting: better to hold no more than needed.
 */
export async function holdDocuments(
  devTools: CDPSession,
  context: BrowserContext,
  urlPattern = '*',
): Promise<void> {
  /** Who asks again has refused them. */
  const answered = new Set<string>();
  devTools.on('Fetch.authRequired', ({ requestId, request, authChallenge }) => {
    const asking = new URL(request.url).origin;
    const known = authChallenge.source === 'Proxy' || answered.has(requestId) ? [] : signInsOf.get(context);
    const signIn = [known ?? []].flat().find(({ origin = asking }) => origin === asking);
    answered.add(requestId);
    const authChallengeResponse = signIn
      ? { response: 'ProvideCredentials' as const, username: signIn.username, password: signIn.password }
      : { response: 'Default' as const };
    devTools.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }).catch(() => {}); // The page is gone.
  });
  // Only what is held up asks for them.
  const hasSignIns = [signInsOf.get(context) ?? []].flat().length > 0;
  const patterns = [{ urlPattern: hasSignIns ? '*' : urlPattern, resourceType: 'Document' as const }];
  await devTools.send('Fetch.enable', { handleAuthRequests: true, patterns });
}
