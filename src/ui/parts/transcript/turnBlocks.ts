// What a turn shows, from top to bottom, decided without a view.
import type { ChatMessage } from '@zorvanta/shared-types';
import {
  type ActionsSegment,
  type ChildSpan,
  type ChildSpanStatus,
  childEnding,
  childIdOfSpan,
  childLabelIn,
  childLabelsForTurn,
  childSpanStatus,
  collectChildSpanContent,
  consumedPositions,
  hasParallelBackgroundSpawns,
  isChildMilestone,
  type LiveAction,
  pairChildSpans,
  spanChildIdOf,
  type TranscriptSegment,
} from './turnModel.ts';

/** Actions with the messages that hold their screenshots, in the same order. */
export interface ActionList {
  actions: LiveAction[];
  actionMessages: ChatMessage[];
}

export interface ActionsBlock extends ActionList {
  kind: 'actions';
  key: string;
  /** The group that the agent adds to now, or added to last. */
  isLatest: boolean;
  /** The agent has said something since, so the group folds. */
  isAnswered: boolean;
}

export interface ResponseBlock {
  kind: 'response';
  key: string;
  message: ChatMessage;
}

/** A child agent that has ended. */
export interface ChildCardBlock extends ActionList {
  kind: 'childCard';
  key: string;
  childId?: string;
  label: string;
  status: ChildSpanStatus;
  durationSec?: number;
  responses: ChatMessage[];
}

export interface RunningChildBlock extends ActionList {
  kind: 'runningChild';
  key: string;
  childId: string;
  label: string;
  /** Several children work side by side, so each one's actions fold under a header. */
  isOneOfMany: boolean;
}

export type TurnBlock = ActionsBlock | ResponseBlock | ChildCardBlock | RunningChildBlock;

interface TurnState {
  turnIndex: number;
  isBusy: boolean;
}

export function turnBlocks(
  segments: readonly TranscriptSegment[],
  { turnIndex, isBusy }: TurnState,
): TurnBlock[] {
  const labels = childLabelsForTurn(segments);
  const spans = pairChildSpans(segments);
  const consumed = consumedPositions(segments, spans);
  const closedSpans = new Map(
    spans.filter(({ completedIdx }) => completedIdx !== undefined).map(span => [span.spawnIdx, span]),
  );
  const spawned = new Set(spans.map(childIdOfSpan));
  const endings = endingsOf(segments);
  const isLastOfKind = (type: TranscriptSegment['type']) =>
    segments.findLastIndex(segment => segment.type === type);
  const lastActions = isLastOfKind('actions');
  const lastResponse = isLastOfKind('response');

  const blocks: TurnBlock[] = [];
  const ended = new Map<string, ChildCardBlock>();
  const working = new Map<string, ActionList & { position: number }>();

  segments.forEach((segment, position) => {
    const span = closedSpans.get(position);
    if (span) {
      blocks.push(...closedSpanBlocks(segments, span, labels, turnIndex));
    } else if (consumed.has(position)) {
      return;
    } else if (segment.type === 'response') {
      const { message } = segment;
      if (!isChildMilestone(message)) {
        blocks.push({ kind: 'response', key: message.id, message });
      }
    } else if (segment.childId === undefined) {
      blocks.push({
        kind: 'actions',
        key: `${turnIndex}-${position}`,
        ...listOf(segment),
        isLatest: position === lastActions,
        isAnswered: lastResponse > position || (lastResponse >= 0 && position !== lastActions),
      });
    } else if (isBusy || spawned.has(segment.childId)) {
      const group = working.get(segment.childId);
      if (group) append(group, segment);
      else working.set(segment.childId, { position, ...listOf(segment) });
    } else {
      // The child was started in an earlier turn.
      const { childId } = segment;
      const card = ended.get(childId);
      if (card) {
        append(card, segment);
        return;
      }
      const key = `terminal-child-${turnIndex}-${childId}`;
      const label = labels.get(childId) || childId;
      const created = childCard({
        key,
        childId,
        label,
        status: endings.get(childId) ?? 'completed',
        ...listOf(segment),
      });
      ended.set(childId, created);
      blocks.push(created);
    }
  });
  return [...blocks, ...openChildBlocks(segments, spans, working, labels, endings, isBusy)];
}

