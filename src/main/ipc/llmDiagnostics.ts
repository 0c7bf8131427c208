// What a developer gets to see of the agents' model calls: sizes and names, but no words of the conversation. Only
// the dump of a refused request holds it all, because nothing less shows what the provider did not like.
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ModelCallRequest } from '@zorvanta/shared/records';
import type { ApiKeyRecord } from '@zorvanta/shared-types';
import { hideKeys } from '../hideKeys.ts';
import { ownTemporaryFolder } from '../ownTemporaryFolder.ts';

/** The fields of all kinds of parts; a part has some of them. */
interface AnyPart {
  type?: string;
  text?: string;
  image?: unknown;
  data?: unknown;
  mediaType?: string;
  toolName?: string;
  providerOptions?: { google?: { thoughtSignature?: unknown } };
  providerMetadata?: AnyPart['providerOptions'];
}

const inKB = (length: number) => `${Math.round(length / 1024)}KB`;

/** `messages` names the parts of each message, `total` adds them up. */
export function summarizePayload(request: ModelCallRequest): { messages: string; total: string } {
  try {
    const messages = request.options.prompt.map(({ role, content }) => {
      const parts = (typeof content === 'string' ? [{ type: 'text', text: content }] : content) as AnyPart[];
      return { role, parts };
    });
    const parts = messages.flatMap(message => message.parts);
    const images = parts.map(imageOf).filter(image => image !== undefined);
    const calls = parts
      .filter(part => part.type === 'tool-call')
      .map(part => `${part.toolName}(sig=${isSigned(part)})`);
    const total = [
      `${messages.length} msgs, ${images.length} imgs (${inKB(images.join('').length)})`,
      `total=${inKB(JSON.stringify(request).length)}${calls.length > 0 ? ` tools=[${calls.join(',')}]` : ''}`,
    ].join(', ');
    return {
      messages: messages
        .map(({ role, parts }) => `${role ?? '?'}:[${parts.flatMap(describePart).join(',')}]`)
        .join(' | '),
      total: images.some(isCorrupt) ? `${total} ⚠CORRUPT` : total,
    };
  } catch (error) {
    return { messages: String(error), total: String(error) };
  }
}

function describePart(part: AnyPart): string[] {
  const image = imageOf(part);
  if (image !== undefined) {
    const beginning = JSON.stringify(image.slice(0, 20));
    return [isCorrupt(image) ? `IMG(CORRUPT! first20=${beginning})` : `IMG(${inKB(image.length)})`];
  }
  if (part.type === 'text') return [`TXT(${part.text?.length}ch)`];
  return part.type === 'tool-call' || part.type === 'tool-result' ? [part.type] : [];
}

/** Its base64 text, whichever way the picture was put into the message. */
function imageOf({ type, image, data, mediaType }: AnyPart): string | undefined {
  const isImage = type === 'image' || (type === 'file' && mediaType?.startsWith('image/'));
  if (!isImage) return undefined;
  return String(image ?? data ?? '').replace(/^data:[^,]*;base64,/, '');
}

const isCorrupt = (image: string) => !/^[a-z\d+/=\s]*$/i.test(image.slice(0, 100));

/** Gemini refuses a conversation in which a call has lost the signature that came with it. */
const isSigned = ({ providerOptions, providerMetadata }: AnyPart) =>
  Boolean((providerOptions ?? providerMetadata)?.google?.thoughtSignature);

interface GeminiPart {
  text?: string;
  functionCall?: { name: string };
  functionResponse?: { name: string };
  inlineData?: { data?: string };
  thoughtSignature?: string;
}

/** The same of a request as it went to Gemini; nothing for other providers. */
export function summarizeGeminiContents(requestBody: unknown): string[] | undefined {
  const { contents } = (requestBody ?? {}) as { contents?: { role: string; parts?: GeminiPart[] }[] };
  if (!Array.isArray(contents)) return undefined;
  return contents.map(({ role, parts = [] }) => `${role}:[${parts.map(describeGeminiPart).join(',')}]`);
}

function describeGeminiPart(part: GeminiPart): string {
  const signed = `sig=${Boolean(part.thoughtSignature)}`;
  if (part.text !== undefined) return `text(${part.text.length}ch,${signed})`;
  if (part.functionCall) return `fc(${part.functionCall.name},${signed})`;
  if (part.functionResponse) return `fr(${part.functionResponse.name})`;
  if (part.inlineData) return `img(${inKB(part.inlineData.data?.length ?? 0)})`;
  return JSON.stringify(Object.keys(part));
}

/** Gives the file's path. */
export async function dumpFailedPayload(requestBody: object, apiKeys: ApiKeyRecord): Promise<string> {
  const path = join(ownTemporaryFolder('zorvanta-diagnostics'), 'failed-payload.json');
  await rm(path, { force: true });
  const text = hideKeys(JSON.stringify(requestBody, null, 2), apiKeys);
  await writeFile(path, text, { flag: 'wx', mode: 0o600 });
  return path;
}
