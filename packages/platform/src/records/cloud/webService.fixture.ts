import type { ApiClient } from '../../bridge/webClient.ts';

export interface ServiceRequest {
  method: string;
  path: string;
  body?: Record<string, unknown>;
}

/** A web service that answers what the test says and keeps the requests. */
export class FakeWebService implements ApiClient {
  readonly requests: ServiceRequest[] = [];
  /** Throws to be out of reach. */
  answer: (request: ServiceRequest) => Response | Promise<Response> = () => json({});

  async fetch(path: string, { method = 'GET', body }: RequestInit = {}): Promise<Response> {
    const request = { method, path, ...(body && { body: JSON.parse(String(body)) }) };
    this.requests.push(request);
    return this.answer(request);
  }

  /** The requests that changed something, one line each. */
  get changes(): string[] {
    return this.requests
      .filter(({ method }) => method !== 'GET')
      .map(({ method, path, body }) => [method, path.split('/entities/')[1], body?.name].join(' ').trim());
  }
}

export function json(body: unknown, status = 200): Response {
  return new Response(JSON.stringify(body), { status });
}

export function outOfReach(): never {
  throw new TypeError('Failed to fetch');
}
