// The app as a turn finds it, in the words that the agent reads first.
import {
  type ChatSession,
  isReinstalled,
  type MobileConfig,
  type ProjectMemoryItem,
} from '@zorvanta/shared-types';
import {
  type InitialBrowserStateOptions,
  resolveInitialBrowserState,
} from '../actions/initialBrowserState.ts';
import { withoutNamedSecrets } from '../actions/namedSecrets.ts';
import type { ScreenCheckpoints } from '../actions/screenCheckpoints.ts';
import type { EnvState } from '../contracts/browserService.ts';
import type { IMobileActionExecutor, ToolSetRequest } from '../contracts/loop.ts';
import type {
  IMobileMcpService,
  MobileSessionConfig,
  MobileSessionInitResult,
} from '../contracts/mobileService.ts';
import type { BaseDeps } from '../contracts/runtime.ts';
import { unlessAborted } from '../ground/abort.ts';
import { deviceLabel, deviceOf, isConfiguredDevice, isIos } from './configuredPhone.ts';
import { type PhoneUser, takePhone, tellDuring } from './phoneLine.ts';
import type { RuntimeLog } from './runtimeLog.ts';

/**
 * `contextText` is for the agent to read; `page` holds the address and outline separately, also
 * where the text leaves the outline out.
 */
export interface StartState {
  contextText: string;
  /** Base64; absent when none could be taken. */
  screenshot?: string;
  page?: ShownPage;
}

export interface ShownPage extends Pick<EnvState, 'goesOn'> {
  /** Empty on a phone. */
  url: string;
  /** Outline of its content. */
  pageSnapshot?: string;
  /** For this agent. Otherwise it may have been left open, and be older than the last change of the app. */
  isLoaded?: true;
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
  readonly baseDeps: Pick<BaseDeps, 'computerUseService' | 'authorship'>;
  readonly screenCheckpoints: Pick<ScreenCheckpoints, 'updateObservationScreenState'>;
}

/**
 * Gathers the page's state, notes its address for the screen checkpoints and writes the agent's
 * first text: opening, facts, layout and, if asked for, the snapshot. Throws when there is no
 * browser service.
 */
export async function readWebStartState(
  runtime: WebStartHost,
  { id: sessionId, config, projectId }: ChatSession,
  { opening, ...request }: StartRequest,
  { memoryItems, withSnapshot }: { memoryItems: ProjectMemoryItem[]; withSnapshot: boolean },
): Promise<StartState> {
  const { baseDeps, runAbortSignal } = runtime;
  const { computerUseService, authorship } = baseDeps;
  const texts = memoryItems.map(({ text }) => text);
  // In a shared project, only the texts that `writtenAmong` returns go on to the browser's start.
  // Without an authorship service, or in a project that is not shared, all of them do.
  const own = (await authorship?.isShared(projectId))
    ? await authorship!.writtenAmong(projectId, texts)
    : texts;
  if (!computerUseService) throw new Error('No browser is available for this session.');
  const { env, contextText, isLoaded } = await unlessAborted(runAbortSignal, () =>
    resolveInitialBrowserState({
      computerUseService,
      sessionId,
      config,
      projectId,
      signal: runAbortSignal,
      memoryItems: memoryItems.filter(({ text }) => own.includes(text)),
      logPrefix: runtime.runtimeName,
      ...request,
    }),
  );
  // Gets the address as the browser reports it; the one in the returned page has passed through
  // `withoutNamedSecrets`.
  runtime.screenCheckpoints.updateObservationScreenState(env.url);

  // Keeps what stands before the first line that begins with 'Page snapshot:'. The snapshot is
  // added again below only if wanted, so without this cut it would appear twice, or where the
  // caller has asked for none. With the `m` flag, `^` matches at each line start.
  const [facts = ''] = contextText.split(/^Page snapshot:/m, 1);
  const lines = [
    opening,
    facts.trimEnd(),
    `Layout: ${config.layoutPreset ?? 'custom'} (${config.screenWidth}x${config.screenHeight})`,
  ];
  // Changes of the page are told only along with a snapshot, never alone.
  if (withSnapshot && env.aiSnapshot) {
    lines.push('Page snapshot:', env.aiSnapshot);
    if (env.domChanges) lines.push('', env.domChanges);
  }
  const url = withoutNamedSecrets(env.url);
  const page = { url, pageSnapshot: env.aiSnapshot, ...(isLoaded && { isLoaded }) };
  return { contextText: lines.join('\n'), screenshot: env.screenshot, page };
}

