/*
 * Lets the scripted model speak Anthropic's Messages API. One direction turns a request body into
 * the neutral SentRequest that scenarios are answered from; the other turns a neutral reply or
 * failure into the JSON that a client of this service expects. Routing and the check of the
 * headers are separate steps that need no body. Nothing is kept between requests: even the seal of
 * the thoughts is computed from the request alone, so it can be computed again for a comparison.
 */
import { createHash } from 'node:crypto';
import { joinTurns, type Part, type SentRequest } from './conversation.ts';
import { asCount, asList, asRecord, asText, readResult } from './json.ts';
import { freshId, refusal, retryHeaders, type WireFormat } from './wireFormat.ts';

/** The newest models seal their thoughts together with the request that they were about. */
export const bindsThoughts = (model: string): boolean =>
  /^claude-(?:(?:sonnet|opus)-(?:5-5|6)|fable-5-[12])/.test(model);

/** What the scripted model thought about this request, sealed for the way back. */
export function sealOfThoughts({ model, system, tools, messages }: SentRequest): string {
  // Earlier thoughts are left out, so sending them back or dropping them does not change the seal
  // of an otherwise equal conversation.
  const told = joinTurns(messages).map(({ role, parts }) => [
    role,
    parts.filter(({ kind }) => kind !== 'reasoning'),
  ]);
  // For a model that binds, another system text, tool or message gives another seal. For the
  // others the binding is empty, and all their requests share one seal.
  const binding = bindsThoughts(model) ? JSON.stringify([system, tools, told]) : '';
  return createHash('sha256').update(`thoughts of the scripted model ${binding}`).digest('base64');
}

/**
 * Matches 'claude-opus-5' but not 'claude-opus-4-1', nor a name with the number before the word.
 * Every model that binds its thoughts matches here as well, so its replies do carry a seal.
 */
const thinksAlways = (model: string): boolean => /^claude-[a-z]+-[5-9]/.test(model);

/** Anthropic messages. */
export const anthropicFormat: WireFormat = {
  provider: 'anthropic',
  basePath: '/anthropic/v1',

  route(method, path) {
    if (method === 'POST' && path === '/messages') return { kind: 'generate' };
    return method === 'GET' && path === '/models' ? { kind: 'listModels' } : undefined;
  },

  unknownPath: () => refusal(404, 'Not Found'),

  refuseHeaders(headers, _query, key) {
    // Browsers add the origin header by themselves. This comes before the look at the key, so a
    // page that lacks both hears about the cross-origin header first.
    if (headers.origin && !headers['anthropic-dangerous-direct-browser-access']) {
      return refusal(401, "CORS requests must set 'anthropic-dangerous-direct-browser-access' header");
    }
    const sent = headers['x-api-key'];
    if (!sent) return refusal(401, 'x-api-key header is required');
    if (sent !== key) return refusal(401, 'invalid x-api-key');
    // Any version will do, as long as one is named.
    return headers['anthropic-version'] ? undefined : refusal(400, 'anthropic-version: header is required');
  },

  read(body) {
    const request = asRecord(body);
    // The system text may come as one string or as blocks; blocks are joined with an empty line
    // between them.
    const system =
      typeof request.system === 'string' ? [request.system] : readContent(request.system).map(textOf);
    return {
      model: asText(request.model),
      system: system.join('\n\n'),
      messages: asList(request.messages).map(value => {
        const message = asRecord(value);
        return { role: asText(message.role), parts: readContent(message.content) };
      }),
      tools: asList(request.tools).map(value => {
        const tool = asRecord(value);
        return {
          name: asText(tool.name),
          description: asText(tool.description),
          schema: asRecord(tool.input_schema),
        };
      }),
      toolChoice: readToolChoice(asRecord(request.tool_choice)),
      maxOutputTokens: asCount(request.max_tokens),
      dropsThoughts:
        asRecord(asRecord(request.thinking).block_binding).prefix_mismatch_behavior === 'drop_block',
    };
  },

  write(reply, request, usage) {
    // An id given by the script is kept, even when two calls share it. The arguments go out as
    // they are, so text that stands for broken JSON arrives as text.
    const calls = reply.calls.map(call => ({
      type: 'tool_use',
      id: call.id ?? freshId('toolu_'),
      name: call.name,
      input: call.args,
    }));
    // Stays undefined for a reply that was finished, and the reason then follows from the calls. A
    // reply cut by length reports 'max_tokens' even if it holds calls.
    const stopped = reply.stoppedBy && { length: 'max_tokens', filter: 'refusal' }[reply.stoppedBy];
    // Thoughts stand before text and calls. An empty text gets no block, so an empty answer of a
    // model without thoughts has empty content. With 1000 input tokens, 800 of them cached, the
    // usage shows 200 and 800.
    return {
      id: freshId('msg_'),
      type: 'message',
      role: 'assistant',
      model: request.model,
      content: [
        ...(thinksAlways(request.model)
          ? [{ type: 'thinking', thinking: '', signature: sealOfThoughts(request) }]
          : []),
        ...(reply.text === '' ? [] : [{ type: 'text', text: reply.text }]),
        ...calls,
      ],
      stop_reason: stopped ?? (calls.length > 0 ? 'tool_use' : 'end_turn'),
      stop_sequence: null,
      usage: {
        // Here the cached tokens are counted apart from the others.
        input_tokens: usage.input - usage.cached,
        cache_creation_input_tokens: 0,
        cache_read_input_tokens: usage.cached,
        output_tokens: usage.output,
      },
    };
  },

  writeFailure(failure) {
    // What the script gives wins over the usual words, and those over the general ones: a bare 503
    // becomes an 'api_error' with 'The server answered with status 503.'
    const usual = usualFailures[failure.status];
    return {
      type: 'error',
      error: {
        type: failure.type ?? usual?.type ?? 'api_error',
        message: failure.message ?? usual?.message ?? `The server answered with status ${failure.status}.`,
      },
      request_id: freshId('req_'),
    };
  },

  retryHeaders,

  refusedImage: refusal(400, 'Could not process image'),

  listModels: names => ({
    data: names.map(id => ({ type: 'model', id, display_name: id, created_at: '2025-01-01T00:00:00Z' })),
    has_more: false,
    first_id: names.at(0) ?? null,
    last_id: names.at(-1) ?? null,
  }),
};

