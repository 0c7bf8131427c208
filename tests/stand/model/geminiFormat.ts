/*
 * Speaks the generate-content wire format for the scripted model: it routes a request, checks its
 * key, reads the body into the neutral `SentRequest`, and writes a scripted reply or failure back
 * in the service's shape. The model name comes out of the path in `route` and has to be handed to
 * `read`, which does not look for it in the body. Call ids tie the turns together: `writeCall`
 * signs an id, `readPart` brings id and signature back, and `isSignatureOf` works the signature
 * out anew, so nothing is stored.
 */
import type { ScriptedCall } from './answers.ts';
import type { Part, SentRequest } from './conversation.ts';
import { asCount, asList, asRecord, asText, isRecord, type JsonRecord, readResult } from './json.ts';
import { freshId, refusal, type WireFormat } from './wireFormat.ts';

/**
 * Has to stand above `geminiFormat`, because `refusedImage` uses it while the module loads. The
 * constants below the object are first needed when `writeFailure` runs, and exist by then.
 */
const troubleshooting =
  'Please retry or report in https://developers.generativeai.google/guide/troubleshooting';

/** Models from Gemini 3 on sign their calls, and want the signature back with the call. */
export const signsThoughts = (model: string): boolean => /gemini-(?!1\b|2\b|pro\b)/.test(model);

/** Made of the call alone, so that a stored conversation is still good after a restart. */
const signatureOf = (callId: string): string => Buffer.from(`signed: ${callId}`).toString('base64');

/** The client puts the second one in where the application lost the signature. */
export const isSignatureOf = (signature: string, callId: string): boolean =>
  [signatureOf(callId), 'skip_thought_signature_validator'].includes(signature);

/** Gemini generate-content. */
export const geminiFormat: WireFormat = {
  provider: 'google',
  basePath: '/google/v1beta',

  // `path` comes without the base path. POST `/models/gemini-3-pro:generateContent` gives kind
  // `generate` and model `gemini-3-pro`; undefined stands for a path that is not served.
  route(method, path) {
    if (method === 'GET' && path === '/models') return { kind: 'listModels' };
    // Without a match `model` stays undefined and the next line turns the request away.
    const [, model, operation] = /^\/models\/([^/:]+):(\w+)$/.exec(path) ?? [];
    if (method !== 'POST' || !model) return undefined;
    if (operation === 'streamGenerateContent') return { kind: 'stream' };
    return operation === 'generateContent'
      ? { kind: 'generate', model: decodeURIComponent(model) }
      : undefined;
  },

  unknownPath: (method, path) =>
    refusal(
      404,
      `${method} /v1beta${path} is not found. Call ListModels to see the list of available models.`,
    ),

  // Undefined lets the request through. The header wins over the query even when it is empty,
  // since `??` passes over null and undefined alone: an empty header is refused with 403 although
  // the query may hold the key.
  refuseHeaders(headers, query, key) {
    const sent = headers['x-goog-api-key'] ?? query.get('key');
    if (!sent) {
      return refusal(
        403,
        "Method doesn't allow unregistered callers (callers without established identity). Please use API Key or other form of API consumer identity to call this API.",
      );
    }
    return sent === key ? undefined : refusal(400, 'API key not valid. Please pass a valid API key.');
  },

  read(body, modelInPath) {
    const request = asRecord(body);
    // A part without text still counts as an empty string, so it leaves an extra blank line in the
    // joined prompt.
    const system = asList(asRecord(request.systemInstruction).parts).map(part => asText(asRecord(part).text));
    // One entry of `tools` may hold several declarations, so they are flattened into a single
    // list.
    const declarations = asList(request.tools).flatMap(tool => asList(asRecord(tool).functionDeclarations));
    return {
      model: modelInPath ?? '',
      system: system.join('\n\n'),
      messages: asList(request.contents).map(value => {
        const content = asRecord(value);
        // Without a role the service takes a content for the user's.
        const role = content.role === 'model' ? 'assistant' : asText(content.role ?? 'user');
        return { role, parts: asList(content.parts).map(readPart) };
      }),
      tools: declarations.map(value => {
        const declared = asRecord(value);
        return {
          name: asText(declared.name),
          description: asText(declared.description),
          schema: asRecord(declared.parameters),
        };
      }),
      toolChoice: readToolChoice(asRecord(asRecord(request.toolConfig).functionCallingConfig)),
      maxOutputTokens: asCount(asRecord(request.generationConfig).maxOutputTokens),
    };
  },

  write(reply, request, usage) {
    // Arguments given as a string stand for a call the model failed to form. One such call drops
    // all calls of the reply; its text is kept.
    const malformed = reply.calls.some(call => typeof call.args === 'string');
    const calls = malformed ? [] : reply.calls.map((call, index) => writeCall(call, index, request.model));
    const parts = [...(reply.text === '' ? [] : [{ text: reply.text }]), ...calls];
    const finished = malformed ? 'MALFORMED_FUNCTION_CALL' : 'STOP';
    // A scripted stop outranks the other reasons: `length` together with malformed arguments gives
    // `MAX_TOKENS`, still without the calls.
    const stopped = reply.stoppedBy && { length: 'MAX_TOKENS', filter: 'SAFETY' }[reply.stoppedBy];
    // An empty reply has no `parts` key at all, as spreading `false` adds nothing. In the usage,
    // 100 tokens in and 20 out make a total of 120; cached tokens are told apart and not added.
    return {
      candidates: [
        {
          content: { role: 'model', ...(parts.length > 0 && { parts }) },
          finishReason: stopped ?? finished,
          index: 0,
        },
      ],
      usageMetadata: {
        promptTokenCount: usage.input,
        candidatesTokenCount: usage.output,
        totalTokenCount: usage.input + usage.output,
        ...(usage.cached > 0 && { cachedContentTokenCount: usage.cached }),
      },
      modelVersion: request.model,
      responseId: freshId(''),
    };
  },

  writeFailure(failure) {
    // What the failure says itself comes first, then this table, then a general sentence. A bare
    // 400 finds a status here but no message, and so reads "The server answered with status 400."
    const usual = usualFailures[failure.status];
    const retryDelay = failure.retryAfterSeconds;
    // Compared with undefined, so that a delay of 0 still counts. A 429 with 30 seconds gets the
    // quota text ending in "Please retry in 30s." and the same `30s` in its details.
    const usualMessage =
      retryDelay === undefined ? usual?.message : `${QUOTA_MESSAGE}\nPlease retry in ${retryDelay}s.`;
    return {
      error: {
        code: failure.status,
        message: failure.message ?? usualMessage ?? `The server answered with status ${failure.status}.`,
        status: failure.type ?? usual?.status ?? 'UNKNOWN',
        ...(retryDelay !== undefined && {
          details: [{ '@type': 'type.googleapis.com/google.rpc.RetryInfo', retryDelay: `${retryDelay}s` }],
        }),
      },
    };
  },

  refusedImage: refusal(400, `Unable to process input image. ${troubleshooting}`),

  listModels: names => ({
    models: names.map(name => ({
      name: `models/${name}`,
      displayName: name,
      supportedGenerationMethods: ['generateContent'],
    })),
  }),
};

