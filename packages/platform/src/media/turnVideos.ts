// The recordings of agents, as the host keeps them.
import type { ActionMarker } from '@zorvanta/engine-core';
import type { VideoMetadata, VideoTurnRef } from '@zorvanta/shared/records';
import { base64Of } from '@zorvanta/shared-types';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import type { VideoSource } from '../bridge/videoDownloads.ts';
import type { RecordedVideo } from './encoderMessages.ts';
import { base64ToBlob } from './objectUrls.ts';

export interface TurnVideo {
  blob?: Blob;
  /** In place of the recording itself, where it lies elsewhere. */
  url?: string;
  /** What the agent did when. */
  markers: readonly ActionMarker[];
}

/** Under which name the recording of a child agent lies beside those of the chat's turns, which go by their messages. */
export const childVideoTurnId = (agentId: string): string =>
  agentId.startsWith('child-') ? `child-video:${agentId}` : agentId;

/** In bytes: the page stands still while the host takes over a text, and longer for a long one. */
const PIECE = 48 * 1024;

let lastStore: Promise<void> = Promise.resolve();

/** One recording after the other, since agents tend to end together. Rejects when the host could not store it. */
export function persistTurnVideo(
  turn: VideoTurnRef,
  video: RecordedVideo,
  markers: ActionMarker[],
): Promise<void> {
  const store = lastStore.then(() => storeInPieces(turn, video, markers));
  lastStore = store.catch(() => {});
  return store;
}

async function storeInPieces(
  turn: VideoTurnRef,
  { blob, format, durationMs }: RecordedVideo,
  actionMarkers: ActionMarker[],
): Promise<void> {
  const storage = getDesktopApi()?.videoStorage;
  if (!storage) throw new Error('There is no place for recordings');
  const count = Math.ceil(blob.size / PIECE);
  for (let index = 0; index < count; index++) {
    const bytes = await blob.slice(index * PIECE, (index + 1) * PIECE).arrayBuffer();
    const base64 = base64Of(new Uint8Array(bytes));
    await storage.save({ ...turn, format, base64, piece: { index, isLast: index === count - 1 } });
  }
  const { turnId, sessionId } = turn;
  const metadata = { turnId, sessionId, format, durationMs, recordedAt: Date.now(), actionMarkers };
  await storage.saveMetadata({ ...turn, metadata });
}

/** Nothing when the turn was not recorded, or its recording had to make room for newer ones. */
export async function loadLocalTurnVideo(
  turn: VideoTurnRef & { /** Where another machine's recording lies. */ url?: string },
): Promise<TurnVideo | undefined> {
  const storage = getDesktopApi()?.videoStorage;
  if (!storage) return undefined;
  const [video, metadata] = await Promise.all([storage.get(turn), storage.getMetadata(turn)]);
  if (!video?.base64) return undefined;
  const blob = base64ToBlob(video.base64, `video/${video.format}`);
  return { blob, markers: metadata?.actionMarkers ?? [] };
}

/** For the user's own copy. The host copies its file by itself, where it has one. */
export async function turnVideoSource(
  turn: VideoTurnRef,
  blob: Blob,
  filename: string,
): Promise<VideoSource> {
  const localPath = await getDesktopApi()?.videoStorage.getPath(turn);
  return localPath ? { kind: 'localPath', localPath, filename } : { kind: 'blob', blob, filename };
}

export async function getTurnVideoMetadata(turn: VideoTurnRef): Promise<VideoMetadata | undefined> {
  return (await getDesktopApi()?.videoStorage.getMetadata(turn)) ?? undefined;
}
