/*
 * Ties the services of the main process to the one window that shows the page. Each side needs the
 * other: the services send to the window and open its dialogs, while the window answers with
 * handlers built from the services. So the services come first and reach the window through a
 * variable that is filled once it is open.
 */
import { readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import packageInfo from '../../package.json' with { type: 'json' };
import { PACKAGED } from '../shell/app.ts';
import { openKeychain } from '../shell/keychain.ts';
import { openOutside } from '../shell/openOutside.ts';
import type { Shell, ShellWindow } from '../shell/shell.ts';
import { createHostServices, type HostServices } from './hostServices.ts';
import { createHandlers } from './ipc/handlers.ts';
import { createDispatcher, createEmitter } from './ipc/register.ts';
import { patientFetch } from './network.ts';

const builtFile = (name: string) => fileURLToPath(new URL(`../../dist/${name}`, import.meta.url));

/** Opens the one main window; every channel has its handler before the page loads. */
export async function createWindow(
  shell: Shell,
  userData: string,
  page = builtFile('ui'),
): Promise<{ window: ShellWindow; services: HostServices }> {
  // Until openWindow has answered, messages to the page are dropped and dialogs yield undefined,
  // as if nothing had been chosen.
  let window: ShellWindow | undefined;
  const services = createHostServices({
    userData,
    encryption: openKeychain(),
    emit: createEmitter((channel, payload) => window?.send(channel, payload)),
    app: {
      version: packageInfo.version,
      packaged: PACKAGED,
      openExternal: openOutside,
    },
    window: {
      minimize: async () => window?.minimize(),
      toggleMaximize: async () => window?.toggleMaximize(),
      close: async () => window?.close(),
    },
    dialogs: {
      async pickFolder() {
        // Chromium would ask whether to upload the whole folder; its manifest names it as well.
        const manifest = await window?.pickFile(['.json']);
        // A choice of /home/me/app/manifest.json gives /home/me/app; without a file there is no
        // folder either.
        return manifest && dirname(manifest);
      },
      pickFile: async endings => window?.pickFile(endings),
      chooseSavePath: async suggestedName => window?.chooseSavePath(suggestedName),
    },
  });
  // An address that cannot be parsed gives null instead of an error, and the window then opens
  // without a web service.
  const service = URL.parse(services.auth.getWebApiUrl());
  window = await shell.openWindow({
    page,
    webService: service ? { origin: service.origin, fetch: patientFetch } : undefined,
    earlyScript: await readFile(builtFile('preload.js'), 'utf8'),
    answer: createDispatcher(createHandlers(services)),
    // Nothing waits for this promise, so a failure has to end here.
    openOutside: url => {
      openOutside(url).catch(error => console.error('[main]', error.message));
    },
    onPageGone: () => services.forgetPage(),
  });
  return { window, services };
}
