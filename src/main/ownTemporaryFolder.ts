import { lstatSync, mkdirSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * A folder of this user's for what the system may clear away, the same at each start. On Linux all users share the one
 * above it, and any of them could lay files under a name that they know: where the name is taken, a new folder serves.
 */
export function ownTemporaryFolder(name: string): string {
  // Windows has no such number, and gives each user a temporary folder of their own.
  const user = process.getuid?.() ?? 0;
  const folder = join(tmpdir(), `${name}-${user}`);
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  } catch {
    // Whatever lies there is no folder, or there can be none: then the next steps fail too, and say why.
  }
  return isOwn(folder, user) ? folder : mkdtempSync(`${folder}-`);
}

function isOwn(folder: string, user: number): boolean {
  const found = lstatSync(folder, { throwIfNoEntry: false });
  const writableByOthers = process.platform !== 'win32' && (found?.mode ?? 0) & 0o022;
  return Boolean(found?.isDirectory() && found.uid === user && !writableByOthers);
}
