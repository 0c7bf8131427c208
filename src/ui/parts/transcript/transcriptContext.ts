import type { ChatMessage } from '@zorvanta/shared-types';
import { createContext, type ReactNode, useContext } from 'react';
import type { TranscriptTurn } from './transcriptTurns.ts';
import type { TurnVideoSource } from './turnVideo.ts';

export interface ResponseContext {
  turnIndex: number;
  userMessage?: ChatMessage;
  isLastTurn: boolean;
}

export interface ResponseRenderResult {
  /** Null for a message that is not shown at all. */
  element: ReactNode;
  /** "standalone" places the element as it is, "bubble" as an agent's message with feedback. */
  layout: 'standalone' | 'bubble';
  /** Puts feedback under a standalone element too. */
  attachFeedback?: boolean;
}

/** Without a result the message is drawn as the agent's text. */
export type RenderResponseContent = (
  message: ChatMessage,
  context: ResponseContext,
) => ResponseRenderResult | null | undefined;

export interface ChildMedia {
  canOpenLive: boolean;
  videoBlobUrl?: string | null;
}

/** What every turn of one transcript needs. It changes rarely, and then all turns near the view are drawn anew. */
export interface TranscriptContextValue {
  isBusy: boolean;
  planStepNumberOffset: number;
  suppressLiveSpinner: boolean;
  userMessageCollapseHeight: number;
  expandedActionGroups: ReadonlySet<string>;
  onToggleActionGroup: (key: string) => void;
  expandedUserMessages: ReadonlySet<string>;
  onToggleUserMessage: (messageId: string) => void;
  renderResponseContent?: RenderResponseContent;
  onResubmit?: (messageId: string, text: string) => void;
  /** Opens the turn's gallery at this step, or at its first. */
  openGallery?: (turn: TranscriptTurn, step?: ChatMessage) => void;
  childMediaById: Readonly<Record<string, ChildMedia | undefined>>;
  onOpenChildLive?: (childId: string) => void;
  onOpenChildVideo?: (childId: string) => void;
  turnMediaById: Readonly<Record<string, Pick<TurnVideoSource, 'canOpenLive' | 'hasVideo'> | undefined>>;
  onOpenTurnLive?: (messageId: string) => void;
  onOpenTurnVideo?: (messageId: string) => void;
  onOpenLink?: (url: string) => void;
}

export const TranscriptContext = createContext<TranscriptContextValue | undefined>(undefined);

export function useTranscript(): TranscriptContextValue {
  const value = useContext(TranscriptContext);
  if (!value) throw new Error('This view belongs inside a ChatTranscript.');
  return value;
}

/** Apart from the rest, because a picture that arrives must draw nothing but its own row. */
export interface ScreenshotsContextValue {
  urls: Readonly<Record<string, string | undefined>>;
  /** Pictures that are missing here come when they are looked at. */
  isLoadedOnDemand: boolean;
  /** A ref for the place of a picture that is not loaded: reports the step when the place comes into view. */
  watch: (place: Element, step: ChatMessage) => () => void;
}

export const ScreenshotsContext = createContext<ScreenshotsContextValue>({
  urls: {},
  isLoadedOnDemand: false,
  watch: () => () => {},
});
