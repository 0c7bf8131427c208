// Between the conversation as it is stored and the messages that models read and write.
import {
  type FunctionCallPart,
  type FunctionResponsePart,
  type InlineDataPart,
  isRecord,
  type TraceEntry,
  type TracePart,
} from '@zorvanta/shared-types';
import {
  type AssistantModelMessage,
  type ModelFilePart,
  type ModelImagePart,
  type ModelMessage,
  type ModelTextPart,
  type ModelToolCallPart,
  type ModelToolResultPart,
  newToolCallId,
  type ProviderData,
  type ToolModelMessage,
  type UserModelMessage,
} from '../llm/modelClient.ts';
import { isFunctionCallPart, isFunctionResponsePart, isInlineDataPart, isTextPart } from './parts.ts';
import { readTurns } from './turns.ts';

export { isFunctionCallPart, isFunctionResponsePart, isInlineDataPart, isTextPart };

// ---- To the model

/** The conversation in a form that every provider accepts, whatever state it is in. */
export function geminiToModelMessages(entries: readonly TraceEntry[]): ModelMessage[] {
  const messages = readTurns(entries).flatMap(({ said, answers, heard }) => [
    ...(said.length > 0 ? [convertAssistantMessage(said)] : []),
    ...(answers.length > 0 ? [convertToolMessage(answers)] : []),
    ...(heard.length > 0 ? [convertUserMessage(heard)] : []),
  ]);
  // The first word and the last one belong to the user.
  if (messages[0]?.role === 'assistant') {
    messages.unshift({ role: 'user', content: '[The beginning of this conversation is left out.]' });
  }
  if (messages.length === 0 || messages.at(-1)?.role === 'assistant') {
    messages.push({ role: 'user', content: 'Continue.' });
  }
  return messages;
}

export function convertAssistantMessage(parts: readonly TracePart[]): AssistantModelMessage {
  const content = parts.flatMap((part): (ModelTextPart | ModelToolCallPart)[] => {
    const signature = part.thoughtSignature && {
      providerOptions: { google: { thoughtSignature: part.thoughtSignature } },
    };
    if (isTextPart(part)) return [{ type: 'text', text: wellFormed(part.text), ...signature }];
    return isFunctionCallPart(part) ? [{ ...toToolCall(part), ...signature }] : [];
  });
  const [first] = content;
  return {
    role: 'assistant',
    content: content.length === 1 && first?.type === 'text' ? first.text : content,
  };
}

function toToolCall({ functionCall: { id, name, args } }: FunctionCallPart): ModelToolCallPart {
  return {
    type: 'tool-call',
    toolCallId: id || newToolCallId(),
    toolName: name,
    input: isRecord(args) ? wellFormed(args) : {},
  };
}

export function convertToolMessage(parts: readonly FunctionResponsePart[]): ToolModelMessage {
  return {
    role: 'tool',
    content: parts.map(({ functionResponse: { id, name, response } }) => ({
      type: 'tool-result',
      toolCallId: id || newToolCallId(),
      toolName: name,
      output: { type: 'json', value: wellFormed(withoutIdleDetails(response)) },
    })),
  };
}

type Response = FunctionResponsePart['functionResponse']['response'];
const shortened = new WeakMap<object, Response>();

/**
 * Leaves out what only the runtime needs: which write a plan may name, what kind of outline this is, the way to an address
 * (a note tells of surprises), and all that is not so of a clicked control. The conversation keeps it, since guards and gates read it there.
 */
function withoutIdleDetails(response: Response): Response {
  if (!isRecord(response)) return response;
  const known = shortened.get(response);
  if (known) return known;
  const {
    verbatimInputSource: _,
    snapshotKind: __,
    navigateMeta: ___,
    clickTarget,
    clickedElement,
    events,
    ...facts
  } = response;
  const control = isRecord(clickTarget) ? { clickTarget: describeControl(clickTarget) } : { clickedElement };
  const short = { ...facts, ...tellingOf({ events, ...control }) };
  shortened.set(response, short);
  return short;
}

function describeControl({ affordance: _, text, ...control }: Record<string, unknown>): object {
  return tellingOf({ ...control, ...(text !== control.accessibleName && { text }) });
}

const tellingOf = (members: Record<string, unknown>): Record<string, unknown> =>
  Object.fromEntries(Object.entries(members).filter(([, value]) => isTelling(value)));

/** False and empty say nothing, nor does a record of such. */
function isTelling(value: unknown): boolean {
  if (Array.isArray(value)) return value.length > 0;
  return isRecord(value) ? Object.values(value).some(isTelling) : Boolean(value);
}

export function convertUserMessage(parts: readonly TracePart[]): UserModelMessage {
  const content = parts.flatMap(part => {
    if (isTextPart(part)) return [{ type: 'text' as const, text: wellFormed(part.text) }];
    if (!isInlineDataPart(part)) return [];
    return part._caption ? [{ type: 'text' as const, text: part._caption }, toMedia(part)] : [toMedia(part)];
  });
  const [first] = content;
  return { role: 'user', content: content.length === 1 && first?.type === 'text' ? first.text : content };
}

