import { isBuiltin } from 'node:module';
import { fileURLToPath } from 'node:url';
import { chromium } from 'playwright-core';
import { build, type Rolldown } from 'vite';
import { expect, onTestFinished, test } from 'vitest';
import { findChromium } from '../../../src/shell/findChromium.mjs';
import * as engine from './index.ts';

// The agents run in the page of the application window, where nothing of Node exists.
test('the engine loads in a browser page', async () => {
  const { files, nodeImports } = await bundleForPage(fileURLToPath(new URL('./index.ts', import.meta.url)));
  expect(nodeImports).toEqual([]);
  expect(await exportsInPage(files)).toEqual(Object.keys(engine).sort());
});

async function bundleForPage(entry: string) {
  // The bundler puts an empty object in place of a Node module, which would fail only when it is used.
  const nodeImports: string[] = [];
  const result = await build({
    configFile: false,
    logLevel: 'error',
    plugins: [
      {
        name: 'find-node-imports',
        enforce: 'pre',
        resolveId(source, importer) {
          if (isBuiltin(source)) nodeImports.push(`${source} in ${importer}`);
        },
      },
    ],
    build: {
      write: false,
      minify: false,
      rolldownOptions: { input: entry, preserveEntrySignatures: 'strict' },
    },
  });
  return { files: (result as Rolldown.RolldownOutput).output, nodeImports };
}

async function exportsInPage(files: Rolldown.RolldownOutput['output']): Promise<string[]> {
  const browser = await chromium.launch({ executablePath: findChromium() });
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  const scripts = new Map(files.map(file => [`/${file.fileName}`, file.type === 'chunk' ? file.code : '']));
  await page.route('https://engine.test/**', route => {
    const script = scripts.get(new URL(route.request().url()).pathname);
    return route.fulfill({
      contentType: script === undefined ? 'text/html' : 'text/javascript',
      body: script,
    });
  });
  await page.goto('https://engine.test/');
  // As text, or the test runner would replace the import with its own.
  return page.evaluate(`import('/${files[0].fileName}').then(module => Object.keys(module).sort())`);
}
