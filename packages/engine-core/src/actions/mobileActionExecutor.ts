import { newId, type SessionConfig } from '@zorvanta/shared-types';
import { pause } from '../abort.ts';
import { normalizeTestingEmailWrite, requireTestingEmail } from '../accounts/testingEmailPolicy.ts';
import { kindOf } from '../contracts/actionKinds.ts';
import type {
  ActionExecution,
  IMobileActionExecutor,
  MobileActionContext,
  ToolResponse,
} from '../contracts/loop.ts';
import type { IDeviceManagementService, IMobileMcpService, ScreenSize } from '../contracts/mobileService.ts';
import type { ActionProgress, AgentSessionEvents } from '../contracts/runtime.ts';
import type { IImageStorageService, ISecretsService } from '../contracts/services.ts';
import type { TypedEmitter } from '../emitter.ts';
import { messageOf } from '../errors/errorText.ts';
import { resolveTokens } from '../textTokens.ts';
import { formatMobileActionName, isMobileVisionOnly } from '../tools/mobileTools.ts';
import { describeIntent } from './actionIntent.ts';
import { type Point, tapPointOf, toDeviceUnits } from './mobileCoordinates.ts';
import { credentialSecret, hideCredential } from './mobileCredentials.ts';
import { describeElements } from './mobileElements.ts';
import { answerOf, appIdentifierOf, serverCallFor, textInAnswer } from './mobileServerCalls.ts';
import { drawTapIndicator } from './tapIndicator.ts';
import { WrittenSecrets } from './writtenSecrets.ts';

/** The screen comes to rest in this time. Between two actions of one answer, less has to do. */
export const UI_STABILIZATION_DELAY = 3000;
const BATCHED_DELAY = 300;

/** Code fields have one box for each digit, and jump to the next one only when they see a key. */
const CODE = /^\d{4,8}$/;
const DIGIT_DELAY = 150;

/** Sent when an app that is not running is to be stopped. */
const NOT_RUNNING = /not running|nothing to terminate/i;

type Args = Record<string, unknown>;

/** One call on its way to the device. */
interface Step {
  sessionId: string;
  /** A credential becomes a typed text once it is known. */
  actionName: string;
  args: Args;
  sentArgs: Args;
  /** What is typed in secret. */
  credential?: string;
  projectId: string | undefined;
  config: SessionConfig;
  context: MobileActionContext;
}

interface Outcome {
  text: string;
  screenshot?: string;
  tap?: Point;
}

/** Carries out an agent's actions on a phone. */
export class MobileActionExecutor implements IMobileActionExecutor {
  readonly #host: Pick<TypedEmitter<AgentSessionEvents>, 'emit'>;
  readonly #mobileMcp: IMobileMcpService;
  readonly #imageStorage: IImageStorageService | undefined;
  readonly #secretsService: ISecretsService | undefined;
  readonly #deviceManagement: IDeviceManagementService | undefined;
  /** A field may go on showing what was typed into it. */
  readonly #typedCredentials = new Set<string>();
  screenSize: ScreenSize | null = null;

  constructor(
    host: Pick<TypedEmitter<AgentSessionEvents>, 'emit'>,
    mobileMcp: IMobileMcpService,
    imageStorage?: IImageStorageService,
    secretsService?: ISecretsService,
    deviceManagement?: IDeviceManagementService,
  ) {
    this.#host = host;
    this.#mobileMcp = mobileMcp;
    this.#imageStorage = imageStorage;
    this.#secretsService = secretsService;
    this.#deviceManagement = deviceManagement;
  }

  setScreenSize(size: ScreenSize): void {
    this.screenSize = size;
  }

