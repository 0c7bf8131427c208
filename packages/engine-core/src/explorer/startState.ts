// The app as a turn finds it, in the words that the agent reads first.
import type { ChatSession, MobileConfig, ProjectMemoryItem } from '@zorvanta/shared-types';
import { unlessAborted } from '../abort.ts';
import { resolveInitialBrowserState } from '../actions/initialBrowserState.ts';
import { hideSecrets } from '../actions/writtenSecrets.ts';
import type {
  ActiveDevice,
  IMobileMcpService,
  MobileSessionConfig,
  MobileSessionInitResult,
} from '../contracts/mobileService.ts';
import type { ExplorerRuntime } from './explorerRuntime.ts';
import { redactPII } from './text.ts';

/**
 * Both readers below return this. The text is a list of lines joined by line breaks, with the
 * user's request first and the facts about page or device after it.
 */
export interface StartState {
  contextText: string;
  /** Base64; absent when none could be taken. */
  screenshot?: string;
}

// ---- A web page

export async function readWebStartState(
  runtime: ExplorerRuntime,
  { config, projectId }: ChatSession,
  text: string,
  isFirstMessage: boolean,
  { memoryItems, withSnapshot }: { memoryItems: ProjectMemoryItem[]; withSnapshot: boolean },
): Promise<StartState> {
  const { sessionId, baseDeps, runAbortSignal } = runtime;
  const { computerUseService } = baseDeps;
  // Checked before any other work, so a session without a browser fails here with no screen state
  // changed.
  if (!computerUseService) throw new Error('No browser is available for this session.');
  const { env, contextText } = await unlessAborted(runAbortSignal, () =>
    resolveInitialBrowserState({
      computerUseService,
      sessionId,
      config,
      projectId,
      sourceText: text,
      memoryItems,
      isFirstMessage,
      sourceLabel: 'message',
      logPrefix: 'ExplorerRuntime',
    }),
  );
  // The screen state takes the address as it came, while the turn's start page keeps what
  // hideSecrets makes of it. Both get the outline, even when withSnapshot is false and the agent's
  // text leaves it out.
  runtime.updateObservationScreenState(env.url, env.aiSnapshot);
  runtime.turn.startPage = { url: hideSecrets(env.url, []), pageSnapshot: env.aiSnapshot };

  // The limit of 1 keeps just what stands before the first line that begins with "Page snapshot:",
  // or the whole text if there is no such line. The outline is added again below, from env, if it
  // is wanted.
  const [facts = ''] = contextText.split(/^Page snapshot:/m, 1);
  const lines = [
    ...requestLines(text),
    facts.trimEnd(),
    `Layout: ${config.layoutPreset ?? 'custom'} (${config.screenWidth}x${config.screenHeight})`,
  ];
  // An empty outline gets no heading, and changes of the page are told only together with an
  // outline.
  if (withSnapshot && env.aiSnapshot) {
    lines.push('Page snapshot:', env.aiSnapshot);
    if (env.domChanges) lines.push('', env.domChanges);
  }
  return { contextText: lines.join('\n'), screenshot: env.screenshot };
}

/**
 * The empty last entry becomes a blank line between the request and the facts once the lines are
 * joined.
 */
const requestLines = (text: string): string[] => ['User request:', redactPII(text), ''];

// ---- A phone

export async function readMobileStartState(
  runtime: ExplorerRuntime,
  { config }: ChatSession,
  text: string,
  isFirstMessage: boolean,
): Promise<StartState> {
  const { sessionId, baseDeps, runAbortSignal } = runtime;
  const { mobileMcpService: phones } = baseDeps;
  if (!phones) throw new Error('No mobile device service is available for this session.');
  const { mobileConfig = {} } = config;
  const init = await unlessAborted(runAbortSignal, () =>
    prepareDevice(runtime, phones, mobileConfig, isFirstMessage),
  );
  // A fresh start may bring its own picture. A device kept from an earlier turn has no init, so
  // its screen is always taken here.
  const screenshot = init?.screenshot ?? (await phones.takeScreenshot(sessionId));
  const contextText = [
    ...requestLines(text),
    `Platform: mobile (${isIos(mobileConfig) ? 'iOS' : 'Android'})`,
    `Device: ${deviceLabel(mobileConfig)}`,
    ...appLines(mobileConfig, init),
  ].join('\n');
  // A phone has no address that would tell one screen from another.
  runtime.updateObservationScreenState(undefined, contextText);
  return { contextText, screenshot: screenshot.base64 };
}

