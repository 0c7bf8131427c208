import type { DesktopAPI } from '@zorvanta/shared/channels';
import type { VideoDownloads } from '../bridge/videoDownloads.ts';
import type { EntityRepositories } from '../records/index.ts';

/** What screens and services need of the machine they run on, the same in the desktop window and in a browser. */
export interface PlatformServices {
  /** Absent in a browser. */
  auth?: AuthService;
  app: AppService;
  imageStorage: ImageStorage;
  /** Absent in a browser, which reaches no phone. */
  mobileMcp?: MobileMcpService;
  sampleFiles: Pick<DesktopAPI['sampleFiles'], 'list'>;
  data: EntityRepositories;
  video: VideoDownloads;
}

type AuthChannels = DesktopAPI['auth'];
export interface AuthService extends Pick<AuthChannels, 'openSignIn' | 'getData' | 'setData' | 'clearData'> {
  onAuthCallback(callback: Parameters<AuthChannels['onAuthCallback']>[0]): void;
}

export interface AppService extends Pick<DesktopAPI['app'], 'getVersion' | 'isPackaged'> {
  /** Opens a web address in the user's own browser. Other addresses are refused. */
  openExternal(url: string): void;
  /** The operating system as Node names it ("linux", "darwin", "win32"), or "web". */
  getPlatform(): string;
}

export type ImageStorage = Pick<
  DesktopAPI['imageStorage'],
  'save' | 'get' | 'delete' | 'deleteSession' | 'clearProject'
>;

export type MobileMcpService = Pick<
  DesktopAPI['mobileMcp'],
  'callTool' | 'takeScreenshot' | 'initializeSession' | 'getActiveDevice' | 'clearFocusedInput' | 'release'
>;

export interface PlatformCapabilities {
  mobileAutomation: boolean;
  nativeWindowControls: boolean;
  // Nothing reads these three so far: their screens look for the host's service itself.
  extensionTesting: boolean;
  fileSystemAccess: boolean;
  nativeNotifications: boolean;
}

let platform: PlatformServices | undefined;

/** Called once, before the first screen. */
export function setPlatform(services: PlatformServices): void {
  platform = services;
}

export function getPlatform(): PlatformServices {
  if (!platform) throw new Error('Platform not initialized. Call setPlatform() before using getPlatform().');
  return platform;
}
