/*
 * Translates between OpenAI chat completions and the stand's neutral conversation: requests are
 * read into a `SentRequest`, scripted replies and failures are written as the service would send
 * them. `read` hands each message to `readMessage`, which gathers content, calls and thoughts into
 * one list of parts. The format keeps no state between requests, and `homeFormats` builds on it,
 * so a change here reaches those servers too.
 */
import type { Part, SentMessage, SentRequest } from './conversation.ts';
import { asCount, asList, asRecord, asText, isRecord, parseIfJson, readResult } from './json.ts';
import { freshId, type Refusal, refusal, retryHeaders, type WireFormat } from './wireFormat.ts';

/** OpenAI chat completions, which most self-hosted model servers speak too. */
export const openaiFormat: WireFormat = {
  provider: 'openai',
  basePath: '/openai/v1',

  // `path` has no base path. The model is not part of it, so the result names none and `read`
  // takes it from the body.
  route(method, path) {
    if (method === 'POST' && path === '/chat/completions') return { kind: 'generate' };
    return method === 'GET' && path === '/models' ? { kind: 'listModels' } : undefined;
  },

  unknownPath: (method, path) => refusal(404, `Invalid URL (${method} /v1${path})`),

  refuseHeaders(headers, _query, key) {
    // The scheme is matched with its capital letter and one space; `bearer abc` counts as no key
    // at all.
    const sent = /^Bearer (.+)$/.exec(headers.authorization ?? '')?.[1];
    if (!sent) {
      return refusal(
        401,
        "You didn't provide an API key. You need to provide your API key in an Authorization header using Bearer auth (i.e. Authorization: Bearer YOUR_KEY).",
      );
    }
    // Only the first eight characters of a wrong key are repeated: `wrong-key-1` shows as
    // `wrong-ke***`.
    return sent === key
      ? undefined
      : refusal(401, `Incorrect API key provided: ${sent.slice(0, 8)}***.`, { code: 'invalid_api_key' });
  },

  read(body) {
    // For the output limit `max_completion_tokens` goes before the older `max_tokens`; a value
    // that is no number reads as undefined.
    const request = asRecord(body);
    const messages = asList(request.messages).map(readMessage);
    // System messages are copied into `system` but also stay in `messages`, so positions there
    // match those of the request.
    const system = messages.filter(message => message.role === 'system');
    return {
      model: asText(request.model),
      system: system
        .flatMap(message => message.parts.map(part => (part.kind === 'text' ? part.text : '')))
        .join('\n\n'),
      messages,
      tools: asList(request.tools).map(tool => {
        const declared = asRecord(asRecord(tool).function);
        return {
          name: asText(declared.name),
          description: asText(declared.description),
          schema: asRecord(declared.parameters),
        };
      }),
      toolChoice: readToolChoice(request.tool_choice),
      maxOutputTokens: asCount(request.max_completion_tokens ?? request.max_tokens),
    };
  },

  write(reply, request, usage) {
    // Arguments scripted as a string go out untouched, which lets a scenario send broken JSON;
    // anything else is serialised.
    const calls = reply.calls.map(call => ({
      id: call.id ?? freshId('call_'),
      type: 'function',
      function: {
        name: call.name,
        arguments: typeof call.args === 'string' ? call.args : JSON.stringify(call.args),
      },
    }));
    // `content` is null only when calls stand in for the text. An empty reply without calls keeps
    // its empty string.
    const message = {
      role: 'assistant',
      content: reply.text === '' && calls.length > 0 ? null : reply.text,
      refusal: null,
      ...(calls.length > 0 && { tool_calls: calls }),
    };
    const finished = calls.length > 0 ? 'tool_calls' : 'stop';
    // A scripted stop replaces the finish reason but leaves the calls in the message.
    const stopped = reply.stoppedBy && { length: 'length', filter: 'content_filter' }[reply.stoppedBy];
    return {
      id: freshId('chatcmpl-'),
      object: 'chat.completion',
      created: Math.floor(Date.now() / 1000),
      model: request.model,
      choices: [{ index: 0, message, logprobs: null, finish_reason: stopped ?? finished }],
      usage: {
        prompt_tokens: usage.input,
        completion_tokens: usage.output,
        total_tokens: usage.input + usage.output,
        prompt_tokens_details: { cached_tokens: usage.cached },
      },
    };
  },

  writeFailure(failure) {
    const usual = usualFailures[failure.status];
    // The wider type lets `code` and `param` be read from a failure that may not declare them.
    // Where they are absent, the table below or null steps in: a bare 429 gets the code
    // `rate_limit_exceeded`, a bare 404 gets null.
    const { code, param }: Partial<Refusal> = failure;
    return {
      error: {
        message: failure.message ?? usual?.message ?? `The server answered with status ${failure.status}.`,
        type: failure.type ?? usual?.type ?? 'invalid_request_error',
        param: param ?? null,
        code: code ?? usual?.code ?? null,
      },
    };
  },

  retryHeaders,

  refusedImage: refusal(
    400,
    "You uploaded an unsupported image. Please make sure your image has of one the following formats: ['png', 'jpeg', 'gif', 'webp'].",
    { code: 'invalid_image_format' },
  ),

  listModels: names => ({
    object: 'list',
    data: names.map(id => ({ id, object: 'model', created: 0, owned_by: 'test-stand' })),
  }),
};

