// Files of plans that were made on another machine. Their copies stay in the system's temporary folder for later runs.
import { createHash, randomUUID } from 'node:crypto';
import { access, mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { whenFree } from '../busyFiles.ts';

/** Downloads the file unless it is here, and answers its path. The app under test sees the file's own name. */
export async function fetchRemoteCopy(url: string, fileName: string, signal?: AbortSignal): Promise<string> {
  const folder = join(tmpdir(), 'zorvanta-attachments', hashOf(url));
  const path = join(folder, nameOfCopy(fileName));
  const isHere = await access(path).then(
    () => true,
    () => false,
  );
  if (isHere) return path;

  const response = await fetch(url, { signal });
  // The query of such an address can be the key to the file.
  if (!response.ok || !response.body) {
    throw new Error(`Failed to download ${url.split('?')[0]}: ${response.status}`);
  }
  await mkdir(folder, { recursive: true, mode: 0o700 });
  // Nobody may find half a file, and two runs may want the same one.
  const partial = join(folder, `${randomUUID()}.partial`);
  try {
    await writeFile(partial, response.body, { mode: 0o600, signal });
    await whenFree(() => rename(partial, path));
  } catch (error) {
    await whenFree(() => rm(partial, { force: true }));
    throw error;
  }
  return path;
}

/** As close to the file's own name as this system allows. */
export function nameOfCopy(fileName: string, platform: string = process.platform): string {
  const name = fileName.replace(/[/\\]/g, '_').replace(/^\.+$/, '_');
  if (platform !== 'win32') return name;
  return name
    .replace(/[\p{Cc}:*?"<>|]/gu, '_')
    .replace(/[. ]+$/, '')
    .replace(/^(?=$|(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$))/i, '_');
}

const hashOf = (url: string): string => createHash('sha256').update(url).digest('hex').slice(0, 16);
