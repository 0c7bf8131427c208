/*
 * Runs one browser action for an agent. The arguments are normalised and their tokens filled in,
 * then guards run, then pending writes drain, then the browser service is invoked, and the outcome
 * becomes both an answer for the model and a chat message. Failures after the start mostly come
 * back as an ordinary result with status "error". Only an aborted signal or an error that
 * recoverPageGuardError recognises makes the call reject. One Step object carries the resolved
 * values through these stages, and texts bound for events, logs or stored messages pass through
 * the shared WrittenSecrets first. Refusal counts outlive a single call and are kept by session.
 */
import { type ChatMessage, newId } from '@zorvanta/shared-types';
import {
  AuthStateMutationRefusedError,
  assessAuthStateMutation,
} from '../accounts/authStateMutationPolicy.ts';
import {
  normalizeTestingEmailWrite,
  requireTestingEmail,
  tokenValuesOf,
  WRITTEN_ARGUMENT,
} from '../accounts/testingEmailPolicy.ts';
import type {
  BrowserActionName,
  BrowserActionRequest,
  BrowserSessionConfig,
  DrainResult,
  EnvState,
  IComputerUseService,
} from '../contracts/browserService.ts';
import type { ActionExecution, BrowserActionContext, IBrowserActionExecutor } from '../contracts/loop.ts';
import type { ActionProgress, AgentSessionEvents } from '../contracts/runtime.ts';
import type { IImageStorageService } from '../contracts/services.ts';
import { CredentialRejectedError, recoverPageGuardError } from '../errors/blockErrors.ts';
import { messageOf } from '../errors/errorText.ts';
import { unlessAborted } from '../ground/abort.ts';
import type { TypedEmitter } from '../ground/emitter.ts';
import { resolveTokens } from '../ground/textTokens.ts';
import { textOf } from '../reading/words.ts';
import { sanitizeArgs } from '../sinks/sinkEvents.ts';
import { formatActionName, injectProjectIdIfCredentialAction } from '../tools/browserTools.ts';
import { describeIntent } from './actionIntent.ts';
import { buildRunJsResultPayload, describeForModel, pageTextOf } from './actionResponse.ts';
import { browserActionErrorMessage, classifyBrowserActionError } from './browserActionErrors.ts';
import { WrittenSecrets } from './writtenSecrets.ts';

/**
 * Compared after the count has been raised, so with 2 the first certain refusal is an ordinary
 * error that the model can read, and the second throws CredentialRejectedError.
 */
const AUTH_STATE_REFUSAL_ESCALATION_THRESHOLD = 2;
/**
 * Applies where the session's config sets no drainTimeoutMs of its own.
 */
const DRAIN_TIMEOUT_MS = 4000;
/**
 * The comparison is strict: a wait of exactly 100 ms stays unreported, one of 101 ms produces a
 * "draining" event.
 */
const SHORTEST_REPORTED_DRAIN_MS = 100;

type Args = Record<string, unknown>;
type Config = BrowserSessionConfig;

/** One call on its way through the executor. */
interface Step {
  sessionId: string;
  actionName: string;
  /** With the values that really go to the page. */
  args: Args;
  stepText: string;
  planStepIndex: number | undefined;
  projectId: string | undefined;
}

/** Carries out an agent's browser actions, and records each as a step of the chat. */
export class BrowserActionExecutor implements IBrowserActionExecutor {
  /**
   * The service does the browser work. Its waitForWritesDrained is optional, so an implementation
   * without it skips the drain.
   */
  readonly computerUseService: IComputerUseService;
  readonly eventEmitter: Pick<TypedEmitter<AgentSessionEvents>, 'emit'>;
  /**
   * Without a storage the actions work just the same, but their messages carry hasScreenshot
   * false.
   */
  readonly imageStorage: IImageStorageService | undefined;
  /** By session, for good: an agent that goes on after a refusal means to grant itself access. */
  readonly authStateRefusals = new Map<string, number>();
  /**
   * Has to live as long as the executor, since what one step wrote may turn up in the texts of a
   * later one. A caller may pass its own instance to share it.
   */
  readonly #secrets: WrittenSecrets;

  constructor(
    computerUseService: IComputerUseService,
    eventEmitter: Pick<TypedEmitter<AgentSessionEvents>, 'emit'>,
    imageStorage?: IImageStorageService,
    secrets = new WrittenSecrets(),
  ) {
    this.computerUseService = computerUseService;
    this.eventEmitter = eventEmitter;
    this.imageStorage = imageStorage;
    this.#secrets = secrets;
  }

