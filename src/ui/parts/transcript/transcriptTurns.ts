import type { ChatMessage } from '@zorvanta/shared-types';
import { buildTurnSegments, type ChatTurn, groupChatTurns, type TranscriptSegment } from './turnModel.ts';

/** Open at both ends; without `nextTurnStart` it lasts until now. */
export interface TurnPeriod {
  userTimestamp: number;
  nextTurnStart?: number;
}

export interface TranscriptTurn extends ChatTurn, TurnPeriod {
  key: string;
  index: number;
  segments: TranscriptSegment[];
}

/** Turns that did not change stay the same objects, so that a new message draws only its own turn. */
export function toTranscriptTurns(
  allMessages: readonly ChatMessage[],
  displayMessages: readonly ChatMessage[],
  previous: readonly TranscriptTurn[],
): TranscriptTurn[] {
  const turns = groupChatTurns(displayMessages);
  const segments = buildTurnSegments(allMessages, turns);
  return turns.map((turn, index) => {
    const next = {
      ...turn,
      key: turn.userMessage?.id ?? 'start',
      index,
      segments: segments[index],
      userTimestamp: turn.userMessage?.timestamp ?? 0,
      nextTurnStart: turns[index + 1]?.userMessage?.timestamp,
    };
    return previous[index] && isSameTurn(previous[index], next) ? previous[index] : next;
  });
}

function isSameTurn(a: TranscriptTurn, b: TranscriptTurn): boolean {
  return (
    a.userMessage === b.userMessage &&
    a.nextTurnStart === b.nextTurnStart &&
    isSameList(a.responses, b.responses) &&
    a.segments.length === b.segments.length &&
    a.segments.every((segment, position) => isSameSegment(segment, b.segments[position]))
  );
}

function isSameSegment(a: TranscriptSegment, b: TranscriptSegment): boolean {
  if (a.type === 'response') return b.type === 'response' && a.message === b.message;
  return b.type === 'actions' && isSameList(a.actionMessages, b.actionMessages);
}

const isSameList = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && a.every((item, index) => item === b[index]);

/** The steps whose screenshots the gallery of a turn shows, the lead agent's and all children's. */
export function galleryMessages(
  allMessages: readonly ChatMessage[],
  { userTimestamp, nextTurnStart = Number.POSITIVE_INFINITY }: TurnPeriod,
): ChatMessage[] {
  return allMessages
    .filter(
      ({ hasScreenshot, actionName, timestamp }) =>
        hasScreenshot && actionName && timestamp > userTimestamp && timestamp < nextTurnStart,
    )
    .sort((a, b) => a.timestamp - b.timestamp);
}
