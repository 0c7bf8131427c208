/*
 * Draws one turn: the user's message, the agent's blocks in order, and at the end whatever belongs
 * to the running work. The segments of the turn are made into blocks, and blockNode picks a
 * component for each kind; answers, on their own or inside a child's card, go through
 * responseNode, where the host may replace the content. Shared state and callbacks come from the
 * transcript context, while the props carry what differs between turns. The action under way is
 * held until its record arrives and appears in the open group, or in a group of its own if there
 * is none.
 */
import type { AssistantV2FallbackOffer } from '@zorvanta/engine-core';
import type { ChatMessage } from '@zorvanta/shared-types';
import { Eye } from 'lucide-react';
import { memo, type ReactNode, useContext, useRef } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Spinner } from '../../kit/Spinner.tsx';
import { ActionGroup } from './ActionGroup.tsx';
import { AgentMessage, AgentText } from './AgentMessage.tsx';
import styles from './ChatTurnView.module.css';
import { ChildAgentCard } from './ChildAgentCard.tsx';
import { MessageFeedback } from './MessageFeedback.tsx';
import { isBlankModelText } from './messageText.ts';
import { OwnMachineFallbackPanel } from './OwnMachineFallbackPanel.tsx';
import { RunningChild } from './RunningChild.tsx';
import { ScreenshotsContext, type TranscriptContextValue, useTranscript } from './transcriptContext.ts';
import type { TranscriptTurn } from './transcriptTurns.ts';
import { type ActionsBlock, type ChildCardBlock, type TurnBlock, turnBlocks } from './turnBlocks.ts';
import type { LiveAction, TranscriptSegment } from './turnModel.ts';
import { UserMessage } from './UserMessage.tsx';
import { shouldShowStandaloneTurnLiveButton, VideoButton } from './VideoButton.tsx';

export interface ChatTurnViewProps {
  turn: TranscriptTurn;
  isLastTurn: boolean;
  /** Both only for the last turn. */
  liveAction?: LiveAction;
  isBrowserInstalling?: boolean;
  isEditing: boolean;
  /** Absent while messages cannot be edited. */
  onEdit?: (messageId: string) => void;
  onEndEdit: () => void;
}

/**
 * The memo skips a turn whose props are the same objects as before, so callers must pass stable
 * callbacks. A change of the transcript context draws it again regardless.
 */
export const ChatTurnView = memo(function ChatTurnView(given: ChatTurnViewProps) {
  const { turn, isLastTurn, onEdit } = given;
  const { userMessage, segments } = turn;
  const transcript = useTranscript();
  const { isBusy, onOpenTurnLive } = transcript;
  const liveAction = useUntilRecorded(given.liveAction, segments, isBusy);
  // The held action replaces the given one here, so LeadActions and the group at the end work with
  // the same value.
  const props = { ...given, liveAction };

  const blocks = turnBlocks(segments, { turnIndex: turn.index, isBusy });
  // Answers that already stand in a segment must not appear twice; those left over follow after
  // the blocks. Other segments put false into the set, which matches no id.
  const shown = new Set(segments.map(segment => segment.type === 'response' && segment.message.id));
  const nodes = [
    ...blocks.map(block => blockNode(block, props, transcript)),
    ...turn.responses
      .filter(({ id }) => !shown.has(id))
      .map(message => responseNode(message, props, transcript)),
  ].filter(Boolean);

  // The first action of a group is not recorded yet, so there is no group to show it.
  const hasOpenGroup = blocks.some(
    block =>
      block.kind === 'runningChild' || (block.kind === 'actions' && block.isLatest && !block.isAnswered),
  );

  // Decides whether the live button has a header to sit in. Only a group of the lead agent has
  // one: if the last actions belong to a child, or there are none, the button stands alone below
  // the turn.
  const lastActions = segments.findLast(segment => segment.type === 'actions');
  const showsLiveButton = shouldShowStandaloneTurnLiveButton({
    isLastTurn,
    isRunning: isBusy,
    canOpenLive: (userMessage && transcript.turnMediaById[userMessage.id]?.canOpenLive) ?? false,
    headerLiveButtonWillRender: lastActions !== undefined && lastActions.childId === undefined,
  });

  return (
    <>
      {userMessage && (
        <UserMessage
          message={userMessage}
          isEditing={props.isEditing}
          onEdit={onEdit && (() => onEdit(userMessage.id))}
          onEndEdit={props.onEndEdit}
        />
      )}
      {nodes}
      {liveAction && !hasOpenGroup && (
        <ActionGroup
          actions={[]}
          actionMessages={[]}
          currentAction={liveAction}
          isBusy
          hasAgentResponse={false}
          isExpanded={false}
          onToggleExpand={() => {}}
        />
      )}
      {showsLiveButton && userMessage && onOpenTurnLive && (
        <div className={styles.end}>
          <VideoButton kind="live" onOpen={() => onOpenTurnLive(userMessage.id)} />
        </div>
      )}
      {props.isBrowserInstalling && (
        <div role="status" className={styles.installing}>
          <Spinner size={14} />
          Installing testing browser…
        </div>
      )}
    </>
  );
});

