// What a chat's messages mean as turns: who did what, in which order, and how each child agent ended.
import {
  type ActionProgress,
  appendWaitDurationToIntent,
  isBrowserAction,
  isMobileAction,
} from '@zorvanta/engine-core';
import type { ChatMessage } from '@zorvanta/shared-types';
import { actionLabel } from './actionLabel.ts';

/** One action as the chat shows it, whether it runs now or was stored long ago. */
export type LiveAction = Pick<
  ActionProgress,
  'actionName' | 'intent' | 'status' | 'stepIndex' | 'planStepIndex' | 'error'
> & {
  /** Shown in place of the intent. */
  actionDescription?: string;
};

export interface ChatTurn {
  /** Absent when the agent spoke first. */
  userMessage?: ChatMessage;
  responses: ChatMessage[];
}

/** A run of actions by one agent. */
export interface ActionsSegment {
  type: 'actions';
  actions: LiveAction[];
  /** The message of each action, in the same order. */
  actionMessages: ChatMessage[];
  /** Absent for the lead agent. */
  childId?: string;
}

export interface ResponseSegment {
  type: 'response';
  message: ChatMessage;
}

export type TranscriptSegment = ActionsSegment | ResponseSegment;

/** A child agent from its start to its report. Positions are those of the turn's segments. */
export interface ChildSpan {
  spawnIdx: number;
  spawnMessage: ChatMessage;
  /** Both absent while the child has not reported. */
  completedIdx?: number;
  completedMessage?: ChatMessage;
}

export type ChildSpanStatus = 'running' | 'failed' | 'interrupted' | 'blocked' | 'completed';

export function groupChatTurns(displayMessages: readonly ChatMessage[]): ChatTurn[] {
  const turns: ChatTurn[] = [];
  for (const message of displayMessages) {
    if (message.role === 'user') turns.push({ userMessage: message, responses: [] });
    else turns.at(-1)?.responses.push(message);
  }
  if (turns.length === 0 && displayMessages.length > 0) return [{ responses: [...displayMessages] }];
  return turns;
}

/** What happened in each turn, in the order of time. */
export function buildTurnSegments(
  allMessages: readonly ChatMessage[],
  turns: readonly ChatTurn[],
): TranscriptSegment[][] {
  const messages = allMessages.toSorted((a, b) => a.timestamp - b.timestamp);
  if (turns.length === 1 && !turns[0].userMessage) return [segmentsOf(messages, turns[0])];

  // By id, because a child agent's instructions can be stored as a user's message that opens no turn.
  const turnStarts = new Map(turns.map((turn, index) => [turn.userMessage?.id, index]));
  const owned: ChatMessage[][] = turns.map(() => []);
  let current: ChatMessage[] | undefined;
  for (const message of messages) {
    const started = message.role === 'user' ? turnStarts.get(message.id) : undefined;
    if (started !== undefined) current = owned[started];
    else current?.push(message);
  }
  return turns.map((turn, index) => segmentsOf(owned[index], turn));
}

function segmentsOf(messages: readonly ChatMessage[], turn: ChatTurn): TranscriptSegment[] {
  const responseIds = new Set(turn.responses.map(({ id }) => id));
  const segments: TranscriptSegment[] = [];
  let open: ActionsSegment | undefined;
  let stepIndex = 0;
  for (const message of messages) {
    if (isActionStep(message)) {
      const childId = childAgentIdOf(message);
      if (!open || open.childId !== childId) {
        open = { type: 'actions', actions: [], actionMessages: [], childId };
        segments.push(open);
      }
      stepIndex += 1;
      open.actions.push(toPastAction(message, stepIndex));
      open.actionMessages.push(message);
    } else if (responseIds.has(message.id)) {
      open = undefined;
      segments.push({ type: 'response', message });
    }
  }
  return segments;
}

type ActionStep = ChatMessage & { actionName: string };

function isActionStep(message: ChatMessage): message is ActionStep {
  const { actionName, hasScreenshot } = message;
  return (
    hasScreenshot === true && !!actionName && (isBrowserAction(actionName) || isMobileAction(actionName))
  );
}

function toPastAction({ actionName, actionArgs = {} }: ActionStep, stepIndex: number): LiveAction {
  const intent = textOf(actionArgs.intent);
  const stepText = textOf(actionArgs.stepText);
  const action: LiveAction = {
    actionName,
    intent: appendWaitDurationToIntent(intent || stepText || actionName, actionName, actionArgs),
    // A click that hits nothing leaves a picture, too.
    status: actionArgs.status === 'error' ? 'error' : 'completed',
    error: textOf(actionArgs.error),
    stepIndex,
  };
  if (typeof actionArgs.planStepIndex === 'number') {
    action.planStepIndex = actionArgs.planStepIndex;
    action.actionDescription = intent || stepText || actionLabel(actionName, actionArgs);
  }
  return action;
}

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

/** The start and the report of a child agent, which show as that child's own block. */
export const isChildMilestone = ({ actionName }: Pick<ChatMessage, 'actionName'>): boolean =>
  actionName === 'spawn_agent' || actionName === 'child_completed';

/** The child agent that sent the message or that it is about. */
export function childAgentIdOf(message: ChatMessage): string | undefined {
  const { childAgent, sessionId } = message;
  if (typeof childAgent?.id === 'string') return childAgent.id;
  return spanChildIdOf(message) ?? sessionId.match(/:(child-\d+)/)?.[1];
}