/** Other kinds are refused by one provider or another, and with them the whole conversation. */
const READABLE_IMAGES = ['image/png', 'image/jpeg', 'image/webp'];

function toMedia({ inlineData }: InlineDataPart): ModelTextPart | ModelImagePart | ModelFilePart {
  const { data, mimeType } = inlineData;
  if (mimeType === 'application/pdf' && data) return { type: 'file', data, mediaType: mimeType };
  const mediaType = mimeType.startsWith('image/') ? imageTypeOf(data, mimeType) : mimeType;
  if (READABLE_IMAGES.includes(mediaType) && data) return { type: 'image', image: data, mediaType };
  return { type: 'text', text: `[A file of the type ${mediaType} stood here, which you cannot read.]` };
}

/** How the first bytes of a picture look in base64. Phones deliver JPEG pictures that are labelled as PNG. */
const IMAGE_BEGINNINGS = [
  ['iVBORw0KGgo', 'image/png'],
  ['/9j/', 'image/jpeg'],
  ['UklGR', 'image/webp'],
  ['R0lGOD', 'image/gif'],
] as const;

const imageTypeOf = (data: string, label: string): string =>
  IMAGE_BEGINNINGS.find(([beginning]) => data.startsWith(beginning))?.[1] ?? label;

/** Arguments and results do not change once they are stored, but are sent again in every iteration. */
const intact = new WeakSet<object>();

/** A text that was cut within a character makes the whole request unreadable. */
function wellFormed<Value>(value: Value): Value {
  const isObject = typeof value === 'object' && value !== null;
  if (isObject && intact.has(value)) return value;
  if (!isWellFormed(value)) return repaired(value) as Value;
  if (isObject) intact.add(value);
  return value;
}

function isWellFormed(value: unknown): boolean {
  if (typeof value === 'string') return value.isWellFormed();
  if (typeof value !== 'object' || value === null) return true;
  for (const key in value) {
    if (!isWellFormed((value as Record<string, unknown>)[key])) return false;
  }
  return true;
}

function repaired(value: unknown): unknown {
  if (typeof value === 'string') return value.toWellFormed();
  if (Array.isArray(value)) return value.map(repaired);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, repaired(member)]));
}

// ---- From the model

export function modelToGeminiMessages(messages: readonly ModelMessage[]): TraceEntry[] {
  return messages.flatMap(message => {
    switch (message.role) {
      case 'user':
        return [convertToGeminiUser(message)];
      case 'assistant':
        return [convertToGeminiModel(message)];
      case 'tool':
        return [convertToGeminiToolResponse(message)];
      default:
        return [];
    }
  });
}

export function convertToGeminiUser({ content }: UserModelMessage): TraceEntry {
  if (typeof content === 'string') return { role: 'user', parts: [{ text: content }] };
  const parts = content.flatMap((part): TracePart[] => {
    switch (part.type) {
      case 'text':
        return [{ text: part.text }];
      case 'image':
        return [{ inlineData: { mimeType: part.mediaType ?? 'image/png', data: String(part.image) } }];
      case 'file':
        return [{ inlineData: { mimeType: part.mediaType, data: String(part.data) } }];
      default:
        return [];
    }
  });
  return { role: 'user', parts };
}

export function convertToGeminiModel({ content }: AssistantModelMessage): TraceEntry {
  if (typeof content === 'string') return { role: 'model', parts: [{ text: content }] };
  // The signature may stand on the reasoning alone, which is not kept.
  const shared = content.map(signatureOf).find(Boolean);
  const parts = content.flatMap((part): TracePart[] => {
    const thoughtSignature = signatureOf(part) ?? shared;
    const signed = thoughtSignature ? { thoughtSignature } : {};
    if (part.type === 'text') return [{ text: part.text, ...signed }];
    if (part.type !== 'tool-call') return [];
    const { toolName: name, input: args = {}, toolCallId: id } = part;
    return [{ functionCall: { name, args, id }, ...signed }];
  });
  return { role: 'model', parts };
}

interface ReturnedPart {
  providerMetadata?: ProviderData;
  providerOptions?: ProviderData;
}

function signatureOf({ providerMetadata, providerOptions }: ReturnedPart): string | undefined {
  const signature = providerMetadata?.google?.thoughtSignature || providerOptions?.google?.thoughtSignature;
  return typeof signature === 'string' ? signature : undefined;
}

export function convertToGeminiToolResponse({ content }: ToolModelMessage): TraceEntry {
  const parts = content
    .filter(part => part.type === 'tool-result')
    .map(({ toolName: name, toolCallId: id, output }) => ({
      functionResponse: { name, response: responseOf(output), id },
    }));
  return { role: 'user', parts };
}

function responseOf(output: ModelToolResultPart['output']): Record<string, unknown> {
  if (output.type === 'json') return output.value as Record<string, unknown>;
  return output.type === 'text' ? { text: output.value } : {};
}
