import type { DesktopAPI } from '@zorvanta/shared/channels';
import type { AttachmentMeta, ChatMessage } from '@zorvanta/shared-types';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { appStore } from '../state/appStore.ts';
import { durableRecordsAtom } from '../state/durableRecords.ts';

export interface StoredAttachments {
  /** In the order of the files. */
  attachments: AttachmentMeta[];
  failedNames: string[];
}

/** Whether files can be attached here: an ordinary browser has no place to keep them. */
export function canStoreAttachments(): boolean {
  return getDesktopApi() !== undefined;
}

/** One unreadable file does not keep the others from being attached. */
export async function storeChatAttachments(
  sessionId: string,
  files: readonly File[],
): Promise<StoredAttachments> {
  const api = getDesktopApi();
  if (!api) return { attachments: [], failedNames: files.map(file => file.name) };
  const results = await Promise.allSettled(files.map(file => storeFile(api, sessionId, file)));
  return {
    attachments: results.flatMap(result => (result.status === 'fulfilled' ? [result.value] : [])),
    failedNames: files.filter((_file, index) => results[index]?.status === 'rejected').map(file => file.name),
  };
}

async function storeFile(api: DesktopAPI, sessionId: string, file: File): Promise<AttachmentMeta> {
  // The host copies a file of this machine by itself; a pasted picture exists in the page alone.
  const path = await api.getPathForFile(file).catch(() => '');
  if (path) return api.attachments.storeFromPath(sessionId, path);
  const data = new Uint8Array(await file.arrayBuffer());
  const mimeType = file.type || 'application/octet-stream';
  return api.attachments.store(sessionId, { name: file.name, mimeType, data });
}

/** The files that were sent, by id: a message only keeps their names, and may be sent once more. */
const sentFilesAtom = durableRecordsAtom<AttachmentMeta>('sentFiles');

export function rememberFiles(files: readonly AttachmentMeta[]): void {
  if (files.length === 0) return;
  appStore.set(sentFilesAtom, known => ({
    ...known,
    ...Object.fromEntries(files.map(file => [file.id, file])),
  }));
}

/** What a message brought along. */
export function filesOf({ attachments = [] }: Pick<ChatMessage, 'attachments'>): AttachmentMeta[] {
  const known = appStore.get(sentFilesAtom);
  return attachments.flatMap(({ id }) => known[id] ?? []);
}

export function forgetFiles(sessionIds: readonly string[]): void {
  appStore.set(sentFilesAtom, known =>
    Object.fromEntries(
      Object.entries(known).filter(([, file]) => !sessionIds.includes(file?.sessionId ?? '')),
    ),
  );
}