/**
 * An action ends a moment before or after its record arrives. It shows until then, or the page would twitch. One that
 * failed may never be recorded, and shows until the agent goes on.
 */
function useUntilRecorded(
  action: LiveAction | undefined,
  segments: readonly TranscriptSegment[],
  isBusy: boolean,
): LiveAction | undefined {
  // The count works as a clock. An action that begins at 4 records shows while the count is 4; its
  // own record makes it 5, and the action disappears in the same draw in which the recorded step
  // appears.
  const recorded = segments.reduce((sum, segment) => sum + recordsOfLead(segment), 0);
  // A ref and not state, because it is written while drawing and must take effect in that same
  // draw.
  const latest = useRef<{ action: LiveAction; recorded: number }>(undefined);
  // A new object means a new action and takes the present count with it. When the action becomes
  // undefined the old one stays, which bridges the gap until its record comes.
  if (action && action !== latest.current?.action) latest.current = { action, recorded };
  // Once the run is over no record is awaited, so an action that never got one does not linger.
  if (!isBusy) latest.current = undefined;
  return latest.current?.recorded === recorded ? latest.current.action : undefined;
}

/** How many steps and answers of the lead agent itself. */
function recordsOfLead(segment: TranscriptSegment): number {
  // Only the agent's own answers count. Other messages among the responses would end the action
  // too early.
  if (segment.type === 'response') return segment.message.role === 'model' ? 1 : 0;
  // Steps of a child agent may arrive while the lead's action is still under way and must not hide
  // it.
  return segment.childId === undefined ? segment.actions.length : 0;
}

function blockNode(
  block: TurnBlock,
  props: ChatTurnViewProps,
  transcript: TranscriptContextValue,
): ReactNode {
  // The key goes on the outermost element because the results stand in one array. It comes from
  // the block, so a group keeps its component while steps are added.
  switch (block.kind) {
    case 'response':
      return responseNode(block.message, props, transcript);
    case 'actions':
      return <LeadActions key={block.key} block={block} {...props} />;
    case 'runningChild':
      return <RunningChild key={block.key} block={block} turn={props.turn} />;
    case 'childCard': {
      // Messages that give nothing are dropped here, so that ChildCard can tell by the length
      // whether there is anything to show.
      const responses = block.responses
        .map(message => responseNode(message, props, transcript))
        .filter(Boolean);
      return (
        <ChildCard key={block.key} block={block} turn={props.turn}>
          {responses}
        </ChildCard>
      );
    }
  }
}

/** The actions of the lead agent. */
function LeadActions({ block, turn, isLastTurn, liveAction }: ChatTurnViewProps & { block: ActionsBlock }) {
  const transcript = useTranscript();
  const { openGallery, onOpenTurnLive, onOpenTurnVideo } = transcript;
  // The live action, the busy state and the live button belong to this one group. Without the
  // check for the last turn, the latest group of an old turn would seem to be working again.
  const isActive = isLastTurn && block.isLatest;
  // What came before the newest turn is history, answered or not.
  const isFolded = block.isAnswered || !isLastTurn;

  // A turn may begin without a user message. Media are filed under that message's id, so such a
  // turn gets no video buttons.
  const turnId = turn.userMessage?.id;
  const media = turnId === undefined ? undefined : transcript.turnMediaById[turnId];
  // Live goes before recorded: if an active group is already answered and has both, only the live
  // button is shown. The recorded one needs a folded group.
  const buttons = (
    <>
      {isFolded && openGallery && (
        <ImagesButton messages={block.actionMessages} onOpen={() => openGallery(turn)} />
      )}
      {turnId !== undefined && isActive && media?.canOpenLive && onOpenTurnLive ? (
        <VideoButton kind="live" onOpen={() => onOpenTurnLive(turnId)} />
      ) : (
        turnId !== undefined &&
        isFolded &&
        media?.hasVideo &&
        onOpenTurnVideo && <VideoButton kind="recorded" onOpen={() => onOpenTurnVideo(turnId)} />
      )}
    </>
  );
  return (
    <ActionGroup
      actions={block.actions}
      actionMessages={block.actionMessages}
      currentAction={isActive ? liveAction : undefined}
      isBusy={isActive && transcript.isBusy}
      hasAgentResponse={isFolded}
      isExpanded={transcript.expandedActionGroups.has(block.key)}
      onToggleExpand={() => transcript.onToggleActionGroup(block.key)}
      onScreenshotClick={openGallery && (message => openGallery(turn, message))}
      headerAction={buttons}
    />
  );
}

