import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord, isText } from '@zorvanta/shared/channels/rows';
import type { PickedExtension } from '@zorvanta/shared/records';

/** Null for a folder without a manifest. Fails when there is one that cannot be read. */
export async function readManifest(folder: string): Promise<PickedExtension['manifest'] | null> {
  let text: string;
  try {
    text = await readFile(join(folder, 'manifest.json'), 'utf8');
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
  // Some editors begin a file with a mark that browsers skip and JSON does not know.
  const manifest: unknown = JSON.parse(text.replace(/^\uFEFF/, ''));
  if (!isRecord(manifest)) throw new Error('manifest.json does not describe an extension');
  return manifest;
}

/** Extensions may write "__MSG_key__" in place of a text and keep the text itself with their translations. */
export async function resolveI18nToken(folder: string, text: string, fallback: string): Promise<string> {
  const key = /^__MSG_(.+)__$/.exec(text)?.[1];
  if (!key) return text;
  try {
    const messages = JSON.parse(await readFile(join(folder, '_locales', 'en', 'messages.json'), 'utf8'));
    const message: unknown = Object.hasOwn(messages, key) && messages[key].message;
    return isText(message) ? message : fallback;
  } catch {
    return fallback;
  }
}

function isMissing(error: unknown): boolean {
  const { code } = error as NodeJS.ErrnoException;
  return code === 'ENOENT' || code === 'ENOTDIR';
}