/**
 * Entries without a message get the general sentence with the status, but keep their own type.
 */
const usualFailures: Record<number, { type: string; message?: string }> = {
  400: { type: 'invalid_request_error' },
  401: { type: 'authentication_error' },
  403: { type: 'permission_error' },
  404: { type: 'not_found_error' },
  413: { type: 'request_too_large', message: 'Request exceeds the maximum size' },
  429: {
    type: 'rate_limit_error',
    message: "This request would exceed your organization's rate limit. Please try again later.",
  },
  500: { type: 'api_error', message: 'Internal server error' },
  529: { type: 'overloaded_error', message: 'Overloaded' },
};

/**
 * Other parts count as empty text, so a picture among the blocks adds nothing to the joined
 * result.
 */
const textOf = (part: Part): string => (part.kind === 'text' ? part.text : '');

/**
 * Also reads the blocks nested in a tool result, by calling itself. Each block gives exactly one
 * part, in the same order.
 */
function readContent(content: unknown): Part[] {
  // A text alone is short for one text block, an empty one for an empty block.
  if (typeof content === 'string') return [{ kind: 'text', text: content }];
  return asList(content).map((value): Part => {
    const block = asRecord(value);
    switch (block.type) {
      case 'text':
        return { kind: 'text', text: asText(block.text) };
      case 'image':
      case 'document': {
        const source = asRecord(block.source);
        // A document that carries plain text is read like a text block, not as a file.
        if (source.type === 'text') return { kind: 'text', text: asText(source.data) };
        const media = { mediaType: asText(source.media_type), data: asText(source.data) };
        const kind = block.type === 'image' ? 'image' : 'file';
        return source.type === 'url' ? { kind, ...media, url: asText(source.url) } : { kind, ...media };
      }
      case 'thinking':
      case 'redacted_thinking':
        // Thoughts in the open carry a signature, redacted ones only data; either is what has to
        // come back unchanged.
        return { kind: 'reasoning', seal: asText(block.signature ?? block.data) };
      case 'tool_use':
        return { kind: 'toolCall', id: asText(block.id), name: asText(block.name), args: block.input };
      case 'tool_result': {
        const text =
          typeof block.content === 'string' ? block.content : readContent(block.content).map(textOf).join('');
        // The block refers to its call by id alone, so the name stays empty here.
        return { kind: 'toolResult', id: asText(block.tool_use_id), name: '', result: readResult(text) };
      }
      default:
        // An unknown block keeps its place as a part instead of ending the reading with an error.
        return { kind: 'unreadable' };
    }
  });
}

/**
 * 'any' means that some tool must be called, hence 'required'. A request without a choice falls
 * through to 'auto'.
 */
function readToolChoice(choice: Record<string, unknown>): SentRequest['toolChoice'] {
  if (choice.type === 'none') return 'none';
  if (choice.type === 'any') return 'required';
  return choice.type === 'tool' ? { name: asText(choice.name) } : 'auto';
}
