/*
 * Takes one request from its raw text to the answer of the scripted model. `readConversation` has
 * to run first, since it fills in `sent` and the record's conversation, and `respond` turns away a
 * generating request without them. `respond` then goes from the cheapest check to the scenario
 * itself and leaves at the first that fails. The record is shared all the way: a refusal by the
 * service is noted in `refusal`, a mistake of the scenario in `problem`, so that a test can tell
 * the two apart.
 */
import {
  type Answer,
  emptyAnswer,
  type Failure,
  type Reply,
  type Scenario,
  stoppedBy,
  type TokenUsage,
} from './answers.ts';
import { type Conditions, type RateLimit, readableTokens, refuseModel, wordAnswer } from './conditions.ts';
import { type Conversation, joinTurns, type SentRequest } from './conversation.ts';
import { parseIfJson } from './json.ts';
import type { RecordedRequest } from './requestLog.ts';
import { refuse } from './rules.ts';
import { type Refusal, refusal, type WireFormat } from './wireFormat.ts';

/** The key that the scripted model takes, for each of the three services. */
export const STAND_KEY = 'stand-key';

export interface WholeResponse {
  status: number;
  body: unknown;
  headers?: Record<string, string>;
}

/**
 * A broken answer has no status or body of its own, only the way in which it is broken.
 */
export type Response = (WholeResponse | { broken: 'invalidJson' | 'cutOff' }) & { delayMs?: number };

/** A request on its way through the server. */
export interface Exchange {
  format: WireFormat;
  record: RecordedRequest;
  query: URLSearchParams;
  text: string;
  /**
   * Set by `readConversation` alone, and only when the route generates an answer and the body is
   * an object.
   */
  sent?: SentRequest;
}

/** Reads what the request asks for, where it is one that a model answers. */
export function readConversation(exchange: Exchange, earlierRequests: number): void {
  const { format, record, text } = exchange;
  const { raw } = record;
  raw.body = text === '' ? undefined : parseIfJson(text);
  const route = format.route(raw.method, raw.path);
  // Whatever stops here leaves `sent` unset, which `respond` later turns into a refusal with
  // status 400.
  if (route?.kind !== 'generate' || typeof raw.body !== 'object') return;
  exchange.sent = format.read(raw.body, route.model);
  // The scenario gets neighbouring turns joined, while `sent` keeps the messages as they were
  // read, because the rules must judge them one by one.
  record.conversation = {
    ...exchange.sent,
    provider: format.provider,
    messages: joinTurns(exchange.sent.messages),
    raw,
    earlierRequests,
  };
}

/** Everything the service would refuse comes first; only a sound request reaches the scenario. */
export async function respond(
  exchange: Exchange,
  { scenario, conditions, limit }: { scenario: Scenario; conditions: Conditions; limit: RateLimit },
): Promise<Response> {
  const { format, record, query, sent, text } = exchange;
  const { method, path, headers } = record.raw;
  const route = format.route(method, path);
  if (!route) return refused(exchange, format.unknownPath(method, path));
  const headerFault = format.refuseHeaders(headers, query, STAND_KEY);
  if (headerFault) return refused(exchange, headerFault);
  if (route.kind === 'listModels')
    return { status: 200, body: format.listModels(conditions.offers ?? ['scripted-model']) };
  // A stream may be asked for by the route or by the body. Either way it counts as a problem of
  // the test, not as a refusal.
  if (route.kind === 'stream' || wantsStream(record.raw.body)) {
    return failed(exchange, 'it answers in one piece only, and the client asked for a stream.');
  }
  if (!sent || !record.conversation) {
    return refused(exchange, refusal(400, 'We could not parse the JSON body of your request.'));
  }
  // This one estimate serves the check of the model, the rate limit, the cut below and the
  // reported usage.
  const tokens = tokensOf(text);
  // The rules of the service come before the conditions of the test. Both come before
  // `limit.take`, so a refused request takes nothing from the limit.
  const fault =
    refuse(format.provider, sent) ?? refuseModel(format, sent, conditions, { ...record.raw, tokens });
  if (fault) return refused(exchange, fault);
  const closed = limit.take(tokens);
  if (closed) {
    record.isEarly = closed.isEarly;
    return failureOf(format, { kind: 'failure', status: 429, retryAfterSeconds: closed.waitSeconds });
  }
  const readable = readableTokens(format, conditions);
  const isCut = tokens > readable;
  const { conversation } = record;
  // This changes the recorded conversation in place, so the log shows what the scenario saw: no
  // system text and the last message alone. With 5000 tokens sent and 4000 readable, the usage
  // reports 4000.
  if (isCut) Object.assign(conversation, { system: '', messages: conversation.messages.slice(-1) });
  try {
    // The scenario may throw, and so does `play` for an unknown tool; both end in the catch as a
    // problem of the test.
    const answer = ponder(wordAnswer(await play(scenario, conversation), sent, conditions), sent, conditions);
    return { ...write(answer, exchange, sent, Math.min(tokens, readable)), delayMs: answer.delayMs };
  } catch (error) {
    return failed(exchange, error instanceof Error ? error.message : String(error));
  }
}

