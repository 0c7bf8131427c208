import type { ChatMessage } from '@zorvanta/shared-types';
import { ArrowDown } from 'lucide-react';
import { type ReactNode, useCallback, useMemo, useRef, useState } from 'react';
import { IconButton } from '../../kit/Button.tsx';
import styles from './ChatTranscript.module.css';
import { ChatTurnView } from './ChatTurnView.tsx';
import { spokenText } from './messageText.ts';
import {
  ScreenshotsContext,
  type ScreenshotsContextValue,
  TranscriptContext,
  type TranscriptContextValue,
} from './transcriptContext.ts';
import {
  galleryMessages,
  type TranscriptTurn,
  type TurnPeriod,
  toTranscriptTurns,
} from './transcriptTurns.ts';
import type { LiveAction } from './turnModel.ts';
import { useAutoScroll } from './useAutoScroll.ts';
import { useSeenSteps } from './useSeenSteps.ts';
import { useTurnWindow } from './useTurnWindow.ts';
import { useStableCallback, useUnchanged } from './useUnchanged.ts';

export const DEFAULT_USER_MESSAGE_COLLAPSE_HEIGHT = 50;

/** Opens `TranscriptGallery` on the screenshots of one turn. */
export interface GalleryRequest extends TurnPeriod {
  initialIndex: number;
}

type ContextInputs = Omit<TranscriptContextValue, 'openGallery'>;

export interface ChatTranscriptProps extends Partial<ContextInputs> {
  /** Every message of the session, those of child agents too: the source of the actions. */
  allMessages: readonly ChatMessage[];
  /** What the user and the agent said: the source of the turns. */
  displayMessages: readonly ChatMessage[];
  /** What the agent does right now. */
  liveAction?: LiveAction | null;
  isBrowserInstalling?: boolean;
  /** Message id to the address of its loaded screenshot. */
  messageScreenshots?: ScreenshotsContextValue['urls'];
  /** Called with the steps whose screenshots are missing where the user looks. Ends when all that exist are loaded. */
  onScreenshotsNeeded?: (steps: ChatMessage[]) => Promise<void>;
  onScreenshotClick?: (request: GalleryRequest) => void;
  /** Shown while there are no messages. */
  emptyState?: ReactNode;
}

const NOTHING_LOADED = {};

/**
 * A chat as turns, the newest at the end. It scrolls by itself and fills its parent, draws only what is near the view,
 * and draws a turn anew only when that turn or one of the inputs that all turns share has changed.
 */
export function ChatTranscript(props: ChatTranscriptProps) {
  return props.displayMessages.length === 0 ? props.emptyState : <Conversation {...props} />;
}

function Conversation(props: ChatTranscriptProps) {
  const { allMessages, displayMessages, messageScreenshots = NOTHING_LOADED, onScreenshotsNeeded } = props;
  const known = useRef<TranscriptTurn[]>([]);
  const turns = useMemo(() => {
    known.current = toTranscriptTurns(allMessages, displayMessages, known.current);
    return known.current;
  }, [allMessages, displayMessages]);

  const scroll = useAutoScroll({ messages: displayMessages });
  const { items, measure, update } = useTurnWindow(turns, scroll.messagesContainerRef);
  const watch = useSeenSteps(onScreenshotsNeeded);
  const isLoadedOnDemand = onScreenshotsNeeded !== undefined;
  const screenshots = useMemo(
    () => ({ urls: messageScreenshots, isLoadedOnDemand, watch }),
    [messageScreenshots, isLoadedOnDemand, watch],
  );
  const context = useContextValue(props, scroll.stopFollowing);

  const [editedId, setEditedId] = useState<string>();
  const endEdit = useCallback(() => setEditedId(undefined), []);
  const canEdit = !context.isBusy && context.onResubmit !== undefined && editedId === undefined;

  return (
    <div className={styles.frame}>
      <section
        ref={scroll.messagesContainerRef}
        aria-label="Conversation"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls what has the focus.
        tabIndex={0}
        className={styles.container}
        onScroll={() => {
          scroll.onScroll();
          update();
        }}
      >
        <div ref={scroll.contentRef} role="feed" aria-busy={context.isBusy} className="page-col">
          <TranscriptContext value={context}>
            <ScreenshotsContext value={screenshots}>
              {items.map(item => {
                if (!('turn' in item)) {
                  return <div key={item.key} className={styles.gap} style={{ height: item.height }} />;
                }
                const { turn } = item;
                const isLastTurn = turn.index === turns.length - 1;
                return (
                  <article
                    key={turn.key}
                    ref={measure}
                    data-key={turn.key}
                    data-turn={turn.index}
                    aria-label={`Turn ${turn.index + 1}`}
                    aria-posinset={turn.index + 1}
                    aria-setsize={turns.length}
                    className={styles.turn}
                  >
                    <h2 className="visually-hidden">Turn {turn.index + 1}</h2>
                    <ChatTurnView
                      turn={turn}
                      isLastTurn={isLastTurn}
                      liveAction={(isLastTurn && props.liveAction) || undefined}
                      isBrowserInstalling={isLastTurn && props.isBrowserInstalling}
                      isEditing={editedId !== undefined && editedId === turn.userMessage?.id}
                      onEdit={canEdit ? setEditedId : undefined}
                      onEndEdit={endEdit}
                    />
                  </article>
                );
              })}
            </ScreenshotsContext>
          </TranscriptContext>
        </div>
      </section>
      {scroll.isAway && (
        <IconButton
          label="Go to the latest message"
          variant="default"
          className={styles.toEnd}
          onClick={scroll.scrollToEnd}
        >
          <ArrowDown size={16} />
        </IconButton>
      )}
      <Announcement messages={displayMessages} />
    </div>
  );
}