  async execute(
    sessionId: string,
    actionName: string,
    actionArgs: Args,
    projectId: string | undefined,
    config: SessionConfig,
    context: MobileActionContext,
  ): Promise<ActionExecution> {
    const { intent: _, ...args } = actionArgs;
    const step: Step = { sessionId, actionName, args, sentArgs: actionArgs, projectId, config, context };
    this.#announce(step, { status: 'started' });
    try {
      const outcome = await this.#carryOut(step);
      this.#announce(step, { status: 'completed' });
      return await this.#record(step, outcome);
    } catch (error) {
      const message = hideCredential(withoutSecrets(step, messageOf(error)), step.credential);
      console.error(`[MobileAction] Error executing ${step.actionName}:`, message);
      this.#announce(step, { status: 'error', error: message });
      return {
        result: { screenshot: '', url: '' },
        response: { url: '', status: 'error', error: message },
      };
    }
  }

  async #carryOut(step: Step): Promise<Outcome> {
    if (step.actionName === 'mobile_clear_app_data') return { text: await this.#clearAppData(step) };
    if (step.actionName === 'mobile_type_text') await this.#prepareText(step);
    if (step.actionName === 'mobile_type_credential') await this.#prepareCredential(step);

    const { sessionId, actionName, config, context } = step;
    const tap = tapPointOf(actionName, step.args);
    if (this.screenSize) step.args = toDeviceUnits(actionName, step.args, this.screenSize);
    if (tap) this.#host.emit('tap:indicator', { sessionId, normX: tap.x, normY: tap.y });
    const answer = await this.#withDevice(step, actionName, () =>
      this.callMcpTool(sessionId, actionName, step.args, config),
    );
    const text = (step.credential === undefined && answer) || '';

