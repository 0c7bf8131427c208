/*
 * Shows a chat as a feed of turns and keeps the shared state of the drawn ones: which groups are
 * open, which message is being edited and which turn the gallery shows. Messages become turns, the
 * turn window decides which of them are drawn in full, and the others are held open by
 * placeholders of a known height. Auto-scroll and the window share one container element and both
 * react to its scrolling. State reaches the turns through two contexts, one for the view and one
 * for the pictures.
 */
import type { ChatActivity } from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { ArrowDown } from 'lucide-react';
import { type ReactNode, useCallback, useMemo, useState } from 'react';
import { IconButton } from '../../kit/Button.tsx';
import { Announcement } from './Announcement.tsx';
import styles from './ChatTranscript.module.css';
import type { ChatTurn } from './chatTurns.ts';
import { ReadingPlace } from './ReadingPlace.tsx';
import { TranscriptGallery } from './TranscriptGallery.tsx';
import { TurnView } from './TurnView.tsx';
import {
  type Pictures,
  ScreenshotsContext,
  TranscriptContext,
  type TranscriptHost,
} from './transcriptContext.ts';
import { mayBeUnderWay } from './turnBlocks.ts';
import { UndrawnTurn } from './UndrawnTurn.tsx';
import { useAutoScroll } from './useAutoScroll.ts';
import { useSeenSteps } from './useSeenSteps.ts';
import { useToggledKeys } from './useToggledKeys.ts';
import { useTurns } from './useTurns.ts';
import { useTurnWindow } from './useTurnWindow.ts';

export interface ChatTranscriptProps extends Pictures {
  /** Oldest first, those of child agents too. */
  messages: readonly ChatMessage[];
  activity: ChatActivity;
  /** The same object for as long as nothing in it changes: another one draws every turn anew. */
  host: TranscriptHost;
  /** Shown while there is nothing to show. */
  emptyState?: ReactNode;
}

/**
 * A chat as turns, the newest at the end. It scrolls by itself and fills its parent, draws only what is near the view,
 * and draws a turn anew only when that turn or something that all turns share has changed.
 */
export function ChatTranscript(props: ChatTranscriptProps) {
  // Conversation is mounted only when there is at least one turn, which is what lets it take the
  // last one without a check. When a chat becomes empty it is unmounted, and open groups, drafts
  // of state and the gallery go with it.
  const turns = useTurns(props.messages);
  return turns.length === 0 ? props.emptyState : <Conversation {...props} turns={turns} />;
}

function Conversation(props: ChatTranscriptProps & { turns: readonly ChatTurn[] }) {
  const { turns, activity, host, screenshots, onScreenshotsNeeded } = props;
  const isBusy = activity.isRunning;
  const lastTurn = turns.at(-1)!;
  // stopFollowing is taken out by itself because the toggle callback depends on it. The rest of
  // the object is used only while drawing.
  const { stopFollowing, ...scroll } = useAutoScroll(turns.length);
  // An item without a height is drawn in full and measured; one with a height becomes a
  // placeholder of that size, so the scroll length holds.
  const { items, firstDrawn, isSettled, measure, update } = useTurnWindow(turns, scroll.messagesContainerRef);

  const [opened, toggleKey] = useToggledKeys();
  // A single id, so at most one message is edited at a time.
  const [editedId, edit] = useState<string>();
  // The index is kept and not the turn, since a turn is replaced when it changes. Looked up at
  // each draw, an open gallery also gets steps recorded after it was opened.
  const [gallery, setGallery] = useState<{ turnIndex: number; step?: ChatMessage }>();
  const toggle = useCallback(
    (place: string) => {
      // Opening a group makes the content longer. Following has to end first, or the view could
      // run to the end and away from what was just opened.
      stopFollowing();
      toggleKey(place);
    },
    [stopFollowing, toggleKey],
  );
  const openPictures = useCallback(
    ({ index }: ChatTurn, step?: ChatMessage) => setGallery({ turnIndex: index, step }),
    [],
  );
  // Every reader of this context is drawn again when the object changes, so it is rebuilt only
  // when one of its parts has changed. The setter edit is stable and need not be listed.
  const view = useMemo(
    () => ({ host, isBusy, opened, toggle, editedId, edit, openPictures }),
    [host, isBusy, opened, toggle, editedId, openPictures],
  );

  const watch = useSeenSteps(onScreenshotsNeeded);
  // Pictures have a context of their own, so a newly loaded URL does not change the view object
  // above.
  const pictures = useMemo(() => ({ urls: screenshots, watch }), [screenshots, watch]);
  const galleryTurn = gallery && turns[gallery.turnIndex];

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
        <div ref={scroll.contentRef} role="feed" aria-busy={isBusy} className={styles.column}>
          <TranscriptContext value={view}>
            <ScreenshotsContext value={pictures}>
              <ReadingPlace container={scroll.messagesContainerRef} firstDrawn={firstDrawn}>
                {items.map(({ turn, height }) =>
                  height === undefined ? (
                    <article
                      key={turn.index}
                      ref={measure}
                      data-turn={turn.index}
                      aria-label={`Turn ${turn.index + 1}`}
                      aria-posinset={turn.index + 1}
                      aria-setsize={turns.length}
                      className={styles.turn}
                    >
                      <h2 className="visually-hidden">Turn {turn.index + 1}</h2>
                      <TurnView
                        turn={turn}
                        activity={
                          turn === lastTurn || mayBeUnderWay(turn.messages, activity) ? activity : undefined
                        }
                        isLast={turn === lastTurn}
                      />
                    </article>
                  ) : (
                    <UndrawnTurn key={turn.index} turn={turn} height={height} hasWords={isSettled} />
                  ),
                )}
              </ReadingPlace>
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
      <Announcement turn={lastTurn} />
      {galleryTurn && (
        <TranscriptGallery
          turn={galleryTurn}
          firstShown={gallery.step}
          screenshots={screenshots}
          onScreenshotsNeeded={onScreenshotsNeeded}
          onClose={() => setGallery(undefined)}
        />
      )}
    </div>
  );
}
