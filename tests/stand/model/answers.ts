import type { Conversation } from './conversation.ts';

export interface ScriptedCall {
  name: string;
  /** Text stands for arguments that the model failed to write as JSON. */
  args: Record<string, unknown> | string;
  /** Absent: a fresh one, as the services give. */
  id?: string;
}

/** Tokens of one call. `input` includes the `cached` ones. */
export interface TokenUsage {
  input: number;
  output: number;
  cached: number;
}

export interface Reply {
  kind: 'reply';
  text: string;
  calls: ScriptedCall[];
  /** Why the model stopped before it was done; absent: it was done. */
  stoppedBy?: 'length' | 'filter';
  /** What is left out is estimated from the length of the texts. */
  usage?: Partial<TokenUsage>;
}

export interface Failure {
  kind: 'failure';
  status: number;
  /** Absent: the service's usual words for this status. */
  message?: string;
  /** The service's error type (OpenAI, Anthropic) or status name (Gemini); absent: the usual one. */
  type?: string;
  retryAfterSeconds?: number;
}

export type Answer = (
  | Reply
  | Failure
  | { kind: 'refusedImage' }
  | { kind: 'brokenBody'; how: 'invalidJson' | 'cutOff' }
) & { delayMs?: number };

/** The model's side of the test: from the conversation so far to the next answer. */
export type Scenario = (conversation: Conversation) => Answer | Promise<Answer>;

export const say = (text: string): Reply => ({ kind: 'reply', text, calls: [] });

export const callTool = (name: string, args: Record<string, unknown> = {}): Reply => ({
  kind: 'reply',
  text: '',
  calls: [{ name, args }],
});

/** One answer with everything the given ones hold: several calls at once, or a text beside a call. */
export const together = (...replies: Reply[]): Reply => ({
  kind: 'reply',
  text: replies.map(reply => reply.text).join(''),
  calls: replies.flatMap(reply => reply.calls),
});

export const emptyAnswer = (): Reply => say('');

/** What models under load sometimes give instead of text. */
export const controlCharacters = (): Reply => say('\u0000\u0008\u001b\u0085<ctrl46>');

/** Gemini reports such a call by a finish reason and leaves it out; the others hand the text through. */
export const callWithBrokenArguments = (name: string, text = '{"ref": "e1'): Reply => ({
  kind: 'reply',
  text: '',
  calls: [{ name, args: text }],
});

export function withOneId(reply: Reply): Reply {
  const id = `call_twice_${crypto.randomUUID().slice(0, 8)}`;
  return { ...reply, calls: reply.calls.map(call => ({ ...call, id })) };
}

export const fail = (status: number, details: Omit<Failure, 'kind' | 'status'> = {}): Failure => ({
  kind: 'failure',
  status,
  ...details,
});

/** The service cannot read a picture of the request, and says so in its own words. */
export const refuseImage = (): Answer => ({ kind: 'refusedImage' });

export const invalidJson = (): Answer => ({ kind: 'brokenBody', how: 'invalidJson' });

/** The connection ends in the middle of the answer. */
export const cutOff = (): Answer => ({ kind: 'brokenBody', how: 'cutOff' });

export const after = (delayMs: number, answer: Answer): Answer => ({ ...answer, delayMs });

export const withUsage = (reply: Reply, usage: Partial<TokenUsage>): Reply => ({ ...reply, usage });

export const stoppedBy = (reason: 'length' | 'filter', reply: Reply): Reply => ({
  ...reply,
  stoppedBy: reason,
});
