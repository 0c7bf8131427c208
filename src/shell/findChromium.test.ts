import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';

/** The driver learns only at its start where its browsers lie. */
const FIND = `
  const { findChromium, borrowsBrowser } = await import(${JSON.stringify(import.meta.resolve('./findChromium.mjs'))});
  const { chromium } = (await import('playwright-core')).default;
  const { PATH } = process.env;
  const found = Object.fromEntries(['darwin', 'win32', 'linux'].map(name => [name, findChromium({ PATH }, name)]));
  const borrows = borrowsBrowser({}, 'darwin');
  console.log(JSON.stringify({ ...found, borrows, own: chromium.executablePath() }));
`;

it("prefers the driver's own Chromium on a Mac alone, and only a whole one", () => {
  const folder = mkdtempSync(join(tmpdir(), 'browsers-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const environment = { PATH: folder, PLAYWRIGHT_BROWSERS_PATH: join(folder, 'own') };
  const find = () =>
    JSON.parse(
      execFileSync(process.execPath, ['--input-type=module', '-e', FIND], {
        encoding: 'utf8',
        env: environment,
      }),
    );
  const program = (path: string) => {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, '', { mode: 0o700 });
    return path;
  };
  const chromium = program(join(folder, 'chromium'));
  const chrome = program(join(folder, 'chrome.exe'));
  const { own, ...users } = find();
  expect(users).toEqual({ darwin: chromium, win32: chrome, linux: chromium, borrows: true });

  program(own);
  expect(find()).toEqual({ ...users, own });
  const [installation] = /^.*chromium-\d+/.exec(own)!;
  writeFileSync(join(installation, 'INSTALLATION_COMPLETE'), '');
  expect(find()).toEqual({ ...users, own, darwin: own, borrows: false });
}, 60_000);