/**
 * Statuses without a row get the type `invalid_request_error` and a general message from
 * `writeFailure`.
 */
const usualFailures: Record<number, { message: string; type: string; code?: string }> = {
  429: {
    message: 'Rate limit reached for requests. Please try again later.',
    type: 'requests',
    code: 'rate_limit_exceeded',
  },
  500: {
    message: 'The server had an error while processing your request. Sorry about that!',
    type: 'server_error',
  },
  503: { message: 'The engine is currently overloaded, please try again later', type: 'server_error' },
};

/**
 * Tool messages take a way of their own, since their whole content is one result.
 */
function readMessage(value: unknown): SentMessage {
  const message = asRecord(value);
  // Both role names mean instructions, so `read` finds them under `system` alike.
  const role = message.role === 'developer' ? 'system' : asText(message.role);
  if (role === 'tool') {
    // The text parts are joined without a separator before `readResult` looks at them, because
    // JSON split over several parts can only be parsed whole. The name stays empty; the call id
    // links the result to its call.
    const text = readContent(message.content).map(part => (part.kind === 'text' ? part.text : ''));
    const result = readResult(text.join(''));
    return { role, parts: [{ kind: 'toolResult', id: asText(message.tool_call_id), name: '', result }] };
  }
  // Arguments that are no valid JSON stay text, so a malformed call can still be seen as it was
  // sent.
  const calls = asList(message.tool_calls).map((value): Part => {
    const call = asRecord(value);
    const called = asRecord(call.function);
    return {
      kind: 'toolCall',
      id: asText(call.id),
      name: asText(called.name),
      args: parseIfJson(asText(called.arguments)),
    };
  });
  // The thought goes ahead of content and calls; an empty one leaves no part.
  const thought = asText(message.reasoning_content);
  const thoughts: Part[] = thought ? [{ kind: 'reasoning', seal: thought }] : [];
  return { role, parts: [...thoughts, ...readContent(message.content), ...calls] };
}

/**
 * Null, as in an assistant message that only calls tools, gives no parts, and so does an empty
 * string. An unknown kind in a list is kept as `unreadable`.
 */
function readContent(content: unknown): Part[] {
  if (typeof content === 'string') return content === '' ? [] : [{ kind: 'text', text: content }];
  return asList(content).map((value): Part => {
    const part = asRecord(value);
    if (part.type === 'text') return { kind: 'text', text: asText(part.text) };
    if (part.type === 'image_url') return readDataUrl('image', asText(asRecord(part.image_url).url));
    if (part.type === 'file') return readDataUrl('file', asText(asRecord(part.file).file_data));
    return { kind: 'unreadable' };
  });
}

/**
 * `data:image/png;base64,AAAA` gives the type `image/png` and the data `AAAA`. Whatever does not
 * match, such as a web address or a data URL with a charset, is kept whole in `url`, with type and
 * data empty.
 */
export function readDataUrl(kind: 'image' | 'file', url: string): Part {
  const [, mediaType = '', data = ''] = /^data:([^;,]+);base64,(.*)$/s.exec(url) ?? [];
  return mediaType ? { kind, mediaType, data } : { kind, mediaType: '', data: '', url };
}

/**
 * A record asks for one tool by name, and without a name gives an empty one. Everything else, a
 * missing choice included, means `auto`.
 */
function readToolChoice(choice: unknown): SentRequest['toolChoice'] {
  if (choice === 'none' || choice === 'required') return choice;
  return isRecord(choice) ? { name: asText(asRecord(choice.function).name) } : 'auto';
}
