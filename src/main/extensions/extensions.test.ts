/*
 * Writes small browser folders and manifests to a temporary folder and reads them back in two
 * ways. One test hands its own browser folders to listInstalledExtensions, so the browsers of the
 * machine play no part. The other goes through the channel handler for picking a folder, with a
 * function in place of the dialog. The two differ on broken manifests: the list passes over them,
 * while picking one fails.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createExtensionHandlers } from '../ipc/extension.ts';
import { listInstalledExtensions } from './installedExtensions.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'extensions-'));
});
afterEach(() => rm(folder, { recursive: true }));

async function write(path: string, content: unknown): Promise<void> {
  const file = join(folder, path);
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, typeof content === 'string' ? content : JSON.stringify(content));
}

it('lists what users would call an extension, once, and passes over what is broken', async () => {
  const wallet = 'chrome/Default/Extensions/wallet/2.0_0';
  // The name is found among the translations below. The description is not, so it falls back to an
  // empty text and the result has no such field.
  await write(`${wallet}/manifest.json`, {
    name: '__MSG_app__',
    description: '__MSG_missing__',
    version: '2.0',
  });
  await write(`${wallet}/_locales/en/messages.json`, { app: { message: 'Wallet' } });
  await write('chrome/Default/Extensions/part/1_0/manifest.json', { version: '1' });
  // There are no translations to look in, so the name falls back to the id, and that counts as no
  // name.
  await write('chrome/Default/Extensions/untranslated/1_0/manifest.json', { name: '__MSG_constructor__' });
  await write('chrome/Default/Extensions/broken/1_0/manifest.json', '{');
  await write('chrome/Default/Extensions/empty/readme.txt', '');
  // Only "Default" and folders that begin with "Profile " are searched.
  await write('chrome/Guest Profile/Extensions/guest/1_0/manifest.json', { name: 'Guest' });
  // Chrome is searched first and has this id already, so this one is passed over.
  await write('brave/Profile 1/Extensions/wallet/3.0_0/manifest.json', { name: 'Wallet of Brave' });
  // The unreadable one in Chrome did not take the id, so this one is listed. Its version comes
  // from the folder, "1_0".
  await write('brave/Profile 1/Extensions/broken/1_0/manifest.json', { name: 'Whole', description: 'Here' });

  // The order of the keys is the order of the search. The folder for Edge does not exist and
  // counts as empty.
  const dirs = { Chrome: join(folder, 'chrome'), Brave: join(folder, 'brave'), Edge: join(folder, 'none') };
  expect(await listInstalledExtensions(dirs)).toEqual([
    { id: 'wallet', name: 'Wallet', version: '2.0', path: join(folder, wallet), browser: 'Chrome' },
    {
      id: 'broken',
      name: 'Whole',
      description: 'Here',
      version: '1_0',
      path: join(folder, 'brave/Profile 1/Extensions/broken/1_0'),
      browser: 'Brave',
    },
  ]);
});

it('takes a picked folder only with a manifest that can be read', async () => {
  await write('named/manifest.json', '\uFEFF{ "name": "Helper" }');
  await write('nameless/manifest.json', {});
  await write('broken/manifest.json', '{');
  await write('other/manifest.json', 'null');
  await mkdir(join(folder, 'none'));
  // Without a name the picker answers undefined, as if nothing had been chosen.
  const pick = async (name?: string) =>
    createExtensionHandlers(async () => name && join(folder, name))['extension:pick-directory']();

  expect(await pick()).toBe(null);
  expect(await pick('named')).toEqual({
    path: join(folder, 'named'),
    name: 'Helper',
    manifest: { name: 'Helper' },
  });
  expect(await pick('nameless')).toMatchObject({ name: 'nameless' });
  await expect(pick('none')).rejects.toThrow('No manifest.json found in selected folder');
  await expect(pick('broken')).rejects.toThrow(SyntaxError);
  await expect(pick('other')).rejects.toThrow('does not describe an extension');
});
