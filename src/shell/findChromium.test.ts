/*
 * Checks the search for a browser against programs and settings files made in temporary folders.
 * The first test runs the search in a child process, which prints its findings as JSON, because
 * the driver's state belongs to one process; the others call the functions directly and pass in a
 * PATH, a chosen program or a settings folder. Every test removes its folder when it finishes.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { findChromium, missingChromium, needsPackagedBrowser } from './findChromium.mjs';

/** The driver learns only at its start where its browsers lie. */
const FIND = `
  const { findChromium, borrowsBrowser } = await import(${JSON.stringify(import.meta.resolve('./findChromium.mjs'))});
  const { PATH } = process.env;
  const found = Object.fromEntries(['darwin', 'win32', 'linux'].map(name => [name, findChromium({ PATH }, name)]));
  const borrows = borrowsBrowser({}, 'darwin');
  const asksDriver = Object.keys((await import('node:module')).createRequire('/').cache).length > 0;
  const { chromium } = (await import('playwright-core')).default;
  console.log(JSON.stringify({ ...found, borrows, asksDriver, own: chromium.executablePath() }));
`;

it("prefers the driver's own Chromium on a Mac alone, and only a whole one", () => {
  const folder = mkdtempSync(join(tmpdir(), 'browsers-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // The browsers path is new in each run, so a note left beside the driver by an earlier run names
  // another setting and is passed over.
  const environment = { PATH: folder, PLAYWRIGHT_BROWSERS_PATH: join(folder, 'own') };
  const find = () =>
    JSON.parse(
      execFileSync(process.execPath, ['--input-type=module', '-e', FIND], {
        encoding: 'utf8',
        env: environment,
      }),
    );
  // An empty file with the executable bit is enough, since the search never starts a program: it
  // checks the right to run it and looks for signs of a snap.
  const program = (path: string) => {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, '', { mode: 0o700 });
    return path;
  };
  const chromium = program(join(folder, 'chromium'));
  const chrome = program(join(folder, 'chrome.exe'));
  const { own, ...users } = find();
  expect(users).toEqual({
    darwin: chromium,
    win32: chrome,
    linux: chromium,
    borrows: true,
    asksDriver: true,
  });

  // The program lies in its numbered folder but the completion marker is missing, so it counts as
  // broken off and all answers stay as before.
  program(own);
  expect(find()).toEqual({ ...users, own });
  const [installation] = /^.*chromium-\d+/.exec(own)!;
  writeFileSync(join(installation, 'INSTALLATION_COMPLETE'), '');
  const whole = { ...users, own, darwin: own, borrows: false };
  expect(find()).toEqual(whole);
  // The call before this one wrote the driver's path into the note, so this process reads it there
  // and its require cache stays empty.
  expect(find(), 'the next start need not load the driver').toEqual({ ...whole, asksDriver: false });
}, 60_000);

// Windows lets only some users make links.
it.skipIf(process.platform === 'win32')('passes over whatever starts a snap', () => {
  const folder = mkdtempSync(join(tmpdir(), 'snaps-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const program = (name: string, text = '') => {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text, { mode: 0o700 });
    return join(folder, name);
  };
  mkdirSync(join(folder, 'links'));
  // Resolving this link ends at a file called snap, which gives it away although the link itself
  // is called chromium.
  symlinkSync(program('snap'), join(folder, 'links', 'chromium'));
  const script = program('scripts/chromium-browser', '#!/bin/sh\nexec /snap/bin/chromium "$@"\n');
  // As short a script as the one above, but without /snap/bin/ in it: being a small script must
  // not be enough for a refusal.
  const chromium = program('packages/chromium-browser', '#!/bin/sh\nexec /usr/lib/chromium/chromium "$@"\n');

  // Both snaps come before the package, so finding the package proves that they were skipped.
  const PATH = ['links', 'scripts', 'packages'].map(name => join(folder, name)).join(delimiter);
  expect(findChromium({ PATH }, 'linux')).toBe(chromium);
  const environment = { ZORVANTA_CHROMIUM: script };
  expect([findChromium(environment), missingChromium(environment)]).toEqual([
    undefined,
    expect.stringContaining('snap'),
  ]);
});

it.each([
  { system: 'Ubuntu 24.04', setting: 'kernel/apparmor_restrict_unprivileged_userns', bars: '1', allows: '0' },
  { system: 'an older Debian', setting: 'kernel/unprivileged_userns_clone', bars: '0', allows: '1' },
  { system: 'a hardened Red Hat', setting: 'user/max_user_namespaces', bars: '0', allows: '96339' },
])('a downloaded browser has no sandbox on $system, and root needs none', ({ setting, bars, allows }) => {
  const folder = mkdtempSync(join(tmpdir(), 'settings-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const ask = (value: string, isRoot = false) => {
    mkdirSync(dirname(join(folder, setting)), { recursive: true });
    // The other two settings have no file here and count as not set, so each row tests its own
    // setting alone.
    writeFileSync(join(folder, setting), `${value}\n`);
    return needsPackagedBrowser(folder, isRoot);
  };
  expect([ask(bars), ask(bars, true), ask(allows)]).toEqual([true, false, false]);
});
