/*
 * Builds the platform services for the desktop window out of the bridge's groups. Most are passed
 * through as they are; the app group and the video downloads are adapted, and the records come
 * from the caller. Device management is put together separately, from the bridge's device group
 * alone.
 */
import type { IDeviceManagementService } from '@zorvanta/engine-core';
import type { DesktopAPI } from '@zorvanta/shared/channels';
import { createDesktopVideoDownloads } from '../bridge/videoDownloads.ts';
import type { EntityRepositories } from '../records/index.ts';
import type { PlatformCapabilities, PlatformServices } from './platformServices.ts';

export const DESKTOP_CAPABILITIES: PlatformCapabilities = {
  mobileAutomation: true,
  extensionTesting: true,
  fileSystemAccess: true,
  nativeNotifications: true,
  nativeWindowControls: true,
};

/** Most groups of the bridge are the service already. */
export function createDesktopServices(api: DesktopAPI, data: EntityRepositories): PlatformServices {
  return {
    auth: api.auth,
    app: {
      getVersion: api.app.getVersion,
      isPackaged: api.app.isPackaged,
      // The bridge holds the platform as a plain value, read anew at each call.
      getPlatform: () => api.windowControls.platform,
      // Callers get nothing to wait for, so a failure ends here as a warning instead of an
      // unhandled rejection.
      openExternal(url) {
        api.app.openExternal(url).catch((error: unknown) => console.warn('[openExternal]', error));
      },
    },
    imageStorage: api.imageStorage,
    mobileMcp: api.mobileMcp,
    sampleFiles: api.sampleFiles,
    data,
    video: createDesktopVideoDownloads(api.video),
  };
}

/** What agents do to the apps on a phone. */
export function createDeviceManagement(device: DesktopAPI['device']): IDeviceManagementService {
  // The functions are handed over detached from the device group, so they must not rely on `this`.
  return {
    clearAppData: device.clearAppData,
    installApp: device.installApk,
    uninstallApp: device.uninstallApp,
    launchApp: device.launchApp,
    stopApp: device.stopApp,
    listInstalledApps: device.listInstalledApps,
  };
}
