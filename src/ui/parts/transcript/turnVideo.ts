/*
 * Chooses the video that a turn offers and the action markers that go with it. The active turn has
 * its own path, because live frames and the recording in memory belong to it. Another turn takes a
 * loaded recording first, then the server's, then saved metadata alone, and without any of these
 * it offers nothing.
 */
import type { ActionMarker } from '@zorvanta/engine-core';

/** The live view or the recording that a turn offers. */
export interface TurnVideoSource {
  /** The id of the turn's user message. */
  turnId: string;
  isLive: boolean;
  frameUrl?: string;
  /** Absent while the recording is not loaded. */
  videoBlobUrl?: string;
  markers: readonly ActionMarker[];
  canOpenLive: boolean;
  /**
   * Can be true without `videoBlobUrl`, since saved metadata alone counts as a recording.
   */
  hasVideo: boolean;
}

interface Recording {
  blobUrl: string;
  markers: readonly ActionMarker[];
}

export interface TurnVideoInputs {
  turnId: string;
  /** The turn that runs, or that was the last to run. */
  activeTurnId?: string;
  isRunActive: boolean;
  liveFrameUrl?: string;
  /** The active turn's recording, when it is already in memory. */
  liveVideoBlobUrl?: string;
  liveMarkers: readonly ActionMarker[];
  /** The run's uploaded recording. */
  serverVideoUrl?: string;
  serverMarkers?: readonly ActionMarker[];
  savedMetadataByTurnId: Readonly<Record<string, { actionMarkers?: readonly ActionMarker[] } | undefined>>;
  loadedVideoByTurnId: Readonly<Record<string, Recording | undefined>>;
}

export function resolveTurnVideoSource(inputs: TurnVideoInputs): TurnVideoSource | undefined {
  const { turnId, serverVideoUrl } = inputs;
  const loaded = inputs.loadedVideoByTurnId[turnId];
  const saved = inputs.savedMetadataByTurnId[turnId];
  if (turnId === inputs.activeTurnId) return activeTurnSource(inputs, loaded, saved);

  const recorded = { turnId, isLive: false, canOpenLive: false, hasVideo: true };
  if (loaded) return { ...recorded, videoBlobUrl: loaded.blobUrl, markers: loaded.markers };
  if (serverVideoUrl) {
    // `??` keeps a saved empty list, so the server's markers do not replace it.
    const markers = saved?.actionMarkers ?? inputs.serverMarkers ?? [];
    return { ...recorded, videoBlobUrl: serverVideoUrl, markers };
  }
  return saved && { ...recorded, markers: saved.actionMarkers ?? [] };
}

function activeTurnSource(
  inputs: TurnVideoInputs,
  loaded: Recording | undefined,
  saved: { actionMarkers?: readonly ActionMarker[] } | undefined,
): TurnVideoSource {
  const { turnId, isRunActive, liveVideoBlobUrl, liveMarkers } = inputs;
  // During a run, loaded and server recordings are passed over, as they would show something
  // older.
  const videoBlobUrl = isRunActive
    ? liveVideoBlobUrl
    : (liveVideoBlobUrl ?? loaded?.blobUrl ?? inputs.serverVideoUrl);
  // Empty live or loaded markers fall through, but a saved list counts even when empty: with saved
  // `[]`, one live marker and no recording in memory or loaded, `markers` is `[]`.
  return {
    turnId,
    isLive: isRunActive,
    canOpenLive: isRunActive,
    frameUrl: isRunActive ? inputs.liveFrameUrl : undefined,
    videoBlobUrl,
    markers:
      (liveVideoBlobUrl && ifAny(liveMarkers)) ||
      (!isRunActive && ifAny(loaded?.markers)) ||
      (saved?.actionMarkers ?? ifAny(liveMarkers) ?? inputs.serverMarkers ?? []),
    hasVideo: Boolean(saved || loaded || videoBlobUrl),
  };
}

/**
 * An empty array is truthy, so it becomes undefined here to let `||` and `??` move on.
 */
const ifAny = (markers: readonly ActionMarker[] | undefined) => (markers?.length ? markers : undefined);
