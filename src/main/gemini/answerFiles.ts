// Answers of models, kept for developers who run the same conversation many times.
import { createHash } from 'node:crypto';
import { chmod, lstat, mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

export async function readAnswer<Answer>(folder: string, hash: string): Promise<Answer | undefined> {
  try {
    await claimFolder(folder);
    return JSON.parse(await readFile(join(folder, `${hash}.json`), 'utf8'));
  } catch {
    return undefined;
  }
}

export async function writeAnswer(folder: string, hash: string, answer: unknown): Promise<void> {
  await claimFolder(folder);
  await writeFile(join(folder, `${hash}.json`), JSON.stringify(answer), { mode: 0o600 });
}

/** In the shared temporary folder, another user may have made it first: to read along, or to plant answers. */
async function claimFolder(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const found = await lstat(folder);
  if (!found.isDirectory() || (process.getuid && found.uid !== process.getuid())) {
    throw new Error(`${folder} belongs to somebody else`);
  }
  if (found.mode & 0o077) await chmod(folder, 0o700);
}

/** The hash of a prompt without what differs from run to run. */
export function hashPrompt(prompt: object, normalize: (text: string) => string): string {
  const text = JSON.stringify(prompt)
    .replace(/\d{4}-\d{2}-\d{2}T[\d:.]+Z?/g, '')
    .replace(/[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/gi, '')
    .replace(/(?:chat|msg|sess)_[a-z\d-]+/gi, '');
  return createHash('sha256').update(normalize(text)).digest('hex');
}

type Part = Record<string, unknown>;

/** Pictures of the same page are never alike to the last bit, so prompts are compared by their texts. */
export function stripBinaryFromMessages(messages: readonly unknown[]): unknown[] {
  return messages.map(message => {
    if (typeof message !== 'object' || message === null) return message;
    const { content, parts } = message as { content?: unknown; parts?: unknown };
    return {
      ...message,
      ...(Array.isArray(content) && { content: content.filter(part => !isBinary(part)).map(stripPart) }),
      ...(Array.isArray(parts) && { parts: parts.filter(part => !part?.inlineData) }),
    };
  });
}

function isBinary(part: Part): boolean {
  return part.type === 'image' || part.type === 'file' || Boolean(part.data ?? part.image);
}

function stripPart(part: Part): Part {
  if (part.type === 'text') return { type: 'text', text: part.text };
  if (part.type !== 'tool-result' || !Array.isArray(part.content)) return part;
  return { ...part, content: part.content.filter(item => item?.type !== 'image') };
}
