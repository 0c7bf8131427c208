/*
 * Draws a child agent that is still at work: a header with its label, action count and spinner,
 * and below it the actions so far. Whether the actions are unfolded is kept in the transcript
 * context under the block's key, so the count button and the group's own header drive the same
 * state.
 */
import { Bot } from 'lucide-react';
import { classNames } from '../../kit/classNames.ts';
import { Spinner } from '../../kit/Spinner.tsx';
import { ActionGroup } from './ActionGroup.tsx';
import { actionCount } from './ActionGroupHeader.tsx';
import blockHeader from './blockHeader.module.css';
import cardStyles from './ChildAgentCard.module.css';
import { DiscoveryIntro, isDiscovery } from './DiscoveryIntro.tsx';
import styles from './RunningChild.module.css';
import { useTranscript } from './transcriptContext.ts';
import type { TranscriptTurn } from './transcriptTurns.ts';
import type { RunningChildBlock } from './turnBlocks.ts';
import { VideoButton } from './VideoButton.tsx';

export function RunningChild({ block, turn }: { block: RunningChildBlock; turn: TranscriptTurn }) {
  const transcript = useTranscript();
  const { childId, label, actions } = block;
  const { onOpenChildLive, openGallery } = transcript;
  const toggle = () => transcript.onToggleActionGroup(block.key);
  const isExpanded = transcript.expandedActionGroups.has(block.key);
  // Needs both a handler from the host and media that can be opened live. A child without an entry
  // in `childMediaById` yields undefined, and no button is drawn.
  const liveButton = onOpenChildLive && transcript.childMediaById[childId]?.canOpenLive && (
    <VideoButton kind="live" onOpen={() => onOpenChildLive(childId)} />
  );
  // A lone child keeps its action group on the page even when folded, while one of many shows it
  // only when expanded. With three actions and folded, one of many is just a header with its
  // count; with none, neither count nor group appears.
  return (
    <div>
      <div className={blockHeader.header}>
        <div className={cardStyles.title}>
          <span className={classNames(cardStyles.status, cardStyles.running)}>
            <Bot size={16} />
          </span>
          <span className={cardStyles.label}>{label}</span>
          {actions.length > 0 && (
            <button type="button" className={styles.count} aria-expanded={isExpanded} onClick={toggle}>
              {actionCount(actions.length)}
            </button>
          )}
          <Spinner size={14} label="Running" className={cardStyles.running} />
        </div>
        {!isDiscovery(label) && liveButton}
      </div>
      <DiscoveryIntro label={label} liveButton={liveButton} />
      {actions.length > 0 && (isExpanded || !block.isOneOfMany) && (
        <div className={cardStyles.content}>
          <ActionGroup
            actions={actions}
            actionMessages={block.actionMessages}
            isBusy
            hasAgentResponse={false}
            isExpanded={isExpanded}
            onToggleExpand={toggle}
            onScreenshotClick={openGallery && (message => openGallery(turn, message))}
            collapseActiveActions={block.isOneOfMany}
            hideCompletedHeader
          />
        </div>
      )}
    </div>
  );
}
