// How the web service wants to read what agents and users did.
import {
  type AccessBlockedSinkEvent,
  type LlmUsageSinkEvent,
  type SinkEvent,
  type SupervisorVerdictSinkEvent,
  type ToolCallSinkEvent,
  toChildIdScalar,
} from '@zorvanta/engine-core';
import { isRecord } from '@zorvanta/shared-types';

/** An event that waits to be sent. It keeps its id, so that what arrives twice is known. */
export interface Report {
  id: string;
  event: SinkEvent;
}

export type ReportRow = Record<string, unknown> & { id: string; eventType: string };

/**
 * Typed over all kinds, so a new kind without a prefix does not compile. The start and end of a
 * session share one.
 */
const ID_PREFIXES: Record<SinkEvent['kind'], string> = {
  message: 'msg',
  tool_call: 'tool',
  llm_usage: 'llm',
  supervisor_verdict: 'sv',
  agent_lifecycle: 'lc',
  user_action: 'ua',
  session_start: 'sl',
  session_end: 'sl',
  log: 'diag',
  'pageSnapshot.structuralStrip': 'diag',
};

/**
 * The fallback serves a kind that turns up at run time without being in the type.
 */
export const analyticsEventIdPrefix = (kind: SinkEvent['kind']): string => ID_PREFIXES[kind] ?? 'evt';

export function rowOf({ id, event }: Report, screenshotUrl?: string): ReportRow {
  const childId = 'childId' in event ? toChildIdScalar(event.childId) : undefined;
  // `ts` is in milliseconds: 1 becomes 1970-01-01T00:00:00.001Z, and a number that is no valid
  // date throws. An undefined childId disappears when the row is turned into JSON.
  return { id, timestamp: new Date(event.ts).toISOString(), childId, ...fieldsOf(event, screenshotUrl) };
}

function fieldsOf(event: SinkEvent, screenshotUrl?: string): { eventType: string; [field: string]: unknown } {
  // There is no default. A kind unknown at run time gives undefined, which spreads to nothing and
  // leaves a row without an eventType.
  switch (event.kind) {
    case 'message':
      return { eventType: 'message', role: event.role, messageText: event.text, url: event.url };
    case 'tool_call':
      return { eventType: 'tool_call', ...callFields(event), screenshotUrl };
    case 'llm_usage':
      return { eventType: 'llm_usage', ...usageFields(event) };
    case 'supervisor_verdict':
      return {
        eventType: 'supervisor_verdict',
        actionType: event.verdict,
        actionMetadata: verdictDetails(event),
      };
    case 'agent_lifecycle': {
      const { event: name, iteration, details } = event;
      const actionMetadata = { event: name, iteration, details };
      return { eventType: 'agent_lifecycle', actionType: name, actionMetadata };
    }
    case 'user_action':
      return {
        eventType: 'user_action',
        actionType: event.action,
        actionTargetId: event.targetId,
        actionMetadata: event.metadata,
      };
    case 'session_start':
      return { ...bounds(event), actionMetadata: event.sessionMeta };
    case 'session_end':
      return { ...bounds(event), actionMetadata: { status: event.status, endKind: event.endKind } };
    case 'log': {
      const { level } = event;
      const [source, msg, data] =
        'msg' in event ? [event.source, event.msg, event.data] : [undefined, event.message, undefined];
      // `source` and `msg` come last and win over the same names in the data: data { msg: 'a', n:
      // 1 } with the message 'b' gives { n: 1, msg: 'b' }.
      const actionMetadata = { ...(isRecord(data) && data), source, msg };
      return { eventType: 'diagnostic', actionType: level, actionMetadata };
    }
    case 'pageSnapshot.structuralStrip': {
      // Takes the rest of the event as it is, so a field added to this kind reaches the service
      // without a change here.
      const { kind, ts: _, sessionId: __, ...actionMetadata } = event;
      return { eventType: 'diagnostic', actionType: kind, actionMetadata };
    }
  }
}

/**
 * The bounds of a session travel as user actions; only actionType, which holds the kind, tells a
 * start from an end.
 */
const bounds = ({ kind, sessionId }: SinkEvent) => ({
  eventType: 'user_action',
  actionType: kind,
  actionTargetId: sessionId,
});

function callFields(event: ToolCallSinkEvent | AccessBlockedSinkEvent) {
  if ('tool' in event) return { toolName: event.tool, toolArgs: event.args };
  // Fields are picked by name, which keeps the picture in screenshotBase64 out of the row. Only
  // its address goes along, added by fieldsOf.
  const { toolName, args, result, url, stepIndex, durationMs, tokenCount } = event;
  const actionMetadata = { durationMs, tokenCount };
  return { toolName, toolArgs: args, toolResult: result, url, stepIndex, actionMetadata };
}

/**
 * The three underscored fields are dropped, since the row has its own id, type and time. Whatever
 * is not named here ends up in actionMetadata.
 */
function usageFields({
  kind: _,
  ts: __,
  sessionId: ___,
  model,
  promptTokens,
  completionTokens,
  totalTokens,
  runId,
  callKind,
  keySource,
  llmProvider,
  ...actionMetadata
}: LlmUsageSinkEvent) {
  const payer = { runId, callKind, keySource, llmProvider };
  // The model's name travels in the column that tool calls use for the tool.
  return { toolName: model, promptTokens, completionTokens, totalTokens, ...payer, actionMetadata };
}

function verdictDetails(event: SupervisorVerdictSinkEvent) {
  // The defaults turn undefined into null, because JSON leaves out undefined fields and keeps null
  // ones, so both keys reach the service.
  const { verdict, message, iteration, actionLogSize, progress = null, differential = null } = event;
  return { verdict, message, iteration, actionLogSize, progress, differential };
}