function refused({ format, record }: Exchange, fault: Refusal): WholeResponse {
  record.refusal = fault.message;
  return { status: fault.status, body: format.writeFailure(fault) };
}

/** A mistake in the scenario, told where the test's author will see it whatever the product makes of it. */
function failed({ format, record }: Exchange, problem: string): WholeResponse {
  record.problem = `Scripted model: ${problem}`;
  console.error(record.problem);
  return { status: 500, body: format.writeFailure(refusal(500, record.problem)) };
}

async function play(scenario: Scenario, conversation: Conversation): Promise<Answer> {
  const answer = await scenario(conversation);
  const offered = conversation.tools.map(tool => tool.name);
  // Only a reply holds calls. For another kind of answer this is false, and the answer passes
  // unchecked.
  const unknown = answer.kind === 'reply' && answer.calls.find(call => !offered.includes(call.name));
  if (!unknown) return answer;
  throw new Error(
    `the scenario calls "${unknown.name}", which is not among the offered tools (${offered.join(', ') || 'none'}).`,
  );
}

/** Whoever has no tokens left after thinking says nothing, and whoever has too few does not come to an end. */
function ponder(answer: Answer, { maxOutputTokens }: SentRequest, { thinking = 0 }: Conditions): Answer {
  if (answer.kind !== 'reply') return answer;
  // With 1000 tokens of thinking, a limit of 1000 leaves an empty answer, while 1001 leaves the
  // reply as it is. Without a limit this does not apply.
  if (maxOutputTokens !== undefined && maxOutputTokens <= thinking) return stoppedBy('length', emptyAnswer());
  const last = answer.calls.at(-1);
  if (answer.stoppedBy !== 'length' || typeof last?.args !== 'object') return answer;
  // Some services close what they had to cut.
  const half = { ...last, args: Object.fromEntries(Object.entries(last.args).slice(0, -1)) };
  // Only the last call is shortened, by its last argument: `{ path, text }` becomes `{ path }`,
  // and a single argument leaves `{}`.
  return { ...answer, calls: [...answer.calls.slice(0, -1), half] };
}

function write(answer: Answer, { format }: Exchange, sent: SentRequest, tokens: number): Response {
  switch (answer.kind) {
    case 'reply':
      return { status: 200, body: format.write(answer, sent, estimateUsage(answer, tokens)) };
    case 'refusedImage':
      return { status: format.refusedImage.status, body: format.writeFailure(format.refusedImage) };
    case 'brokenBody':
      return { broken: answer.how };
    case 'failure':
      return failureOf(format, answer);
  }
}

function failureOf(format: WireFormat, failure: Failure): WholeResponse {
  const { status, retryAfterSeconds } = failure;
  // Headers appear only when a waiting time is given and the format has a way to write it.
  const headers = retryAfterSeconds === undefined ? undefined : format.retryHeaders?.(retryAfterSeconds);
  return { status, body: format.writeFailure(failure), headers };
}

const wantsStream = (body: unknown): boolean => (body as { stream?: unknown } | undefined)?.stream === true;

/** About four characters make a token; a picture costs the same whatever its size in bytes. */
function tokensOf(requestText: string): number {
  // The characters split at surround the base64 data of a picture in JSON, so that it becomes a
  // piece of its own. A request of 6000 characters with a picture of 4000 counts 2000 / 4 + 258 =
  // 758 tokens.
  const texts = requestText.split(/["\\,]/);
  const pictures = texts.filter(text => text.length > 1000 && !/[^A-Za-z0-9+/=]/.test(text));
  const length = pictures.reduce((rest, { length }) => rest - length, requestText.length);
  return Math.ceil(length / 4) + pictures.length * 258;
}

function estimateUsage(reply: Reply, input: number): TokenUsage {
  const output = reply.text + reply.calls.map(call => JSON.stringify(call)).join('');
  // What the scenario gives as usage replaces the estimates, since it is spread last.
  return {
    input,
    output: Math.ceil(output.length / 4),
    cached: 0,
    ...reply.usage,
  };
}
