// The engine's one door to the language models. It asks for one answer at a time and never runs a tool: the agent
// loop does, so that its guards see every call.
import type {
  JSONSchema7,
  LanguageModelV3,
  LanguageModelV3CallOptions,
  LanguageModelV3FinishReason,
  LanguageModelV3GenerateResult,
  LanguageModelV3ToolCall,
} from '@ai-sdk/provider';
import { APICallError, asSchema, createIdGenerator, jsonSchema, type Schema } from 'ai';
import { messageOf } from '../errors/errorText.ts';
import { isAway, LONGEST_LIMIT_MS, mayPass, waitAskedFor } from '../errors/providerLimits.ts';
import { pause, unlessAborted } from '../ground/abort.ts';
import type { AiToolDefinition } from '../tools/defineTool.ts';
import { timeForAside } from './asides.ts';
import {
  type AssistantModelMessage,
  type ModelMessage,
  type ModelToolCallPart,
  type ProviderData,
  toPrompt,
  type UserContent,
  withoutPictures,
} from './modelMessages.ts';

import { learnFrom, readsPictures, slicesOf } from './pictures.ts';

export type * from './modelMessages.ts';

export type LanguageModel = LanguageModelV3;
/** What a model object is asked, and what it answers, before this module has looked at it. */
export type ModelCallOptions = LanguageModelV3CallOptions;
export type ModelCallAnswer = LanguageModelV3GenerateResult;

/** The tools that a model may call, by name. */
export type ToolSet = Record<string, AiToolDefinition>;

/** A tool of another process, which cannot send a schema that checks: the arguments stay as the model wrote them. */
export interface DescribedTool {
  description?: string;
  inputSchema: JSONSchema7;
}

type OfferedTools = Record<string, AiToolDefinition | DescribedTool>;

export type ToolChoice = 'auto' | 'none' | 'required' | { type: 'tool'; toolName: string };

export interface ModelCallSettings {
  model: LanguageModel;
  system?: string;
  temperature?: number;
  topP?: number;
  topK?: number;
  maxOutputTokens?: number;
  /** How often a request is repeated after a failure that may pass, with growing pauses. 2 when absent. */
  maxRetries?: number;
  /** Ends the wait at once, even when the model object takes no notice. */
  abortSignal?: AbortSignal;
  /** Such as a thinking budget. */
  providerOptions?: ProviderData;
}

export interface ModelRequest extends ModelCallSettings {
  messages: ModelMessage[];
  tools?: OfferedTools;
  /** A wish: some models answer in plain text all the same. */
  toolChoice?: ToolChoice;
}

export interface ModelAnswer {
  /** Empty when the model wrote none. */
  text: string;
  toolCalls: ModelToolCall[];
  /** The answer as the next request has to repeat it; none when the model said nothing. */
  responseMessages: AssistantModelMessage[];
  usage: ModelUsage;
  /** "length" means that text or arguments may be cut off. */
  finishReason: LanguageModelV3FinishReason['unified'];
  providerMetadata?: ProviderData;
}

export interface ModelToolCall {
  /** Unique within the answer. */
  toolCallId: string;
  /** Perhaps of no offered tool. */
  toolName: string;
  /** Completed by the tool's schema when they fit it, else as the model wrote them. */
  input: Record<string, unknown>;
  /**
   * What the model wrote when it was no JSON object, or when the answer ended within it; `input` is empty then. Such a
   * call must not run: it would do something the model never asked for.
   */
  malformedInput?: string;
}

/** Tokens; absent where the provider does not count them. */
export interface ModelUsage {
  inputTokens?: number;
  outputTokens?: number;
  inputTokenDetails?: { cacheReadTokens?: number };
}

export const newToolCallId = createIdGenerator({ prefix: 'call', separator: '_', size: 16 });

