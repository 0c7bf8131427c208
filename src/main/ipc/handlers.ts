/*
 * Builds the whole table of channel handlers by spreading the results of smaller factories into
 * one object. Each factory gets just the services that it needs. The browser and the phones are
 * handed over as loading functions, so nothing here starts them, and both phone factories share
 * the same loader. Sign-in state reaches several factories through the one `services.auth`.
 */
import type { Handlers } from '@zorvanta/shared/channels';
import type { HostServices } from '../hostServices.ts';
import { createAnalyticsHandlers } from './analytics.ts';
import { createAppHandlers } from './app.ts';
import { createAttachmentsHandlers } from './attachments.ts';
import { createAuthHandlers } from './auth.ts';
import { createBrowserHandlers } from './browser.ts';
import { createDeviceHandlers } from './device.ts';
import { createExtensionHandlers } from './extension.ts';
import { createFileReadHandlers } from './fileRead.ts';
import { createImageStorageHandlers } from './imageStorage.ts';
import { createLlmHandlers } from './llm.ts';
import { createMobileMcpHandlers } from './mobileMcp.ts';
import { createSampleFilesHandlers } from './sampleFiles.ts';
import { createSecretsHandlers } from './secrets.ts';
import { createTestAssetsHandlers } from './testAssets.ts';
import { createUpdaterHandlers } from './updater.ts';
import { createVideoHandlers } from './video.ts';
import { createWindowHandlers } from './window.ts';

/** Every channel has its handler; the compiler names what is missing. */
export function createHandlers(services: HostServices): Handlers {
  // If two factories returned the same channel, the later spread would win without an error, so
  // their channels must not overlap. That is why the extension factory leaves out
  // 'extension:clear-state', which the browser factory supplies. `pickFolder` is wrapped in an
  // arrow so that it is still called on `services.dialogs`.
  return {
    ...createAppHandlers(services.app, services.questions),
    ...createWindowHandlers(services.window),
    ...createAuthHandlers(services.auth),
    ...createSecretsHandlers(services.secrets, services.auth),
    ...createLlmHandlers(services.models),
    ...createExtensionHandlers(() => services.dialogs.pickFolder()),
    ...createBrowserHandlers(services.loadBrowser, services.emit),
    ...createImageStorageHandlers(services.images, services.auth),
    ...createVideoHandlers(services.videos, services.dialogs, services.auth),
    ...createAttachmentsHandlers(services.attachments, services.auth),
    ...createTestAssetsHandlers(services.testAssets),
    ...createSampleFilesHandlers(),
    ...createFileReadHandlers(services.agentFiles),
    ...createAnalyticsHandlers(services.auth, services.emit),
    ...createUpdaterHandlers(services.updater),
    ...createDeviceHandlers(services.loadPhones, services.dialogs),
    ...createMobileMcpHandlers(services.loadPhones),
  };
}
