// The app as a turn finds it, in the words that the agent reads first.
import type { ChatSession, MobileConfig, ProjectMemoryItem } from '@zorvanta/shared-types';
import {
  type InitialBrowserStateOptions,
  resolveInitialBrowserState,
} from '../actions/initialBrowserState.ts';
import { withoutNamedSecrets } from '../actions/namedSecrets.ts';
import type { ScreenCheckpoints } from '../actions/screenCheckpoints.ts';
import type { ToolSetRequest } from '../contracts/loop.ts';
import type {
  ActiveDevice,
  IMobileMcpService,
  MobileSessionConfig,
  MobileSessionInitResult,
} from '../contracts/mobileService.ts';
import type { BaseDeps } from '../contracts/runtime.ts';
import { unlessAborted } from '../ground/abort.ts';
import type { RuntimeLog } from './runtimeLog.ts';

export interface StartState {
  contextText: string;
  /** Base64; absent when none could be taken. */
  screenshot?: string;
  /** Absent on a phone. */
  page?: ShownPage;
}

export interface ShownPage {
  url: string;
  /** Outline of its content. */
  pageSnapshot?: string;
}

export interface StartRequest
  extends Pick<InitialBrowserStateOptions, 'sourceText' | 'sourceLabel' | 'isFirstMessage'> {
  /** What the agent reads before the state of the app. */
  opening: string;
}

interface StartHost extends RuntimeLog {
  readonly runAbortSignal: AbortSignal | undefined;
}

// ---- A web page

export interface WebStartHost extends StartHost {
  readonly baseDeps: Pick<BaseDeps, 'computerUseService'>;
  readonly screenCheckpoints: Pick<ScreenCheckpoints, 'updateObservationScreenState'>;
}

export async function readWebStartState(
  runtime: WebStartHost,
  { id: sessionId, config, projectId }: ChatSession,
  { opening, ...request }: StartRequest,
  { memoryItems, withSnapshot }: { memoryItems: ProjectMemoryItem[]; withSnapshot: boolean },
): Promise<StartState> {
  const { baseDeps, runAbortSignal } = runtime;
  const { computerUseService } = baseDeps;
  if (!computerUseService) throw new Error('No browser is available for this session.');
  const { env, contextText } = await unlessAborted(runAbortSignal, () =>
    resolveInitialBrowserState({
      computerUseService,
      sessionId,
      config,
      projectId,
      signal: runAbortSignal,
      memoryItems,
      logPrefix: runtime.runtimeName,
      ...request,
    }),
  );
  runtime.screenCheckpoints.updateObservationScreenState(env.url);

  const [facts = ''] = contextText.split(/^Page snapshot:/m, 1);
  const lines = [
    opening,
    facts.trimEnd(),
    `Layout: ${config.layoutPreset ?? 'custom'} (${config.screenWidth}x${config.screenHeight})`,
  ];
  if (withSnapshot && env.aiSnapshot) {
    lines.push('Page snapshot:', env.aiSnapshot);
    if (env.domChanges) lines.push('', env.domChanges);
  }
  const page = { url: withoutNamedSecrets(env.url), pageSnapshot: env.aiSnapshot };
  return { contextText: lines.join('\n'), screenshot: env.screenshot, page };
}

// ---- A phone

export interface MobileStartHost extends StartHost {
  readonly baseDeps: Pick<BaseDeps, 'mobileMcpService'>;
}

export async function readMobileStartState(
  runtime: MobileStartHost,
  { id: sessionId, config }: ChatSession,
  { opening, isFirstMessage }: Pick<StartRequest, 'opening' | 'isFirstMessage'>,
): Promise<StartState> {
  const { baseDeps, runAbortSignal } = runtime;
  const { mobileMcpService: phones } = baseDeps;
  if (!phones) throw new Error('No mobile device service is available for this session.');
  const { mobileConfig = {} } = config;
  const init = await unlessAborted(runAbortSignal, () =>
    prepareDevice(runtime, sessionId, phones, mobileConfig, isFirstMessage),
  );
  const screenshot = init?.screenshot ?? (await phones.takeScreenshot(sessionId, runAbortSignal));
  const contextText = [
    opening,
    `Platform: mobile (${isIos(mobileConfig) ? 'iOS' : 'Android'})`,
    `Device: ${deviceLabel(mobileConfig)}`,
    ...appLines(mobileConfig, init),
  ].join('\n');
  // A phone has no address that would tell one screen from another.
  return { contextText, screenshot: screenshot.base64 };
}

/** Nothing when the session's device is ready from an earlier turn, with the app as the agent left it. */
async function prepareDevice(
  runtime: MobileStartHost,
  sessionId: string,
  phones: IMobileMcpService,
  config: MobileConfig,
  isFirstMessage: boolean,
): Promise<MobileSessionInitResult | undefined> {
  if (!isFirstMessage) {
    const activeDevice = await phones.getActiveDevice(sessionId);
    if (isConfiguredDevice(activeDevice, config)) return undefined;
    runtime.log('info', runtime.runtimeName, 'Mobile device mismatch, re-initializing', {
      activeDevice,
      expectedDevice: deviceLabel(config),
    });
  }
  const start: MobileSessionConfig = {
    ...deviceOf(config),
    shouldReinstallApp: isFirstMessage && (config.shouldReinstallApp ?? true),
    appLoadWaitSeconds: config.appLoadWaitSeconds ?? 5,
  };
  return phones.initializeSession(sessionId, start, runtime.runAbortSignal);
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
const isIos = (config: MobileConfig | undefined): boolean => config?.platform?.toLowerCase() === 'ios';

/** On what the agent works, and whether it sees pictures of it. */
export function surfaceOf({ config }: Pick<ChatSession, 'config'>): ToolSetRequest {
  const isMobile = config.platform === 'mobile';
  const phone = isIos(config.mobileConfig) ? 'ios' : 'android';
  return {
    isMobile,
    devicePlatform: isMobile ? phone : undefined,
    snapshotOnly: !isMobile && config.snapshotOnly === true,
  };
}

/** Each kind of device goes by a name of its own. Without one, the device that the service chose is right. */
function isConfiguredDevice(active: ActiveDevice, config: MobileConfig): boolean {
  if (!active.deviceId) return false;
  const expected = configuredDevice(config);
  return !expected || expected === (config.deviceMode === 'avd' ? active.avdName : active.deviceId);
}

function configuredDevice(config: MobileConfig): string | undefined {
  if (isIos(config)) {
    return (config.deviceMode === 'device' ? config.deviceUdid : config.simulatorUdid) ?? config.deviceId;
  }
  return config.deviceMode === 'avd' ? config.avdName : config.deviceId;
}

const deviceLabel = (config: MobileConfig): string =>
  (isIos(config) && config.deviceMode !== 'device' && config.simulatorName) ||
  configuredDevice(config) ||
  'unknown';

function appLines({ appIdentifier }: MobileConfig, init: MobileSessionInitResult | undefined): string[] {
  const lines: string[] = [];
  if (appIdentifier) lines.push(`App under test: ${appIdentifier}${init ? launchNote(init) : ''}`);
  if (init && init.initWarnings.length > 0) lines.push('', 'INIT WARNINGS:', ...init.initWarnings);
  return lines;
}

const launchNote = ({ appLaunched }: MobileSessionInitResult): string =>
  appLaunched ? ' (freshly launched)' : ' (already open and visible on screen — start testing immediately)';
