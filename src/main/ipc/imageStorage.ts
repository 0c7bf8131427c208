import type { MemberHandlers } from '@zorvanta/shared/channels';
import type { ImageStorageService } from '../imageStorage/imageStorageService.ts';

export function createImageStorageHandlers(storage: ImageStorageService): MemberHandlers<'imageStorage'> {
  return {
    'image-storage:save': image => storage.save(image, Buffer.from(image.base64, 'base64')),
    'image-storage:get': async image => (await storage.get(image))?.toString('base64') ?? null,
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
