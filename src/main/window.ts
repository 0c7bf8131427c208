import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import packageInfo from '../../package.json' with { type: 'json' };
import { openKeychain } from '../shell/keychain.ts';
import { openOutside } from '../shell/openOutside.ts';
import type { Shell, ShellWindow } from '../shell/shell.ts';
import { createHostServices, type HostServices } from './hostServices.ts';
import { createHandlers } from './ipc/handlers.ts';
import { createDispatcher, createEmitter } from './ipc/register.ts';

const builtFile = (name: string) => fileURLToPath(new URL(`../../dist/${name}`, import.meta.url));

/** Opens the one main window; every channel has its handler before the page loads. */
export async function createWindow(
  shell: Shell,
  userData: string,
): Promise<{ window: ShellWindow; services: HostServices }> {
  let window: ShellWindow | undefined;
  const services = createHostServices({
    userData,
    encryption: openKeychain(),
    emit: createEmitter((channel, payload) => window?.send(channel, payload)),
    app: {
      version: packageInfo.version,
      // There is no installer yet: every run comes from a development tree.
      packaged: false,
      openExternal: openOutside,
    },
    window: {
      minimize: async () => window?.minimize(),
      toggleMaximize: async () => window?.toggleMaximize(),
      close: async () => window?.close(),
    },
  });
  window = await shell.openWindow({
    page: builtFile('ui'),
    earlyScript: await readFile(builtFile('preload.js'), 'utf8'),
    answer: createDispatcher(createHandlers(services)),
    openOutside: url => {
      openOutside(url).catch(error => console.error('[main]', error.message));
    },
  });
  return { window, services };
}
