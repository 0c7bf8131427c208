// Between the conversation as it is stored and the messages that models read and write.
import {
  type FunctionCallPart,
  type FunctionResponsePart,
  type InlineDataPart,
  isRecord,
  type SealedThought,
  type TraceEntry,
  type TracePart,
} from '@zorvanta/shared-types';
import {
  type AssistantModelMessage,
  type ModelFilePart,
  type ModelImagePart,
  type ModelMessage,
  type ModelReasoningPart,
  type ModelTextPart,
  type ModelToolCallPart,
  type ModelToolResultPart,
  newToolCallId,
  type ProviderData,
  type ToolModelMessage,
  type UserModelMessage,
} from '../llm/modelClient.ts';
import { remembering } from '../reading/remembering.ts';
import { isFunctionCallPart, isFunctionResponsePart, isInlineDataPart, isTextPart } from './parts.ts';
import { Place } from './shortResponse.ts';
import { splitPageSnapshotTextSection } from './snapshotTexts.ts';
import { tellOutline } from './toldOutline.ts';
import { readTurns } from './turns.ts';
import { wellFormed } from './wellFormed.ts';

export { isFunctionCallPart, isFunctionResponsePart, isInlineDataPart, isTextPart };

// ---- To the model

/** The conversation in a form that every provider accepts, whatever state it is in. */
export function geminiToModelMessages(entries: readonly TraceEntry[]): ModelMessage[] {
  // One Place serves every tool message of this call and is handed the answers in the order of the
  // turns. The next call starts with a fresh one.
  const place = new Place();
  // A turn gives up to three messages, in the order assistant, tool, user, so that answers stand
  // directly behind the calls they belong to. An empty group gives no message: a turn with one
  // call, its answer and no user words becomes two.
  const messages = readTurns(entries).flatMap(({ said, answers, heard }) => [
    ...(said.length > 0 ? [convertAssistantMessage(said)] : []),
    ...(answers.length > 0 ? [convertToolMessage(answers, place)] : []),
    ...(heard.length > 0 ? [convertUserMessage(heard)] : []),
  ]);
  // The first word and the last one belong to the user.
  if (messages[0]?.role === 'assistant') {
    messages.unshift({ role: 'user', content: '[The beginning of this conversation is left out.]' });
  }
  // An empty conversation has no first message, so it passes the step above and becomes the single
  // message "Continue." here. A lone assistant message gets a user message on both sides, three in
  // all. A conversation that ends in tool answers is left alone.
  if (messages.length === 0 || messages.at(-1)?.role === 'assistant') {
    messages.push({ role: 'user', content: 'Continue.' });
  }
  return messages;
}

export function convertAssistantMessage(parts: readonly TracePart[]): AssistantModelMessage {
  // Thoughts go in front of the part they were stored with. A part that is neither text nor a call
  // gives nothing, not even its thoughts.
  const content = parts.flatMap((part): Exclude<AssistantModelMessage['content'], string> => {
    // Without a signature this is undefined or an empty string, and spreading either one adds no
    // key.
    const signature = part.thoughtSignature && {
      providerOptions: { google: { thoughtSignature: part.thoughtSignature } },
    };
    const thoughts = (part._thoughts ?? []).map(
      ({ text, seal }): ModelReasoningPart => ({
        type: 'reasoning',
        text,
        providerOptions: seal as ProviderData,
      }),
    );
    if (isTextPart(part)) return [...thoughts, { type: 'text', text: wellFormed(part.text), ...signature }];
    return isFunctionCallPart(part) ? [...thoughts, { ...toToolCall(part), ...signature }] : [];
  });
  const [first] = content;
  // Only a single text without provider options may shrink to a plain string, because a string has
  // no room for the signature. No parts at all give an empty list.
  const isPlain = content.length === 1 && first?.type === 'text' && !first.providerOptions;
  return { role: 'assistant', content: isPlain ? first.text : content };
}

function toToolCall({ functionCall: { id, name, args } }: FunctionCallPart): ModelToolCallPart {
  // An empty id counts as missing and is replaced by a new one. Arguments that are no record
  // become an empty one, so the input is an object in each case.
  return {
    type: 'tool-call',
    toolCallId: id || newToolCallId(),
    toolName: name,
    input: isRecord(args) ? wellFormed(args) : {},
  };
}

function convertToolMessage(parts: readonly FunctionResponsePart[], place: Place): ToolModelMessage {
  return {
    role: 'tool',
    ...(parts.some(holdsPage) && { holdsPage: true }),
    content: parts.map(({ functionResponse: { id, name, response } }) => ({
      type: 'tool-result',
      toolCallId: id || newToolCallId(),
      toolName: name,
      output: place.tell(response),
    })),
  };
}

/** Or held one, of which nothing was worth keeping. */
const holdsPage = ({ functionResponse: { response } }: FunctionResponsePart): boolean =>
  (typeof response?.pageSnapshot === 'string' || Boolean(response?.isEarlierPage)) &&
  response.snapshotKind !== 'incremental';

