import type { IncomingHttpHeaders } from 'node:http';

export type Provider = 'openai' | 'google' | 'anthropic';

export interface MediaPart {
  kind: 'image' | 'file';
  mediaType: string;
  /** Base64 text; empty when the request names a `url` instead. */
  data: string;
  url?: string;
}

export interface ToolCallPart {
  kind: 'toolCall';
  /** Empty when the format allows calls without an id and the request had none. */
  id: string;
  name: string;
  args: unknown;
  /** Proof of the model's own reasoning that newer Gemini models want back with a call. */
  thoughtSignature?: string;
}

export interface ToolResultPart {
  kind: 'toolResult';
  id: string;
  name: string;
  /** What the tool answered: a record where the engine sent one, else text. */
  result: unknown;
}

/** `unreadable` is a part that carries nothing the service could use; the rules refuse it. */
export type Part =
  | { kind: 'text'; text: string }
  | MediaPart
  | ToolCallPart
  | ToolResultPart
  /** What the model had thought, sealed by its service. */
  | { kind: 'reasoning'; seal: string }
  | { kind: 'unreadable' };

export interface Message {
  role: 'user' | 'assistant';
  parts: Part[];
}

/** A message as the client grouped it; the role is the service's own word where it is none of ours. */
export interface SentMessage {
  role: string;
  parts: Part[];
}

export interface OfferedTool {
  name: string;
  description: string;
  /** JSON Schema, in the dialect of the service. */
  schema: Record<string, unknown>;
  /** The model has to give every argument. */
  isStrict?: boolean;
}

/** What one request asks for, still message by message as it was sent: the rules judge this form. */
export interface SentRequest {
  model: string;
  system: string;
  messages: SentMessage[];
  tools: OfferedTool[];
  /** Must the model call a tool? A name asks for that very tool. */
  toolChoice: 'auto' | 'none' | 'required' | { name: string };
  /** Thoughts count, too. */
  maxOutputTokens?: number;
  /** Thoughts that no longer fit what stands before them are left out, and not refused. */
  dropsThoughts?: boolean;
}

export interface RawRequest {
  method: string;
  path: string;
  headers: IncomingHttpHeaders;
  body: unknown;
}

/** What a scenario sees: the same conversation looks the same through every provider. */
export interface Conversation extends Omit<SentRequest, 'messages'> {
  provider: Provider;
  /** User and assistant take turns; tool results are parts of the user's message. */
  messages: Message[];
  raw: RawRequest;
  /** Requests answered by the scenario before this one; inside `byRole`, those of the same role. */
  earlierRequests: number;
}

/** Merges neighbours of one role, and gives results the tool name that two of the formats leave out. */
export function joinTurns(sent: SentMessage[]): Message[] {
  const messages: Message[] = [];
  const toolNames = new Map<string, string>();
  for (const { role, parts } of sent) {
    if (role === 'system') continue;
    const speaker = role === 'assistant' ? 'assistant' : 'user';
    if (messages.at(-1)?.role !== speaker) messages.push({ role: speaker, parts: [] });
    for (const part of parts) {
      if (part.kind === 'toolCall') toolNames.set(part.id, part.name);
      const named =
        part.kind === 'toolResult' ? { ...part, name: part.name || (toolNames.get(part.id) ?? '') } : part;
      messages.at(-1)!.parts.push(named);
    }
  }
  return messages;
}