// ---- A phone

export interface MobileStartHost extends StartHost, PhoneUser {
  readonly mobileActionExecutor: Pick<IMobileActionExecutor, 'look'> | null;
}

interface PhoneRequest
  extends Pick<StartRequest, 'opening' | 'isFirstMessage'>,
    Pick<MobileSessionConfig, 'beginsAnew'> {
  task: string;
}

/**
 * The order matters: take the phone, prepare the device, look at the screen, then write the text.
 * A look before the preparation would show the app as it was before a reinstall or launch.
 */
export async function readMobileStartState(
  runtime: MobileStartHost,
  session: ChatSession,
  { task, ...request }: PhoneRequest,
): Promise<StartState> {
  const { baseDeps, runAbortSignal: signal, mobileActionExecutor: hands } = runtime;
  const { mobileMcpService: phones } = baseDeps;
  // Checked before `takePhone`, so that no phone is taken for a turn that cannot use it.
  if (!phones || !hands) throw new Error('No mobile device service is available for this session.');
  // False when another task has used the phone since; `prepareDevice` then does not rely on the
  // device being ready.
  const isAsLeft = await takePhone(runtime, session, task);
  const { mobileConfig = {} } = session.config;
  // Undefined when the app is as the agent left it; the text then has neither a launch note nor
  // warnings.
  const init = await unlessAborted(signal, () =>
    prepareDevice(runtime, session, phones, { ...request, isAsLeft }),
  );
  // Also its text: the first tap is known by what is there.
  const { screenshot, aiSnapshot, goesOn } = await hands.look(session, signal);
  const contextText = [
    request.opening,
    `Platform: mobile (${isIos(mobileConfig) ? 'iOS' : 'Android'})`,
    `Device: ${deviceLabel(mobileConfig)}`,
    ...appLines(mobileConfig, init, request.beginsAnew),
  ].join('\n');
  // A phone has no address that would tell one screen from another.
  return { contextText, screenshot, page: { url: '', pageSnapshot: aiSnapshot, goesOn } };
}

/** Nothing when the session's device is ready from an earlier turn, with the app as the agent left it. */
async function prepareDevice(
  runtime: MobileStartHost,
  { id: sessionId, projectId, config: sessionConfig }: ChatSession,
  phones: IMobileMcpService,
  { isFirstMessage, beginsAnew, isAsLeft }: Omit<PhoneRequest, 'opening' | 'task'> & { isAsLeft: boolean },
): Promise<MobileSessionInitResult | undefined> {
  const { mobileConfig: config = {}, loginCredentialIdentities, spelledOutCredentials } = sessionConfig;
  // A first message does not ask for the active device, so it never counts as ready and is
  // prepared in any case.
  const activeDevice = isFirstMessage ? undefined : await phones.getActiveDevice(sessionId);
  // Needs all three: a device from an earlier turn, nobody else on it since, and the one that is
  // configured now.
  const isReady = activeDevice !== undefined && isAsLeft && isConfiguredDevice(activeDevice, config);
  // Who was asked for help by an agent may have built the app anew.
  if (isReady && (isIos(config) || !config.apkPath)) return undefined;
  // Also reached when the device is the right one but others have used it, not just when it is a
  // different one.
  if (activeDevice && !isReady) {
    runtime.log('info', runtime.runtimeName, 'Mobile device mismatch, re-initializing', {
      activeDevice,
      expectedDevice: deviceLabel(config),
    });
  }
  // Reinstalling is confined to the first message, as it would wipe what the agent has done in
  // earlier turns. `isAsLeft` is set only for a ready device, which gets here just to find out
  // whether the build is new.
  const start: MobileSessionConfig = {
    ...deviceOf(config),
    ...{ projectId, loginCredentialIdentities, spelledOutCredentials },
    shouldReinstallApp: isFirstMessage && isReinstalled(config),
    ...(beginsAnew && { beginsAnew }),
    ...(isReady && { isAsLeft: true }),
    appLoadWaitSeconds: config.appLoadWaitSeconds ?? 5,
  };
  const patience =
    config.deviceMode === 'avd' ? ': an emulator that does not run yet takes a minute or two to start' : '';
  const intent = `Getting "${deviceLabel(config)}" ready${patience}`;
  // The user is told the intent while this runs, as it can take long.
  const init = await tellDuring(runtime, sessionId, intent, () =>
    phones.initializeSession(sessionId, start, runtime.runAbortSignal),
  );
  // Nothing was launched on a device that was ready, so the turn goes on as if it had not been
  // prepared.
  if (isReady && !init.appLaunched) return undefined;
  // A first message has no earlier state that others could have changed, so the warning is left
  // out there.
  const isAsExpected = isAsLeft || isFirstMessage;
  return isAsExpected ? init : { ...init, initWarnings: [USED_BY_OTHERS, ...init.initWarnings] };
}

