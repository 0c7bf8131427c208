import { createHash } from 'node:crypto';
import { readFile, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import type { BrowserContext } from 'playwright-core';
import { extensionFolder } from '../extensionFolder.ts';

interface Manifest {
  key?: string;
  action?: { default_popup?: string };
  browser_action?: { default_popup?: string };
  options_ui?: { page?: string };
  options_page?: string;
}

/** The browser extension under test, as its pages are addressed. */
export interface Extension {
  /** `chrome-extension://<id>/` */
  root: string;
  /** What opens from its button in the toolbar, else its settings, else nothing. */
  startPage: string | undefined;
}

export async function findExtension(context: BrowserContext, chosen: string): Promise<Extension> {
  const folder = await extensionFolder(chosen);
  const manifest = JSON.parse(await readFile(join(folder, 'manifest.json'), 'utf8')) as Manifest;
  const root = runningRoot(context) ?? `chrome-extension://${await idOf(folder, manifest)}/`;
  const start =
    manifest.action?.default_popup ??
    manifest.browser_action?.default_popup ??
    manifest.options_ui?.page ??
    manifest.options_page;
  return { root, startPage: start && new URL(start, root).href };
}

/** An extension's session loads no other extension. */
function runningRoot(context: BrowserContext): string | undefined {
  const running = [...context.serviceWorkers(), ...context.backgroundPages(), ...context.pages()];
  return running.map(each => /^chrome-extension:\/\/\w+\//.exec(each.url())?.[0]).find(Boolean);
}

/** An extension may run nothing until somebody opens it. Its id follows from its key, else from where it lies. */
async function idOf(folder: string, { key }: Manifest): Promise<string> {
  const source = key ? Buffer.from(key, 'base64') : pathBytes(await realpath(folder));
  const digest = createHash('sha256').update(source).digest('hex').slice(0, 32);
  return digest.replace(/./g, digit => 'abcdefghijklmnop'[Number.parseInt(digit, 16)]!);
}

const pathBytes = (path: string, platform: string = process.platform): Buffer =>
  Buffer.from(path, platform === 'win32' ? 'utf16le' : 'utf8');
