import type { Answer, Reply, Scenario, TokenUsage } from './answers.ts';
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

export type Response = (WholeResponse | { broken: 'invalidJson' | 'cutOff' }) & { delayMs?: number };

/** A request on its way through the server. */
export interface Exchange {
  format: WireFormat;
  record: RecordedRequest;
  query: URLSearchParams;
  text: string;
  sent?: SentRequest;
}

/** Reads what the request asks for, where it is one that a model answers. */
export function readConversation(exchange: Exchange, earlierRequests: number): void {
  const { format, record, text } = exchange;
  const { raw } = record;
  raw.body = text === '' ? undefined : parseIfJson(text);
  const route = format.route(raw.method, raw.path);
  if (route?.kind !== 'generate' || typeof raw.body !== 'object') return;
  exchange.sent = format.read(raw.body, route.model);
  record.conversation = {
    ...exchange.sent,
    provider: format.provider,
    messages: joinTurns(exchange.sent.messages),
    raw,
    earlierRequests,
  };
}

/** Everything the service would refuse comes first; only a sound request reaches the scenario. */
export async function respond(exchange: Exchange, scenario: Scenario, models: string[]): Promise<Response> {
  const { format, record, query, sent } = exchange;
  const { method, path, headers } = record.raw;
  const route = format.route(method, path);
  if (!route) return refused(exchange, format.unknownPath(method, path));
  const headerFault = format.refuseHeaders(headers, query, STAND_KEY);
  if (headerFault) return refused(exchange, headerFault);
  if (route.kind === 'listModels') return { status: 200, body: format.listModels(models) };
  if (route.kind === 'stream' || wantsStream(record.raw.body)) {
    return failed(exchange, 'it answers in one piece only, and the client asked for a stream.');
  }
  if (!sent || !record.conversation) {
    return refused(exchange, refusal(400, 'We could not parse the JSON body of your request.'));
  }
  const fault = refuse(format.provider, sent);
  if (fault) return refused(exchange, fault);
  try {
    const answer = await play(scenario, record.conversation);
    return { ...write(answer, exchange, sent), delayMs: answer.delayMs };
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
  const unknown = answer.kind === 'reply' && answer.calls.find(call => !offered.includes(call.name));
  if (!unknown) return answer;
  throw new Error(
    `the scenario calls "${unknown.name}", which is not among the offered tools (${offered.join(', ') || 'none'}).`,
  );
}

function write(answer: Answer, { format, text }: Exchange, sent: SentRequest): Response {
  switch (answer.kind) {
    case 'reply':
      return { status: 200, body: format.write(answer, sent, estimateUsage(answer, text)) };
    case 'refusedImage':
      return { status: format.refusedImage.status, body: format.writeFailure(format.refusedImage) };
    case 'brokenBody':
      return { broken: answer.how };
    case 'failure': {
      const { status, retryAfterSeconds } = answer;
      const headers = retryAfterSeconds === undefined ? undefined : { 'retry-after': `${retryAfterSeconds}` };
      return { status, body: format.writeFailure(answer), headers };
    }
  }
}

const wantsStream = (body: unknown): boolean => (body as { stream?: unknown } | undefined)?.stream === true;

/** About four characters make a token; a picture costs the same whatever its size in bytes. */
function estimateUsage(reply: Reply, requestText: string): TokenUsage {
  const base64 = /[A-Za-z0-9+/]{1000,}={0,2}/g;
  const pictures = requestText.match(base64)?.length ?? 0;
  const output = reply.text + reply.calls.map(call => JSON.stringify(call)).join('');
  return {
    input: Math.ceil(requestText.replace(base64, '').length / 4) + pictures * 258,
    output: Math.ceil(output.length / 4),
    cached: 0,
    ...reply.usage,
  };
}
