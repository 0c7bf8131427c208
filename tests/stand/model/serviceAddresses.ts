import { anthropicFormat } from './anthropicFormat.ts';
import { geminiFormat } from './geminiFormat.ts';
import { openaiFormat } from './openaiFormat.ts';

const standPaths: Record<string, string> = {
  'https://api.openai.com/v1/': openaiFormat.basePath,
  'https://generativelanguage.googleapis.com/v1beta/': geminiFormat.basePath,
  'https://api.anthropic.com/v1/': anthropicFormat.basePath,
};

/**
 * A `fetch` that sends requests for the services' own addresses to the scripted model and leaves all others
 * alone: for code that gives nobody a way to set the address. In a test: `vi.stubGlobal('fetch', …)`.
 */
export function fetchThroughStand(standURL: string, fetch = globalThis.fetch): typeof globalThis.fetch {
  return (input, init) => {
    const url = input instanceof Request ? input.url : String(input);
    const service = Object.keys(standPaths).find(address => url.startsWith(address));
    if (!service) return fetch(input, init);
    const target = `${standURL}${standPaths[service]}/${url.slice(service.length)}`;
    return fetch(input instanceof Request ? new Request(target, input) : target, init);
  };
}
