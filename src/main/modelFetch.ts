import { inspect } from 'node:util';
import { PROXY_VARIABLES, patientFetch } from './network.ts';

const MB = 1024 * 1024;
const LONGEST_ANSWER = 20 * MB;
const LONGEST_FAILURE = MB;

export class OversizedAnswerError extends Error {
  override readonly name = 'OversizedAnswerError';

  constructor(limit: number) {
    super(
      `The model's server sent more than ${limit / MB} MB in one answer, and it was not read to its end.`,
    );
  }
}

/** Node tells the refusal of a proxy only as the reason of a lost connection, which would be worth another try. */
async function fetchThroughProxy(...request: Parameters<typeof fetch>): Promise<Response> {
  try {
    return await patientFetch(...request);
  } catch (error) {
    const [, status] = /Proxy response \((4\d\d)\)/.exec(inspect(error, { depth: 9 })) ?? [];
    if (status) return new Response(null, { status: Number(status), statusText: 'Forbidden' });
    throw error;
  }
}

/** Through which calls leave this machine, as its environment says. */
export const proxyHost = (environment = process.env): string | undefined =>
  PROXY_VARIABLES.map(name => URL.parse(environment[name] ?? '')?.host).find(Boolean);

/** For model calls. A server that has gone wrong can send more than the machine has memory for. */
export const modelFetch: typeof fetch = async (input, init) => {
  const response = await fetchThroughProxy(input, init);
  if (!response.body) return response;
  const limit = response.ok ? LONGEST_ANSWER : LONGEST_FAILURE;
  let received = 0;
  const counting = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      received += chunk.byteLength;
      if (received > limit) controller.error(new OversizedAnswerError(limit));
      else controller.enqueue(chunk);
    },
  });
  return new Response(response.body.pipeThrough(counting), response);
};
