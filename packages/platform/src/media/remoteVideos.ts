import type { ActionMarker } from '@zorvanta/engine-core';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { askWebService, getWebClient } from '../bridge/webClient.ts';
import type { TurnVideo } from './turnVideos.ts';

interface ListedVideo {
  childId?: string;
  videoUrl?: string;
  markers?: ActionMarker[];
}

/** What an engine has recorded, by the child agent that it shows. Never fails; none where the host keeps recordings. */
export async function loadRemoteChildVideos(sessionId: string): Promise<ReadonlyMap<string, TurnVideo>> {
  const found = new Map<string, TurnVideo>();
  if (!sessionId || getDesktopApi() || !getWebClient()) return found;
  try {
    const answer = await askWebService<object>(`/api/chat-videos/${encodeURIComponent(sessionId)}`);
    // The one list in it, whatever it is called.
    const videos: ListedVideo[] = [answer, ...Object.values(answer)].find(Array.isArray) ?? [];
    for (const { childId, videoUrl: url, markers } of videos) {
      if (childId && url) found.set(childId, { url, markers: Array.isArray(markers) ? markers : [] });
    }
  } catch (error) {
    console.warn('[media] The recordings of a chat could not be listed:', error);
  }
  return found;
}
