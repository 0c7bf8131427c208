import { useIsNarrowScreen } from '@zorvanta/platform';
import { Play } from 'lucide-react';
import { Button } from '../../kit/Button.tsx';
import styles from './VideoButton.module.css';

export interface VideoButtonProps {
  kind: 'live' | 'recorded';
  onOpen: () => void;
}

export function VideoButton({ kind, onOpen }: VideoButtonProps) {
  const isNarrow = useIsNarrowScreen();
  const isLive = kind === 'live';
  return (
    <Button
      size="sm"
      variant="ghost"
      icon={isLive ? <span className={styles.dot} /> : <Play size={14} />}
      onClick={onOpen}
    >
      {isLive && !isNarrow ? 'Live video' : 'Video'}
    </Button>
  );
}

interface TurnLiveState {
  isLastTurn: boolean;
  isRunning: boolean;
  canOpenLive: boolean;
  headerLiveButtonWillRender: boolean;
}

/** The live view opens from the header of the running group; a turn without such a header offers it at its end. */
export function shouldShowStandaloneTurnLiveButton(state: TurnLiveState): boolean {
  return state.isLastTurn && state.isRunning && state.canOpenLive && !state.headerLiveButtonWillRender;
}