const USED_BY_OTHERS =
  'Another task has used this phone since, so the app may not be where you left it, and may have lost what it knew.';

/** On what the agent works, and whether it sees pictures of it. */
export function surfaceOf({ config }: Pick<ChatSession, 'config'>): ToolSetRequest {
  // The phone's system is worked out in any case but handed on only for a mobile session. Likewise
  // `snapshotOnly` holds only for web pages, so a phone's agent gets pictures even if the config
  // sets it.
  const isMobile = config.platform === 'mobile';
  const phone = isIos(config.mobileConfig) ? 'ios' : 'android';
  return {
    isMobile,
    devicePlatform: isMobile ? phone : undefined,
    snapshotOnly: !isMobile && config.snapshotOnly === true,
  };
}

function appLines(
  config: MobileConfig,
  init: MobileSessionInitResult | undefined,
  beginsAnew?: boolean,
): string[] {
  const { appIdentifier } = config;
  const lines: string[] = [];
  // Without `init` there is no note at all, as 'already open' is also a statement about a
  // preparation that took place.
  if (appIdentifier) lines.push(`App under test: ${appIdentifier}${init ? launchNote(init) : ''}`);
  else lines.push(UNNAMED_APP, beginsAnew ? LEFT_OPEN : SAY_WHICH);
  // Independent of the branch above: an app without an identifier counts as one that keeps its
  // data, so it gets this note as well.
  if (isDataKept(config)) lines.push(KEEPS_DATA);
  // `USED_BY_OTHERS` arrives here too, as the first of the warnings.
  if (init && init.initWarnings.length > 0) lines.push('', 'INIT WARNINGS:', ...init.initWarnings);
  return lines;
}

/** Nobody has opened it for the agent, who would take the phone's home screen for an app that lacks everything. */
const UNNAMED_APP =
  'App under test: the project names none. It is the one that your task speaks of, or else the one that is open now. If the phone shows its home screen, open it from there first. If nothing tells which app it is, nothing has failed: ask for it with `exploration_blocked`.';

/** Somebody opens another app between two runs, which would fail for all that it lacks. */
const LEFT_OPEN =
  'An app that is open already may be another one than the plan is for. If it has nothing of what the plan speaks of, no step has failed: open the right one, or ask for it with `exploration_blocked`. The right one stands where somebody has left it, and the plan begins on its first screen: start it anew with `mobile_restart_app` before the first step.';

/**
 * For a session that does not begin with a saved plan; `LEFT_OPEN` takes its place where one does.
 */
const SAY_WHICH =
  'A plan that you write begins with a "setup" step that opens this app by its name, as another one may be open then.';

/** Whether earlier tests have left something in the app. One that the project does not name is never emptied. */
export const isDataKept = (config: MobileConfig): boolean => !config.appIdentifier || !isReinstalled(config);

const KEEPS_DATA = `The app keeps what it has stored from test to test. It may be signed in already, hold earlier entries, lack what an earlier test has deleted, and no longer ask for permissions or show a tour. None of that is a fault of it:
- Undo first what is already as you are to make it, such as a sign-in, a switch or a favourite, restart the app to see that this was kept, and then do it. Leave out the answer to what it does not ask. If it lacks what a plan needs, say so with \`exploration_blocked\`.
- Look what is there before you add anything: only what you add counts. An exact count or total that a plan expects is met when the earlier entries make up the whole difference: say so in the note.
- In a plan that you write, what it creates has "{{unique}}" in its name, it deletes nothing else, and no check counts what is there in all.`;

const launchNote = ({ appLaunched }: MobileSessionInitResult): string =>
  appLaunched ? ' (freshly launched)' : ' (already open and visible on screen — start testing immediately)';
