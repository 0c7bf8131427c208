// Which agents of a chat can be watched, now or afterwards.
import { atom } from 'jotai';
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

/** Looks for the recordings of agents that worked before this page was opened. */
export async function findChildRecordings(
  projectId: string,
  sessionId: string,
  childIds: readonly string[],
): Promise<void> {
  const unknown = childIds.filter(childId => !appStore.get(childStreamsOf(sessionId))[childId]);
  if (unknown.length === 0) return;
  const remote = await loadRemoteChildVideos(sessionId);
  const found = await Promise.all(
    unknown.map(async (childId): Promise<[string, ChildStream]> => {
      const video = remote.get(childId);
      if (video) return [childId, { kind: 'recorded', video }];
      const turn = { projectId, sessionId, turnId: childVideoTurnId(childId) };
      const metadata = await getTurnVideoMetadata(turn).catch(() => undefined);
      return [childId, { kind: metadata ? 'recorded' : 'none' }];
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
  if (stream?.kind === 'recorded' && stream.video) return stream.video;
  return loadLocalTurnVideo({ projectId, sessionId, turnId: childVideoTurnId(childId) });
}