/** Nothing when the session's device is ready from an earlier turn, with the app as the agent left it. */
async function prepareDevice(
  runtime: ExplorerRuntime,
  phones: IMobileMcpService,
  config: MobileConfig,
  isFirstMessage: boolean,
): Promise<MobileSessionInitResult | undefined> {
  const { sessionId } = runtime;
  // A first message skips this check and initializes even a device that is ready.
  if (!isFirstMessage) {
    const activeDevice = await phones.getActiveDevice(sessionId);
    if (isConfiguredDevice(activeDevice, config)) return undefined;
    runtime.log('info', 'ExplorerRuntime', 'Mobile device mismatch, re-initializing', {
      activeDevice,
      expectedDevice: deviceLabel(config),
    });
  }
  // A reinstall needs a first message, where it is the default. A device replaced in a later turn
  // is initialized without one. A wait of 0 seconds stays 0, because only a missing value becomes
  // 5.
  const init = await phones.initializeSession(sessionId, {
    ...deviceOf(config),
    shouldReinstallApp: isFirstMessage && (config.shouldReinstallApp ?? true),
    appLoadWaitSeconds: config.appLoadWaitSeconds ?? 5,
  });
  runtime.mobileActionExecutor?.setScreenSize(init.screenSize);
  return init;
}

function deviceOf(config: MobileConfig): MobileSessionConfig {
  const { deviceMode, avdName, deviceId, simulatorUdid, deviceUdid, apkPath, appPath, appIdentifier } =
    config;
  return {
    deviceType: isIos(config) ? 'ios' : 'android',
    deviceMode,
    avdName,
    deviceId,
    simulatorUdid,
    deviceUdid,
    apkPath,
    appPath,
    appIdentifier,
  };
}

// Projects of older versions write the platform's name with a capital letter.
export const isIos = (config: MobileConfig | undefined): boolean => config?.platform?.toLowerCase() === 'ios';

/** Each kind of device goes by a name of its own. Without one, the device that the service chose is right. */
function isConfiguredDevice(active: ActiveDevice, config: MobileConfig): boolean {
  // With no device active there is nothing to keep, even if the settings name none.
  if (!active.deviceId) return false;
  const expected = configuredDevice(config);
  // In "avd" mode the names are compared, not the ids: a configured "Pixel" matches an active
  // avdName "Pixel" whatever its deviceId is.
  return !expected || expected === (config.deviceMode === 'avd' ? active.avdName : active.deviceId);
}

function configuredDevice(config: MobileConfig): string | undefined {
  if (isIos(config)) {
    // Any mode but "device", a missing one too, counts as a simulator. The general deviceId steps
    // in only where the specific one is null or undefined.
    return (config.deviceMode === 'device' ? config.deviceUdid : config.simulatorUdid) ?? config.deviceId;
  }
  return config.deviceMode === 'avd' ? config.avdName : config.deviceId;
}

/**
 * A simulator's name is for reading only. isConfiguredDevice goes by configuredDevice, which
 * doesn't know it.
 */
const deviceLabel = (config: MobileConfig): string =>
  (isIos(config) && config.deviceMode !== 'device' && config.simulatorName) ||
  configuredDevice(config) ||
  'unknown';

function appLines({ appIdentifier }: MobileConfig, init: MobileSessionInitResult | undefined): string[] {
  const lines: string[] = [];
  // The note on the launch hangs on the app's identifier and on an init in this turn, so a kept
  // device shows the identifier alone.
  if (appIdentifier) lines.push(`App under test: ${appIdentifier}${init ? launchNote(init) : ''}`);
  if (init && init.initWarnings.length > 0) lines.push('', 'INIT WARNINGS:', ...init.initWarnings);
  return lines;
}

const launchNote = ({ appLaunched }: MobileSessionInitResult): string =>
  appLaunched ? ' (freshly launched)' : ' (already open and visible on screen — start testing immediately)';
