/*
 * Puts together the platform services for a page in a browser from constants of this module; just
 * the record repositories come from the caller. Pictures go into a record store under an id made
 * from what they belong to, downloads run through a temporary link, and web addresses open in a
 * new tab. Sign-in and phone control are left out of the result, so callers have to check for
 * them.
 */
import type { StoredImageRef } from '@zorvanta/engine-core';
import type { VideoDownloads } from '../bridge/videoDownloads.ts';
import type { DatabaseShape } from '../records/connection.ts';
import type { EntityRepositories } from '../records/index.ts';
import { RecordStore } from '../records/recordStore.ts';
import type { AppService, ImageStorage, PlatformCapabilities, PlatformServices } from './platformServices.ts';

export const WEB_CAPABILITIES: PlatformCapabilities = {
  mobileAutomation: false,
  extensionTesting: false,
  fileSystemAccess: false,
  nativeNotifications: false,
  nativeWindowControls: false,
};

/** For a page in an ordinary browser: what the host would do is done with the browser's own means, or not offered. */
export function createWebServices(data: EntityRepositories): PlatformServices {
  return {
    app: webApp,
    imageStorage: webImageStorage,
    sampleFiles: { list: async () => [] },
    data,
    video: webVideoDownloads,
  };
}

const webApp: AppService = {
  getVersion: async () => '',
  isPackaged: async () => true,
  getPlatform: () => 'web',
  openExternal(url) {
    // Links come out of agents' texts: a "javascript:" address would run in this very page.
    if (/^https?:\/\//i.test(url)) window.open(url, '_blank', 'noopener,noreferrer');
  },
};

interface StoredImage {
  id: string;
  projectId: string;
  /** Absent on the picture of an issue. */
  sessionId?: string;
  base64: string;
}

const ImageDatabase = {
  name: 'zorvanta-images',
  version: 1,
  stores: { images: { keyPath: 'id', indexes: ['projectId', 'sessionId'] } },
} satisfies DatabaseShape;

const images = new RecordStore<StoredImage>(ImageDatabase, 'images');

const webImageStorage: ImageStorage = {
  // The picture of an issue gets no session id, so deleting a session passes it by, while clearing
  // the project reaches both kinds.
  save: ({ base64, ...image }) =>
    images.upsert({
      id: imageId(image),
      projectId: image.projectId,
      ...(image.type === 'message' && { sessionId: image.sessionId }),
      base64,
    }),
  get: async image => (await images.get(imageId(image)))?.base64 ?? null,
  delete: image => images.delete(imageId(image)),
  deleteSession: (_projectId, sessionId) => images.deleteBy('sessionId', sessionId),
  clearProject: projectId => images.deleteBy('projectId', projectId),
};

/**
 * Saving, reading and deleting have to arrive at the same id. Message m of session s in project p
 * gives "message/p/s/m", issue 7 gives "issue/p/7".
 */
function imageId(image: StoredImageRef): string {
  return image.type === 'message'
    ? `message/${image.projectId}/${image.sessionId}/${image.messageId}`
    : `issue/${image.projectId}/${image.issueId}`;
}

const webVideoDownloads: VideoDownloads = {
  async download(source) {
    if (source.kind === 'localPath') {
      return { ok: false, error: 'Files of this machine are out of reach for a browser' };
    }
    // The `!` on the address below relies on this check.
    if (source.kind === 'url' && !source.url) return { ok: false, error: 'url missing for url kind' };
    const address =
      source.kind === 'blob'
        ? URL.createObjectURL(source.blob)
        : source.kind === 'blobUrl'
          ? source.blobUrl
          : source.url!;
    const link = document.createElement('a');
    link.href = address;
    link.download = source.filename;
    link.click();
    // An address made here is released here; a `blobUrl` stays with whoever made it.
    if (source.kind === 'blob') URL.revokeObjectURL(address);
    return { ok: true, savedPath: source.filename };
  },
};