export function convertUserMessage(parts: readonly TracePart[]): UserModelMessage {
  // Texts that hold a page are shortened, files become media or a note, and other kinds of parts
  // are left out.
  const content = parts.flatMap(part => {
    if (isTextPart(part)) return [{ type: 'text' as const, text: wellFormed(withShortOutline(part.text)) }];
    if (!isInlineDataPart(part)) return [];
    const caption = part._caption ? [{ type: 'text' as const, text: part._caption }] : [];
    // Where the data is gone, the caption alone stands for the file. Without a caption, toMedia
    // still leaves a note in its place.
    return caption.length > 0 && !part.inlineData.data ? caption : [...caption, toMedia(part)];
  });
  const [first] = content;
  // Whether a page is held is read from the stored parts, since the texts in content have already
  // been shortened.
  return {
    role: 'user',
    ...(parts.some(part => isTextPart(part) && splitPageSnapshotTextSection(part.text)) && {
      holdsPage: true,
    }),
    content: content.length === 1 && first?.type === 'text' ? first.text : content,
  };
}

/** Every agent's conversation begins with a page, and is sent again with each request. */
const FIRST_PAGES_CHARS = 250_000;

function withShortOutline(text: string): string {
  const section = splitPageSnapshotTextSection(text);
  // What stands before the outline is kept word for word; only the outline itself is told anew.
  return section ? section.prefix + tellPage(section.snapshot) : text;
}

const tellPage = remembering(FIRST_PAGES_CHARS, outline => tellOutline(outline, true));

/** Other kinds are refused by one provider or another, and with them the whole conversation. */
const READABLE_IMAGES = ['image/png', 'image/jpeg', 'image/webp'];

function toMedia({
  inlineData,
  _attachment,
}: InlineDataPart): ModelTextPart | ModelImagePart | ModelFilePart {
  const { data, mimeType } = inlineData;
  if (mimeType === 'application/pdf' && data) return { type: 'file', data, mediaType: mimeType };
  // For pictures the data outweighs the label: one labelled image/png that begins with "/9j/" goes
  // out as image/jpeg. A GIF with the same label is recognised as image/gif, which is not among
  // the readable kinds, and ends as the note below.
  const mediaType = mimeType.startsWith('image/') ? imageTypeOf(data, mimeType) : mimeType;
  if (READABLE_IMAGES.includes(mediaType) && data) {
    return { type: 'image', image: data, mediaType, ...(_attachment && { isKept: true }) };
  }
  return { type: 'text', text: `[A file of the type ${mediaType} stood here, which you cannot read.]` };
}

/** How the first bytes of a picture look in base64. Phones deliver JPEG pictures that are labelled as PNG. */
const IMAGE_BEGINNINGS = [
  ['iVBORw0KGgo', 'image/png'],
  ['/9j/', 'image/jpeg'],
  ['UklGR', 'image/webp'],
  ['R0lGOD', 'image/gif'],
] as const;

/**
 * A beginning that is not in the table, or empty data, leaves the label as it was.
 */
const imageTypeOf = (data: string, label: string): string =>
  IMAGE_BEGINNINGS.find(([beginning]) => data.startsWith(beginning))?.[1] ?? label;

// ---- From the model

export function modelToGeminiMessages(messages: readonly ModelMessage[]): TraceEntry[] {
  // Roles other than these three are dropped. Tool messages come back as user entries, because a
  // trace keeps answers under that role.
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
  // Collects sealed thoughts until the next text or call, which takes them all. Two reasoning
  // parts before one call are thus stored together on that call, and thoughts that no such part
  // follows are not stored.
  let thoughts: SealedThought[] = [];
  const parts = content.flatMap((part): TracePart[] => {
    if (part.type === 'reasoning') {
      thoughts.push(...sealedThoughtsIn(part));
      return [];
    }
    const thoughtSignature = signatureOf(part);
    const signed = {
      ...(thoughtSignature && { thoughtSignature }),
      ...(thoughts.length > 0 && { _thoughts: thoughts }),
    };
    // A new list rather than an emptied one: the part just built still holds the old list, and
    // clearing it would take the thoughts from that part too.
    thoughts = [];
    if (part.type === 'text') return [{ text: part.text, ...signed }];
    const { toolName: name, input: args = {}, toolCallId: id } = part;
    return [{ functionCall: { name, args, id }, ...signed }];
  });
  return { role: 'model', parts };
}

/** What a model thought before it called a tool has to go back with the call, where its provider has sealed it. */
function sealedThoughtsIn({ text, providerMetadata, providerOptions }: ModelReasoningPart): SealedThought[] {
  // The whole record is kept, not just the key that proves the seal, since convertAssistantMessage
  // hands it back unchanged as provider options. Reasoning without one of the three marks below is
  // dropped.
  const seal = providerOptions ?? providerMetadata;
  const { openai, anthropic } = seal ?? {};
  const isSealed = openai?.reasoningEncryptedContent || anthropic?.signature || anthropic?.redactedData;
  return seal && isSealed ? [{ text, seal }] : [];
}

interface ReturnedPart {
  providerMetadata?: ProviderData;
  providerOptions?: ProviderData;
}

function signatureOf({ providerMetadata, providerOptions }: ReturnedPart): string | undefined {
  // A signature is found in either place: convertAssistantMessage writes it into the options, so a
  // message built there keeps its signature on the way back. Values that are not strings are
  // ignored.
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

/**
 * Plain text is wrapped, so "done" is stored as a record with that text. Output of a kind other
 * than json or text becomes an empty record, and the call still has its answer.
 */
function responseOf(output: ModelToolResultPart['output']): Record<string, unknown> {
  if (output.type === 'json') return output.value as Record<string, unknown>;
  return output.type === 'text' ? { text: output.value } : {};
}