  async execute(
    sessionId: string,
    actionName: string,
    actionArgs: Args,
    projectId: string | undefined,
    config: Config,
    context: BrowserActionContext,
  ): Promise<ActionExecution> {
    // Must come first: the intent, the guards, the request and the stored message all work on the
    // resolved values, so they agree on what is really written.
    const args = resolveArgs(actionName, actionArgs, config, context);
    const { stepText, shown } = describeIntent(actionName, args, context.intent);
    const { stepIndex, planStepIndex, signal } = context;
    const step: Step = { sessionId, actionName, args, stepText, planStepIndex, projectId };
    // Hidden once here, because `report` below puts this text into each progress event of the
    // call.
    const intent = this.#secrets.hideIn(shown, step);
    // The given fields are spread last, so a report can add waitedMs or errorClass to the fixed
    // ones and would win over a field of the same name.
    const report = (progress: Pick<ActionProgress, 'status'> & Partial<ActionProgress>) => {
      const action = { actionName, intent, stepIndex, planStepIndex, ...progress };
      this.eventEmitter.emit('action:progress', { sessionId, action });
    };

    // An empty text becomes undefined. The value is returned on failure as well, so the caller
    // knows what was waited for even when it did not come.
    const awaitedText = textOf(args.textContent) || undefined;

    report({ status: 'started' });
    try {
      // The guards stand inside the try, so that a refusal reaches the model as an error result
      // instead of rejecting, and before the drain and the invoke, so that a refused action never
      // gets to the browser.
      requireTestingEmail(actionName, args);
      this.#refuseAuthStateMutation(step, config);
      // Undefined when draining is switched off or the service cannot do it. The result is also
      // handed to the caller, whether or not it was long enough to be reported.
      const drainResult = await this.#drainWrites(sessionId, config, signal);
      if (drainResult && drainResult.waitedMs > SHORTEST_REPORTED_DRAIN_MS) {
        const { waitedMs, pendingAtStart: pendingCount } = drainResult;
        report({ status: 'draining', waitedMs, pendingCount });
      }
      // The project ID goes in twice: into the arguments, by way of
      // injectProjectIdIfCredentialAction, and into a copy of the config. The two flags are added
      // only when set, so other requests do not carry them at all.
      const request: BrowserActionRequest = {
        sessionId,
        // The service answers an unknown name with an error that the model can read.
        action: actionName as BrowserActionName,
        args: {
          ...injectProjectIdIfCredentialAction(actionName, args, projectId),
          ...(context.wholeOutline && { fullSnapshot: true }),
          ...(context.goesOn && { goesOn: true }),
        },
        config: { ...config, projectId },
      };
      const observation = await unlessAborted(signal, () => this.computerUseService.invoke(request, signal));
      report({ status: 'completed' });
      const message = await this.#recordStep(step, observation);
      const response = describeForModel(actionName, args, observation);
      return { observation, response, message, drainResult, awaitedText };
    } catch (thrown) {
      // A stop is no failure of the action. It is checked before all else, so that a stopped call
      // leaves no "error" event and no failed step in the chat.
      if (signal?.aborted) throw thrown;
      const pageGuardError = recoverPageGuardError(thrown);
      // Rethrown without an "error" event or a message: the caller has to handle it, not the
      // model.
      if (pageGuardError) throw pageGuardError;
      const message = messageOf(thrown);
      // What was thrown may quote the text that was being typed. The classification, the model's
      // message and the log line below therefore use this version and not `message`.
      const raw = this.#secrets.hideIn(message, step, { error: message });
      const errorClass = classifyBrowserActionError(thrown, raw);
      const error = browserActionErrorMessage(actionName, raw, errorClass);
      console.error(`[BrowserAction] Error executing ${actionName}:`, raw);
      report({ status: 'error', error, errorClass });
      // Resolves instead of rejecting, with an empty screenshot and address, so the agent can read
      // the error and choose another way.
      return {
        observation: { screenshot: '', url: '' },
        response: { url: '', status: 'error', error, errorClass },
        message: this.#recordFailure(step, error, errorClass),
        awaitedText,
      };
    }
  }

