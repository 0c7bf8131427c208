import type { ChatActivity } from '@zorvanta/platform';
import { type ComponentType, memo } from 'react';
import { BLOCK_VIEWS } from './blockViews.ts';
import type { ChatTurn } from './chatTurns.ts';
import styles from './TurnView.module.css';
import type { BlockProps } from './transcriptContext.ts';
import { type BlockKind, turnBlocks } from './turnBlocks.ts';
import { VideoButton } from './VideoButton.tsx';

export interface TurnViewProps {
  turn: ChatTurn;
  /** Only where something may still happen. */
  activity?: ChatActivity;
  isLast: boolean;
}

export const TurnView = memo(function TurnView({ turn, activity, isLast }: TurnViewProps) {
  return (
    <>
      {turnBlocks(turn.messages, activity, isLast).map((block, index) => {
        const View = BLOCK_VIEWS[block.kind] as ComponentType<BlockProps<BlockKind>>;
        const place = `${turn.index}/${index}`;
        return <View key={place} place={place} block={block} turn={turn} isLastTurn={isLast} />;
      })}
      <VideoButton of={turn.messages[0]?.id} className={styles.end} />
    </>
  );
});
