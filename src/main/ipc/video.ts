import type { MemberHandlers } from '@zorvanta/shared/channels';
import { handleVideoSave, type SaveDialog } from '../videoStorage/handleVideoSave.ts';
import type { VideoStorageService } from '../videoStorage/videoStorageService.ts';

/** A multiple of four characters, which stand for three bytes. */
const PIECE = 4 * 256 * 1024;

export function createVideoHandlers(
  storage: VideoStorageService,
  dialog: SaveDialog,
): MemberHandlers<'video'> & MemberHandlers<'videoStorage'> {
  return {
    'video:save': request => handleVideoSave(request, dialog),
    'video-storage:save': ({ base64, ...video }) => storage.saveVideo({ ...video, data: decode(base64) }),
    'video-storage:get': turn => storage.getVideo(turn),
    'video-storage:save-metadata': turn => storage.saveVideoMetadata(turn),
    'video-storage:get-path': turn => storage.getVideoPath(turn),
    'video-storage:get-metadata': turn => storage.getVideoMetadata(turn),
    'video-storage:delete-session': ({ projectId, sessionId }) => storage.deleteSession(projectId, sessionId),
  };
}

/** In pieces, so that a long video neither doubles in memory nor holds up the host. */
function* decode(base64: string): Generator<Uint8Array> {
  for (let start = 0; start < base64.length; start += PIECE) {
    yield Buffer.from(base64.slice(start, start + PIECE), 'base64');
  }
}
