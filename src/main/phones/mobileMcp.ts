import type {
  ActiveDevice,
  MobileMcpToolResult,
  MobileScreenshot,
  MobileSessionConfig,
  ScreenElement,
  ScreenSize,
} from '@zorvanta/engine-core';
import { type Adb, lostStateIn, PhoneUnreachableError } from './adb.ts';
import { emptyFocusedField, hasKeyboard, hideKeyboard } from './androidKeys.ts';
import { readAndroidScreen } from './androidScreen.ts';
import { elementsTold, says, textIn } from './answers.ts';
import { requireAppName, requireFileOf, validateAppFile } from './apps.ts';
import type { DeviceManagerService } from './deviceManager.ts';
import type { Emulators } from './emulators.ts';
import type { IosDeviceService } from './iosDevice.ts';
import { elementsOnIphone, type IphoneView } from './iphoneScreen.ts';
import { Keyboard, type KeyboardOptions } from './keyboard.ts';
import { type MobileServer, ServerLostError } from './mobileServer.ts';
import type { SessionPhone } from './sessionPhone.ts';
import { isAnApp } from './trail.ts';
import { Trails } from './trails.ts';

type Args = Record<string, unknown>;

/** How the device server says that a phone is out of reach. */
const SERVERS_WORDS: readonly [words: RegExp, state: string][] = [
  [/^Device ".*" not found/, 'not found'],
  [/^Error: spawnSync .* ETIMEDOUT/, 'silent'],
];

const NO_PICTURE =
  'The phone gives no picture of its screen. It may be dark, or show an app that forbids pictures, as those of banks do.';

/**
 * Tools that change nothing on the phone, and can be repeated. Not "mobile_follow_app": it comes before an action, which would
 * hit something else on a phone that was lost and shows its home screen now.
 */
const READING = /^mobile_(?:take|get|list)_/;

/** Tools that act at a point of the screen. */
const AIMED = /^mobile_(?:click|long_press|swipe)_/;

/** Tools that act on whatever the phone shows. */
const TOUCHING = /^mobile_(?:click|long_press|swipe|type|press)_/;

export interface MobileMcpOptions {
  server: MobileServer;
  adb: Adb;
  devices: Pick<
    DeviceManagerService,
    | 'installApk'
    | 'removeApp'
    | 'listInstalledApps'
    | 'findProcess'
    | 'wasEnded'
    | 'settings'
    | 'readFront'
    | 'offersToDelete'
    | 'readWindows'
    | 'waitForDevice'
    | 'unlock'
  >;
  emulators: Pick<Emulators, 'ensureEmulatorRunning'>;
  iphones: Pick<IosDeviceService, 'directCallsTo' | 'isDriven' | 'askDriver'>;
  secrets: KeyboardOptions['secrets'];
}

/** Phones as agents use them: each session has one, and keeps it when the phone or the device server is lost meanwhile. */
export class MobileMcpService {
  readonly #options: MobileMcpOptions;
  readonly #phones = new Map<string, SessionPhone>();
  readonly #trails: Trails;
  /** Ends what is under way; otherwise a call that waits for its turn would start the server again. */
  #leaving = new AbortController();
  readonly #keyboard: Keyboard;