function endingsOf(segments: readonly TranscriptSegment[]): Map<string | undefined, ChildSpanStatus> {
  return new Map(
    segments.flatMap(segment =>
      segment.type === 'response' && segment.message.actionName === 'child_completed'
        ? [[spanChildIdOf(segment.message), childEnding(segment.message)]]
        : [],
    ),
  );
}

/** Children without a report yet, in the order they were started. */
function openChildBlocks(
  segments: readonly TranscriptSegment[],
  spans: readonly ChildSpan[],
  working: ReadonlyMap<string, ActionList & { position: number }>,
  labels: ReadonlyMap<string, string>,
  endings: ReadonlyMap<string | undefined, ChildSpanStatus>,
  isBusy: boolean,
): TurnBlock[] {
  const isOneOfMany = hasParallelBackgroundSpawns(segments);
  const open = new Map<string, { position: number; status: ChildSpanStatus }>();
  for (const [childId, { position }] of working) {
    // Steps can still arrive after a child's report.
    const status = isBusy ? 'running' : (endings.get(childId) ?? 'completed');
    open.set(childId, { position, status });
  }
  for (const span of spans) {
    const childId = childIdOfSpan(span);
    if (span.completedMessage || childId === undefined) continue;
    open.set(childId, { position: span.spawnIdx, status: childSpanStatus(span, isBusy) });
  }
  return [...open]
    .sort(([, a], [, b]) => a.position - b.position)
    .map(([childId, { status }]): TurnBlock => {
      const { actions, actionMessages } = working.get(childId) ?? { actions: [], actionMessages: [] };
      const key = `running-${childId}`;
      const child = { key, childId, label: labels.get(childId) || childId, actions, actionMessages };
      return status === 'running'
        ? { kind: 'runningChild', ...child, isOneOfMany }
        : childCard({ ...child, status });
    });
}

/** The issues it reported, then its card: an issue has to be seen with the card closed. */
function closedSpanBlocks(
  segments: readonly TranscriptSegment[],
  span: ChildSpan,
  labels: ReadonlyMap<string, string>,
  turnIndex: number,
): TurnBlock[] {
  const { childId, actionSegments, responseMessages } = collectChildSpanContent(segments, span);
  const isIssue = (message: ChatMessage) => message.actionName === 'report_issue';
  const durationMs = Number(span.completedMessage?.actionArgs?.duration_ms);
  const actions: ActionList = { actions: [], actionMessages: [] };
  for (const segment of actionSegments) append(actions, segment);
  return [
    ...responseMessages
      .filter(isIssue)
      .map((message): TurnBlock => ({ kind: 'response', key: message.id, message })),
    childCard({
      key: `child-span-${turnIndex}-${span.spawnIdx}`,
      childId,
      label:
        (childId !== undefined && labels.get(childId)) ||
        childLabelIn(span.completedMessage) ||
        childLabelIn(span.spawnMessage) ||
        'Agent',
      status: childSpanStatus(span, false),
      durationSec: durationMs > 0 ? Math.round(durationMs / 1000) : undefined,
      responses: responseMessages.filter(message => !isIssue(message)),
      ...actions,
    }),
  ];
}

const childCard = (
  fields: Omit<ChildCardBlock, 'kind' | 'responses'> & Partial<Pick<ChildCardBlock, 'responses'>>,
): ChildCardBlock => ({ kind: 'childCard', responses: [], ...fields });

const listOf = ({ actions, actionMessages }: ActionsSegment): ActionList => ({
  actions: [...actions],
  actionMessages: [...actionMessages],
});

function append(list: ActionList, { actions, actionMessages }: ActionsSegment): void {
  list.actions.push(...actions);
  list.actionMessages.push(...actionMessages);
}
