// Files of plans that were made on another machine. Their copies stay in the system's temporary folder for later runs.
import { createHash, randomUUID } from 'node:crypto';
import { access, mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { whenFree } from '../busyFiles.ts';
import { ownTemporaryFolder } from '../ownTemporaryFolder.ts';
import { FILE, fetchRemoteMedia, type ServiceAccount } from '../remoteMedia.ts';
import { isStoredFile } from '../storedFiles.ts';

const FOLDER = 'zorvanta-attachments';

/** Downloads the file unless it is here, and answers its path. The app under test sees the file's own name. */
export async function fetchRemoteCopy(
  url: string,
  fileName: string,
  account: ServiceAccount,
  signal?: AbortSignal,
): Promise<string> {
  const folder = join(ownTemporaryFolder(FOLDER), hashOf(url));
  const path = join(folder, nameOfCopy(fileName));
  const isHere = await access(path).then(
    () => true,
    () => false,
  );
  if (isHere) return path;

  const content = await fetchRemoteMedia(FILE, url, account, signal);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  // Nobody may find half a file, and two runs may want the same one.
  const partial = join(folder, `${randomUUID()}.partial`);
  try {
    await writeFile(partial, content, { mode: 0o600, signal });
    await whenFree(() => rename(partial, path));
  } catch (error) {
    await whenFree(() => rm(partial, { force: true }));
    throw error;
  }
  return path;
}

/** Whether the file is such a copy. */
export function isRemoteCopy(path: string): boolean {
  const folder = dirname(resolve(path));
  return dirname(folder) === ownTemporaryFolder(FOLDER) && isStoredFile(folder, path);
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
