// From what a message means to who takes care of it.
import type { TurnLane } from '@zorvanta/shared-types';
import { keepIntent } from '../conversation/keepIntent.ts';
import { logLatency } from '../conversation/latency.ts';
import type { AnswerMode } from '../turns/answer.ts';
import { isScopeOutRequest } from '../turns/capability.ts';
import { isStopReply } from '../waits/stopReply.ts';
import { type Classification, CONTINUATION, classifyTurnIntentAndScope } from './classifier.ts';
import { asksToGoOn } from './guardrails.ts';
import type { Incoming } from './modelWork.ts';

export interface TurnPreflightDecision extends Omit<Classification, 'answerMode'> {
  lane: TurnLane;
  /** On the answer lane only. */
  answerMode?: AnswerMode;
}

interface ChatPosition {
  /** Nothing has come of this chat yet. */
  isFresh: boolean;
  /** A scope, or the rest of one, is tested as soon as the user says so. */
  awaitsGoAhead: boolean;
}

/** Keeps the decision with the turn and with the session, which children add theirs to. */
export async function decideTurn(message: Incoming, position: ChatPosition): Promise<TurnPreflightDecision> {
  const { runtime, turn, session, text } = message;
  const startedAt = Date.now();
  const decision = await resolveTurnPreflightDecision(message, position);
  const { intent, lane, scope, coveragePlanning = false } = decision;
  const intentClassificationMs = Date.now() - startedAt;
  logLatency(runtime, 'turn_lane_selected', {
    lane,
    intent,
    scope,
    coveragePlanning,
    intentClassificationMs,
  });
  turn.lane = lane;
  turn.scope = scope;
  await keepIntent(runtime, turn, session, {
    turnId: runtime.runState.getCurrentRunId() ?? '',
    statedIntent: text,
    kind: intent,
    lane,
    scope,
    coveragePlanning,
    childIntents: [],
    provenance: { routing: 'turn_preflight' },
  });
  return decision;
}

async function resolveTurnPreflightDecision(
  message: Incoming,
  position: ChatPosition,
): Promise<TurnPreflightDecision> {
  const classification = decideWithoutModel(message, position) ?? (await askModel(message, position));
  const { intent, scope, taskMode, concernsRecords, answerMode } = classification;
  switch (intent) {
    case 'control':
      return { intent, lane: 'control' };
    case 'internal_info_request':
      return { intent, lane: 'refuse' };
    case 'capability_question':
      return { intent, lane: 'answer', answerMode: answerMode ?? 'safe_summary' };
    case 'conversation':
      return { intent, lane: 'answer', answerMode: 'trace' };
    case 'qa_task': {
      // An agent that is sent out with nothing but "yes" would know nothing.
      const isWholeTask = scope === 'specific' && !taskMode && !concernsRecords;
      const lane = position.isFresh && isWholeTask ? 'explorer_direct' : 'coordinator';
      return { ...classification, answerMode: undefined, lane };
    }
  }
}

/** "Re-test on mobile" */
const RERUN =
  /^\s*(?:run|spawn|re[-\s]?run|re[-\s]?test|execute)\b(?!.*\bplans?\b).{0,160}\b(?:viewport|390|mobile)\b/i;

function decideWithoutModel({ turn, text }: Incoming, { isFresh }: ChatPosition): Classification | undefined {
  // These have to work also when the model does not: its failures ask for them.
  if (isStopReply(text)) return { intent: 'control' };
  if (turn.messages.length > 0 && asksToGoOn(text)) return CONTINUATION;
  if (isScopeOutRequest(text)) return { intent: 'capability_question' };
  return !isFresh && RERUN.test(text) ? CONTINUATION : undefined;
}

function askModel(message: Incoming, { awaitsGoAhead }: ChatPosition): Promise<Classification> {
  const { runtime, turn, session, text, attachments } = message;
  const { initialUrl } = session.config;
  return classifyTurnIntentAndScope(runtime, {
    text: text.trim(),
    messages: turn.messages,
    targetUrl: initialUrl === 'about:blank' ? undefined : initialUrl,
    attachments,
    awaitsGoAhead,
  });
}
