import { readFile } from 'node:fs/promises';
import type { AttachmentMeta } from '@zorvanta/shared-types';
import type { AuthStore } from '../authStore.ts';

/** Sends a copy to the web service, which gives it an address for good. Nothing when there is no copy. */
export async function uploadCopy(
  { id, sessionId, originalName, mimeType }: AttachmentMeta,
  localPath: string,
  auth: Pick<AuthStore, 'getAuthData' | 'getWebApiUrl'>,
): Promise<Pick<AttachmentMeta, 'r2Key' | 'r2Url'> | undefined> {
  const webApiUrl = auth.getWebApiUrl();
  const accessToken = webApiUrl && (await auth.getAuthData())?.accessToken;
  if (!accessToken) {
    console.log(`[AttachmentStorage] No auth token, skipping R2 upload for ${id}`);
    return undefined;
  }
  const dataBase64 = await readFile(localPath, 'base64');
  const response = await fetch(`${webApiUrl}/api/attachments/upload`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${accessToken}` },
    body: JSON.stringify({ sessionId, fileName: originalName, mimeType, dataBase64 }),
  });
  if (!response.ok) {
    // Some services quote what they were sent.
    const answer = (await response.text()).replaceAll(accessToken, '[token]');
    console.warn(`[AttachmentStorage] R2 upload failed for ${id}: ${response.status} ${answer}`);
    return undefined;
  }
  const { r2Key = '', r2Url = '' } = (await response.json()) as Partial<AttachmentMeta>;
  return { r2Key, r2Url };
}
