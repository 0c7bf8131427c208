import type { AnalyticsRequest } from '@zorvanta/shared/records';
import type { AuthStore } from '../authStore.ts';

/**
 * Sends a request of the page's analytics to the web service in the name of the signed-in user, if there is one.
 * Answers the body when it is JSON, else nothing.
 */
export async function fetchAnalytics(
  { path, method, body }: AnalyticsRequest,
  auth: Pick<AuthStore, 'getAuthData' | 'getWebApiUrl'>,
): Promise<unknown> {
  const webApiUrl = auth.getWebApiUrl();
  if (!webApiUrl) throw new Error('There is no web service to send analytics to');
  const url = addressOnService(webApiUrl, path);
  const accessToken = (await auth.getAuthData())?.accessToken;
  const response = await fetch(url, {
    method,
    body,
    headers: {
      'Content-Type': 'application/json',
      ...(accessToken && { Authorization: `Bearer ${accessToken}` }),
    },
    // Where a redirect leads, the user's data has no business.
    redirect: 'manual',
  });
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error(`Analytics request failed: ${response.status}`);
  }
  const isJson = response.headers.get('content-type')?.includes('application/json');
  return isJson ? response.json() : undefined;
}

/** A path such as ".other.example/" would turn the service's address into a stranger's, who would get the token. */
function addressOnService(webApiUrl: string, path: unknown): URL {
  const url = typeof path === 'string' && path.startsWith('/') ? new URL(webApiUrl + path) : undefined;
  if (url?.origin !== new URL(webApiUrl).origin) {
    throw new Error('analytics:fetch requires a path on the web service');
  }
  return url;
}
