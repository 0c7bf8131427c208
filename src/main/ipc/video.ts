import type { MemberHandlers } from '@zorvanta/shared/channels';
import type { StoredVideo, VideoPiece, VideoTurnRef } from '@zorvanta/shared/records';
import { fetchRemoteMedia, RECORDING, type ServiceAccount, WEBM_BEGINNING } from '../remoteMedia.ts';
import { handleVideoSave, type SaveDialog } from '../videoStorage/handleVideoSave.ts';
import type { VideoStorageService } from '../videoStorage/videoStorageService.ts';

/** A multiple of four characters, which stand for three bytes. */
const PIECE = 4 * 256 * 1024;

export function createVideoHandlers(
  storage: VideoStorageService,
  dialog: SaveDialog,
  account: ServiceAccount,
): MemberHandlers<'video'> & MemberHandlers<'videoStorage'> {
  /** The page sends one video after the other. What a page left unfinished goes when the next one begins. */
  let arrival: { key: string; pieces: string[] } | undefined;

  /** All of the video, once its last piece is there. */
  function collect({ projectId, sessionId, turnId }: VideoTurnRef, base64: string, piece: VideoPiece) {
    const key = JSON.stringify([projectId, sessionId, turnId]);
    if (piece.index === 0) arrival = { key, pieces: [] };
    if (arrival?.key !== key || arrival.pieces.length !== piece.index) {
      throw new Error('A piece of the video is missing');
    }
    const { pieces } = arrival;
    pieces.push(base64);
    if (!piece.isLast) return undefined;
    arrival = undefined;
    return pieces;
  }

  async function save(video: VideoTurnRef & StoredVideo & { piece?: VideoPiece }): Promise<string | null> {
    const { base64, piece, ...turn } = video;
    const texts = piece ? collect(turn, base64, piece) : [base64];
    return texts ? storage.saveVideo({ ...turn, data: decode(texts) }) : null;
  }

  return {
    'video:save': request => handleVideoSave(request, dialog, account),
    'video-storage:save': save,
    async 'video-storage:get'({ url, ...turn }, signal) {
      const stored = await storage.getVideo(turn);
      if (stored || !url) return stored;
      const data = await fetchRemoteMedia(RECORDING, url, account, signal);
      const isWebm = data.toString('latin1', 0, 4) === WEBM_BEGINNING;
      await storage.saveVideo({ ...turn, format: isWebm ? 'webm' : 'mp4', data });
      return storage.getVideo(turn);
    },
    'video-storage:save-metadata': turn => storage.saveVideoMetadata(turn),
    'video-storage:get-path': turn => storage.getVideoPath(turn),
    'video-storage:get-metadata': turn => storage.getVideoMetadata(turn),
    'video-storage:delete-session': ({ projectId, sessionId }) => storage.deleteSession(projectId, sessionId),
  };
}

/** In pieces, so that a long video neither doubles in memory nor holds up the host. */
function* decode(texts: readonly string[]): Generator<Uint8Array> {
  for (const base64 of texts) {
    for (let start = 0; start < base64.length; start += PIECE) {
      yield Buffer.from(base64.slice(start, start + PIECE), 'base64');
    }
  }
}
