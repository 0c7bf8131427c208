// Phones, emulators and simulators as agents use them. One server drives them all; a chat session works with one
// device at a time. Coordinates and sizes are in the device's own pixels.
import type { SessionConfig } from '@zorvanta/shared-types';

export interface IMobileMcpService {
  /** Makes device and app ready for the session's first action. Throws with a reason for the user. */
  initializeSession(
    sessionId: string,
    config: MobileSessionConfig,
    signal?: AbortSignal,
  ): Promise<MobileSessionInitResult>;
  /**
   * Calls one of the server's own tools on the session's device, or "mobile_type_credential", which types a stored
   * secret by the name of its credential. What "mobile_list_elements_on_screen" tells is what the session aims at from
   * then on, unless it asks for a glimpse ("isGlimpse"). An error that the tool reports comes back as text in the result. Throws when
   * there is no device or the server cannot be revived, and when nobody knows whether the action was done.
   */
  callTool(
    sessionId: string,
    name: string,
    args: Record<string, unknown>,
    signal?: AbortSignal,
  ): Promise<MobileMcpToolResult>;
  takeScreenshot(sessionId: string, signal?: AbortSignal): Promise<MobileScreenshot>;
  /** As the device lay in its last picture. */
  getScreenSize(sessionId: string, signal?: AbortSignal): Promise<ScreenSize>;
  getActiveDevice(sessionId: string): Promise<ActiveDevice>;
  /** The agent has done with the device, for now: its owner gets back what was set up for tests. */
  release?(sessionId: string): Promise<void>;
  /** The id under which a virtual device runs, if it does. */
  findRunningAvd?(avdName: string): Promise<string | null>;
}

/**
 * One thing on a screen, as "mobile_list_elements_on_screen" lists it. Android, iPhones and simulators each tell other
 * parts of it.
 */
export interface ScreenElement {
  /** Such as "android.widget.Button" or "StaticText". */
  type?: string;
  /** The identifier of the app that shows it. Only Android tells. */
  app?: string;
  text?: string;
  /** What it is called, or what an empty field asks for. */
  label?: string;
  name?: string;
  value?: string;
  focused?: boolean;
  checked?: boolean;
  selected?: boolean;
  enabled?: boolean;
  clickable?: boolean;
  /** It holds more than is in view. */
  scrollable?: boolean;
  /** It lies beneath the keyboard, which takes all taps there. */
  covered?: boolean;
  /** Its app forbids pictures, as those of banks do, and is black on them. */
  unpictured?: boolean;
  /** A part of a web page that the app shows, or of an iPhone's alert, by which a page may ask. */
  inPage?: boolean;
  /** In the device's own pixels. */
  rect?: Rectangle;
  coordinates?: Rectangle;
}

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface ScreenSize {
  width: number;
  height: number;
}

export interface MobileScreenshot {
  base64: string;
  /** Some devices deliver JPEG. */
  mimeType: string;
}

export interface MobileMcpToolResult {
  content: ({ type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string })[];
  /** The device refused, or the call failed. */
  isError?: boolean;
}

/** All null before the session has a device. */
export interface ActiveDevice {
  /** Serial number on Android, UDID on iOS. */
  deviceId: string | null;
  /** Android virtual devices only. */
  avdName: string | null;
  platform: 'android' | 'ios' | null;
  /** Under test: the project's, or else the one that the agent has opened. */
  app?: string;
}

/** Which device to prepare, what to do with the app on it, and which of the project's secrets its screens may show. */
export interface MobileSessionConfig
  extends Pick<SessionConfig, 'loginCredentialIdentities' | 'spelledOutCredentials'> {
  projectId?: string;
  deviceType: 'android' | 'ios';
  /** Android: "avd", else a connected device. iOS: "device" for a real one, else a simulator. */
  deviceMode?: string;
  deviceId?: string;
  deviceUdid?: string;
  simulatorUdid?: string;
  avdName?: string;
  /** Android package name or iOS bundle id. */
  appIdentifier?: string;
  /** iOS app bundle or IPA. */
  appPath?: string;
  apkPath?: string;
  /** Start with the app's data gone. */
  shouldReinstallApp?: boolean;
  /** On the app's first screen, with its data, and not where somebody has left it. */
  beginsAnew?: boolean;
  /** The app stays as the session has left it, unless its file holds another build by now. */
  isAsLeft?: boolean;
  appLoadWaitSeconds?: number;
}

export interface MobileSessionInitResult {
  screenSize: ScreenSize;
  screenshot: MobileScreenshot;
  /** What went wrong without ending the set-up; the agent is told. */
  initWarnings: string[];
  /** False when the app was in front already and was left as it was. */
  appLaunched: boolean;
}

/**
 * Apps on an Android device. Every operation throws when the device refuses. Agents here need `clearAppData` alone: for the rest
 * they ask the device server.
 */
export interface IDeviceManagementService {
  clearAppData(deviceId: string, packageName: string, signal?: AbortSignal): Promise<void>;
  /** Replaces an installed version. */
  installApp(deviceId: string, apkPath: string): Promise<void>;
  /** An app that is not installed is no error. */
  uninstallApp(deviceId: string, packageName: string): Promise<void>;
  launchApp(deviceId: string, packageName: string): Promise<void>;
  stopApp(deviceId: string, packageName: string): Promise<void>;
  /** Packages that the user installed. */
  listInstalledApps(deviceId: string): Promise<string[]>;
}