  #refuseAuthStateMutation({ sessionId, actionName, args }: Step, config: Config): void {
    // Only run_js can carry such code. The permission has to be exactly true; an absent setting
    // leaves the check on.
    if (actionName !== 'run_js' || config.allowAuthStateMutation === true) return;
    const assessment = assessAuthStateMutation(typeof args.code === 'string' ? args.code : '');
    if (!assessment.blocked) return;
    // A computed key may be harmless: it is refused, but it must not end the run.
    if (!assessment.certain) throw new AuthStateMutationRefusedError(assessment);
    // Certain refusals alone are counted, since uncertain ones have thrown above. For a new
    // session this gives 0 + 1 = 1, and the next one gives 2, which reaches the threshold and goes
    // on to the CredentialRejectedError below.
    const count = (this.authStateRefusals.get(sessionId) ?? 0) + 1;
    this.authStateRefusals.set(sessionId, count);
    if (count < AUTH_STATE_REFUSAL_ESCALATION_THRESHOLD) throw new AuthStateMutationRefusedError(assessment);
    // URL.parse gives null for what is no address, and about:blank has an empty hostname. The `||`
    // covers both cases, where `??` would let the empty name through.
    const host = URL.parse(config.initialUrl ?? '')?.hostname || 'the site';
    throw new CredentialRejectedError({
      host,
      evidence: assessment.reason,
      message: `Zorvanta refused to rewrite protected ${assessment.surface} authentication or authorization state on ${host} (${count} attempts). The supplied account does not have the required access. Provide credentials with the requested role and re-run; do not bypass the role gate by changing browser state.`,
    });
  }

  /** What the last action sent to the server has to arrive before the next one builds on it. */
  async #drainWrites(
    sessionId: string,
    { drainEnabled, drainTimeoutMs = DRAIN_TIMEOUT_MS }: Config,
    signal: AbortSignal | undefined,
  ): Promise<DrainResult | undefined> {
    // Only an explicit false switches the drain off; a config that says nothing about it drains.
    if (drainEnabled === false) return undefined;
    return this.computerUseService.waitForWritesDrained?.(sessionId, drainTimeoutMs, { signal });
  }

  async #recordStep(step: Step, observation: EnvState): Promise<ChatMessage> {
    const { sessionId, actionName, args, stepText, planStepIndex } = step;
    const { screenshot, url, metadata = {}, snapshotKind } = observation;
    const { error, crossEnvironmentContainment, incidentalExternalLogin } = metadata;
    // Kept ahead of the hideIn calls below, which work with the same store and should already know
    // this step.
    this.#secrets.noteStep(step, observation);
    const pageText = pageTextOf(observation);
    // Made before the message, because the screenshot is saved under the same ID and is later
    // found by it.
    const id = newId('msg');
    // Later entries win. The stepText, planStepIndex and status of the step therefore replace
    // arguments of the same name that the model may have sent.
    const actionArgs = {
      ...sanitizeArgs(args),
      // The name of a stored credential tells which account was used.
      ...(args.credentialName !== undefined && { credentialName: args.credentialName }),
      ...(actionName === 'run_js' && buildRunJsResultPayload(metadata)),
      stepText,
      planStepIndex,
      ...(error && { status: 'error', error }),
      ...(crossEnvironmentContainment && { crossEnvironmentContainment }),
      ...(incidentalExternalLogin && { incidentalExternalLogin }),
    };
    return {
      id,
      sessionId,
      role: 'system',
      actionName,
      actionArgs: this.#secrets.hideIn(actionArgs, step, metadata),
      hasScreenshot: await this.#storeScreenshot(step, id, screenshot),
      url: this.#secrets.hideIn(url, step, metadata),
      timestamp: Date.now(),
      ...(pageText && { a11ySnapshotText: this.#secrets.hideInOutline(pageText, step, metadata) }),
      ...(snapshotKind && { a11ySnapshotKind: snapshotKind }),
    };
  }

  /**
   * The counterpart of #recordStep for an action that threw: there is no observation, so the
   * message has no address, outline or picture, and its text names the action and the error. The
   * error goes to hideIn in place of the metadata.
   */
  #recordFailure(step: Step, error: string, errorClass: string): ChatMessage {
    const { sessionId, actionName, args, stepText, planStepIndex } = step;
    const actionArgs = { ...sanitizeArgs(args), stepText, planStepIndex, status: 'error', error, errorClass };
    return {
      id: newId('msg'),
      sessionId,
      role: 'system',
      text: `${formatActionName(actionName)} failed: ${error}`,
      actionName,
      actionArgs: this.#secrets.hideIn(actionArgs, step, { error }),
      hasScreenshot: false,
      timestamp: Date.now(),
    };
  }

  /** Tells whether there is a stored picture. */
  async #storeScreenshot(
    { projectId, sessionId }: Step,
    messageId: string,
    base64: string,
  ): Promise<boolean> {
    // Nothing to store is no error: an empty picture, a session without a project or an executor
    // without storage simply gives false.
    if (!base64 || !projectId || !this.imageStorage) return false;
    try {
      await this.imageStorage.save({ type: 'message', projectId, sessionId, messageId, base64 });
      return true;
    } catch (error) {
      // Swallowed on purpose of the result: the browser has already carried out the action, and a
      // rejection from here would make `execute` report it as failed, so the model might do it
      // twice.
      console.error('[BrowserActionExecutor] Failed to save screenshot:', error);
      return false;
    }
  }
}

/** Where agents write the tokens of values that are new in every run, and look for them again. */
const ARGUMENT_WITH_TOKENS = new Map<string, string>([
  ...WRITTEN_ARGUMENT,
  ['wait_for_element', 'textContent'],
]);

/** The call's own arguments stay as they are: a plan made from them must ask for fresh values, too. */
function resolveArgs(
  actionName: string,
  actionArgs: Args,
  config: Config,
  { turnTimestamp }: BrowserActionContext,
): Args {
  // The spread hands over a shallow copy, so the normalisation can set fields without touching the
  // caller's object. It runs before the tokens are resolved.
  const args = normalizeTestingEmailWrite(actionName, { ...actionArgs }, config);
  const argument = ARGUMENT_WITH_TOKENS.get(actionName);
  // Undefined for an action without an entry in the map. Then, as for an argument that is not a
  // string, the arguments are returned without a look for tokens.
  const text = argument && args[argument];
  return typeof text === 'string'
    ? { ...args, [argument!]: resolveTokens(text, tokenValuesOf(config, turnTimestamp)) }
    : args;
}