/** Throws the provider's own error once the retries are used up, and an "AbortError" after a stop. */
export async function generate(request: ModelRequest): Promise<ModelAnswer> {
  const { model, system, messages, tools = {}, toolChoice, maxRetries = 2, ...settings } = request;
  const options: Omit<ModelCallOptions, 'prompt'> = {
    ...settings,
    ...(Object.keys(tools).length > 0 && {
      tools: await offered(tools),
      toolChoice: typeof toolChoice === 'object' ? toolChoice : { type: toolChoice ?? 'auto' },
    }),
  };
  const ask = async () => {
    const readable = readsPictures(model) ? withSlices(messages, model) : withoutPictures(messages);
    const prompt = toPrompt(system, await readable);
    const outageRetries = timeForAside(options) === undefined ? maxRetries * PATIENCE : maxRetries;
    return withRetries({ maxRetries, outageRetries, signal: options.abortSignal }, async () => {
      // Model objects that hand their request to another process cannot be aborted, but nobody waits for them.
      const received = await unlessAborted(options.abortSignal, () =>
        model.doGenerate({ ...options, prompt }),
      );
      refuseBroken(received);
      return received;
    });
  };
  const readsAny = readsPictures(model);
  const answer = await ask().catch(error => {
    if (!readsAny || !learnFrom(messageOf(error), model)) throw error;
    return ask();
  });
  return readAnswer(answer, tools);
}

/** One question, answered in plain text. */
export function generateText({
  prompt,
  ...settings
}: ModelCallSettings & { prompt: UserContent }): Promise<ModelAnswer> {
  return generate({ ...settings, messages: [{ role: 'user', content: prompt }] });
}

// ---- Tools

type ToolSchema = Schema<Record<string, unknown>>;
const schemas = new WeakMap<object, ToolSchema>();

/** Kept, since writing out the schemas of dozens of tools costs milliseconds at every call. */
function schemaOf({ inputSchema }: OfferedTools[string]): ToolSchema {
  const schema =
    schemas.get(inputSchema) ??
    ('_zod' in inputSchema ? asSchema<Record<string, unknown>>(inputSchema) : jsonSchema(inputSchema));
  schemas.set(inputSchema, schema);
  return schema;
}

function offered(tools: OfferedTools): Promise<NonNullable<ModelCallOptions['tools']>> {
  return Promise.all(
    Object.entries(tools).map(async ([name, tool]) => ({
      type: 'function' as const,
      name,
      description: tool.description,
      inputSchema: await describeSchema(schemaOf(tool)),
    })),
  );
}

const descriptions = new WeakMap<ToolSchema, JSONSchema7>();

/** Models pay for every word of it at every call, and these tell them nothing. */
async function describeSchema(schema: ToolSchema): Promise<JSONSchema7> {
  const known = descriptions.get(schema);
  if (known) return known;
  const description = withoutFormalities(await schema.jsonSchema);
  descriptions.set(schema, description);
  return description;
}

function withoutFormalities<Value>(value: Value): Value {
  if (Array.isArray(value)) return value.map(withoutFormalities) as Value;
  if (typeof value !== 'object' || value === null) return value;
  const members = Object.entries(value).filter(([key, member]) => !isFormality(key, member));
  return Object.fromEntries(members.map(([key, member]) => [key, withoutFormalities(member)])) as Value;
}

const isFormality = (key: string, value: unknown): boolean =>
  (key === '$schema' && typeof value === 'string') ||
  (key === 'additionalProperties' && (value === false || isEmptyObject(value)));

const isEmptyObject = (value: unknown): boolean =>
  typeof value === 'object' && value !== null && Object.keys(value).length === 0;

// ---- The request

/** With the pictures of whole pages cut into pieces that the model can read. */
const withSlices = (messages: ModelMessage[], model: LanguageModel): Promise<ModelMessage[]> =>
  Promise.all(
    messages.map(async message => {
      if (message.role !== 'user' || typeof message.content === 'string') return message;
      const parts = message.content.map(async part => {
        if (part.type !== 'image') return [part];
        const slices = await slicesOf(part.image, model);
        if (!slices) return [part];
        const note = { type: 'text' as const, text: `In ${slices.length} pictures, from top to bottom:` };
        const pictures = slices.map(image => ({ ...part, image, mediaType: 'image/jpeg' }));
        return [note, ...pictures];
      });
      return { ...message, content: (await Promise.all(parts)).flat() };
    }),
  );

const LONGEST_PAUSE_MS = 30_000;
/** How many times as often agents ask a service that is away: they wait for it for some ten minutes. */
const PATIENCE = 3;

