/*
 * Saves, reads and clears sign-in states through `ProjectProfiles`, with a temporary folder and a
 * test keychain. Tests change `encryption` and `owner` after the construction; this takes effect
 * because the class keeps the objects themselves and consults them at each call.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { TestKeychain } from '../../shell/testKeychain.fixture.ts';
import { ProjectProfiles } from './projectProfiles.ts';

const STATE = { cookies: [{ name: 'sid', value: 'very-secret' }], origins: [] };

let userData: string;
let encryption: TestKeychain;
let owner: { place: string };
let profiles: ProjectProfiles;
/**
 * One spy serves the whole file; the reset before each test lets the call counts start from zero.
 */
const warn = vi.spyOn(console, 'warn');
beforeEach(async () => {
  userData = await mkdtemp(join(tmpdir(), 'project-profiles-'));
  encryption = new TestKeychain();
  owner = { place: '' };
  profiles = new ProjectProfiles({ userData, encryption, owner });
  warn.mockReset().mockImplementation(() => {});
  // Values set on the machine that runs the tests must not decide how they end.
  for (const name of ['CI', 'ZORVANTA_PASSWORD_STORE_BASIC']) vi.stubEnv(name, undefined);
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(userData, { recursive: true });
});

const files = () => readdir(userData, { recursive: true }).then(names => names.sort());

test('a sign-in state comes back for its own project, until it is cleared', async () => {
  await profiles.save('one', STATE);
  await profiles.save('two', { cookies: [], origins: [] });
  expect(await profiles.read('one')).toEqual(STATE);
  await profiles.clear('one');
  expect(await profiles.read('one')).toBe(null);
  expect(await profiles.read('two')).toEqual({ cookies: [], origins: [] });
});

test('nobody is signed in as another person who uses this machine', async () => {
  await profiles.save('one', STATE);
  // The place becomes a subfolder: the same project is now `browser-profiles/2/one.json` instead
  // of `browser-profiles/one.json`. Saving and clearing there leaves the first file alone.
  owner.place = '2';
  expect(await profiles.read('one')).toBe(null);
  await profiles.save('one', { cookies: [], origins: [] });
  await profiles.clear('one');
  owner.place = '';
  expect(await profiles.read('one')).toEqual(STATE);
});

test('it is never written in clear, unless the user allows that', async () => {
  encryption.available = false;
  await profiles.save('one', STATE);
  // Sealing comes before the file is touched, so not even the folder appears. `save` still
  // resolves, and a warning is the only trace.
  expect(await files()).toEqual([]);
  expect(warn).toHaveBeenCalledOnce();

  vi.stubEnv('ZORVANTA_PASSWORD_STORE_BASIC', 'true');
  await profiles.save('one', STATE);
  expect(await profiles.read('one')).toEqual(STATE);
});

// Dots and slashes are dropped from an id: `../../one` leaves `one`, and `/etc/one` leaves
// `etcone`. Where nothing is left there is no file, so saving does nothing and reading gives null.
test.each([
  ['../../one', 'one.json'],
  ['/etc/one', 'etcone.json'],
  ['..', undefined],
  ['', undefined],
])('the project id %j leads to %s', async (projectId, file) => {
  await profiles.save(projectId, STATE);
  expect(await files()).toEqual(file ? ['browser-profiles', join('browser-profiles', file)] : []);
  expect(await profiles.read(projectId)).toEqual(file ? STATE : null);
});

test('a damaged profile counts as none, and the log does not quote it', async () => {
  await profiles.save('one', STATE);
  const path = join(userData, 'browser-profiles', 'one.json');
  // Properly encrypted but broken JSON: the failure comes from the parser, whose message can quote
  // the text, and not from the decryption.
  const encrypted = await encryption.encrypt('{"value":"very-secret" oops');
  await writeFile(path, JSON.stringify({ v: 1, encrypted }));
  expect(await profiles.read('one')).toBe(null);
  expect(warn).toHaveBeenCalledOnce();
  expect(JSON.stringify(warn.mock.calls)).not.toContain('secret');

  // A damaged file must not stand in the way of the next save.
  await profiles.save('one', STATE);
  expect(await profiles.read('one')).toEqual(STATE);
  expect(await readFile(path, 'utf8')).not.toContain('very-secret');
});
