// Which agents of a chat can be watched, now or afterwards.
import { atom } from 'jotai';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { appStore } from '../state/appStore.ts';
import { atomPerKey } from '../state/atomPerKey.ts';
import { loadRemoteChildVideos } from './remoteVideos.ts';
import { childVideoTurnId, getTurnVideoMetadata, loadLocalTurnVideo, type TurnVideo } from './turnVideos.ts';

export type ChildStream =
  | { kind: 'live' }
  /** `video` only where the host has not stored it. */
  | { kind: 'recorded'; video?: TurnVideo }
  | { kind: 'none' };

/**
 * By the id of the child agent, or of the message that began the turn of the chat's own agent. Nothing is known yet of the
 * others.
 */
export const childStreamsOf = atomPerKey((_sessionId: string) =>
  atom<Readonly<Record<string, ChildStream | undefined>>>({}),
);

/**
 * The newest picture, a JPEG or PNG as base64. Apart from the rest, because pictures come many times a second and concern only
 * who watches; and without an address of its own, because each of those costs a question to the browser.
 */
export const liveFrameOf = atomPerKey((_streamKey: string) => atom<string>());

export const streamKeyOf = (sessionId: string, childId: string): string => `${sessionId}:${childId}`;

export function setChildStream(sessionId: string, childId: string, stream: ChildStream): void {
  appStore.set(childStreamsOf(sessionId), streams => ({ ...streams, [childId]: stream }));
}

/** For a recording that lies elsewhere. One that is known here goes before it. */
export function addRemoteRecording(sessionId: string, childId: string, video: TurnVideo): void {
  const known = appStore.get(childStreamsOf(sessionId))[childId];
  if (!known || known.kind === 'none') setChildStream(sessionId, childId, { kind: 'recorded', video });
}

/** For a chat whose messages were deleted: what comes next may have the names of the agents that went with them. */
export function forgetOtherRecordings(sessionId: string, kept: ReadonlySet<string>): void {
  appStore.set(childStreamsOf(sessionId), streams =>
    Object.fromEntries(Object.entries(streams).filter(([id]) => kept.has(id))),
  );
}

/** Looks for the recordings of agents that worked before this page was opened. `startedAt` says by id when they began. */
export async function findChildRecordings(
  projectId: string,
  sessionId: string,
  startedAt: ReadonlyMap<string, number>,
): Promise<void> {
  const unknown = [...startedAt].filter(([childId]) => !appStore.get(childStreamsOf(sessionId))[childId]);
  if (unknown.length === 0) return;
  const remote = await loadRemoteChildVideos(sessionId);
  const found = await Promise.all(
    unknown.map(async ([childId, start]): Promise<[string, ChildStream]> => {
      const video = remote.get(childId);
      if (video) return [childId, { kind: 'recorded', video }];
      const turn = { projectId, sessionId, turnId: childVideoTurnId(childId) };
      const metadata = await getTurnVideoMetadata(turn).catch(() => undefined);
      // An older one shows an agent of the same name, whose turn was deleted.
      const isOwn = metadata && (metadata.recordedAt ?? start) >= start;
      return [childId, { kind: isOwn ? 'recorded' : 'none' }];
    }),
  );
  // What the agent has begun to show meanwhile is newer.
  appStore.set(childStreamsOf(sessionId), streams => ({ ...Object.fromEntries(found), ...streams }));
}

/** Nothing when there is none, or none any more. */
export async function loadChildVideo(
  projectId: string,
  sessionId: string,
  childId: string,
): Promise<TurnVideo | undefined> {
  const stream = appStore.get(childStreamsOf(sessionId))[childId];
  const known = stream?.kind === 'recorded' ? stream.video : undefined;
  // The application's own window plays nothing from other addresses: its host gets it.
  if (known && !(known.url && getDesktopApi())) return known;
  const turn = { projectId, sessionId, turnId: childVideoTurnId(childId) };
  const video = await loadLocalTurnVideo({ ...turn, url: known?.url });
  return video && { ...video, ...(known && { markers: known.markers }) };
}
