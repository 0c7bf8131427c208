import { useIsNarrowScreen } from '@zorvanta/platform';
import { Play } from 'lucide-react';
import { Button } from '../../kit/Button.tsx';
import { useTranscript } from './transcriptContext.ts';
import styles from './VideoButton.module.css';

export interface VideoButtonProps {
  /** The id of a turn's first message or of a child agent. */
  of: string | undefined;
  className?: string;
}

/** Shows while the agent can be watched, or has been recorded. */
export function VideoButton({ of: id, className }: VideoButtonProps) {
  const { videos, openVideo } = useTranscript().host;
  const isNarrow = useIsNarrowScreen();
  const kind = id === undefined ? undefined : videos?.[id];
  if (id === undefined || !kind || !openVideo) return null;
  const isLive = kind === 'live';
  return (
    <Button
      size="sm"
      variant="ghost"
      icon={isLive ? <span className={styles.dot} /> : <Play size={14} />}
      className={className}
      onClick={() => openVideo(id)}
    >
      {isLive && !isNarrow ? 'Live video' : 'Video'}
    </Button>
  );
}
