// The extensions in the user's own browsers. Each lies unpacked on the disk, so a testing browser can load it too.
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isText } from '@zorvanta/shared/channels/rows';
import type { InstalledExtension } from '@zorvanta/shared/records';
import { readManifest, resolveI18nToken } from './manifest.ts';

type Browser = InstalledExtension['browser'];
export type BrowserDirs = Partial<Record<Browser, string>>;

/** In the order of the search: an extension that several browsers have is listed for the first of them. */
export function browserDirs(platform: string = process.platform, environment = process.env): BrowserDirs {
  if (platform === 'darwin') {
    const support = join(homedir(), 'Library', 'Application Support');
    return {
      Chrome: join(support, 'Google/Chrome'),
      Brave: join(support, 'BraveSoftware/Brave-Browser'),
      Edge: join(support, 'Microsoft Edge'),
      Chromium: join(support, 'Chromium'),
      Arc: join(support, 'Arc/User Data'),
      Opera: join(support, 'com.operasoftware.Opera'),
      Vivaldi: join(support, 'Vivaldi'),
    };
  }
  if (platform === 'win32') {
    const { LOCALAPPDATA: local = '', APPDATA: roaming = '' } = environment;
    return {
      Chrome: join(local, 'Google/Chrome/User Data'),
      Brave: join(local, 'BraveSoftware/Brave-Browser/User Data'),
      Edge: join(local, 'Microsoft/Edge/User Data'),
      Chromium: join(local, 'Chromium/User Data'),
      Opera: join(roaming, 'Opera Software/Opera Stable'),
      Vivaldi: join(local, 'Vivaldi/User Data'),
    };
  }
  const config = join(homedir(), '.config');
  return {
    Chrome: join(config, 'google-chrome'),
    Brave: join(config, 'BraveSoftware/Brave-Browser'),
    Edge: join(config, 'microsoft-edge'),
    Chromium: join(config, 'chromium'),
    Opera: join(config, 'opera'),
    Vivaldi: join(config, 'vivaldi'),
  };
}

/** Leaves out whatever cannot be read: a broken extension must not hide the others. */
export async function listInstalledExtensions(dirs = browserDirs()): Promise<InstalledExtension[]> {
  const found = new Map<string, InstalledExtension>();
  for (const [browser, dir] of Object.entries(dirs) as [Browser, string][]) {
    for (const profile of await listFolders(dir)) {
      if (profile !== 'Default' && !profile.startsWith('Profile ')) continue;
      await scanExtensionsDir(join(dir, profile, 'Extensions'), browser, found);
    }
  }
  return [...found.values()];
}

async function scanExtensionsDir(
  dir: string,
  browser: Browser,
  found: Map<string, InstalledExtension>,
): Promise<void> {
  for (const id of await listFolders(dir)) {
    if (found.has(id)) continue;
    const version = (await listFolders(join(dir, id))).sort().at(-1);
    const extension = version && (await describe(join(dir, id, version), id, version).catch(() => null));
    if (extension) found.set(id, { ...extension, browser });
  }
}

/** Null for the browser's own parts: they are built as extensions too, but carry no name for users. */
async function describe(
  path: string,
  id: string,
  versionFolder: string,
): Promise<Omit<InstalledExtension, 'browser'> | null> {
  const manifest = await readManifest(path);
  if (!manifest || !isText(manifest.name)) return null;
  const name = await resolveI18nToken(path, manifest.name, id);
  if (name === id || name.startsWith('__')) return null;
  const description = isText(manifest.description)
    ? await resolveI18nToken(path, manifest.description, '')
    : '';
  return {
    id,
    name,
    version: isText(manifest.version) ? manifest.version : versionFolder,
    path,
    ...(description && { description }),
  };
}

async function listFolders(path: string): Promise<string[]> {
  const entries = await readdir(path, { withFileTypes: true }).catch(() => []);
  return entries.filter(entry => entry.isDirectory()).map(entry => entry.name);
}
