/*
 * Connects the attachment channels to the storage service, mostly by unpacking a request into
 * arguments. Fetching a remote copy goes past the storage and takes the service account and a
 * signal instead.
 */
import type { MemberHandlers } from '@zorvanta/shared/channels';
import type { AttachmentStorageService } from '../attachmentStorage/attachmentStorageService.ts';
import { fetchRemoteCopy } from '../attachmentStorage/remoteCopies.ts';
import type { ServiceAccount } from '../remoteMedia.ts';

export function createAttachmentsHandlers(
  storage: AttachmentStorageService,
  account: ServiceAccount,
): MemberHandlers<'attachments'> {
  return {
    'attachments:store': ({ sessionId, file }) => storage.store(sessionId, file),
    'attachments:storeFromPath': ({ sessionId, filePath }) => storage.storeFromPath(sessionId, filePath),
    'attachments:read': storedPath => storage.read(storedPath),
    'attachments:readBinary': storedPath => storage.readBinary(storedPath),
    'attachments:getAbsolutePath': storedPath => storage.getAbsolutePath(storedPath),
    'attachments:fetchRemoteCopy': ({ url, fileName }, signal) =>
      fetchRemoteCopy(url, fileName, account, signal),
    'attachments:addRef': ({ storedPath, ref }) => storage.addRef(storedPath, ref),
    'attachments:removeRef': ({ storedPath, ref }) => storage.removeRef(storedPath, ref),
    'attachments:deleteUnreferenced': async (sessionId, chatEnded) => {
      // The chat is released before the deletion looks for files without references. In the other
      // order, files that only the ended chat held on to would outlast this call.
      if (chatEnded) await storage.releaseChat(sessionId);
      return storage.deleteUnreferenced(sessionId);
    },
  };
}
