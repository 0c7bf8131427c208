/*
 * Builds one fixture with Vite into a temporary folder and opens it in Chromium, with requests to
 * a made-up origin answered from that folder instead of a server. onStage makes the folder and the
 * browser, has buildStage fill the folder, then hands the page to the caller's work. Browser and
 * folder go when the work ends or throws.
 */
import { existsSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import { chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import { findChromium } from '../src/shell/findChromium.mjs';

const ORIGIN = 'https://page.test';
const PAGE = `<!doctype html><html lang="en"><meta charset="utf-8"><title>Stage</title>
<link rel="stylesheet" href="/stage.css"><script type="module" src="/stage.js"></script>
<style>html, body, #root { height: 100% } #root { display: flex; flex-direction: column }</style>
<main id="root"></main>`;

/** Opens a page that holds one view alone, built as for the application. */
export async function onStage(fixture: string, work: (page: Page) => Promise<void>): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'zorvanta-bench-'));
  const browser = await chromium.launch({ executablePath: findChromium() });
  try {
    await buildStage(fixture, folder);
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
    // Must stand before goto, since no server listens at the origin. "/stage.js" is answered with
    // stage.js from the folder.
    await page.route(`${ORIGIN}/**`, async route => {
      const path = new URL(route.request().url()).pathname;
      const file = join(folder, path);
      if (path === '/') await route.fulfill({ contentType: 'text/html', body: PAGE });
      // Not every stage has styles.
      else await route.fulfill(existsSync(file) ? { path: file } : { status: 404 });
    });
    await page.goto(ORIGIN);
    await work(page);
  } finally {
    await browser.close();
    await rm(folder, { recursive: true });
  }
}

async function buildStage(fixture: string, folder: string): Promise<void> {
  // Resolved from this module's own place, so names count from the folder above bench whatever the
  // working directory is.
  const projectFile = (name: string) => fileURLToPath(new URL(`../${name}`, import.meta.url));
  // The input key "stage" and the fixed name patterns give stage.js, the name PAGE asks for.
  // Vite's default names carry a hash.
  await build({
    configFile: false,
    root: projectFile('src/ui'),
    logLevel: 'error',
    plugins: [react()],
    build: {
      outDir: folder,
      emptyOutDir: true,
      target: 'chrome130',
      rollupOptions: {
        input: { stage: projectFile(fixture) },
        output: { entryFileNames: '[name].js', assetFileNames: '[name][extname]' },
      },
    },
  });
}
