import { type ChatSession, isReinstalled, newId, type SessionConfig } from '@zorvanta/shared-types';
import { normalizeTestingEmailWrite, requireTestingEmail } from '../accounts/testingEmailPolicy.ts';
import { describeBox } from '../browser/guards/typedSecrets.ts';
import { kindOf, mobileActionsOf } from '../contracts/actionKinds.ts';
import type { ClickTarget, EnvState, EnvStateMetadata } from '../contracts/browserService.ts';
import type { ActionExecution, IMobileActionExecutor, MobileActionContext } from '../contracts/loop.ts';
import type {
  IDeviceManagementService,
  IMobileMcpService,
  Rectangle,
  ScreenElement,
  ScreenSize,
} from '../contracts/mobileService.ts';
import type { ActionProgress, AgentSessionEvents } from '../contracts/runtime.ts';
import type { IImageStorageService } from '../contracts/services.ts';
import { isPhoneLost, phoneTroubleIn } from '../errors/deviceErrors.ts';
import { messageOf } from '../errors/errorText.ts';
import { APP_IS_GONE, describeClosedApp } from '../errors/lostPage.ts';
import { UntestableError } from '../errors/untestable.ts';
import { pause } from '../ground/abort.ts';
import type { TypedEmitter } from '../ground/emitter.ts';
import { resolveTokens } from '../ground/textTokens.ts';
import { formatMobileActionName, isMobileVisionOnly } from '../tools/mobileTools.ts';
import { describeIntent } from './actionIntent.ts';
import { describeForModel, pageTextOf } from './actionResponse.ts';
import { DOTS, drawBoxes, findSecrets, shareOf } from './coverSecrets.ts';
import { isAimed, type Point, tapPointOf, toAgentsScale, toDeviceUnits } from './mobileCoordinates.ts';
import { describeElements } from './mobileElements.ts';
import { answerOf, appIdentifierOf, serverCallFor } from './mobileServerCalls.ts';
import { PhoneAim } from './phoneAim.ts';
import { PhoneProcess } from './phoneProcess.ts';
import { PhoneReader } from './phoneReader.ts';
import { PhoneScreen } from './phoneScreen.ts';
import { isScroll } from './phoneScrolling.ts';
import { looksSame } from './sameLook.ts';
import { drawTapIndicator } from './tapIndicator.ts';
import { WrittenSecrets, type WrittenStep } from './writtenSecrets.ts';

/** Between two actions of one answer. */
const BATCHED_DELAY = 300;

/** What they bring stands on no screen. */
const ANSWERING = mobileActionsOf('ask');

/** After them the app runs anew, or no more. */
const RESTARTING = mobileActionsOf('launch', 'install');

/** Sent when an app that is not running is to be stopped. */
const NOT_RUNNING = /not running|nothing to terminate/i;

const UNPICTURED =
  'This app forbids pictures of its screen, so it is black on them. That is no fault of the app: go by the list of its elements.';

const UNHEARD = 'No field had the focus when this was typed, so it may have gone nowhere.';
/** Agents tap other codes there, and would blame the app for this one. */
const ON_BUTTONS_ALONE =
  'Where the app has only buttons for it, such as a PIN pad, you have no tool to enter a secret. That is no fault of the app.';

/** Whoever wants to know what an app forgets when it is closed mostly goes HOME and opens it again. */
const STILL_OPEN =
  'The app was still running, so this has only brought it to the front. `mobile_restart_app` closes it first.';

const UNSEEN = 'The action was carried out, but the screen could not be captured afterwards';

type Args = Record<string, unknown>;

/** One call on its way to the device. */
interface Step {
  sessionId: string;
  actionName: string;
  args: Args;
  sentArgs: Args;
  projectId: string | undefined;
  config: SessionConfig;
  context: MobileActionContext;
}

interface Asking extends Pick<Step, 'sessionId' | 'config'> {
  context: Pick<MobileActionContext, 'signal'>;
}

interface Outcome extends Partial<Sight> {
  /** What the device has to tell besides its screen. */
  told?: string;
  tap?: Point;
  metadata?: EnvStateMetadata;
}

