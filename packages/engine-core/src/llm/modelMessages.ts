// A conversation as models read it, the same for every provider.
import type {
  LanguageModelV3Message,
  LanguageModelV3Prompt,
  SharedV3ProviderOptions,
} from '@ai-sdk/provider';

export type ModelMessage = SystemModelMessage | UserModelMessage | AssistantModelMessage | ToolModelMessage;

interface PageHolder {
  /** A whole page, which is shortened when the next one comes. */
  holdsPage?: boolean;
}

export interface SystemModelMessage {
  role: 'system';
  content: string;
}

export interface UserModelMessage extends PageHolder {
  role: 'user';
  content: UserContent;
}

export interface AssistantModelMessage {
  role: 'assistant';
  content: string | (ModelTextPart | ModelReasoningPart | ModelToolCallPart)[];
}

/** Follows the assistant message whose calls it answers: one result for each call. */
export interface ToolModelMessage extends PageHolder {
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
  /** It stays in the conversation, unlike screenshots. */
  isKept?: boolean;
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

/** For models that read text alone. */
export const withoutPictures = (messages: ModelMessage[]): ModelMessage[] =>
  messages.map(message =>
    message.role === 'user' && typeof message.content !== 'string'
      ? { ...message, content: message.content.filter(({ type }) => type === 'text') }
      : message,
  );

/** Providers refuse empty texts and messages, so these are left out. */
export function toPrompt(system: string | undefined, messages: ModelMessage[]): LanguageModelV3Prompt {
  const settled = system ? settledMessages(messages) : [];
  const prompt = messages
    .map((message, index) => {
      const written = toPromptMessage(message);
      return settled.includes(index) ? { ...written, providerOptions: KEPT } : written;
    })
    .filter(message => message.content.length > 0);
  return system ? [{ role: 'system', content: system, providerOptions: KEPT }, ...prompt] : prompt;
}

/**
 * An agent sends nearly the same request again and again. Most providers notice by themselves; this one keeps what
 * stands before such a mark, the tools included.
 */
const KEPT: ProviderData = { anthropic: { cacheControl: { type: 'ephemeral' } } };

/**
 * How far this request will be the same as the next one, and how far it is the same as the one before: the newest picture
 * goes when another one comes, and the newest page is shortened then.
 */
function settledMessages(messages: readonly ModelMessage[]): number[] {
  const picture = messages.findIndex(
    ({ role, content }) => role === 'user' && typeof content !== 'string' && content.some(isScreenshot),
  );
  const answer = messages.findLastIndex(({ role }) => role === 'assistant');
  const pages = messages.flatMap((message, index) =>
    'holdsPage' in message && message.holdsPage ? [index] : [],
  );
  const [earlier = 0, newest = 0] = [undefined, ...pages].slice(-2);
  const end = picture < 0 ? messages.length : picture;
  return [end, Math.min(newest, end), Math.min(newest > answer ? earlier : answer, end)].map(
    next => next - 1,
  );
}

type ContentPart = Exclude<UserModelMessage['content'], string>[number];

const isScreenshot = (part: ContentPart): boolean => part.type === 'image' && !part.isKept;

function toPromptMessage(message: ModelMessage): LanguageModelV3Message {
  switch (message.role) {
    case 'user':
      return { role: 'user', content: partsOf(message.content).map(toUserPart) };
    case 'assistant':
      return { role: 'assistant', content: partsOf(message.content).map(toAnswerPart) };
    case 'tool':
      // The library asks for JSON values, which tool results are by the time they are in a conversation.
      return { role: 'tool', content: message.content } as LanguageModelV3Message;
    default:
      return message;
  }
}

function partsOf<Part extends { type: string }>(content: string | Part[]): (Part | ModelTextPart)[] {
  const parts = typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content;
  // Thoughts may be sealed and have no words.
  return parts.filter(part => !(part.type === 'text' && 'text' in part && part.text === ''));
}

function toUserPart(part: ModelTextPart | ModelImagePart | ModelFilePart) {
  if (part.type !== 'image') return part;
  return { type: 'file' as const, data: part.image, mediaType: part.mediaType ?? 'image/png' };
}

function toAnswerPart<Part extends PartOfAnswer>(part: Part) {
  return { ...part, providerOptions: part.providerOptions ?? part.providerMetadata };
}