const NO_KEYS: ReadonlySet<string> = new Set();
const NO_MEDIA = {};

/** Pages hand over new functions and objects whenever they are drawn; that alone must not draw every turn. */
function useContextValue(props: ChatTranscriptProps, stopFollowing: () => void): TranscriptContextValue {
  const { allMessages, onScreenshotClick } = props;
  const openGallery = (turn: TranscriptTurn, step?: ChatMessage) => {
    const { userTimestamp, nextTurnStart } = turn;
    const steps = galleryMessages(allMessages, turn);
    const initialIndex = step ? Math.max(0, steps.indexOf(step)) : 0;
    onScreenshotClick?.({ userTimestamp, nextTurnStart, initialIndex });
  };
  const toggleGroup = (key: string) => {
    stopFollowing();
    props.onToggleActionGroup?.(key);
  };
  const value: TranscriptContextValue = {
    isBusy: props.isBusy ?? false,
    planStepNumberOffset: props.planStepNumberOffset ?? 0,
    suppressLiveSpinner: props.suppressLiveSpinner ?? false,
    userMessageCollapseHeight: props.userMessageCollapseHeight ?? DEFAULT_USER_MESSAGE_COLLAPSE_HEIGHT,
    expandedActionGroups: props.expandedActionGroups ?? NO_KEYS,
    onToggleActionGroup: useStableCallback(toggleGroup),
    expandedUserMessages: props.expandedUserMessages ?? NO_KEYS,
    onToggleUserMessage: useStableCallback((id: string) => props.onToggleUserMessage?.(id)),
    renderResponseContent: props.renderResponseContent,
    onResubmit: useStableCallback(props.onResubmit),
    openGallery: useStableCallback(onScreenshotClick && openGallery),
    childMediaById: useUnchanged(props.childMediaById ?? NO_MEDIA, isSameMedia),
    onOpenChildLive: useStableCallback(props.onOpenChildLive),
    onOpenChildVideo: useStableCallback(props.onOpenChildVideo),
    turnMediaById: useUnchanged(props.turnMediaById ?? NO_MEDIA, isSameMedia),
    onOpenTurnLive: useStableCallback(props.onOpenTurnLive),
    onOpenTurnVideo: useStableCallback(props.onOpenTurnVideo),
    onOpenLink: useStableCallback(props.onOpenLink),
  };
  return useUnchanged(value, isSameRecord);
}

function isSameRecord(a: object, b: object): boolean {
  const entries = Object.entries(a);
  return (
    entries.length === Object.keys(b).length &&
    entries.every(([key, value]) => Object.is(value, b[key as keyof typeof b]))
  );
}

type Media = Readonly<
  Record<string, { canOpenLive: boolean; hasVideo?: boolean; videoBlobUrl?: unknown } | undefined>
>;

/** Live frames arrive several times a second; the transcript only shows whether there is something to open. */
function isSameMedia(a: Media, b: Media): boolean {
  return isSameRecord(buttonsOf(a), buttonsOf(b));
}

const buttonsOf = (media: Media) =>
  Object.fromEntries(
    Object.entries(media).map(([id, source]) => [
      id,
      `${source?.canOpenLive} ${source?.hasVideo ?? Boolean(source?.videoBlobUrl)}`,
    ]),
  );

/** Reads new answers out. The transcript itself is silent, or scrolling would read out whatever comes into view. */
function Announcement({ messages }: { messages: readonly ChatMessage[] }) {
  const latest = messages.findLast(({ role }) => role === 'model');
  const [idAtStart] = useState(latest?.id);
  return (
    <div aria-live="polite" className="visually-hidden">
      {latest && latest.id !== idAtStart && spokenText(latest.text ?? '')}
    </div>
  );
}
