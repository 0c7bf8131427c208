import { appStore, type StoredAttachments, showToast, storeChatAttachments } from '@zorvanta/platform';

/** Keeps files for a message that is yet to be sent, and tells the user of those that cannot be read. */
export async function attachFiles(sessionId: string, files: readonly File[]): Promise<StoredAttachments> {
  const stored = await storeChatAttachments(sessionId, files);
  const { failedNames } = stored;
  if (failedNames.length > 0) tellOfMissing(failedNames);
  return stored;
}

export function tellOfMissing(names: readonly string[]): void {
  showToast(appStore, `Could not attach ${names.join(', ')}`, { kind: 'error' });
}
