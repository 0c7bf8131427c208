import type { AccountToSend } from '@zorvanta/shared/records';
import type { AuthStore } from '../authStore.ts';
import type { SecretsStore } from '../secretsStore.ts';

const PATIENCE_MS = 30_000;

/** Stores a test account with the web service, and its secret with it. Gives what the service has answered. */
export async function sendAccount(
  account: AccountToSend,
  auth: Pick<AuthStore, 'getAuthData' | 'getWebApiUrl'>,
  secrets: Pick<SecretsStore, 'getProjectCredentialSecret'>,
): Promise<{ status: number; body: string }> {
  const webApiUrl = auth.getWebApiUrl();
  if (!webApiUrl) throw new Error('There is no web service to send an account to');
  let secret: string;
  try {
    secret = await secrets.getProjectCredentialSecret(account);
  } catch (cause) {
    console.warn('[accounts] The secret of a test account cannot be read:', cause);
    // No later attempt would find it.
    const error = 'This machine cannot read it. Enter its password again.';
    return { status: 422, body: JSON.stringify({ error }) };
  }
  const accessToken = (await auth.getAuthData())?.accessToken;
  const url = `${webApiUrl}/api/sync/entities/credentials/${encodeURIComponent(account.id)}`;
  const response = await fetch(url, {
    method: 'PUT',
    body: JSON.stringify({ ...account, secret }),
    headers: {
      'Content-Type': 'application/json',
      ...(accessToken && { Authorization: `Bearer ${accessToken}` }),
    },
    // Where a redirect leads, the secret has no business.
    redirect: 'manual',
    signal: AbortSignal.timeout(PATIENCE_MS),
  });
  // The sign-in pages of hotels and companies answer everything, and keep nothing of it.
  if (/^text\/html\b/i.test(response.headers.get('content-type') ?? '')) {
    await response.body?.cancel();
    throw new Error('A web page answered instead of the web service');
  }
  // The service repeats what it has stored. Only a refusal says something new.
  const body = response.ok ? '' : (await response.text()).replaceAll(secret, '');
  if (response.ok) await response.body?.cancel();
  return { status: response.status, body };
}