/** The same for every limit, whether it ends in a moment or with a payment. */
const QUOTA_MESSAGE =
  'You exceeded your current quota, please check your plan and billing details. For more information on this error, head to: https://ai.google.dev/gemini-api/docs/rate-limits.\n* Quota exceeded for metric: generativelanguage.googleapis.com/generate_content_paid_tier_input_token_count, limit: 1000000';

/**
 * `message` is optional: where it is absent, `writeFailure` falls back to its general sentence.
 */
const usualFailures: Record<number, { status: string; message?: string }> = {
  400: { status: 'INVALID_ARGUMENT' },
  403: { status: 'PERMISSION_DENIED' },
  404: { status: 'NOT_FOUND' },
  429: { status: 'RESOURCE_EXHAUSTED', message: 'Resource has been exhausted (e.g. check quota).' },
  500: { status: 'INTERNAL', message: `An internal error has occurred. ${troubleshooting}` },
  503: { status: 'UNAVAILABLE', message: 'The model is overloaded. Please try again later.' },
};

function writeCall(call: ScriptedCall, index: number, model: string) {
  // Of several calls in one answer, only the first is signed.
  const signed = index === 0 && signsThoughts(model);
  // Settled once, before the record is built, because the signature is made of this very id. A
  // second fresh id would make `isSignatureOf` fail when the call comes back.
  const id = call.id ?? freshId('');
  return {
    functionCall: { id, name: call.name, args: call.args },
    ...(signed && { thoughtSignature: signatureOf(id) }),
  };
}

/**
 * The first kind that fits wins, in the order call, result, inline data, text. A part that fits
 * none, or whose text is empty, becomes `unreadable` and is not dropped, so the number of parts
 * stays the same.
 */
function readPart(value: unknown): Part {
  const part = asRecord(value);
  if (isRecord(part.functionCall)) {
    const { id, name, args } = part.functionCall;
    // An empty signature reads like an absent one. It is kept with calls alone; on other parts it
    // is passed over.
    const signature = asText(part.thoughtSignature) || undefined;
    return {
      kind: 'toolCall',
      id: asText(id),
      name: asText(name),
      args: args ?? {},
      thoughtSignature: signature,
    };
  }
  if (isRecord(part.functionResponse)) {
    // `unwrap` opens the response only when its keys are exactly `content` and `name`. From `{
    // name: 'x', content: '{"ok":true}' }` the result is `{ ok: true }`; with a third key the
    // whole record would be the result.
    const { id, name, response } = part.functionResponse;
    return {
      kind: 'toolResult',
      id: asText(id),
      name: asText(name),
      result: readResult(unwrap(asRecord(response))),
    };
  }
  if (isRecord(part.inlineData)) {
    // A missing type reads as empty text and therefore makes the part a `file`.
    const mediaType = asText(part.inlineData.mimeType);
    const kind = mediaType.startsWith('image/') ? 'image' : 'file';
    return { kind, mediaType, data: asText(part.inlineData.data) };
  }
  const text = asText(part.text);
  return text === '' ? { kind: 'unreadable' } : { kind: 'text', text };
}

/** The client wraps a tool's answer into a record of its own. */
const unwrap = (response: JsonRecord): unknown =>
  Object.keys(response).sort().join() === 'content,name' ? response.content : response;

/**
 * A missing config arrives as an empty record and means `auto`, as does any mode but `NONE` and
 * `ANY`.
 */
function readToolChoice(config: JsonRecord): SentRequest['toolChoice'] {
  if (config.mode === 'NONE') return 'none';
  if (config.mode !== 'ANY') return 'auto';
  // The first allowed name alone decides. With `ANY` and an empty list there is none, and the
  // choice is `required`.
  const [name] = asList(config.allowedFunctionNames);
  return typeof name === 'string' ? { name } : 'required';
}
