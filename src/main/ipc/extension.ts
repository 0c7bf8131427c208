import { basename } from 'node:path';
import { extensionFolder } from '@zorvanta/engine-core/extensionFolder';
import type { MemberHandlers } from '@zorvanta/shared/channels';
import { isText } from '@zorvanta/shared/channels/rows';
import { listInstalledExtensions } from '../extensions/installedExtensions.ts';
import { readManifest } from '../extensions/manifest.ts';

/** Lets the user choose a folder; nothing when they cancel. */
export type PickFolder = () => Promise<string | null | undefined>;

/** The state that an extension keeps between sessions belongs to the browser service, which answers that channel. */
export function createExtensionHandlers(
  pickFolder: PickFolder,
): Omit<MemberHandlers<'extension'>, 'extension:clear-state'> {
  return {
    'extension:pick-directory': async () => {
      const path = await pickFolder();
      if (!path) return null;
      const manifest = await readManifest(path);
      if (!manifest) throw new Error('No manifest.json found in selected folder');
      return { path, name: isText(manifest.name) ? manifest.name : basename(path), manifest };
    },
    'extension:list-installed': () => listInstalledExtensions(),
    'extension:read-manifest': async extensionPath => readManifest(await extensionFolder(extensionPath)),
  };
}
