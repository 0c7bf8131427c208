import type { DesktopAPI } from '@zorvanta/shared/channels';
import {
  type AttachmentMeta,
  attachmentCategoryOf,
  base64Of,
  type ChatMessage,
  newId,
} from '@zorvanta/shared-types';
import { getDesktopApi } from '../../bridge/desktopApi.ts';
import { askWebService, getWebClient } from '../../bridge/webClient.ts';
import { appStore } from '../../state/appStore.ts';
import { durableRecordsAtom } from '../../state/durableRecords.ts';

export interface StoredAttachments {
  /** In the order of the files. */
  attachments: AttachmentMeta[];
  failedNames: string[];
}

/** Whether files can be attached here: an ordinary browser by itself has no place for them. */
export function canStoreAttachments(): boolean {
  return getDesktopApi() !== undefined || getWebClient() !== undefined;
}

/** One unreadable file does not keep the others from being attached. */
export async function storeChatAttachments(
  sessionId: string,
  files: readonly File[],
): Promise<StoredAttachments> {
  const api = getDesktopApi();
  const results = await Promise.allSettled(
    files.map(file => (api ? storeFile(api, sessionId, file) : uploadFile(sessionId, file))),
  );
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

/** To where the agents read it: theirs is another machine. */
async function uploadFile(sessionId: string, file: File): Promise<AttachmentMeta> {
  const { name, size: sizeBytes } = file;
  const mimeType = file.type || 'application/octet-stream';
  const data = new Uint8Array(await file.arrayBuffer());
  const json = { sessionId, fileName: name, mimeType, dataBase64: base64Of(data) };
  const stored: Partial<AttachmentMeta> = await askWebService('/api/attachments/upload', {
    method: 'POST',
    json,
  });
  return {
    ...{ id: newId('att'), sessionId, originalName: name, mimeType, sizeBytes },
    ...{ category: attachmentCategoryOf(mimeType, data), r2Key: '', r2Url: '', usedBy: [] },
    ...stored,
  };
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

/** Oldest first. */
export const filesSentIn = (sessionIds: readonly string[]): AttachmentMeta[] =>
  Object.values(appStore.get(sentFilesAtom)).flatMap(file =>
    file && sessionIds.includes(file.sessionId) ? file : [],
  );

export function forgetFiles(sessionIds: readonly string[]): void {
  appStore.set(sentFilesAtom, known =>
    Object.fromEntries(
      Object.entries(known).filter(([, file]) => !sessionIds.includes(file?.sessionId ?? '')),
    ),
  );
}