async function withRetries<T>(
  {
    maxRetries,
    outageRetries,
    signal,
  }: { maxRetries: number; outageRetries: number; signal: AbortSignal | undefined },
  attempt: () => Promise<T>,
): Promise<T> {
  for (let retry = 0; ; retry++) {
    try {
      return await attempt();
    } catch (error) {
      if (!APICallError.isInstance(error) || !isWorthRetry(error)) throw error;
      if (retry >= (isAway(error) ? outageRetries : maxRetries)) throw error;
      await pause(pauseBefore(retry, error), signal);
    }
  }
}

/** A success that cannot be read comes from something on the way, such as a proxy's own page. */
const isWorthRetry = (error: APICallError): boolean => mayPass(error) || error.statusCode === 200;

function pauseBefore(retry: number, error: APICallError): number {
  const requested = waitAskedFor(error);
  if (requested !== undefined && requested <= LONGEST_LIMIT_MS) return requested;
  return Math.min(2000 * 2 ** retry, LONGEST_PAUSE_MS);
}

// ---- The answer

/** A broken answer looks like a silent model, or like one that has finished; it is a failed request instead. */
function refuseBroken(answer: ModelCallAnswer): void {
  const finish = answer?.finishReason;
  if (Array.isArray(answer?.content) && finish && finish.unified !== 'error') return;
  throw new APICallError({
    message: `The model's answer was broken (${finish?.raw ?? 'no content'})`,
    url: '',
    requestBodyValues: {},
    isRetryable: true,
  });
}

async function readAnswer(answer: ModelCallAnswer, tools: OfferedTools): Promise<ModelAnswer> {
  const { usage, finishReason, providerMetadata } = answer;
  const toolCalls: ModelToolCall[] = [];
  const content: Exclude<AssistantModelMessage['content'], string> = [];
  let text = '';
  for (const part of answer.content) {
    if (part.type === 'text') text += part.text;
    if ((part.type === 'text' && part.text) || part.type === 'reasoning') content.push(part);
    if (part.type === 'tool-call') {
      // Some providers close what they had to cut, and half a report looks like a whole one.
      const isCut = finishReason.unified === 'length' && part === answer.content.at(-1);
      const call = await readToolCall(part, tools, isCut);
      // Some servers number the calls of an answer all alike or not at all.
      if (!call.toolCallId || toolCalls.some(({ toolCallId }) => toolCallId === call.toolCallId)) {
        call.toolCallId = newToolCallId();
      }
      toolCalls.push(call);
      content.push(toCallPart(call, part.providerMetadata));
    }
  }
  return {
    text,
    toolCalls,
    responseMessages: content.length > 0 ? [{ role: 'assistant', content }] : [],
    usage: {
      inputTokens: usage?.inputTokens?.total,
      outputTokens: usage?.outputTokens?.total,
      inputTokenDetails: { cacheReadTokens: usage?.inputTokens?.cacheRead },
    },
    finishReason: finishReason.unified,
    providerMetadata,
  };
}

async function readToolCall(
  part: LanguageModelV3ToolCall,
  tools: OfferedTools,
  isCut: boolean,
): Promise<ModelToolCall> {
  const call = { toolCallId: part.toolCallId, toolName: part.toolName };
  const written = isCut ? undefined : parseObject(part.input.trim() || '{}');
  if (!written) return { ...call, input: {}, malformedInput: part.input };
  const tool = Object.hasOwn(tools, part.toolName) ? tools[part.toolName] : undefined;
  const checked = tool && (await schemaOf(tool).validate?.(written));
  return { ...call, input: checked?.success ? checked.value : written };
}

function toCallPart(call: ModelToolCall, providerMetadata: ProviderData | undefined): ModelToolCallPart {
  const { toolCallId, toolName, input } = call;
  return { type: 'tool-call', toolCallId, toolName, input, ...(providerMetadata && { providerMetadata }) };
}

function parseObject(json: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(json);
    if (typeof value === 'object' && value !== null && !Array.isArray(value)) {
      return value as Record<string, unknown>;
    }
  } catch {
    // Answered like any other text that is no object.
  }
  return undefined;
}
