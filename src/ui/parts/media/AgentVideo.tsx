/*
 * Shows an agent's live picture in a dialog and puts its recording in the same player once the
 * stream is no longer live. AgentVideo reads from the store whether the agent is live; when that
 * turns false, useRecording loads the video and gives the player a URL. Until then the player has
 * no source and shows the placeholder, which holds the newest frame or says why there is nothing.
 * The download button comes with the recording.
 */
import {
  appStore,
  chatActivityOf,
  childStreamsOf,
  childVideoTurnId,
  liveFrameOf,
  loadChildVideo,
  projectByIdAtom,
  showToast,
  streamKeyOf,
  type TurnVideo,
  turnVideoSource,
  type VideoSource,
} from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { useEffect, useRef, useState } from 'react';
import { DialogFrame } from '../../kit/DialogFrame.tsx';
import styles from './AgentVideo.module.css';
import { LiveCaption } from './LiveCaption.tsx';
import { LiveView } from './LiveView.tsx';
import { buildRecordingFileName } from './recordingName.ts';
import { VideoDownloadButton } from './VideoDownloadButton.tsx';
import { VideoPlayer } from './VideoPlayer.tsx';

export interface AgentVideoProps {
  projectId: string;
  sessionId: string;
  childId: string;
  /** What the agent is called. */
  label: string;
  onClose: () => void;
}

/** What an agent sees, and its recording as soon as it is done. */
export function AgentVideo(props: AgentVideoProps) {
  const { sessionId, childId, label, onClose } = props;
  const isLive = useAtomValue(childStreamsOf(sessionId))[childId]?.kind === 'live';
  // Keeps the value of the first render. Whoever opened the dialog during the stream gets the
  // recording at its end, where the live picture stopped; opened later, it does not start there.
  const [hasBeenLive] = useState(isLive);
  const dialog = useRef<HTMLDivElement>(null);
  const recording = useRecording(props, isLive);
  const emptyMessage = isLive
    ? undefined
    : recording === null
      ? 'This recording is no longer stored.'
      : 'Loading the recording...';
  return (
    <DialogFrame
      ref={dialog}
      className={styles.dialog}
      onClose={onClose}
      aria-label={label}
      // The player itself, where no control has keys of its own.
      initialFocus={() => dialog.current?.firstElementChild as HTMLElement}
    >
      <VideoPlayer
        src={recording?.url}
        title={label}
        markers={recording?.markers}
        onClose={onClose}
        buttons={recording && <Download {...props} {...recording} />}
        placeholder={<LivePicture {...props} emptyMessage={emptyMessage} />}
        status={isLive && <CurrentAction {...props} />}
        startsAtEnd={hasBeenLive}
      />
    </DialogFrame>
  );
}

/** Apart, because nothing else changes with each picture. */
function LivePicture({ sessionId, childId, emptyMessage }: AgentVideoProps & { emptyMessage?: string }) {
  const frame = useAtomValue(liveFrameOf(streamKeyOf(sessionId, childId)));
  return <LiveView frame={frame} emptyMessage={emptyMessage} />;
}

function CurrentAction({ sessionId, childId }: AgentVideoProps) {
  const action = useAtomValue(chatActivityOf(sessionId)).actions[childId];
  return (
    <p className={styles.live}>
      <LiveCaption action={action?.intent} />
    </p>
  );
}

/** Nothing while it loads, null when there is none. */
function useRecording({ projectId, sessionId, childId }: AgentVideoProps, isLive: boolean) {
  const [recording, setRecording] = useState<(TurnVideo & { url: string }) | null>();
  useEffect(() => {
    // Nothing is loaded during the stream. When isLive turns false, the effect runs again and
    // loads.
    if (isLive) return;
    let ownUrl: string | undefined;
    // Turns false on unmount or when another video is asked for. A load that ends after that sets
    // no state and creates no URL that nobody would revoke.
    let isWanted = true;
    loadChildVideo(projectId, sessionId, childId)
      .catch(error => {
        console.warn('[AgentVideo] Failed to load the recording:', error);
        // A failed load goes on as undefined and so ends as null below, which the dialog words
        // like a recording that is not stored.
        return undefined;
      })
      .then(video => {
        if (!isWanted) return;
        // Only a URL made here from a blob is remembered for revoking; one that came with the
        // video is used as it is.
        ownUrl = video?.blob && URL.createObjectURL(video.blob);
        const url = ownUrl ?? video?.url;
        setRecording(video && url ? { ...video, url } : null);
      });
    return () => {
      isWanted = false;
      if (ownUrl) URL.revokeObjectURL(ownUrl);
    };
  }, [projectId, sessionId, childId, isLive]);
  return recording;
}

function Download({ projectId, sessionId, childId, label, blob, url }: AgentVideoProps & TurnVideo) {
  // Runs when the button asks for the source, so the name has the project's name and the time of
  // that moment. A blob of type "video/webm" gives the extension "webm", as does having no blob.
  const getSource = async (): Promise<VideoSource> => {
    const filename = buildRecordingFileName({
      projectName: appStore.get(projectByIdAtom)(projectId)?.name ?? '',
      title: label,
      timestamp: new Date(),
      extension: blob?.type.split('/')[1] ?? 'webm',
    });
    if (!blob) return { kind: 'url', url, filename };
    return turnVideoSource({ projectId, sessionId, turnId: childVideoTurnId(childId) }, blob, filename);
  };
  const onError = (text: string) =>
    showToast(appStore, `The recording could not be saved: ${text}`, { kind: 'error' });
  return <VideoDownloadButton getSource={getSource} onError={onError} />;
}
