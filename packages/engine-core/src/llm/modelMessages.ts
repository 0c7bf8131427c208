// A conversation as models read it, the same for every provider.
import type {
  LanguageModelV3Message,
  LanguageModelV3Prompt,
  SharedV3ProviderOptions,
} from '@ai-sdk/provider';

export type ModelMessage = SystemModelMessage | UserModelMessage | AssistantModelMessage | ToolModelMessage;

export interface SystemModelMessage {
  role: 'system';
  content: string;
}

export interface UserModelMessage {
  role: 'user';
  content: UserContent;
}

export interface AssistantModelMessage {
  role: 'assistant';
  content: string | (ModelTextPart | ModelReasoningPart | ModelToolCallPart)[];
}

/** Follows the assistant message whose calls it answers: one result for each call. */
export interface ToolModelMessage {
  role: 'tool';
  content: ModelToolResultPart[];
}

export type UserContent = string | (ModelTextPart | ModelImagePart | ModelFilePart)[];

/** By provider: Gemini's thought signature is `google.thoughtSignature`. */
export type ProviderData = SharedV3ProviderOptions;

interface PartOfAnswer {
  /** What the provider returned with the part; it wants to see it again, and so it goes back... */
  providerMetadata?: ProviderData;
  /** ...unless this is given. */
  providerOptions?: ProviderData;
}

export interface ModelTextPart extends PartOfAnswer {
  type: 'text';
  text: string;
}

export interface ModelReasoningPart extends PartOfAnswer {
  type: 'reasoning';
  text: string;
}

export interface ModelToolCallPart extends PartOfAnswer {
  type: 'tool-call';
  toolCallId: string;
  toolName: string;
  input: Record<string, unknown>;
}

export interface ModelImagePart {
  type: 'image';
  /** Base64. */
  image: string;
  /** "image/png" when absent. */
  mediaType?: string;
}

export interface ModelFilePart {
  type: 'file';
  /** Base64. */
  data: string;
  mediaType: string;
}

export interface ModelToolResultPart {
  type: 'tool-result';
  toolCallId: string;
  toolName: string;
  output: { type: 'json' | 'error-json'; value: unknown } | { type: 'text' | 'error-text'; value: string };
}

/** Providers refuse empty texts and messages, so these are left out. */
export function toPrompt(system: string | undefined, messages: ModelMessage[]): LanguageModelV3Prompt {
  const prompt = messages.map(toPromptMessage).filter(message => message.content.length > 0);
  if (!system) return prompt;
  const settled = lastSettled(prompt);
  return [
    { role: 'system', content: system, providerOptions: KEPT },
    ...prompt.map((message, index) => (index === settled ? { ...message, providerOptions: KEPT } : message)),
  ];
}

/**
 * An agent sends nearly the same request again and again. Most providers notice by themselves; this one keeps what
 * stands before such a mark, the tools included.
 */
const KEPT: ProviderData = { anthropic: { cacheControl: { type: 'ephemeral' } } };

/** Of a conversation only the newest two pictures stay, so what stands before them does not change any more. */
function lastSettled(prompt: LanguageModelV3Prompt): number {
  const withPicture = prompt.flatMap(({ role, content }, index) =>
    role === 'user' && content.some(({ type }) => type === 'file') ? [index] : [],
  );
  return (withPicture.at(-2) ?? 0) - 1;
}

function toPromptMessage(message: ModelMessage): LanguageModelV3Message {
  switch (message.role) {
    case 'user':
      return { role: 'user', content: partsOf(message.content).map(toUserPart) };
    case 'assistant':
      return { role: 'assistant', content: partsOf(message.content).map(toAnswerPart) };
    default:
      // The library asks for JSON values, which tool results are by the time they are in a conversation.
      return message as LanguageModelV3Message;
  }
}

function partsOf<Part extends { type: string }>(content: string | Part[]): (Part | ModelTextPart)[] {
  const parts = typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content;
  return parts.filter(part => !('text' in part && part.text === ''));
}

function toUserPart(part: ModelTextPart | ModelImagePart | ModelFilePart) {
  if (part.type !== 'image') return part;
  return { type: 'file' as const, data: part.image, mediaType: part.mediaType ?? 'image/png' };
}

function toAnswerPart<Part extends PartOfAnswer>(part: Part) {
  return { ...part, providerOptions: part.providerOptions ?? part.providerMetadata };
}
