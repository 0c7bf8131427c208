import type { ChatMessage } from '@zorvanta/shared-types';
import { type ComponentType, createContext, useContext } from 'react';
import type { ChatTurn } from './chatTurns.ts';
import type { BlockKind, BlockOf } from './turnBlocks.ts';

/** What the view of a block is given. */
export interface BlockProps<Kind extends BlockKind> {
  block: BlockOf<Kind>;
  turn: ChatTurn;
  /** Names the block in the whole transcript. */
  place: string;
  isLastTurn: boolean;
}

export interface CardProps {
  message: ChatMessage;
  /** The user has written nothing since. */
  isLastTurn: boolean;
  /** No other card follows, so this one may have a primary button. */
  isLatest: boolean;
}

/** What a page can do for its transcript. A button whose function is missing here does not show. */
export interface TranscriptHost {
  /** Sends a changed version of a message, and forgets everything that came after it. */
  resubmit?: (messageId: string, text: string) => void;
  /** Which results go with that, in words for the user, who is asked first. Nothing when there are none. */
  removedBy?: (messageId: string) => string | undefined;
  /** Begins the last turn anew, or lets its agent go on from where it is. */
  resume?: (how: 'again' | 'onward') => void;
  /** Leads to where another key can be entered. */
  setUpAccess?: () => void;
  openLink?: (url: string) => void;
  /** Draws what the user can decide on. */
  Card?: ComponentType<CardProps>;
  /** Who can be watched, by the id of a turn's first message or of a child agent. */
  videos?: Readonly<Record<string, 'live' | 'recorded' | undefined>>;
  openVideo?: (id: string) => void;
  /** What the agent sees stands beside the transcript. */
  isWatchedElsewhere?: boolean;
}

export interface TranscriptView {
  host: TranscriptHost;
  isBusy: boolean;
  /** What the user has opened, by place. It stays when the place leaves the view or its content changes. */
  opened: ReadonlySet<string>;
  toggle: (place: string) => void;
  /** The message with an open editor. */
  editedId?: string;
  edit: (messageId: string | undefined) => void;
  /** Opens the turn's screenshots at this step, or at the first. */
  openPictures: (turn: ChatTurn, step?: ChatMessage) => void;
}

export const TranscriptContext = createContext<TranscriptView | undefined>(undefined);

export function useTranscript(): TranscriptView {
  const value = useContext(TranscriptContext);
  if (!value) throw new Error('This view belongs inside a ChatTranscript.');
  return value;
}

export interface Pictures {
  /** Message id to the address of its loaded screenshot. */
  screenshots: Readonly<Record<string, string | undefined>>;
  /** Called with the steps whose screenshots are missing where the user looks. Ends when all that exist are loaded. */
  onScreenshotsNeeded: (steps: ChatMessage[]) => Promise<void>;
}

/** Apart from the rest, because a picture that arrives must draw nothing but its own row. */
export interface ScreenshotsContextValue {
  urls: Pictures['screenshots'];
  /** A ref for the place of a picture that is not loaded: reports the step when the place comes into view. */
  watch: (place: Element, step: ChatMessage) => () => void;
}

export const ScreenshotsContext = createContext<ScreenshotsContextValue>({
  urls: {},
  watch: () => () => {},
});
