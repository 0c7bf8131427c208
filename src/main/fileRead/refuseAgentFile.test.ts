/*
 * Checks which paths and addresses agents are refused, against a temporary home folder with the
 * user data inside it and the attachments as an open store. Real files and links are written where
 * the answer depends on the disk. The rules for Windows are tested on bare paths with the platform
 * passed in, so they need no Windows.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { isSensitivePath, refuseAgentAddress, refuseAgentFile } from './refuseAgentFile.ts';

let home: string;
let userData: string;
let attachments: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'agent-files-'));
  userData = join(home, '.config', 'Zorvanta');
  attachments = join(userData, 'attachments');
  // The home folder is looked up anew at each check, so the private places move with this
  // variable.
  vi.stubEnv('HOME', home);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

const refuse = (path: string) => refuseAgentFile(path, { userData, openStores: [attachments] });

function write(name: string): string {
  const path = join(home, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, '');
  return path;
}

// Letter case varies on purpose. The last two names go by way of the open store: its ".refs.json"
// is still refused, and the ".." leads back out into the user data.
it.each([
  '.ssh/config',
  '.SSH/config',
  '.config/gcloud/credentials.json',
  '.netrc',
  'project/.env',
  'project/.ENV.local',
  'backup/id_rsa',
  'project/Server.PEM',
  'project/users.db',
  'Library/Keychains/login.keychain-db',
  'Backup/login.keychain-db',
  'Documents/Passwords.kdbx',
  '.local/share/keyrings/login.keyring',
  '.config/Zorvanta/secrets.json',
  '.config/Zorvanta/Chromium/Default/Cookies',
  '.config/Zorvanta/attachments/.refs.json',
  '.config/Zorvanta/attachments/../auth.json',
])('refuses %s, also through a link', name => {
  const path = write(name);
  expect(refuse(path)).toBe(`Access denied: sensitive file blocked (${path})`);
  // The link has a harmless name, so only following it can reveal the target. The answer does not
  // tell where it leads.
  symlinkSync(path, join(home, 'notes.txt'));
  expect(refuse(join(home, 'notes.txt'))).toBe('Access denied: sensitive file blocked (symlink target)');
});

// Near misses: names that merely begin or end like blocked ones. "Zorvanta notes" begins like the
// user data folder, but no separator follows. The ".pem" passes because names do not count in an
// open store.
it.each([
  'environment.txt',
  'project/.environment',
  'project/monkey.txt',
  '.sshrc',
  '.config/Zorvanta notes/a.txt',
  '.config/Zorvanta/attachments/att_1-test-key.pem',
  'not there.txt',
])('lets agents have %s', name => {
  if (name !== 'not there.txt') write(name);
  expect(refuse(join(home, name))).toBe(undefined);
});

it('refuses what a link in a store leads out to', () => {
  write('.config/Zorvanta/attachments/a.txt');
  symlinkSync(write('.config/Zorvanta/auth.json'), join(attachments, 'b.txt'));
  // Here a folder on the way is the link, and the file behind it is an ordinary one.
  symlinkSync(userData, join(attachments, 'up'));
  expect(refuse(join(attachments, 'b.txt'))).toContain('Access denied');
  expect(refuse(join(attachments, 'up', 'auth.json'))).toContain('Access denied');
});

it('knows the private places of a home folder that is a link, by both names', () => {
  const linked = `${home}-link`;
  symlinkSync(home, linked);
  // Now the home folder is known by the link, while the files really lie under the other name.
  vi.stubEnv('HOME', linked);
  write('.ssh/config');
  try {
    for (const path of [join(home, '.ssh/config'), join(linked, '.ssh/config')]) {
      expect(refuse(path)).toContain('Access denied');
    }
  } finally {
    // The link lies beside the home folder, so the cleanup after each test would not remove it.
    rmSync(linked);
  }
});

it('holds for addresses too, however they are written', () => {
  const open = (address: string) => refuseAgentAddress(address, { userData, openStores: [] });
  write('app/index.html');
  for (const name of ['.env', '.config/Zorvanta/secrets.json']) write(name);
  // In turn: a detour with a query and a fragment, capitals with an encoded dot, a named local
  // host, and another machine.
  const secret = [
    `file://${home}/app/../.env?a#b`,
    `FILE:///${home}/%2eenv`,
    `file://localhost${home}/.config/Zorvanta/secrets.json`,
    'file://server/notes.txt',
  ];
  for (const address of secret) expect(open(address)).toContain('Access denied');
  expect(open(`file://${home}/app`)).toContain('Not a file');
  // What follows "#" is for the page and does not belong to the file name.
  expect(open(`file://${home}/app/index.html#/cart`)).toBe(undefined);
  expect(open('https://shop.test/.env')).toBe(undefined);
});

it('refuses whole folders, the data of processes, and other machines', () => {
  // The home folder is not a private place itself, but it holds some.
  expect(refuse(home)).toBe(`Not a file: ${home}`);
  expect(refuse('/proc/self/environ')).toContain('Access denied');
  // Asked directly, because outside Windows resolve would take this for a relative name and put
  // the working folder before it.
  expect(isSensitivePath('\\\\server\\share\\notes.txt', userData)).toBe(true);
});

// The first is caught by cutting the name at its colon, the others by a dot or space that ends a
// part of the path.
it.each([
  'C:\\project\\.env::$DATA',
  'C:\\project\\key.pem.',
  'C:\\project\\key.pem ',
  'C:\\project\\key.pem.:$DATA',
  'C:\\Users\\me\\.ssh.\\id',
])('knows that Windows reads %j by another name, and no other system does', path => {
  const refusing = ['darwin', 'linux', 'win32'].filter(platform => isSensitivePath(path, userData, platform));
  expect(refusing).toEqual(['win32']);
  // Dots and spaces within a name do no harm; only those at its end are dropped.
  expect(isSensitivePath('C:\\Users\\me\\v1.2 notes\\a b.txt', userData, 'win32')).toBe(false);
});