export function spanChildIdOf(message: ChatMessage): string | undefined {
  const id = childRefOf(message)?.id;
  return typeof id === 'string' ? id : undefined;
}

function childRefOf({ actionArgs }: ChatMessage): Partial<Record<string, unknown>> | undefined {
  const ref = actionArgs?.childAgent;
  return typeof ref === 'object' && ref !== null ? (ref as Record<string, unknown>) : undefined;
}

export const childLabelIn = (message: ChatMessage | undefined): string =>
  message ? textOf(childRefOf(message)?.label) : '';

const MAX_CHILD_LABEL = 60;

export function childLabelsForTurn(segments: readonly TranscriptSegment[]): Map<string, string> {
  const labels = new Map<string, string>();
  for (const segment of segments) {
    if (segment.type !== 'response' || segment.message.actionName !== 'spawn_agent') continue;
    const { message } = segment;
    const id = spanChildIdOf(message);
    if (id === undefined) continue;
    const label = childLabelIn(message).slice(0, MAX_CHILD_LABEL);
    labels.set(id, label || pathInText(textOf(message.actionArgs?.prompt)) || id);
  }
  return labels;
}

function pathInText(text: string): string | undefined {
  const address = text.match(/https?:\/\/[^\s,)]+/)?.[0];
  return address && (URL.parse(address)?.pathname ?? address);
}

/** Which report belongs to which start. Children without an id are matched in the order they were started. */
export function pairChildSpans(segments: readonly TranscriptSegment[]): ChildSpan[] {
  const spans: ChildSpan[] = [];
  const named = new Map<string, ChildSpan>();
  const anonymous: ChildSpan[] = [];
  segments.forEach((segment, position) => {
    if (segment.type !== 'response') return;
    const { message } = segment;
    const id = spanChildIdOf(message);
    if (message.actionName === 'spawn_agent') {
      const span = { spawnIdx: position, spawnMessage: message };
      if (id === undefined) anonymous.push(span);
      else named.set(id, span);
    } else if (message.actionName === 'child_completed') {
      const span = (id !== undefined && named.get(id)) || anonymous.shift();
      if (!span) return;
      if (id !== undefined) named.delete(id);
      spans.push({ ...span, completedIdx: position, completedMessage: message });
    }
  });
  return [...spans, ...named.values(), ...anonymous].sort((a, b) => a.spawnIdx - b.spawnIdx);
}

export const childIdOfSpan = ({ completedMessage, spawnMessage }: ChildSpan): string | undefined =>
  (completedMessage && spanChildIdOf(completedMessage)) ?? spanChildIdOf(spawnMessage);

const ENDINGS: Partial<Record<string, ChildSpanStatus>> = {
  failed: 'failed',
  error: 'failed',
  timed_out: 'failed',
  interrupted: 'interrupted',
  blocked: 'blocked',
};

export function childSpanStatus({ completedMessage }: ChildSpan, isBusy: boolean): ChildSpanStatus {
  // A child that was still silent when the session ended will never report.
  if (!completedMessage) return isBusy ? 'running' : 'failed';
  return childEnding(completedMessage);
}

/** How a child ended, by its "child_completed" message. */
export const childEnding = ({ actionArgs }: ChatMessage): ChildSpanStatus =>
  ENDINGS[textOf(actionArgs?.status)] ?? 'completed';

/** The positions that are drawn inside a finished child's card and not in the flow of the turn. */
export function consumedPositions(
  segments: readonly TranscriptSegment[],
  spans: readonly ChildSpan[],
): Set<number> {
  const consumed = new Set<number>();
  for (const span of spans) {
    if (span.completedIdx === undefined) continue;
    const childId = childIdOfSpan(span);
    consumed.add(span.spawnIdx).add(span.completedIdx);
    for (let position = span.spawnIdx + 1; position < span.completedIdx; position++) {
      if (childId === undefined || childOfSegment(segments[position]) === childId) consumed.add(position);
    }
  }
  return consumed;
}

const childOfSegment = (segment: TranscriptSegment): string | undefined =>
  segment.type === 'actions' ? segment.childId : childAgentIdOf(segment.message);

export interface ChildSpanContent {
  childId?: string;
  actionSegments: ActionsSegment[];
  responseMessages: ChatMessage[];
}

export function collectChildSpanContent(
  segments: readonly TranscriptSegment[],
  span: ChildSpan,
): ChildSpanContent {
  const childId = childIdOfSpan(span);
  const content: ChildSpanContent = { childId, actionSegments: [], responseMessages: [] };
  if (childId === undefined || span.completedIdx === undefined) return content;
  for (const segment of segments.slice(span.spawnIdx + 1, span.completedIdx)) {
    if (childOfSegment(segment) !== childId) continue;
    if (segment.type === 'actions') content.actionSegments.push(segment);
    else content.responseMessages.push(segment.message);
  }
  return content;
}

export function hasParallelBackgroundSpawns(segments: readonly TranscriptSegment[]): boolean {
  const spawns = segments.filter(
    segment =>
      segment.type === 'response' &&
      segment.message.actionName === 'spawn_agent' &&
      segment.message.actionArgs?.background === true,
  );
  return spawns.length > 1;
}