interface Sight {
  /** The screen as rules and judges read it, whatever the model gets of it. */
  seen: EnvState;
  /** For the model. */
  listing: string;
  /** Whether only the listing tells what is there. */
  isUnpictured: boolean;
  isOther?: boolean;
  /** The latest tap has had an effect after all, and only its looks tell. */
  isLate?: boolean;
  /** For secrets that the app shows. */
  standIns: string[];
}

/** Carries out an agent's actions on a phone. */
export class MobileActionExecutor implements IMobileActionExecutor {
  readonly #host: Pick<TypedEmitter<AgentSessionEvents>, 'emit'>;
  readonly #mobileMcp: IMobileMcpService;
  readonly #reader: PhoneReader;
  readonly #imageStorage: IImageStorageService | undefined;
  readonly #deviceManagement: IDeviceManagementService | undefined;
  readonly #secrets: WrittenSecrets;
  readonly #screen = new PhoneScreen();
  readonly #aim: PhoneAim;
  readonly #process = new PhoneProcess();
  /** The agent may think that this has closed the app. */
  #hasGoneHome = false;
  /** Since the last sight: where a finger went, or else what was done. */
  #deeds: unknown[] = [];
  /** Over the secrets that the app showed at the last sight, or may show before the next one. */
  #boxes: readonly Rectangle[] = [];
  /** At the last sight. */
  #size: ScreenSize | undefined;
  /** The latest tap has left the screen as it was, up to now. */
  #isUnmoved = false;
  /** Of the latest action, if it was a look: the step that it was for. */
  #lookedFor?: { step: number | undefined };

  constructor(
    host: Pick<TypedEmitter<AgentSessionEvents>, 'emit'>,
    mobileMcp: IMobileMcpService,
    imageStorage?: IImageStorageService,
    deviceManagement?: IDeviceManagementService,
    secrets = new WrittenSecrets(),
  ) {
    this.#secrets = secrets;
    this.#host = host;
    this.#mobileMcp = mobileMcp;
    this.#reader = new PhoneReader(mobileMcp);
    this.#aim = new PhoneAim(mobileMcp, this.#reader, this.#screen);
    this.#imageStorage = imageStorage;
    this.#deviceManagement = deviceManagement;
  }

  async execute(
    sessionId: string,
    actionName: string,
    sentArgs: Args,
    projectId: string | undefined,
    config: SessionConfig,
    context: MobileActionContext,
  ): Promise<ActionExecution> {
    const { intent: _, ...args } = sentArgs;
    const step: Step = { sessionId, actionName, args, sentArgs, projectId, config, context };
    this.#announce(step, { status: 'started' });
    if (!context.goesOn) this.#aim.beginAnswer();
    try {
      const outcome = await this.#carryOut(step);
      this.#announce(step, { status: 'completed' });
      return await this.#record(step, outcome);
    } catch (error) {
      if (context.signal?.aborted) throw error;
      const message = this.#secrets.hideIn(messageOf(error), written(step));
      console.error(`[MobileAction] Error executing ${step.actionName}:`, message);
      this.#announce(step, { status: 'error', error: phoneTroubleIn(message) ?? message });
      // No agent can go on without its phone, and whatever it reported would be taken for the app's fault.
      if (error instanceof UntestableError) throw error;
      return {
        observation: { screenshot: '', url: '' },
        response: { url: '', status: 'error', error: message },
      };
    }
  }

  /** The screen as it is now, past all that an agent does. */
  async look(
    { id: sessionId, config }: Pick<ChatSession, 'id' | 'config'>,
    signal?: AbortSignal,
    isUntouched = false,
  ): Promise<EnvState> {
    // The app may have been made ready anew.
    if (!isUntouched) this.#deeds.push('prepare');
    const { seen } = await this.#withDevice(sessionId, 'look', () => this.#look(sessionId, signal));
    // The app may be gone before the agent does anything. Who fails to ask now does so before the first action.
    await this.#followApp({ sessionId, config, context: { signal } }).catch(() => {});
    return seen;
  }

