/*
 * Checks which request paths findPageFile turns into a file of the page folder, and that it gives
 * nothing for folders, missing files, undecodable paths and whatever lies outside.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { findPageFile } from './pages.ts';

/**
 * The result is a real path, so the expected one must not begin with a link either.
 */
const root = realpathSync(mkdtempSync(join(tmpdir(), 'zorvanta-pages-')));
const page = join(root, 'ui');
mkdirSync(join(page, 'assets'), { recursive: true });
// Its path begins with that of "ui", so a comparison without the separator would let it pass.
mkdirSync(join(root, 'ui-old'));
for (const file of ['ui/index.html', 'ui/assets/a b.js', 'ui-old/index.html', 'secret.txt']) {
  writeFileSync(join(root, file), '');
}
symlinkSync(join(root, 'secret.txt'), join(page, 'link.txt'));
afterAll(() => rmSync(root, { recursive: true }));

test.each([
  ['/index.html', 'index.html'],
  ['/assets/a%20b.js', 'assets/a b.js'],
  ['/assets', undefined],
  ['/missing.html', undefined],
  ['/../secret.txt', undefined],
  ['/..%2fsecret.txt', undefined],
  ['/%2e%2e/ui-old/index.html', undefined],
  ['/link.txt', undefined],
  ['/index.html%00.js', undefined],
  ['/%', undefined],
])('the page may load %s: %s', async (pathname, file) => {
  expect(await findPageFile(page, pathname)).toBe(file && join(page, file));
});