    const isLooking = kindOf(actionName) === 'look';
    if (context.skipScreenshot && !isLooking) {
      await pause(BATCHED_DELAY);
      return { text };
    }
    if (!isLooking) await pause(UI_STABILIZATION_DELAY);
    const screen = await this.#withDevice(step, 'capture', () => this.#look(step));
    // The list of apps is all that this action is for; every other answer only says that the action was done.
    if (actionName === 'mobile_list_installed_apps') return { ...screen, text };
    const isVisionOnly = isMobileVisionOnly(config.mobileConfig);
    return { screenshot: screen.screenshot, text: isVisionOnly ? '' : screen.text || text, tap };
  }

  // ---- Before the device is touched ----

  async #prepareText(step: Step): Promise<void> {
    const { sessionId, args, config, context } = step;
    normalizeTestingEmailWrite('mobile_type_text', args, config);
    if (typeof args.text !== 'string') throw new Error('text is required');
    requireTestingEmail('mobile_type_text', args);
    args.text = resolveTokens(args.text, context.turnTimestamp);
    await this.#mobileMcp.clearFocusedInput(sessionId);
  }

  async #prepareCredential(step: Step): Promise<void> {
    const { credentialName, submit = false } = step.args;
    const secret = await credentialSecret(this.#secretsService, step.projectId, credentialName);
    this.#typedCredentials.add(secret);
    step.credential = secret;
    step.actionName = 'mobile_type_text';
    step.args = { text: secret, submit };
  }

  async #clearAppData({ sessionId, config }: Step): Promise<string> {
    if (!this.#deviceManagement) throw new Error('Clear app data not available on this platform');
    const { deviceId } = await this.#mobileMcp.getActiveDevice(sessionId);
    if (!deviceId) throw new Error('No active device');
    const app = appIdentifierOf(config.mobileConfig);
    await this.#deviceManagement.clearAppData(deviceId, app);
    return `Cleared data for ${app}.`;
  }

  // ---- On the device ----

  /** Carries out one action, its arguments in the device's own units. Answers with what the device says to it. */
  async callMcpTool(
    sessionId: string,
    actionName: string,
    args: Args,
    config: SessionConfig,
  ): Promise<string | undefined> {
    if (actionName === 'mobile_restart_app') return this.#restartApp(sessionId, config);
    if (actionName === 'mobile_type_text' && CODE.test(String(args.text))) {
      return this.#typeCode(sessionId, String(args.text), args.submit === true);
    }
    const { tool, args: toolArgs } = serverCallFor(actionName, args, config.mobileConfig);
    return this.#call(sessionId, tool, toolArgs);
  }

  async #call(sessionId: string, tool: string, args: Args): Promise<string | undefined> {
    return answerOf(await this.#mobileMcp.callTool(sessionId, tool, args));
  }

  async #typeCode(sessionId: string, digits: string, submit: boolean): Promise<string> {
    for (const [index, text] of [...digits].entries()) {
      if (index > 0) await pause(DIGIT_DELAY);
      await this.#call(sessionId, 'mobile_type_keys', { text, submit: false });
    }
    if (submit) await this.#call(sessionId, 'mobile_press_button', { button: 'ENTER' });
    return `Typed OTP code: ${digits}`;
  }

  async #restartApp(sessionId: string, config: SessionConfig): Promise<string> {
    const packageName = appIdentifierOf(config.mobileConfig);
    try {
      await this.#call(sessionId, 'mobile_terminate_app', { packageName });
    } catch (error) {
      if (!NOT_RUNNING.test(messageOf(error))) throw error;
    }
    await this.#call(sessionId, 'mobile_launch_app', { packageName });
    return `Restarted ${packageName}.`;
  }

  async #look({ sessionId, config }: Step): Promise<{ screenshot: string; text: string }> {
    const { base64 } = await this.#mobileMcp.takeScreenshot(sessionId);
    const text = isMobileVisionOnly(config.mobileConfig) ? '' : await this.getElementsText(sessionId);
    return { screenshot: base64, text };
  }

  /** What is on the screen, for the model. Empty when it cannot be told: the screenshot has to do then. */
  async getElementsText(sessionId: string): Promise<string> {
    if (!this.screenSize) return '';
    try {
      const answer = await this.#mobileMcp.callTool(sessionId, 'mobile_list_elements_on_screen', {});
      const listing = textInAnswer(answer);
      if (!answer.isError && listing)
        return describeElements(listing, this.screenSize, this.#typedCredentials);
      console.warn('[MobileElements] No text content returned from mobile_list_elements_on_screen');
    } catch (error) {
      // The message of a parser quotes what it read, which may be a typed secret.
      const reason = error instanceof SyntaxError ? 'the answer is no JSON' : messageOf(error);
      console.warn('[MobileElements] No elements:', reason);
    }
    return '';
  }

  /** The live view stops asking the device for pictures meanwhile. */
  async #withDevice<Result>({ sessionId }: Step, name: string, work: () => Promise<Result>): Promise<Result> {
    this.#host.emit('screencast:pause-polling', { sessionId });
    const start = performance.now();
    try {
      return await work();
    } finally {
      console.log(`[MobileAction] ${name}: ${Math.round(performance.now() - start)} ms`);
      this.#host.emit('screencast:resume-polling', { sessionId });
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
        intent: withoutSecrets(step, shown),
        stepIndex: context.stepIndex,
        ...progress,
      },
    });
  }

  async #record(step: Step, { text, screenshot = '', tap }: Outcome): Promise<ActionExecution> {
    const { sessionId, actionName, sentArgs } = step;
    const id = newId('msg');
    const response: ToolResponse = { url: '', status: 'ok', ...(text && { pageSnapshot: text }) };
    return {
      result: { screenshot, url: '' },
      response,
      message: {
        id,
        sessionId,
        role: 'system',
        actionName,
        actionArgs: withoutSecrets(step, { ...sentArgs, stepText: intentsOf(step).stepText }),
        hasScreenshot: screenshot !== '' && (await this.#storePicture(step, id, screenshot, tap)),
        timestamp: Date.now(),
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

/** Agents also type passwords as plain text, and name them where they explain the step. */
function withoutSecrets<Value>({ actionName, sentArgs }: Step, value: Value): Value {
  return new WrittenSecrets().hideIn(value, { actionName, args: sentArgs });
}