  async #carryOut(step: Step): Promise<Outcome> {
    const isLooking = kindOf(step.actionName) === 'look';
    const swiped = step.actionName === 'mobile_swipe' ? step.args.direction : undefined;
    const isWaiting = isLooking && this.#isLookingAgain(step);
    if (!isLooking) {
      this.#deeds.push(swiped ?? (step.args.submit === true ? 'submit' : step.actionName));
      this.#lookedFor = undefined;
    }
    requireLeaveToForget(step);
    if (RESTARTING.has(step.actionName)) {
      this.#process.forget();
      this.#hasGoneHome = false;
    }
    if (step.args.button === 'HOME') this.#hasGoneHome = true;
    if (step.actionName === 'mobile_clear_app_data') return { told: await this.#clearAppData(step) };
    if (step.actionName === 'mobile_type_text') this.#prepareText(step);

    const { sessionId, actionName, args, context } = step;
    const { signal } = context;
    const point = tapPointOf(actionName, args);
    if (point) this.#host.emit('tap:indicator', { sessionId, normX: point.x, normY: point.y });
    const act = () => this.#act(step);
    const { told, clickTarget, missed, remark, tap } = isLooking
      ? {}
      : await this.#withDevice(sessionId, actionName, act);
    // From here on it is a typed text like any other.
    if (kindOf(actionName) === 'secret') step.actionName = 'mobile_type_text';
    const typedIntoField = step.actionName === 'mobile_type_text' ? this.#screen.field?.name : undefined;
    const metadata = { clickTarget, typedIntoField };

    if (context.skipScreenshot && !isLooking) {
      await pause(BATCHED_DELAY, signal);
      return { told, metadata: { ...metadata, ...(remark && { note: remark }) } };
    }
    const glimpse = (elements: readonly ScreenElement[]) => this.#glimpse(sessionId, elements);
    if (!isLooking || isWaiting)
      await this.#reader.waitForRest(sessionId, isScroll(swiped) ? undefined : { glimpse }, signal);
    try {
      const sight = await this.#withDevice(sessionId, 'capture', () =>
        this.#look(sessionId, signal, context.isFollowed),
      );
      const crash = await this.#tellCrash(step);
      const isBack = this.#hasGoneHome && this.#process.hasComeBack;
      if (isBack) this.#hasGoneHome = false;
      const isUnheard = this.#wentNowhere(step, sight);
      // What has an effect has hit something.
      const note = [
        remark ?? (isBack ? STILL_OPEN : !sight.isOther && missed),
        isUnheard && UNHEARD,
        isUnheard && kindOf(actionName) === 'secret' && ON_BUTTONS_ALONE,
        sight.isUnpictured && UNPICTURED,
        crash,
        ...sight.standIns.map(describeBox),
      ]
        .filter(Boolean)
        .join(' ');
      const effect = this.#effectOf(step, sight, clickTarget);
      return { ...sight, told, tap, metadata: { ...metadata, ...effect, ...(note && { note }) } };
    } catch (error) {
      if (isLooking || signal?.aborted || error instanceof UntestableError) throw error;
      // An order that seems to have failed is placed twice.
      const reason = this.#secrets.hideIn(messageOf(error), written(step));
      const note = `${UNSEEN} (${reason}). Take a screenshot before you go on.`;
      return { told, tap, metadata: { ...metadata, note } };
    }
  }

  /** There is no tool to wait with, so an agent does it for a slow app. The runtime looks without an intent. */
  #isLookingAgain({ sentArgs, context: { planStepIndex } }: Step): boolean {
    const before = this.#lookedFor;
    this.#lookedFor = { step: planStepIndex };
    return before !== undefined && before.step === planStepIndex && sentArgs.intent !== undefined;
  }

  async #followApp(step: Asking): Promise<void> {
    const app = this.#process.appOf(step.config.mobileConfig);
    await this.#process.know(app, (...known) => this.#processOf(step, ...known));
  }

  async #tellCrash(step: Step): Promise<string | undefined> {
    const closed = await this.#process.findClosed((...known) => this.#processOf(step, ...known));
    return closed && (closed.isFault ? describeClosedApp(closed.app) : APP_IS_GONE);
  }

  async #processOf(step: Asking, packageName: string, known?: string, isCovered?: boolean): Promise<string> {
    return (await this.#call(step, 'mobile_follow_app', { packageName, known, isCovered })) ?? '';
  }

  async #isRunning(step: Asking, packageName: unknown): Promise<boolean> {
    const [, process] = (await this.#processOf(step, String(packageName))).split(' ');
    return !!process;
  }

  /** Whoever taps a field's label types into nothing, and may blame the field. Painted ones are not listed. */
  #wentNowhere({ actionName, args }: Step, { isOther, seen }: Sight): boolean {
    const isTyped = actionName === 'mobile_type_text' && args.submit !== true && args.text !== '';
    const isListed = seen.aiSnapshot !== undefined && !seen.canvasDominant;
    return isTyped && isListed && !isOther && !this.#screen.field;
  }

  #effectOf(step: Step, { isOther, isLate }: Sight, target: ClickTarget | undefined): EnvStateMetadata {
    const { actionName, args } = step;
    if (isLate) return { effectObserved: true };
    if (tapPointOf(actionName, args)) {
      return { effectObserved: isOther, ...(isOther === false && !target && { noObservedEffect: true }) };
    }
    const { value } = this.#screen.field ?? {};
    if (actionName !== 'mobile_type_text' || value === undefined || args.submit === true) return {};
    const isHidden = DOTS.test(value);
    return {
      ...(isHidden && { inputType: 'password' }),
      ...(args.text !== '' && value === '' && { valueMismatch: true, valueAfter: '' }),
    };
  }

  // ---- Before the device is touched ----

  #prepareText({ args, config, context }: Step): void {
    normalizeTestingEmailWrite('mobile_type_text', args, config);
    if (typeof args.text !== 'string') throw new Error('text is required');
    requireTestingEmail('mobile_type_text', args);
    args.text = resolveTokens(args.text, context.turnTimestamp);
  }

  async #clearAppData({ sessionId, config, context }: Step): Promise<string> {
    if (!this.#deviceManagement) throw new Error('Clear app data not available on this platform');
    const { deviceId } = await this.#mobileMcp.getActiveDevice(sessionId);
    if (!deviceId) throw new Error('No active device');
    const app = appIdentifierOf(config.mobileConfig);
    await this.#deviceManagement.clearAppData(deviceId, app, context.signal);
    return `Cleared data for ${app}.`;
  }

  // ---- On the device ----

  async #act(
    step: Step,
  ): Promise<{ told?: string; clickTarget?: ClickTarget; missed?: string; remark?: string; tap?: Point }> {
    const { sessionId, actionName, projectId, config, context } = step;
    if (actionName === 'mobile_restart_app') return { told: await this.#restartApp(step) };
    if (!RESTARTING.has(actionName)) await this.#followApp(step);
    let args: Args = { ...step.args, projectId, hosts: context.secretHosts };
    let tapped = {};
    if (isAimed(actionName)) {
      // Another agent may have made the phone ready, and somebody may have turned it since.
      const size = await this.#mobileMcp.getScreenSize(sessionId, context.signal);
      args = toDeviceUnits(actionName, args, size);
      const at = tapPointOf(actionName, args);
      if (at) {
        const { x, y, ...hit } = await this.#takeAim(step, at);
        args = { ...args, x, y };
        tapped = { ...hit, tap: toAgentsScale({ x, y }, size) };
      }
    }
    const isOpen = actionName === 'mobile_launch_app' && (await this.#isRunning(step, args.packageName));
    const { area } = this.#screen.field ?? {};
    // The same answer may go on with a tap on "Show password".
    if (kindOf(actionName) === 'secret' && area && this.#size)
      this.#boxes = [...this.#boxes, shareOf(area, this.#size)];
    const appIdentifier = this.#process.appOf(config.mobileConfig);
    const call = serverCallFor(actionName, args, { ...config.mobileConfig, appIdentifier });
    const answer = await this.#call(step, call.tool, call.args);
    // Of all others the device only repeats where it tapped, in its own units, and what it typed.
    const told = ANSWERING.has(actionName) ? answer : undefined;
    return { ...tapped, ...(isOpen && { remark: STILL_OPEN }), told };
  }

  async #takeAim({ sessionId, context }: Step, at: Point) {
    try {
      return await this.#aim.take({ ...at, sessionId, deeds: this.#deeds, signal: context.signal });
    } catch (error) {
      // Nothing was tapped, and whoever tries again without a look has still seen the same screen.
      this.#deeds.pop();
      throw error;
    }
  }

  async #call({ sessionId, context }: Asking, tool: string, args: Args): Promise<string | undefined> {
    return answerOf(await this.#mobileMcp.callTool(sessionId, tool, args, context.signal));
  }

  async #restartApp(step: Step): Promise<string> {
    const packageName = appIdentifierOf({ appIdentifier: this.#process.appOf(step.config.mobileConfig) });
    try {
      await this.#call(step, 'mobile_terminate_app', { packageName });
    } catch (error) {
      if (!NOT_RUNNING.test(messageOf(error))) throw error;
    }
    await this.#call(step, 'mobile_launch_app', { packageName });
    return `Restarted ${packageName}.`;
  }

  /** Whoever watches sees the next screen at once, and not beneath the boxes of the one before. */
  #glimpse(sessionId: string, elements: readonly ScreenElement[]): void {
    this.#screen.glimpse(elements);
    if (elements.length === 0 || !this.#size) return;
    const { liveBoxes: boxes } = findSecrets(elements, this.#size);
    if (this.#boxes.length + boxes.length > 0)
      this.#host.emit('screencast:resume-polling', { sessionId, boxes });
    this.#boxes = boxes;
  }

  async #look(sessionId: string, signal?: AbortSignal, isFollowed?: boolean): Promise<Sight> {
    const isUnseen = this.#aim.keepsSight(this.#deeds, isFollowed);
    const [{ base64: screenshot }, elements] = await Promise.all([
      this.#mobileMcp.takeScreenshot(sessionId, signal),
      isUnseen ? this.#reader.glimpse(sessionId, signal) : this.#reader.list(sessionId, signal),
    ]);
    this.#process.see(elements);
    const size = await this.#mobileMcp.getScreenSize(sessionId, signal);
    const [deed, ...others] = new Set(this.#deeds);
    this.#deeds = [];
    const before = this.#screen.picture;
    // A dead control leaves a screen as it was, while another tap may have changed nothing but a colour.
    const isCompared = others.length === 0 && (deed === 'mobile_tap' || (!deed && this.#isUnmoved));
    const isAlike = isCompared && (await looksSame(before, screenshot));
    const isLate = isCompared && !deed && !isAlike;
    const { isOther, ...shown } = this.#screen.show({
      ...{ elements, picture: isAlike ? before : screenshot, size, isUnseen },
      ...(deed === undefined ? { isUntouched: true } : others.length === 0 && { swiped: deed }),
    });
    this.#isUnmoved = isAlike && isOther === false;
    this.#size = size;
    const { standIns, boxes, liveBoxes } = findSecrets(elements, size);
    this.#boxes = liveBoxes;
    return {
      seen: { screenshot: await drawBoxes(screenshot, boxes), url: '', ...shown },
      standIns,
      isLate,
      listing: describeElements(elements, size),
      isUnpictured: elements.some(({ unpictured }) => unpictured),
      isOther,
    };
  }

  /** The live view stops asking the device for pictures meanwhile. */
  async #withDevice<Result>(sessionId: string, name: string, work: () => Promise<Result>): Promise<Result> {
    this.#host.emit('screencast:pause-polling', { sessionId });
    const start = performance.now();
    try {
      return await work();
    } catch (error) {
      const message = messageOf(error);
      throw isPhoneLost(message) ? new UntestableError(message, { cause: error }) : error;
    } finally {
      console.log(`[MobileAction] ${name}: ${Math.round(performance.now() - start)} ms`);
      this.#host.emit('screencast:resume-polling', { sessionId, boxes: this.#boxes });
    }
  }

  // ---- What remains of a step ----

  #announce(step: Step, progress: Pick<ActionProgress, 'status' | 'error'>): void {
    const { sessionId, actionName, context } = step;
    const { shown } = intentsOf(step);
    this.#host.emit('action:progress', {
      sessionId,
      action: {
        actionName,
        intent: this.#secrets.hideIn(shown, written(step)),
        stepIndex: context.stepIndex,
        planStepIndex: context.planStepIndex,
        ...progress,
      },
    });
  }

  async #record(step: Step, outcome: Outcome): Promise<ActionExecution> {
    const { sessionId, actionName, sentArgs, config, context } = step;
    const { seen = NOTHING_SEEN, listing = '', isUnpictured, told = '', tap, metadata } = outcome;
    const { planStepIndex } = context;
    const id = newId('msg');
    const isAnswer = ANSWERING.has(actionName);
    const observation: EnvState = {
      ...seen,
      // Whoever judges the screen would take it for a part of it.
      metadata: { ...metadata, ...(isAnswer && { jsResult: { value: told, truncated: false } }) },
    };
    this.#secrets.noteStep(written(step), observation);
    const text = isMobileVisionOnly(config.mobileConfig) && !isUnpictured ? '' : listing || told;
    const pageText = pageTextOf(observation);
    return {
      observation,
      response: describeForModel(actionName, sentArgs, {
        ...NOTHING_SEEN,
        aiSnapshot: isAnswer || !outcome.seen ? told : text,
        domChanges: seen.domChanges,
        metadata,
      }),
      message: {
        id,
        sessionId,
        role: 'system',
        actionName,
        actionArgs: this.#secrets.hideIn(
          { ...sentArgs, stepText: intentsOf(step).stepText, planStepIndex },
          written(step),
          metadata,
        ),
        hasScreenshot: seen.screenshot !== '' && (await this.#storePicture(step, id, seen.screenshot, tap)),
        timestamp: Date.now(),
        ...(pageText && {
          a11ySnapshotText: this.#secrets.hideInOutline(pageText, written(step), metadata),
          a11ySnapshotKind: seen.snapshotKind,
        }),
      },
    };
  }

  /** Only people see the mark: the model would take it for a part of the app. */
  async #storePicture(step: Step, messageId: string, screenshot: string, tap?: Point): Promise<boolean> {
    const { sessionId, projectId } = step;
    if (!projectId || !this.#imageStorage) return false;
    const base64 = tap ? await drawTapIndicator(screenshot, tap.x, tap.y) : screenshot;
    try {
      await this.#imageStorage.save({ projectId, sessionId, messageId, type: 'message', base64 });
      return true;
    } catch (error) {
      console.error('[MobileActionExecutor] Failed to save screenshot:', error);
      return false;
    }
  }
}

const intentsOf = ({ actionName, sentArgs, context }: Step) =>
  describeIntent(actionName, sentArgs, context.intent, formatMobileActionName(actionName));

/** On a person's own phone, what an app knows is theirs. */
function requireLeaveToForget({ actionName, config }: Step): void {
  const keepsData = !isReinstalled(config.mobileConfig ?? {});
  if (!keepsData || !['mobile_clear_app_data', 'mobile_uninstall_app'].includes(actionName)) return;
  throw new Error(
    `This project keeps what the app knows from test to test, so nothing of it may be deleted, in the phone's own settings neither. Only the user can change that, by "Reinstall app before each test run" in the project settings.`,
  );
}

const NOTHING_SEEN: EnvState = { screenshot: '', url: '' };

/** Agents also type passwords as plain text, and name them where they explain the step. */
const written = ({ actionName, sentArgs }: Step): WrittenStep => ({ actionName, args: sentArgs });
