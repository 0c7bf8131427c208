// The page as people open it who have not installed the application: no host, and an engine elsewhere.

import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import { onTestFinished } from 'vitest';
import { forUsers } from '../../scripts/pageBuild.ts';
import { findChromium } from '../../src/shell/findChromium.mjs';

/**
 * Turns a path below the project's root into an absolute one, so the build does not depend on the
 * working directory.
 */
const project = (path: string) => fileURLToPath(new URL(`../../${path}`, import.meta.url));

/**
 * Browsers refuse module scripts that are not served with a JavaScript type. Extensions that are
 * not listed go out as application/octet-stream.
 */
const TYPES: Record<string, string> = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css' };

/** The page as it is built for one web service, whose engine has the same address. Gives its own address. */
export async function serveWebPage(serviceUrl: string): Promise<{ url: string; close(): Promise<void> }> {
  const outDir = await mkdtemp(join(tmpdir(), 'zorvanta-web-'));
  const variables = { ZORVANTA_PAGE_WEB_API_URL: serviceUrl, ZORVANTA_PAGE_ENGINE_URL: serviceUrl };
  // The build gets its addresses through the environment, which the whole process shares. They are
  // therefore set just for the build and deleted after it, and two calls must not overlap.
  Object.assign(process.env, variables);
  await forUsers(async () => {
    await build({
      configFile: project('vite.config.ts'),
      root: project('src/ui'),
      logLevel: 'error',
      build: { outDir, emptyOutDir: true },
    });
  });
  for (const name of Object.keys(variables)) delete process.env[name];
  const server = createServer(async (request, response) => {
    // request.url is a bare path, which URL accepts only with a base, so the host here has no
    // meaning. Taking the pathname drops the query: '/?a=1' becomes '/' and gets index.html.
    const path = new URL(request.url ?? '/', 'http://page').pathname;
    const file = path === '/' ? '/index.html' : path;
    // A file that cannot be read becomes undefined and is answered with 404 and no body. An empty
    // file is still a Buffer and gets 200.
    const content = await readFile(join(outDir, file)).catch(() => undefined);
    response.writeHead(content ? 200 : 404, {
      'Content-Type': TYPES[extname(file)] ?? 'application/octet-stream',
    });
    response.end(content);
  });
  // Port 0 lets the system choose a free port, so the address can be read only once the server
  // listens.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    async close() {
      // Connections that a browser keeps alive would hold the server open, so they are cut as
      // well.
      server.closeAllConnections();
      server.close();
      await rm(outDir, { recursive: true, force: true });
    },
  };
}

/** A browser whose user looks elsewhere, and wants to be told. `told` gets the titles of the notifications. */
export async function openBrowser(): Promise<{ told: string[]; openPage(url: string): Promise<Page> }> {
  const browser = await chromium.launch({ executablePath: findChromium() });
  onTestFinished(() => browser.close());
  const context = await browser.newContext({ viewport: { width: 1440, height: 900 } });
  const told: string[] = [];
  await context.exposeFunction('noteNotification', (title: string) => void told.push(title));
  // Runs in each new document before the page's own scripts, so they find the setting, the missing
  // focus and the replaced Notification from the start. It has to be added before `openPage` loads
  // anything.
  await context.addInitScript(() => {
    localStorage.setItem('zorvanta:settings:notifications', '{"enabled":true}');
    document.hasFocus = () => false;
    const { noteNotification } = window as unknown as { noteNotification(title: string): void };
    window.Notification = class {
      static permission = 'granted';
      constructor(title: string) {
        // The title crosses from the page to the test process asynchronously, so a test should
        // poll `told` rather than read it at once.
        noteNotification(title);
      }
    } as unknown as typeof Notification;
  });
  const openPage = async (url: string) => {
    const page = await context.newPage();
    await page.goto(url);
    return page;
  };
  return { told, openPage };
}
