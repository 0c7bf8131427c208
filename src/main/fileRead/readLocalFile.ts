// Files that the user points an agent to: specifications, logs, mock-ups.
import { readFile, stat } from 'node:fs/promises';
import { extname, resolve } from 'node:path';
import type { LineRange, LocalFileReadResult, LocalImageReadResult } from '@zorvanta/engine-core';
import { textIn } from '@zorvanta/shared-types';
import { type AgentFileAccess, refuseAgentFile } from './refuseAgentFile.ts';

/** What the conversation with a model can take at once. */
const MAX_FILE_SIZE_BYTES = 300 * 1024;
/** Of which a section may be read. */
const MAX_LONG_FILE_BYTES = 20 * 1024 * 1024;
/**
 * Pictures cannot be read in sections, so their refusal does not advise it.
 */
const MAX_IMAGE_SIZE_BYTES = 5 * 1024 * 1024;

/**
 * Keys are in lower case, as readLocalImage looks them up. The refusal of other formats lists them
 * in this order.
 */
const IMAGE_MIME_TYPES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.bmp': 'image/bmp',
};

/**
 * Checks access and size before it loads anything, then cuts the text into lines. The size of the
 * file and the size of the answer are limited separately, so a long file can still be read piece
 * by piece.
 */
export async function readLocalFile(
  filePath: string,
  { offset = 1, limit }: LineRange,
  access: AgentFileAccess,
): Promise<LocalFileReadResult> {
  const path = resolve(filePath);
  const sizeBytes = await checkedSize(path, access);
  // Offset 1 without a limit asks for the whole file, which has to meet the smaller limit.
  const isSection = offset > 1 || limit !== undefined;
  refuseLarge('File', sizeBytes, isSection ? MAX_LONG_FILE_BYTES : MAX_FILE_SIZE_BYTES);
  const bytes = await readFile(path);
  const text = textIn(bytes);
  if (text === undefined) {
    throw new Error(`Binary file detected: ${path}. read_file only supports text files.`);
  }
  const lines = text.split('\n');
  // Offsets count from 1: offset 2 with limit 1 takes the slice from 1 to 2, the second line
  // alone. Offsets below 1 begin at the first line, and a negative limit takes nothing.
  const first = Math.max(0, offset - 1);
  const taken = lines.slice(first, limit === undefined ? undefined : first + Math.max(0, limit));
  const content = taken.join('\n');
  const result = { content, path, sizeBytes, lineCount: taken.length };
  if (!isSection) return result;
  // Few lines can still be long ones, so the section is measured too, in bytes and not in
  // characters.
  refuseLarge('Section', Buffer.byteLength(content), MAX_FILE_SIZE_BYTES);
  // True whenever lines are missing, before the section as well as after it. sizeBytes remains
  // that of the whole file.
  return { ...result, totalLines: lines.length, truncated: taken.length < lines.length };
}

function refuseLarge(what: string, sizeBytes: number, limit: number): void {
  if (sizeBytes <= limit) return;
  const advice = 'Consider reading a specific section with offset/limit parameters.';
  throw new Error(`${what} too large: ${sizeBytes} bytes (limit: ${limit} bytes). ${advice}`);
}

export async function readLocalImage(
  filePath: string,
  access: AgentFileAccess,
): Promise<LocalImageReadResult> {
  const path = resolve(filePath);
  const extension = extname(path).toLowerCase();
  const mimeType = IMAGE_MIME_TYPES[extension];
  if (!mimeType) {
    const supported = Object.keys(IMAGE_MIME_TYPES).join(', ');
    throw new Error(`Unsupported image format: ${extension || '(no extension)'}. Supported: ${supported}`);
  }
  // Measured before reading, so that a huge picture is not loaded only to be refused.
  const sizeBytes = await checkedSize(path, access);
  if (sizeBytes > MAX_IMAGE_SIZE_BYTES) {
    throw new Error(`Image too large: ${sizeBytes} bytes (limit: ${MAX_IMAGE_SIZE_BYTES} bytes).`);
  }
  return { base64: await readFile(path, 'base64'), mimeType, path, sizeBytes };
}

/**
 * The refusal comes first. A missing file is not refused and fails in stat with ENOENT.
 */
async function checkedSize(path: string, access: AgentFileAccess): Promise<number> {
  const refused = refuseAgentFile(path, access);
  if (refused) throw new Error(refused);
  return (await stat(path)).size;
}