  constructor(options: MobileMcpOptions) {
    this.#options = options;
    this.#trails = new Trails(options);
    this.#keyboard = new Keyboard({
      ...options,
      ask: (...call) => this.#ask(...call),
      findAppInFront: (...call) => this.#appInFront(...call),
      readIphone: (...call) => this.#readScreen(...call),
    });
  }

  connect(): Promise<void> {
    return this.#options.server.connect();
  }

  /** Forgets the phones of all sessions. */
  async disconnect(): Promise<void> {
    this.#phones.clear();
    this.#leaving.abort();
    this.#leaving = new AbortController();
    await this.#options.server.disconnect();
  }

  setDevice(sessionId: string, deviceId: string, avdName?: string, platform?: 'android' | 'ios'): void {
    this.#phones.set(sessionId, { deviceId, avdName: avdName ?? null, platform: platform ?? null });
    const virtual = avdName ? ` (AVD: ${avdName})` : '';
    console.log(`[MobileMcpService] Session ${sessionId} device set to: ${deviceId}${virtual}`);
  }

  /** Before a session's first action. */
  enter(sessionId: string, config: MobileSessionConfig, isNew: boolean): void {
    const phone = this.#phoneOf(sessionId);
    phone.config = config;
    if (!config.appIdentifier) return;
    phone.trail = this.#trails.of(phone, config.appIdentifier);
    if (isNew) phone.trail.begin();
  }

  /** Until the session's next call the phone belongs to the person who has it in hand. */
  async release(sessionId: string): Promise<void> {
    const { deviceId, platform } = this.#phones.get(sessionId) ?? {};
    if (deviceId && platform === 'android') await this.#options.devices.settings.putBack(deviceId);
  }

  getActiveDevice(sessionId: string): ActiveDevice {
    const { deviceId = null, avdName = null, platform = null, trail } = this.#phones.get(sessionId) ?? {};
    return { deviceId, avdName, platform, app: trail?.app };
  }

  async callTool(
    sessionId: string,
    name: string,
    args: Args,
    stop?: AbortSignal,
  ): Promise<MobileMcpToolResult> {
    const phone = this.#phoneOf(sessionId);
    const signal = AbortSignal.any([this.#leaving.signal, ...(stop ? [stop] : [])]);
    for (const key of ['packageName', 'bundle_id']) if (key in args) requireAppName(args[key]);
    const isRepeatable = READING.test(name);
    const answer = await this.#withRecovery(sessionId, phone, isRepeatable, signal, () =>
      this.#carryOut(phone, name, args, signal),
    );
    const text = textIn(answer);
    const picture = /^Screenshot is (\d+)x(\d+)/.exec(text);
    if (picture) phone.isWide = Number(picture[1]) > Number(picture[2]);
    return this.#keyboard.withoutSecrets(answer, phone);
  }

  async takeScreenshot(sessionId: string, signal?: AbortSignal): Promise<MobileScreenshot> {
    const capture = async () => {
      const answer = await this.callTool(sessionId, 'mobile_take_screenshot', {}, signal);
      return { answer, picture: answer.content.find(item => item.type === 'image') };
    };
    const first = await capture();
    // A busy phone fails at one now and then, and the agent would see nothing of what it has just done.
    const { answer, picture } = first.picture ? first : await capture();
    if (!picture) throw new Error(`${NO_PICTURE} (${textIn(answer) || 'empty'})`);
    return { base64: picture.data, mimeType: picture.mimeType ?? 'image/png' };
  }

  /** As the phone lay in the last picture: what agents aim at is there. */
  async getScreenSize(sessionId: string, signal?: AbortSignal): Promise<ScreenSize> {
    const phone = this.#phoneOf(sessionId);
    phone.size ??= readSize(textIn(await this.callTool(sessionId, 'mobile_get_screen_size', {}, signal)));
    const { width, height } = phone.size;
    const isTurned = phone.isWide !== undefined && phone.isWide !== width > height;
    return isTurned ? { width: height, height: width } : { width, height };
  }

  /** Does nothing on iOS. Never fails: the typing that follows tells whether the phone is there. */
  async clearFocusedInput(sessionId: string, signal?: AbortSignal): Promise<void> {
    const phone = this.#phones.get(sessionId);
    if (phone?.platform !== 'android') return;
    try {
      await emptyFocusedField(this.#options.adb, phone.deviceId, signal);
    } catch (error) {
      console.warn('[MobileMcpService] clearFocusedInput failed (Android):', (error as Error).message);
    }
  }

  #phoneOf(sessionId: string): SessionPhone {
    const phone = this.#phones.get(sessionId);
    if (phone) return phone;
    throw new Error(
      this.#options.server.isConnected
        ? `MobileMcpService: no device set for session ${sessionId}. Call setDevice() first.`
        : 'No device session found. Cannot auto-recover. Start the device manually and retry.',
    );
  }

  // ---- One call

  async #carryOut(
    phone: SessionPhone,
    name: string,
    args: Args,
    signal?: AbortSignal,
  ): Promise<MobileMcpToolResult> {
    const { devices } = this.#options;
    const { deviceId, platform } = phone;
    if (platform === 'android') await devices.settings.change(deviceId);
    if (TOUCHING.test(name)) await this.#demandSeenApp(phone, signal);
    if (TOUCHING.test(name) && args.button !== 'BACK') await this.#keepApps(phone, signal);
    if (AIMED.test(name)) demandSameWay(phone);
    await this.#trails.follow(phone, name, args, signal);
    // What it leads to is meant.
    if (name === 'mobile_launch_app' || name === 'mobile_open_url') phone.seenApp = undefined;
    if (name === 'mobile_list_elements_on_screen') {
      const { isGlimpse, isBeforeTap, ...question } = args;
      if (isBeforeTap && platform === 'android') await this.#clearWay(phone, name, signal);
      // Nobody aims at what only the runtime has seen.
      const sight = isGlimpse ? { ...phone } : phone;
      sight.seenApp = await this.#appInFront(phone, signal);
      sight.sawWide = phone.liesWide;
      // Where the project names no app, the one that is open is tested until the agent opens another.
      const { seenApp } = sight;
      if (seenApp && isAnApp(seenApp)) phone.trail ??= this.#trails.of(phone, seenApp);
      // Until the phone has told.
      phone.trail?.see([], sight.seenApp);
      const elements = await this.#readScreen(sight, signal);
      const answer = elements
        ? says(JSON.stringify(elements))
        : await this.#ask(phone, name, question, signal);
      phone.trail?.see(elements ?? elementsTold(answer), sight.seenApp, elements !== undefined);
      return answer;
    }
    if (name === 'mobile_type_credential') return this.#keyboard.typeCredential(phone, args, signal);
    if (name === 'mobile_type_keys') {
      const { text, submit, replace } = args;
      const typing = { text: String(text), submit: submit === true, replaces: replace === true };
      return this.#keyboard.type(phone, typing, signal);
    }
    if (name === 'mobile_uninstall_app') return this.#remove(phone, args, signal);
    if (name === 'mobile_follow_app') return says(await this.#followProcess(phone, args, signal));
    if (platform !== 'android') return this.#ask(phone, name, args, signal);
    if (name === 'mobile_install_app') {
      // The server would give up after half a minute.
      await devices.installApk(deviceId, String(args.path), signal);
      return says(`Installed app from ${args.path}`);
    }
    if (AIMED.test(name)) await this.#clearWay(phone, name, signal);
    return this.#ask(phone, name, args, signal);
  }

  /** Nothing where the device server reads the screen itself. */
  async #readScreen(phone: SessionPhone, signal?: AbortSignal): Promise<ScreenElement[] | undefined> {
    const { adb, devices, server, iphones } = this.#options;
    const { deviceId, platform } = phone;
    if (iphones.isDriven(deviceId)) {
      const ask = () => iphones.askDriver<IphoneView>(deviceId, '/source?format=json', signal);
      return elementsOnIphone((await server.inTurn(ask)) ?? {});
    }
    if (platform !== 'android') return undefined;
    const [elements, { isUnpictured: unpictured, keyboardTop, toasts }, isTyping] = await Promise.all([
      readAndroidScreen(adb, devices, deviceId, signal),
      devices.readWindows(deviceId, signal),
      hasKeyboard(adb, deviceId, signal),
    ]);
    phone.hasSeenKeyboard = isTyping;
    const keyboard = isTyping ? keyboardTop : undefined;
    const shown = elements.map(element => {
      const { y, height } = element.rect!;
      const covered = keyboard !== undefined && y + height / 2 > keyboard;
      return { ...element, ...(unpictured && { unpictured }), ...(covered && { covered }) };
    });
    return [...shown, ...toasts];
  }

  /**
   * A keyboard that has come since the last look lies over what the agent aims at, and would take the tap for a letter. Whoever
   * swipes over one writes a word.
   */
  async #clearWay({ deviceId, hasSeenKeyboard }: SessionPhone, name: string, signal?: AbortSignal) {
    const { adb } = this.#options;
    const mayBeMeant = hasSeenKeyboard && name !== 'mobile_swipe_on_screen';
    if (hasSeenKeyboard === undefined || mayBeMeant || !(await hasKeyboard(adb, deviceId, signal))) return;
    await hideKeyboard(adb, deviceId, signal);
  }

  /** Somebody may have taken the phone in hand, or the app may have closed: the rest would go to their home screen or letters. */
  async #demandSeenApp(phone: SessionPhone, signal?: AbortSignal): Promise<void> {
    const { seenApp } = phone;
    const app = seenApp && (await this.#appInFront(phone, signal));
    if (!app || app === seenApp) return;
    throw new Error(
      `The phone shows ${app} by now, and no longer ${seenApp}, so nothing was done there. Look at the screen before you go on.`,
    );
  }

  /** An agent that may not remove or empty an app by its tools may try it by hand, as people do. */
  async #keepApps({ deviceId, seenApp }: SessionPhone, signal?: AbortSignal): Promise<void> {
    if (!seenApp || !(await this.#options.devices.offersToDelete(deviceId, seenApp, signal))) return;
    throw new Error(
      'On this screen the phone removes an app or what is stored, and only its owner may say so. Nothing was done: go BACK.',
    );
  }

  /** Nothing for menus and the like, which belong to no app by their name, and where the phone does not tell. */
  async #appInFront(phone: SessionPhone, signal?: AbortSignal): Promise<string | undefined> {
    const { devices, server, iphones } = this.#options;
    const { deviceId, platform } = phone;
    try {
      if (platform !== 'ios') {
        const { app, isWide } = await devices.readFront(deviceId, signal);
        phone.liesWide = isWide;
        return app;
      }
      if (iphones.isDriven(deviceId)) {
        const ask = () => iphones.askDriver<{ bundleId?: string }>(deviceId, '/wda/activeAppInfo', signal);
        return (await server.inTurn(ask))?.bundleId;
      }
      const answer = await this.#ask(phone, 'mobile_get_foreground_app', {}, signal);
      return /^Foreground app: .*\(([\w.-]+)\)$/.exec(textIn(answer))?.[1];
    } catch (error) {
      const isLost = error instanceof PhoneUnreachableError || error instanceof ServerLostError;
      if (isLost || signal?.aborted) throw error;
      return undefined;
    }
  }

  /** How often apps have ended for other reasons than their own, and the number of this one's process. */
  async #followProcess(
    phone: SessionPhone,
    { packageName: app, known, isCovered }: Args,
    signal?: AbortSignal,
  ): Promise<string> {
    const { devices } = this.#options;
    const { deviceId, platform } = phone;
    const process = platform === 'android' ? await devices.findProcess(deviceId, app, signal, known) : '';
    if (typeof known === 'string' && known !== '' && process !== known) {
      const ended = { app, process: known, isCovered: isCovered === true };
      if (await devices.wasEnded(deviceId, ended, signal)) phone.ends = (phone.ends ?? 0) + 1;
    }
    return `${phone.ends ?? 0} ${process}`;
  }

  /** Agents remove the user's own app, so only one that comes back from its file at once. */
  async #remove(phone: SessionPhone, args: Args, signal?: AbortSignal): Promise<MobileMcpToolResult> {
    const [app, path] = [requireAppName(args.bundle_id), String(args.path ?? '')];
    try {
      if (!path) throw new Error('the project has no file to install it from again');
      if (phone.platform === 'android') {
        await this.#options.devices.removeApp(phone.deviceId, app, path, signal);
        return says(`Removed ${app}`);
      }
      await validateAppFile(path);
      await requireFileOf(app, path);
      const proof = await this.#ask(phone, 'mobile_install_app', { path }, signal);
      if (proof.isError) throw new Error(textIn(proof));
    } catch (error) {
      const isLoss = error instanceof PhoneUnreachableError || error instanceof ServerLostError;
      if (isLoss || !(error instanceof Error) || signal?.aborted) throw error;
      throw new Error(`${app} stays on the phone: ${error.message}`, { cause: error });
    }
    return this.#ask(phone, 'mobile_uninstall_app', { bundle_id: app }, signal);
  }

  async #ask(
    phone: SessionPhone,
    tool: string,
    args: Args,
    signal?: AbortSignal,
  ): Promise<MobileMcpToolResult> {
    const { server, adb, iphones } = this.#options;
    // Pictures of simulators come in full size, as those of all other phones do.
    const size = tool === 'mobile_take_screenshot' ? { scale: 1 } : {};
    const call = { tool, args: { device: phone.deviceId, ...size, ...args }, signal };
    if (phone.platform === 'ios') {
      return server.call({ ...call, prepare: () => iphones.directCallsTo(phone.deviceId) });
    }
    const answer = await adb.use(() => server.call(call));
    // What an app shows may read the same, so only refusals count.
    const refusal = answer.isError ? textIn(answer) : '';
    const state = SERVERS_WORDS.find(([words]) => words.test(refusal))?.[1] ?? lostStateIn(refusal);
    if (state) throw new PhoneUnreachableError(phone.deviceId, state);
    return answer;
  }

  // ---- When the phone or the server is lost

  /** The phone is brought back in any case; what was under way is repeated only if it can do no harm. */
  async #withRecovery<Result>(
    sessionId: string,
    phone: SessionPhone,
    isRepeatable: boolean,
    signal: AbortSignal | undefined,
    work: () => Promise<Result>,
  ): Promise<Result> {
    try {
      return await work();
    } catch (error) {
      if (error instanceof PhoneUnreachableError) await this.#bringBack(sessionId, phone, signal);
      else if (!(error instanceof ServerLostError)) throw error;
      if (isRepeatable) return work();
      throw new Error(
        'The phone was out of reach for a moment, so this may not have been done. Look at the screen before you go on, and start the app again if it is not there.',
        { cause: error },
      );
    }
  }

  async #bringBack(sessionId: string, phone: SessionPhone, signal?: AbortSignal): Promise<void> {
    const { devices, emulators } = this.#options;
    phone.ends = (phone.ends ?? 0) + 1;
    if (!phone.avdName) return devices.waitForDevice(phone.deviceId, signal);
    console.log(`[MobileMcpService] Recovering session ${sessionId}: restarting AVD "${phone.avdName}"...`);
    phone.deviceId = await emulators.ensureEmulatorRunning(phone.avdName, signal).catch(error => {
      signal?.throwIfAborted();
      throw new PhoneUnreachableError(phone.deviceId, undefined, error);
    });
    phone.size = undefined;
    phone.isWide = undefined;
    console.log(`[MobileMcpService] Emulator restarted as ${phone.deviceId}`);
  }
}

/** Everything stands elsewhere once somebody or the app itself has turned the screen. */
function demandSameWay({ sawWide, liesWide }: SessionPhone): void {
  if (sawWide === undefined || liesWide === undefined || sawWide === liesWide) return;
  throw new Error(
    'The phone was turned since you last looked, so nothing was done. Look at the screen before you go on.',
  );
}

function readSize(text: string): ScreenSize {
  const [, width, height] = /(\d+)x(\d+)/.exec(text) ?? [];
  if (!width || !height) throw new Error(`Cannot parse screen size from: ${text}`);
  return { width: Number(width), height: Number(height) };
}
