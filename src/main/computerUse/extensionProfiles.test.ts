/*
 * Runs `ExtensionProfiles` on a real temporary folder, made for each test and deleted after it, so
 * the assertions see what is on disk. The tests follow a profile from one session through the
 * template into the next, give awkward session ids to `open`, and check what the clean-up at the
 * start spares.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ExtensionProfiles } from './extensionProfiles.ts';

/**
 * The extension's path need not exist: it only goes into the hash that names the template.
 */
const WALLET = { extensionPath: '/extensions/wallet', projectId: 'shop' };

let userData: string;
let profiles: ExtensionProfiles;
beforeEach(async () => {
  userData = await mkdtemp(join(tmpdir(), 'extension-profiles-'));
  profiles = new ExtensionProfiles(userData);
});
afterEach(() => rm(userData, { recursive: true }));

/**
 * Sorted, because the order in which a folder is listed is not guaranteed.
 */
const filesIn = (folder: string) => readdir(folder, { recursive: true }).then(names => names.sort());

test('a session begins with what an earlier one has left for its project and extension', async () => {
  const first = await profiles.open('first', WALLET);
  await mkdir(join(first, 'Default'));
  await writeFile(join(first, 'Default', 'Cookies'), 'old');
  // This first save makes the second one below replace a template instead of creating it.
  await profiles.saveTemplate('first', WALLET);
  await writeFile(join(first, 'Default', 'Cookies'), 'new');
  await symlink('somewhere', join(first, 'SingletonLock'));
  // A link in a subfolder shows that links are left out at every depth, not just at the top.
  await symlink('/etc', join(first, 'Default', 'link'));
  await writeFile(join(first, 'RunningChromeVersion'), '1');
  await profiles.saveTemplate('first', WALLET);
  await profiles.remove('first');

  const next = await profiles.open('next', WALLET);
  expect(await filesIn(next)).toEqual(['Default', join('Default', 'Cookies')]);
  expect(await readFile(join(next, 'Default', 'Cookies'), 'utf8')).toBe('new');
  for (const other of [
    { ...WALLET, projectId: 'bank' },
    { ...WALLET, projectId: undefined },
    { ...WALLET, extensionPath: '/extensions/other' },
  ]) {
    // The JSON text serves as a session id of its own. Each variant differs from `WALLET` in one
    // part of the template's key, so it begins empty.
    expect(await filesIn(await profiles.open(JSON.stringify(other), other))).toEqual([]);
  }

  await profiles.clearTemplate(WALLET);
  expect(await filesIn(await profiles.open('after clearing', WALLET))).toEqual([]);
});

test('whatever a session is called, its folder is its own and stays in the store', async () => {
  const ids = ['../..', '..', '.', '/etc', '_templates', 'chat:child-browser', 'chat_child-browser', 'a\\b'];
  const folders = await Promise.all(ids.map(id => profiles.open(id, WALLET)));
  // `chat:child-browser` and `chat_child-browser` would meet if both signs were replaced alike;
  // they become `%003a` and `%005f`.
  expect(new Set(folders).size).toBe(ids.length);
  const store = join(userData, 'extension-profiles');
  expect(await readdir(store)).toHaveLength(ids.length);
  expect(await readdir(store)).not.toContain('_templates');
});

test('the start of the application removes all that sessions have left, and keeps the templates', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  // The store's folder does not exist yet, which has to count as empty.
  await profiles.removeOrphans();
  await writeFile(join(await profiles.open('crashed', WALLET), 'file'), 'content');
  await profiles.saveTemplate('crashed', WALLET);
  await profiles.removeOrphans();
  expect(await readdir(join(userData, 'extension-profiles'))).toEqual(['_templates']);
  expect(await filesIn(await profiles.open('next', WALLET))).toEqual(['file']);
});