function ImagesButton({ messages, onOpen }: { messages: readonly ChatMessage[]; onOpen: () => void }) {
  const { urls, isLoadedOnDemand } = useContext(ScreenshotsContext);
  // When pictures load on demand, a missing URL only says that nobody has looked yet, so the
  // button stays. Otherwise at least one message must have its URL, or the gallery would open with
  // nothing in it.
  if (!isLoadedOnDemand && !messages.some(({ id }) => urls[id])) return null;
  return (
    <Button size="sm" variant="ghost" icon={<Eye size={14} />} onClick={onOpen}>
      Images
    </Button>
  );
}

function ChildCard({
  block,
  turn,
  children,
}: {
  block: ChildCardBlock;
  turn: TranscriptTurn;
  children: ReactNode[];
}) {
  const transcript = useTranscript();
  const { childId, actions } = block;
  const { openGallery, onOpenChildVideo } = transcript;
  // The card and the group inside it share one key and one toggle, so they open and close
  // together.
  const toggle = () => transcript.onToggleActionGroup(block.key);
  // Without actions there is nothing to click on, and what the child said has to be seen all the same.
  const isExpanded = actions.length === 0 || transcript.expandedActionGroups.has(block.key);
  // Testing childId here also lets the compiler treat it as defined where the button uses it.
  const hasVideo = childId !== undefined && Boolean(transcript.childMediaById[childId]?.videoBlobUrl);
  return (
    <ChildAgentCard
      label={block.label}
      status={block.status}
      durationSec={block.durationSec}
      actionCount={actions.length}
      isExpanded={isExpanded}
      onToggleExpand={toggle}
      headerAction={
        hasVideo &&
        onOpenChildVideo && <VideoButton kind="recorded" onOpen={() => onOpenChildVideo(childId)} />
      }
    >
      {isExpanded && (actions.length > 0 || children.length > 0) && (
        <>
          <ActionGroup
            actions={actions}
            actionMessages={block.actionMessages}
            hasAgentResponse
            isExpanded
            onToggleExpand={toggle}
            onScreenshotClick={openGallery && (message => openGallery(turn, message))}
            hideCompletedHeader
          />
          {children}
        </>
      )}
    </ChildAgentCard>
  );
}

/**
 * Finds the form of one answer in a fixed order: the fallback offer, then the host's content, then
 * the plain text.
 */
function responseNode(
  message: ChatMessage,
  { turn, isLastTurn }: ChatTurnViewProps,
  { renderResponseContent }: TranscriptContextValue,
): ReactNode {
  const { id, actionName, actionArgs, text } = message;
  // An offer is handled before the host is asked, so the host cannot replace it. Without an offer
  // in its arguments the message goes on like any other.
  if (actionName === 'assistant_v2_fallback_offered' && actionArgs?.offer) {
    return <OwnMachineFallbackPanel key={id} offer={actionArgs.offer as AssistantV2FallbackOffer} />;
  }
  const context = { turnIndex: turn.index, userMessage: turn.userMessage, isLastTurn };
  const result = renderResponseContent?.(message, context);
  if (!result) {
    // No result from the host means that it has no view of its own, and the text is shown. Blank
    // text gives no node, or an empty bubble would remain.
    if (isBlankModelText(text)) return null;
    return (
      <AgentMessage key={id} message={message}>
        <AgentText text={text ?? ''} />
      </AgentMessage>
    );
  }
  // A null element is the host's way to hide a message, unlike no result at all, which falls back
  // to the text above.
  if (result.element === null) return null;
  if (result.layout === 'bubble') {
    return (
      <AgentMessage key={id} message={message}>
        {result.element}
      </AgentMessage>
    );
  }
  // Content outside a bubble gets feedback only when the host asks for it.
  return (
    <div key={id}>
      {result.element}
      {result.attachFeedback && <MessageFeedback messageId={id} sessionId={message.sessionId} />}
    </div>
  );
}
