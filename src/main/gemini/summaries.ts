// What a request or an answer holds, in one line a part: whole conversations with pictures would flood the console.
type Part = Record<string, unknown>;

interface Content {
  role: string;
  parts: Part[];
}

export interface GeminiResponse {
  candidates?: { content?: Partial<Content> }[];
}

/** The last message only: the ones before it were printed when they were new. */
export function summarizeContents(contents: readonly Content[]): string {
  const parts = contents.at(-1)?.parts ?? [];
  return `(${contents.length} msgs) ${parts.map(summarizePart).join(' ')}`;
}

export function summarizeResponse(response: GeminiResponse): string {
  const parts = response.candidates?.[0]?.content?.parts ?? [];
  return parts.map(summarizePart).join(' ');
}

function summarizePart(part: unknown): string {
  if (typeof part !== 'object' || part === null) return `[${typeof part}]`;
  const { text, inlineData, functionCall, functionResponse } = part as {
    text?: unknown;
    inlineData?: { mimeType?: string; data?: string };
    functionCall?: { name: string; args?: unknown };
    functionResponse?: { name: string; response?: object; parts?: { inlineData?: unknown }[] };
  };
  if (typeof text === 'string') return `text(${text.length}): "${text.replace(/\s+/g, ' ').trim()}"`;
  if (inlineData) return `inlineData(${inlineData.mimeType}, ${inlineData.data?.length ?? 0})`;
  if (functionCall) return `functionCall:${functionCall.name}(${JSON.stringify(functionCall.args ?? {})})`;
  if (functionResponse) {
    const { name, response = {}, parts = [] } = functionResponse;
    const image = parts.some(part => part.inlineData) ? '+img' : '';
    return `functionResponse:${name}{${Object.keys(response).join(',')}}${image}`;
  }
  return `[unknown:${Object.keys(part).join(',')}]`;
}
