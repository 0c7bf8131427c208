import { newId, type SessionConfig } from '@zorvanta/shared-types';
import { normalizeTestingEmailWrite, requireTestingEmail } from '../accounts/testingEmailPolicy.ts';
import { kindOf } from '../contracts/actionKinds.ts';
import type {
  ActionExecution,
  IMobileActionExecutor,
  MobileActionContext,
  ToolResponse,
} from '../contracts/loop.ts';
import type { IDeviceManagementService, IMobileMcpService } from '../contracts/mobileService.ts';
import type { ActionProgress, AgentSessionEvents } from '../contracts/runtime.ts';
import type { IImageStorageService } from '../contracts/services.ts';
import { messageOf } from '../errors/errorText.ts';
import { pause } from '../ground/abort.ts';
import type { TypedEmitter } from '../ground/emitter.ts';
import { resolveTokens } from '../ground/textTokens.ts';
import { formatMobileActionName, isMobileVisionOnly } from '../tools/mobileTools.ts';
import { describeIntent } from './actionIntent.ts';
import { isAimed, type Point, tapPointOf, toDeviceUnits } from './mobileCoordinates.ts';
import { describeElements } from './mobileElements.ts';
import { answerOf, appIdentifierOf, serverCallFor, textInAnswer } from './mobileServerCalls.ts';
import { drawTapIndicator } from './tapIndicator.ts';
import { WrittenSecrets } from './writtenSecrets.ts';

/** The screen comes to rest in this time. Between two actions of one answer, less has to do. */
export const UI_STABILIZATION_DELAY = 3000;
const BATCHED_DELAY = 300;

/** Sent when an app that is not running is to be stopped. */
const NOT_RUNNING = /not running|nothing to terminate/i;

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

interface Outcome {
  text: string;
  screenshot?: string;
  tap?: Point;
  note?: string;
}

/** Carries out an agent's actions on a phone. */
export class MobileActionExecutor implements IMobileActionExecutor {
  readonly #host: Pick<TypedEmitter<AgentSessionEvents>, 'emit'>;
  readonly #mobileMcp: IMobileMcpService;
  readonly #imageStorage: IImageStorageService | undefined;
  readonly #deviceManagement: IDeviceManagementService | undefined;

  constructor(
    host: Pick<TypedEmitter<AgentSessionEvents>, 'emit'>,
    mobileMcp: IMobileMcpService,
    imageStorage?: IImageStorageService,
    deviceManagement?: IDeviceManagementService,
  ) {
    this.#host = host;
    this.#mobileMcp = mobileMcp;
    this.#imageStorage = imageStorage;
    this.#deviceManagement = deviceManagement;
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
      if (context.signal?.aborted) throw error;
      const message = withoutSecrets(step, messageOf(error));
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

    const { sessionId, actionName, config, context } = step;
    const { signal } = context;
    const tap = tapPointOf(actionName, step.args);
    if (tap) this.#host.emit('tap:indicator', { sessionId, normX: tap.x, normY: tap.y });
    const text = (await this.#withDevice(step, actionName, () => this.#act(step))) ?? '';
    // From here on it is a typed text like any other.
    if (kindOf(actionName) === 'secret') step.actionName = 'mobile_type_text';

    const isLooking = kindOf(actionName) === 'look';
    if (context.skipScreenshot && !isLooking) {
      await pause(BATCHED_DELAY, signal);
      return { text };
    }
    if (!isLooking) await pause(UI_STABILIZATION_DELAY, signal);
    let screen: { screenshot: string; text: string };
    try {
      screen = await this.#withDevice(step, 'capture', () => this.#look(step));
    } catch (error) {
      if (isLooking || signal?.aborted) throw error;
      // An order that seems to have failed is placed twice.
      const reason = withoutSecrets(step, messageOf(error));
      return { text, tap, note: `${UNSEEN} (${reason}). Take a screenshot before you go on.` };
    }
    // The list of apps is all that this action is for.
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
    await this.#mobileMcp.clearFocusedInput(sessionId, context.signal);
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

  /** Answers with what the device has to tell. */
  async #act(step: Step): Promise<string | undefined> {
    const { sessionId, actionName, projectId, config, context } = step;
    if (actionName === 'mobile_restart_app') return this.#restartApp(step);
    let args: Args = { ...step.args, projectId };
    if (isAimed(actionName)) {
      // Another agent may have made the phone ready, and somebody may have turned it since.
      const size = await this.#mobileMcp.getScreenSize(sessionId, context.signal);
      args = toDeviceUnits(actionName, args, size);
    }
    const call = serverCallFor(actionName, args, config.mobileConfig);
    const said = await this.#call(step, call.tool, call.args);
    // Of all others the device only repeats where it tapped, in its own units, and what it typed. Whoever judges the
    // screen would take that for a part of it.
    return actionName === 'mobile_list_installed_apps' ? said : undefined;
  }

  async #call({ sessionId, context }: Step, tool: string, args: Args): Promise<string | undefined> {
    return answerOf(await this.#mobileMcp.callTool(sessionId, tool, args, context.signal));
  }

  async #restartApp(step: Step): Promise<string> {
    const packageName = appIdentifierOf(step.config.mobileConfig);
    try {
      await this.#call(step, 'mobile_terminate_app', { packageName });
    } catch (error) {
      if (!NOT_RUNNING.test(messageOf(error))) throw error;
    }
    await this.#call(step, 'mobile_launch_app', { packageName });
    return `Restarted ${packageName}.`;
  }

  async #look({ sessionId, config, context }: Step): Promise<{ screenshot: string; text: string }> {
    const { base64 } = await this.#mobileMcp.takeScreenshot(sessionId, context.signal);
    const isVisionOnly = isMobileVisionOnly(config.mobileConfig);
    const text = isVisionOnly ? '' : await this.getElementsText(sessionId, context.signal);
    return { screenshot: base64, text };
  }

  /** What is on the screen, for the model. Empty when it cannot be told: the screenshot has to do then. */
  async getElementsText(sessionId: string, signal?: AbortSignal): Promise<string> {
    try {
      const tool = 'mobile_list_elements_on_screen';
      const answer = await this.#mobileMcp.callTool(sessionId, tool, { format: 'json' }, signal);
      const listing = textInAnswer(answer);
      if (!answer.isError && listing) {
        return describeElements(listing, await this.#mobileMcp.getScreenSize(sessionId, signal));
      }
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
        planStepIndex: context.planStepIndex,
        ...progress,
      },
    });
  }

  async #record(step: Step, { text, screenshot = '', tap, note }: Outcome): Promise<ActionExecution> {
    const { sessionId, actionName, sentArgs, context } = step;
    const { planStepIndex } = context;
    const id = newId('msg');
    const response: ToolResponse = {
      url: '',
      status: 'ok',
      ...(text && { pageSnapshot: text }),
      ...(note && { note }),
    };
    return {
      result: { screenshot, url: '' },
      response,
      message: {
        id,
        sessionId,
        role: 'system',
        actionName,
        actionArgs: withoutSecrets(step, { ...sentArgs, stepText: intentsOf(step).stepText, planStepIndex }),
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
