/*
 * Stores and returns pictures as base64 over channels, while the storage service works with raw
 * bytes. A picture that is not stored can be fetched from its URL and is then kept for the next
 * request.
 */
import type { MemberHandlers } from '@zorvanta/shared/channels';
import type { ImageStorageService } from '../imageStorage/imageStorageService.ts';
import { fetchRemoteMedia, PICTURE, type ServiceAccount } from '../remoteMedia.ts';

export function createImageStorageHandlers(
  storage: ImageStorageService,
  account: ServiceAccount,
): MemberHandlers<'imageStorage'> {
  return {
    'image-storage:save': image => storage.save(image, Buffer.from(image.base64, 'base64')),
    'image-storage:get': async ({ url, ...image }, signal) => {
      // `url` has been split off, so the storage sees just the fields that identify the picture.
      let bytes = await storage.get(image);
      if (!bytes && url) {
        bytes = await fetchRemoteMedia(PICTURE, url, account, signal);
        // Awaited before answering, so a failed save fails the request although the bytes have
        // arrived.
        await storage.save(image, bytes);
      }
      // Null means that nothing was stored and no URL was given.
      return bytes?.toString('base64') ?? null;
    },
    'image-storage:exists': image => storage.exists(image),
    'image-storage:delete': image => storage.delete(image),
    'image-storage:delete-session': ({ projectId, sessionId }) => storage.deleteSession(projectId, sessionId),
    'image-storage:clear-project': projectId => storage.clearProject(projectId),
    'image-storage:get-stats': () => storage.getStats(),
    'image-storage:run-cleanup': () => storage.runCleanup(),
    'image-storage:get-settings': () => storage.settings.readOrDefault(),
    'image-storage:update-settings': updates => storage.settings.update(updates),
  };
}
