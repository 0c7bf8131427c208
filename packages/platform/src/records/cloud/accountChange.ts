// A test account on its way to the web service. The outbox lies on the disk and never holds its secret: that waits with the host.
import { getDesktopApi } from '../../bridge/desktopApi.ts';
import { OUT_OF_REACH } from '../../bridge/readInTime.ts';
import { type ApiClient, isAuthExpiredStatus } from '../../bridge/webClient.ts';
import { readEntity } from './entityRequests.ts';
import { tellOvertaken } from './overtakenChanges.ts';
import type { OutgoingChange, RecordChange, StoredFields } from './recordChange.ts';

/** What the service has so shortly after a password was entered was there before. */
const JUST_NOW_MS = 10_000;

export async function accountToSend(
  apiClient: ApiClient,
  { entityPath, entityId, replaces = [] }: RecordChange,
  account: StoredFields,
): Promise<OutgoingChange> {
  const [enteredAt, asked] = [Number(account.updatedAt), Date.now()];
  const newest = await readEntity<StoredFields>(apiClient, entityPath, entityId);
  // The answer to an earlier attempt got lost.
  if (newest?.updatedAt === account.updatedAt) return {};
  const isReplaced =
    replaces.includes(newest?.updatedAt) ||
    (asked - enteredAt < JUST_NOW_MS && Number(newest?.updatedAt) < enteredAt);
  if (newest && !isReplaced) {
    await tellOvertaken({ entityPath, base: newest, changed: account });
    return {};
  }
  // Whoever only renews the secret may not have heard of a login that the account got elsewhere.
  return { record: newest?.login ? { login: newest.login, ...account } : account };
}

/** By the host, which puts the secret in. Nothing in a browser, where the page has it. */
export async function sendByHost(account: StoredFields): Promise<Response | undefined> {
  const host = getDesktopApi()?.secrets;
  if (!host) return undefined;
  const { id, projectId, name } = account;
  const sending = host.sendProjectCredential({
    ...account,
    id,
    projectId: String(projectId),
    name: String(name),
  });
  const { status, body } = await sending.catch((cause: unknown) => {
    throw new Error(OUT_OF_REACH, { cause });
  });
  // The service has just answered this page, so the sign-in has not ended: the host does not have its newest token yet.
  if (isAuthExpiredStatus(status)) throw new Error(OUT_OF_REACH);
  return new Response(body || null, { status });
}
