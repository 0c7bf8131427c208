import { chatActivityOf, LEAD_AGENT, liveFrameOf, streamKeyOf } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { Maximize2 } from 'lucide-react';
import { LiveCaption } from '../media/LiveCaption.tsx';
import { LiveView } from '../media/LiveView.tsx';
import styles from './LiveRun.module.css';

interface LiveRunProps {
  sessionId: string;
  /** Of the message that began the run. */
  videoId: string;
  onEnlarge: () => void;
}

/** What the agent of a run sees and does, beside the steps that it works through. */
export function LiveRun({ sessionId, videoId, onEnlarge }: LiveRunProps) {
  const frame = useAtomValue(liveFrameOf(streamKeyOf(sessionId, videoId)));
  const action = useAtomValue(chatActivityOf(sessionId)).actions[LEAD_AGENT];
  return (
    <button type="button" className={styles.live} title="Enlarge the live view" onClick={onEnlarge}>
      <span className={styles.picture}>
        <LiveView frame={frame} />
      </span>
      <span className={styles.caption}>
        <LiveCaption action={action?.intent} />
        <Maximize2 size={14} />
      </span>
    </button>
  );
}
