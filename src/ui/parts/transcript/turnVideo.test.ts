/*
 * Checks which video a turn offers for different mixes of live, saved and server data. Each case
 * lays its few inputs over the empty `nothing` and names the fields that matter to it, or gives no
 * source when undefined is expected.
 */
import { expect, test } from 'vitest';
import { resolveTurnVideoSource, type TurnVideoInputs } from './turnVideo.ts';

const marker = (label: string) => ({ timestamp: 1, actionName: 'click_at', label });
const nothing: TurnVideoInputs = {
  turnId: 'turn',
  isRunActive: false,
  liveMarkers: [],
  savedMetadataByTurnId: {},
  loadedVideoByTurnId: {},
};

// Cases without `activeTurnId` go through the choice for turns that are not active. The running
// case sets an old server address as well, to show that it stays out of `videoBlobUrl` and
// `hasVideo`.
test.each<{ is: string; inputs: Partial<TurnVideoInputs>; source: object | undefined }>([
  { is: 'nothing for a turn without a recording', inputs: {}, source: undefined },
  {
    is: 'the live view while the turn runs, and no older recording',
    inputs: { activeTurnId: 'turn', isRunActive: true, liveFrameUrl: 'frame', serverVideoUrl: 'old' },
    source: { canOpenLive: true, isLive: true, frameUrl: 'frame', videoBlobUrl: undefined, hasVideo: false },
  },
  {
    is: 'the recording in memory when the turn has just ended',
    inputs: {
      activeTurnId: 'turn',
      liveVideoBlobUrl: 'live',
      liveFrameUrl: 'frame',
      liveMarkers: [marker('live')],
    },
    source: {
      canOpenLive: false,
      frameUrl: undefined,
      videoBlobUrl: 'live',
      hasVideo: true,
      markers: [marker('live')],
    },
  },
  {
    is: 'the stored markers, even an empty list, over those of the server',
    inputs: {
      serverVideoUrl: 'server',
      serverMarkers: [marker('server')],
      savedMetadataByTurnId: { turn: { actionMarkers: [] } },
    },
    source: { videoBlobUrl: 'server', markers: [], hasVideo: true },
  },
  {
    is: 'a recording that is loaded when it is opened',
    inputs: { savedMetadataByTurnId: { turn: { actionMarkers: [marker('saved')] } } },
    source: { markers: [marker('saved')], hasVideo: true, isLive: false },
  },
])('a turn offers $is', ({ inputs, source }) => {
  const offered = resolveTurnVideoSource({ ...nothing, ...inputs });
  // Fields that a case does not name, such as `turnId`, are not compared.
  if (source) expect(offered).toMatchObject(source);
  else expect(offered).toBeUndefined();
});
