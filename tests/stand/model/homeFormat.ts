import { openaiFormat } from './openaiFormat.ts';
import { type Refusal, refusal, type WireFormat } from './wireFormat.ts';

export type HomeServer = 'llama.cpp' | 'ollama' | 'vllm' | 'lmstudio' | 'openrouter';

interface Manners {
  refusesPictures: Refusal;
  /** Absent: it cuts the conversation and says nothing. */
  refusesLength?: (tokens: number, limit: number) => Refusal;
  /** What it makes of a tool that is asked for by name; absent: it takes no notice. */
  refusesNamedTool?: Refusal;
  /** The error is a text, and no record with a message. */
  isTerse?: boolean;
  countsTokens?: boolean;
}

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
  },
  ollama: {
    refusesPictures: refusal(500, 'this model is missing data required for image input', {
      type: 'api_error',
    }),
    countsTokens: true,
  },
  vllm: {
    refusesPictures: refusal(400, 'home-model is not a multimodal model', { type: 'BadRequestError' }),
    refusesLength: (tokens, limit) =>
      refusal(
        400,
        `This model's maximum context length is ${limit} tokens. However, your request has ${tokens} input tokens. Please reduce the length of the input messages.`,
        { type: 'BadRequestError' },
      ),
    countsTokens: true,
  },
  lmstudio: {
    refusesPictures: refusal(400, 'Model does not support images. Please use a model that does.'),
    refusesLength: () => refusal(400, 'Context size has been exceeded.'),
    refusesNamedTool: refusal(
      400,
      "Invalid tool_choice type: 'object'. Supported string values: none, auto, required",
    ),
    isTerse: true,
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
};

export const homeFormats = (Object.keys(HOME_SERVERS) as HomeServer[]).map((home): WireFormat => {
  const { refusesPictures, isTerse, countsTokens } = HOME_SERVERS[home];
  return {
    ...openaiFormat,
    home,
    basePath: `/home/${home}/v1`,
    refusedImage: refusesPictures,
    writeFailure: failure =>
      isTerse ? { error: failure.message ?? 'Internal error' } : openaiFormat.writeFailure(failure),
    write(reply, request, usage) {
      const answer = openaiFormat.write(reply, request, usage) as Record<string, unknown>;
      return countsTokens ? answer : { ...answer, usage: undefined };
    },
  };
});
