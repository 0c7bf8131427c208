/*
 * Builds attachments for tests along with a storage that finds their content by path, all in
 * memory.
 */
import type { AttachmentMeta } from '@zorvanta/shared-types';
import type { IAttachmentStorageService } from '../contracts/files.ts';

/** An attached file with its content, and a storage that holds them. */
export function newAttachment(
  originalName: string,
  content: string,
  details: Partial<AttachmentMeta> = {},
): AttachmentMeta & { content: string } {
  // `details` may override the size without touching the content, so a few letters can pose as a
  // file of many megabytes.
  return {
    id: originalName,
    sessionId: 'chat',
    originalName,
    mimeType: 'text/plain',
    sizeBytes: content.length,
    category: 'text',
    r2Key: `files/${originalName}`,
    r2Url: '',
    usedBy: [],
    ...details,
    content,
  };
}

export function storageOf(...files: ReturnType<typeof newAttachment>[]): IAttachmentStorageService {
  // An empty or absent `localPath` falls back to `r2Key`. An unknown path throws, which the async
  // readers below turn into a rejected promise.
  const contentOf = (path: string) => {
    const file = files.find(({ localPath, r2Key }) => (localPath || r2Key) === path);
    if (!file) throw new Error(`No such file: ${path}`);
    return file.content;
  };
  return {
    read: async path => ({ content: contentOf(path), sizeBytes: contentOf(path).length }),
    readBinary: async path => ({
      data: new TextEncoder().encode(contentOf(path)),
      sizeBytes: contentOf(path).length,
    }),
    getAbsolutePath: async path => path,
  };
}
