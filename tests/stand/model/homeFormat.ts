/*
 * Holds a table of how several OpenAI-compatible servers differ from the service, and builds one
 * wire format from each row. `homeFormats` spreads `openaiFormat` and lays the differences over
 * it: the path, the picture refusal, the shape of errors, and what an answer carries. Each format
 * bears its key as `home`, by which its row in `HOME_SERVERS` can be found again.
 */
import { openaiFormat } from './openaiFormat.ts';
import { type Refusal, refusal, type WireFormat } from './wireFormat.ts';

/**
 * A name added here needs a row in `HOME_SERVERS`, or the types no longer check. It also becomes
 * part of the address, as in `/home/ollama/v1`.
 */
export type HomeServer =
  'llama.cpp' | 'ollama' | 'vllm' | 'lmstudio' | 'openrouter' | 'deepseek' | 'moonshot';

/**
 * Only the picture refusal is required; a flag left out counts as false.
 */
export interface Manners {
  refusesPictures: Refusal;
  /** Absent: it cuts the conversation and says nothing. */
  refusesLength?: (tokens: number, limit: number) => Refusal;
  /** The answer needs its place, too, as long as it may become. */
  keepsRoom?: boolean;
  /** What it makes of a tool that is asked for by name; absent: it takes no notice. */
  refusesNamedTool?: Refusal;
  /** The error is a text, and no record with a message. */
  isTerse?: boolean;
  /**
   * When absent, `write` takes the usage out of the answer, so a client has to do without token
   * counts.
   */
  countsTokens?: boolean;
  /** Its model thinks aloud before each call, and this is what it makes of a call without the thought. */
  wantsThoughts?: Refusal;
  /** Where it tells, beside OpenAI's protocol, how much its model reads at once. */
  tells?: { path: string; answer(model: string, contextTokens: number): unknown };
}

/**
 * Shared by the rows that use this wording. It must be defined above the table, which reads it
 * while the module loads.
 */
const refuseAsOpenai = (tokens: number, limit: number): Refusal =>
  refusal(
    400,
    `This model's maximum context length is ${limit} tokens. However, you requested ${tokens} tokens. Please reduce the length of the messages.`,
  );

/** Servers of one's own that speak OpenAI's language, each with a model that reads text alone. */
export const HOME_SERVERS: Record<HomeServer, Manners> = {
  'llama.cpp': {
    refusesPictures: refusal(
      500,
      'image input is not supported - hint: if this is unexpected, you may need to provide the mmproj',
      { type: 'server_error' },
    ),
    refusesLength: (tokens, limit) =>
      refusal(
        400,
        `request (${tokens} tokens) exceeds the available context size (${limit} tokens), try increasing it`,
        { type: 'exceed_context_size_error' },
      ),
    countsTokens: true,
    tells: { path: '/props', answer: (_, n_ctx) => ({ default_generation_settings: { id: 0, n_ctx } }) },
  },
  ollama: {
    refusesPictures: refusal(500, 'this model is missing data required for image input', {
      type: 'api_error',
    }),
    countsTokens: true,
    tells: {
      path: '/api/ps',
      // The asked model comes second on purpose of the lookup: whoever takes the first entry gets
      // 2048 instead of the real limit. The name also carries `:latest`, so it has to be matched
      // with that ending.
      answer: (model, context_length) => ({
        models: [
          { name: 'another:latest', context_length: 2048 },
          { name: `${model}:latest`, context_length },
        ],
      }),
    },
  },
  vllm: {
    refusesPictures: refusal(400, 'home-model is not a multimodal model', { type: 'BadRequestError' }),
    // The wording counts messages and completion together, in keeping with `keepsRoom` below.
    refusesLength: (tokens, limit) =>
      refusal(
        400,
        `This model's maximum context length is ${limit} tokens. However, you requested ${tokens} tokens in the messages and the completion. Please reduce the length of the messages or completion.`,
        { type: 'BadRequestError' },
      ),
    keepsRoom: true,
    countsTokens: true,
  },
  lmstudio: {
    refusesPictures: refusal(400, 'Model does not support images. Please use a model that does.'),
    // Takes no numbers, so a client cannot learn the limit from this message; `tells` gives it at
    // another path.
    refusesLength: () => refusal(400, 'Context size has been exceeded.'),
    refusesNamedTool: refusal(
      400,
      "Invalid tool_choice type: 'object'. Supported string values: none, auto, required",
    ),
    isTerse: true,
    tells: {
      path: '/api/v0/models',
      // The parameter names are the field names of the answer through the shorthand, so renaming
      // one changes what is sent.
      answer: (id, loaded_context_length) => ({ data: [{ id, loaded_context_length }] }),
    },
  },
  openrouter: {
    refusesPictures: refusal(404, 'No endpoints found that support image input'),
    refusesLength: (tokens, limit) =>
      refusal(
        400,
        `This endpoint's maximum context length is ${limit} tokens. However, you requested about ${tokens} tokens. Please reduce the length of either one, or use the "middle-out" transform to compress your prompt automatically.`,
      ),
    countsTokens: true,
  },
  deepseek: {
    refusesPictures: refusal(
      400,
      'Failed to deserialize the JSON body into the target type: messages[1]: unknown variant `image_url`, expected `text`',
    ),
    refusesLength: refuseAsOpenai,
    wantsThoughts: refusal(
      400,
      'Missing `reasoning_content` field in the assistant message at message index 2.',
    ),
    countsTokens: true,
  },
  moonshot: {
    refusesPictures: refusal(400, 'Invalid request: image input is not supported by this model'),
    refusesLength: refuseAsOpenai,
    wantsThoughts: refusal(
      400,
      'thinking is enabled but reasoning_content is missing in assistant tool call message at index 2',
    ),
    countsTokens: true,
  },
};

/**
 * Describes just the piece of an answer that `write` below reaches into. The message is an open
 * record, so a field unknown to OpenAI's protocol can be set on it.
 */
interface Written {
  choices: { message: Record<string, unknown> }[];
}

/**
 * The cast is needed because `Object.keys` returns plain strings. The formats come in the order of
 * the table.
 */
export const homeFormats = (Object.keys(HOME_SERVERS) as HomeServer[]).map((home): WireFormat => {
  const { refusesPictures, isTerse, countsTokens, wantsThoughts } = HOME_SERVERS[home];
  // The spread has to come first, so that the entries after it win. Routing, key check, reading
  // and the model list stay those of `openaiFormat`.
  return {
    ...openaiFormat,
    home,
    basePath: `/home/${home}/v1`,
    refusedImage: refusesPictures,
    // A terse server sends the bare text; type and code of the failure are lost.
    writeFailure: failure =>
      isTerse ? { error: failure.message ?? 'Internal error' } : openaiFormat.writeFailure(failure),
    write(reply, request, usage) {
      const answer = openaiFormat.write(reply, request, usage) as ReturnType<typeof openaiFormat.write> &
        Written;
      if (wantsThoughts)
        answer.choices[0]!.message.reasoning_content = `I think of ${request.messages.length}`;
      // `JSON.stringify` leaves out a field that is undefined, so no `usage` appears in the body.
      return countsTokens ? answer : { ...answer, usage: undefined };
    },
  };
});
