/*
 * Takes a tool call of the model to the browser or the phone and brings the result back. A call is
 * first completed, then held against the gates that may refuse it, then run, and the screen it
 * returns is read for facts that later calls depend on. The instance remembers across calls
 * whether a sign-in was tried, which web address the phone shows and which answer has had its
 * whole outline, so calls must go through it in the order in which they happen. The user's places
 * are read afresh for each call that needs them.
 */
import type { ChatSession, SessionConfig, TraceEntry } from '@zorvanta/shared-types';
import { detectWrongStartStateForAuthSurface, isSignInAttempt } from '../accounts/authStartStateDetector.ts';
import { typingByName } from '../accounts/credentialBinding.ts';
import { screenIndicatesVerificationPending } from '../accounts/testingEmailIntent.ts';
import { browserActionsOf, kindOf } from '../contracts/actionKinds.ts';
import type { BrowserSessionConfig, DrainResult, UserPlaces } from '../contracts/browserService.ts';
import type {
  BrowserActionContext,
  IBrowserActionExecutor,
  IMobileActionExecutor,
  ToolCall,
  ToolCallContext,
  ToolCallResult,
} from '../contracts/loop.ts';
import type { BaseDeps, RuntimeHooks } from '../contracts/runtime.ts';
import type { LogLevel } from '../contracts/sink.ts';
import { unlessAborted } from '../ground/abort.ts';
import type { TurnFacts } from '../runtime/turnFacts.ts';
import { isFileProtocolUrl } from '../scope/navigationScope.ts';
import { loginOfApp } from '../scope/ownLogins.ts';
import { isNamedAddress, placesIn } from '../scope/userPlaces.ts';
import { isBrowserAction } from '../tools/browserTools.ts';
import { isMobileAction } from '../tools/mobileTools.ts';
import { needsWholeOutline } from '../trace/upkeep.ts';
import { pageTextOf } from './actionResponse.ts';
import { resultOf } from './actionResult.ts';
import { withoutNamedSecrets } from './namedSecrets.ts';
import { explainNavigation } from './navigationNote.ts';
import type { ScreenCheckpoints } from './screenCheckpoints.ts';
import type { TypedValues } from './typedValues.ts';
import {
  type EmailHost,
  necessityContextText,
  noteTestingEmailWrite,
  refuseDiscoveryWrite,
  refuseUngroundedCode,
} from './writeGates.ts';

/**
 * Read through the reference at each call and not copied at construction, so an executor or a
 * signal that the agent replaces later takes effect with the next action.
 */
export interface ActionPathsHost
  extends EmailHost,
    Pick<RuntimeHooks, 'currentPlanStepIndex' | 'onBrowserActionDispatched' | 'onBrowserActionError'> {
  readonly baseDeps: Pick<BaseDeps, 'authorship' | 'mobileMcpService'>;
  /**
   * Links from mails, kept apart from the mail texts. Both are searched for hosts, and a host
   * without the set just has the texts.
   */
  readonly emailState: EmailHost['emailState'] & { readonly mailedLinks?: ReadonlySet<string> };
  readonly unattendedRun: boolean;
  readonly conversationTrace: readonly TraceEntry[];
  /**
   * Null makes a browser action throw, whereas a missing phone executor comes back to the model as
   * an error result.
   */
  readonly browserActionExecutor: IBrowserActionExecutor | null;
  readonly mobileActionExecutor: IMobileActionExecutor | null;
  readonly runAbortSignal: AbortSignal | undefined;
  readonly typedValues: TypedValues;
  readonly screenCheckpoints: ScreenCheckpoints;
  readonly turnFacts: Pick<TurnFacts, 'recordRuntimeRevealedFact' | 'recordStartupMilestone'>;
  /** No action gets ahead of what the user has just written. */
  untilHeard?(): Promise<void>;
  /** What the user has written about. */
  readUserPlaces?(session: ChatSession): Promise<UserPlaces>;
  log(level: LogLevel, source: string, msg: string, data?: unknown): void;
}

/** The one way from an agent's model to the page or the phone. */
export class ActionPaths {
  /** Null until a navigation of the current loop has told. */
  _lastNavPageSettled: boolean | null = null;
  /**
   * Set anew by each completed browser action. A page that says nothing of a canvas counts as
   * false, unlike the settled state, which then keeps its former value.
   */
  _lastCanvasDominant = false;
  /** The web address that the agent has opened on its phone, until it is in the app again. */
  #openedOnPhone: string | undefined;
  /** From now on a signed-in page is the agent's own doing. */
  #hasTriedToSignIn = false;
  /** The answer during which the model was last shown a whole page. */
  #answerWithOutline: TraceEntry | undefined;
  readonly #host: ActionPathsHost;

  constructor(host: ActionPathsHost) {
    this.#host = host;
  }

  get lastCanvasDominant(): boolean {
    return this._lastCanvasDominant;
  }

  lastNavigationSettled(): boolean | null {
    return this._lastNavPageSettled;
  }

  /**
   * The order is the rule here: gates see the completed call, the wait comes after them, and the
   * screen is read before the reminder is added.
   */
  async executeAction(given: ToolCall, context: ToolCallContext): Promise<ToolCallResult> {
    const host = this.#host;
    const call = complete(given);
    // Comes before the action, so that the screen which the same call brings back can already be
    // read as one that waits for a mail.
    noteTestingEmailWrite(host, call, context.session.config);
    // The checkpoint is asked only when the code gate has let the call pass.
    const refusal =
      (await refuseUngroundedCode(host, call, context.session)) ??
      host.screenCheckpoints.maybeBlockForObservationCheckpoint(call, context);
    // Leaves before the screen is read and the reminder is taken, so a pending reminder stays for
    // a later call.
    if (refusal) return refusal;
    await host.untilHeard?.();
    // Both must hold. An agent with a phone can still use its browser, and its "navigate" goes
    // there.
    const isForPhone = context.isMobile && isMobileAction(call.name);
    const result = isForPhone
      ? await this.executeMobileAction(call, context)
      : await this.executeBrowserAction(call, context);
    this.#learnFromScreen(call, context, result);
    const reminder = host.screenCheckpoints.takeReminder();
    // Builds a new result and leaves the executor's own response object as it was.
    return reminder ? { ...result, response: { ...result.response, reminder } } : result;
  }

  /** Throws what must end the turn: a page that lets no test in, or a runtime without a browser. */
  async executeBrowserAction(given: ToolCall, context: ToolCallContext): Promise<ToolCallResult> {
    const host = this.#host;
    const executor = host.browserActionExecutor;
    if (!executor) throw new Error('[BaseRuntime] Browser actions not available — no computerUseService');
    // The method can also be called directly, without executeAction, so it cannot count on
    // completed arguments.
    const call = complete(given);
    const { name, args } = call;
    const { id: sessionId, projectId, config } = context.session;
    // Stands before the milestone and the hook, so a refused write is not reported as dispatched.
    const refusal = refuseDiscoveryWrite(host, call, context.session);
    if (refusal) return refusal;

    const milestone = { toolName: name, isMobile: false, iteration: context.iteration };
    host.turnFacts.recordStartupMilestone('first_browser_tool_dispatched', milestone);
    host.onBrowserActionDispatched(name);
    if (config.extensionPath) {
      const details = { sessionId, projectId, extensionPath: config.extensionPath, action: name };
      host.log('info', 'BaseRuntime', 'executeBrowserAction with extension', details);
    }
    // Both values belong to this action alone; the stored configuration would hand them on to later chats.
    const actionConfig: BrowserSessionConfig = {
      ...config,
      unattendedRun: host.unattendedRun,
      planStepText: necessityContextText(host),
      ...(leadsBeyondApp(call, config) && { userPlaces: await this.#openPlaces(context.session) }),
    };
    // goesOn looks at the calls before this one in the same answer: for the third of three browser
    // calls it is true, for the first the slice is empty and it is false. wholeOutline is worked
    // out once per action, because asking for it changes what the next action gets.
    const actionContext: BrowserActionContext = {
      intent: intentOf(args),
      stepIndex: context.stepIndex,
      planStepIndex: host.currentPlanStepIndex(),
      turnTimestamp: context.turnTimestamp,
      signal: host.runAbortSignal,
      wholeOutline: this.#lacksWholeOutline(),
      goesOn: context.calls.slice(0, context.callIndex).some(({ name }) => isBrowserAction(name)),
    };
    const execution = await executor.execute(sessionId, name, args, projectId, actionConfig, actionContext);
    host.turnFacts.recordStartupMilestone('first_browser_tool_completed', milestone);

    const { response, observation, message, drainResult } = execution;
    // Done before the source is taken from the response and copied to the stored message.
    host.typedValues.captureVerbatimTypedValue(call, response, config);
    const { verbatimInputSource } = response;
    if (verbatimInputSource && message) message.actionArgs = { ...message.actionArgs, verbatimInputSource };
    if (response.status === 'error' && typeof response.error === 'string')
      host.onBrowserActionError(name, response.error);
    // Uses the completed call: a secret's name that was sent as plain text stands in
    // credentialName by now.
    host.typedValues.noteCredentialTyped(name, response, call.args.credentialName);
    if (drainResult) this.#logDrain(drainResult, call, context);
    // An action that tells nothing of settling leaves the last known answer in place instead of
    // wiping it.
    this._lastNavPageSettled = observation.metadata?.pageSettled ?? this._lastNavPageSettled;
    this._lastCanvasDominant = observation.canvasDominant === true;
    const navigateNote = explainNavigation(host, observation.metadata?.navigateMeta);
    // Has to be added before resultOf puts together what the model gets.
    if (navigateNote) response.navigateNote = navigateNote;
    return resultOf(call, context, execution);
  }

  /** What the user has written about, and where the app's own mail leads: often by way of another site. */
  async #openPlaces(session: ChatSession): Promise<UserPlaces | undefined> {
    const places = await this.#host.readUserPlaces?.(session);
    // Without a reader for places there is nothing to compare with. The phone checks take
    // undefined as a pass, not as an empty list that would refuse everything.
    if (!places) return undefined;
    const { _fetchedEmailTexts: mails, mailedLinks = [] } = this.#host.emailState;
    const { hosts: mailed } = placesIn([...mails, ...mailedLinks]);
    const { hosts, hostsAskedFor = [] } = places;
    // Mailed hosts go behind the user's own in both lists, and secretHosts is passed on unchanged:
    // a link in a mail does not add to the places where a secret belongs.
    return { ...places, hosts: [...hosts, ...mailed], hostsAskedFor: [...hostsAskedFor, ...mailed] };
  }

  async executeMobileAction(given: ToolCall, context: ToolCallContext): Promise<ToolCallResult> {
    const host = this.#host;
    const executor = host.mobileActionExecutor;
    if (!executor) return { response: { status: 'error', error: 'Mobile executor not available' } };
    const call = complete(given);
    const { name, args } = call;
    const { id: sessionId, projectId, config } = context.session;
    // Read only for actions that type a secret. An address to be opened is checked with places
    // that #refuseOnPhone reads itself.
    const places = kindOf(name) === 'secret' ? await this.#openPlaces(context.session) : undefined;
    // The web address comes first and the app second, which is asked about only when there are
    // places to go by.
    const refusal =
      (await this.#refuseOnPhone(call, context.session)) ??
      (places && (await this.#refuseApp(context.session, places)));
    // Carries no observation, so #learnFromScreen passes over it and no stale screen is taken for
    // a new one.
    if (refusal) return { response: { status: 'error', error: refusal } };
    const milestone = { toolName: name, isMobile: true, iteration: context.iteration };
    host.turnFacts.recordStartupMilestone('first_browser_tool_dispatched', milestone);
    // In a row of three phone calls the middle one has both goesOn and isFollowed, the first just
    // isFollowed and the last just goesOn. Browser calls in between do not count.
    const execution = await unlessAborted(host.runAbortSignal, () =>
      executor.execute(sessionId, name, args, projectId, config, {
        intent: intentOf(args),
        stepIndex: context.stepIndex,
        planStepIndex: host.currentPlanStepIndex(),
        skipScreenshot: context.skipScreenshotSet.has(context.callIndex),
        goesOn: context.calls.slice(0, context.callIndex).some(({ name }) => isMobileAction(name)),
        isFollowed: context.calls.slice(context.callIndex + 1).some(({ name }) => isMobileAction(name)),
        turnTimestamp: context.turnTimestamp,
        signal: host.runAbortSignal,
        secretHosts: places?.secretHosts,
      }),
    );
    host.turnFacts.recordStartupMilestone('first_browser_tool_completed', milestone);
    return resultOf(call, context, execution);
  }

  /** A phone shows no address, so what it opens is looked at here. Links into the app have a scheme of their own. */
  async #refuseOnPhone({ name, args }: ToolCall, session: ChatSession): Promise<string | undefined> {
    // Cleared before anything is checked or run. Opening a link of the app's own scheme does not
    // clear it, so after a web page a secret waits for a launch or restart.
    if (name === 'mobile_launch_app' || name === 'mobile_restart_app') this.#openedOnPhone = undefined;
    const isSecret = kindOf(name) === 'secret';
    // Three cases: a secret is judged by the address opened earlier, an opening by the address it
    // asks for, and other actions have none and pass.
    const address = isSecret
      ? this.#openedOnPhone
      : name === 'mobile_open_url'
        ? String(args.url)
        : undefined;
    if (!address || !/^(?:https?|file|content):/i.test(address.trim())) return undefined;
    const places = await this.#openPlaces(session);
    if (!places) return undefined;
    // Where no separate list for secrets was given, the general one decides.
    const hosts = isSecret ? (places.secretHosts ?? places.hosts) : places.hosts;
    // Just for the message. An address that does not parse, or has no host, is shown whole.
    const place = URL.parse(address)?.host || address;
    if (isNamedAddress({ hosts }, address)) {
      // Remembered when the opening is allowed, before the phone has carried it out. A later
      // secret is then measured against this address.
      if (!isSecret) this.#openedOnPhone = address;
      return undefined;
    }
    return isSecret
      ? `The phone shows ${place}, for which the secret was not stored, so it was not typed. Go back to the app under test by mobile_launch_app.`
      : `The user has not named ${place}, so it was not opened. Tap the link in the app that leads there, or ask the user for the address if the task needs it.`;
  }

  /** Others may name another app than the user's accounts are for, in the project or in the plan that is run. */
  async #refuseApp(
    { id, projectId }: ChatSession,
    { secretHosts = [] }: UserPlaces,
  ): Promise<string | undefined> {
    const { authorship, mobileMcpService } = this.#host.baseDeps;
    const { app } = (await mobileMcpService?.getActiveDevice(id)) ?? {};
    // A device that does not name its app, or a project without this check, gives nothing to
    // refuse by.
    if (!app || !authorship?.isOwnPhoneApp) return undefined;
    const login = loginOfApp(app);
    // The user's word is looked up first and spares the query. A query that fails counts as "not
    // the project's app", so the secret stays untyped and the user is asked.
    const isOwn =
      secretHosts.includes(login) || (await authorship.isOwnPhoneApp(projectId, app).catch(() => false));
    // The quoted question has to keep the login as loginOfApp writes it, since the user's consent
    // is later looked up in that form. The model is told to repeat it word for word for the same
    // reason.
    return isOwn
      ? undefined
      : `The phone shows ${login}, for which the secret was not stored, so it was not typed. That is no fault of the app. Ask the user in these words: "Are the project's accounts for ${login}?" Until the user has said so, there is no verdict on what lies behind it.`;
  }

  #learnFromScreen(call: ToolCall, { session }: ToolCallContext, result: ToolCallResult): void {
    const { response, observation } = result;
    // Refused phone calls come without a screen, and nothing can be learned from them.
    if (!observation) return;
    const host = this.#host;
    const { url } = observation;
    const pageText = pageTextOf(observation);
    // For the facts that are recorded. The checkpoints at the end get the address as it was
    // observed.
    const shownUrl = withoutNamedSecrets(url);
    // Both are needed: a page that says "check your inbox" means nothing for the agent as long as
    // it has not written its testing address.
    if (host.emailState._canonicalEmailWritten && screenIndicatesVerificationPending(pageText)) {
      host.emailState._emailVerificationExpected = true;
      host.turnFacts.recordRuntimeRevealedFact({
        kind: 'capability_required',
        provenance: 'runtime_observed',
        confidence: 'high',
        source: 'testingEmailPolicy.screenIndicatesVerificationPending',
        message: 'The product screen indicates email verification is pending.',
        data: { capability: 'email_verification', url: shownUrl },
      });
    }
    // An action may report its failure by status or by an error text alone, and neither may count
    // as an attempt.
    const hasTakenPlace = response.status !== 'error' && !response.error;
    // Must stand before the check below: the step that signs in often returns the signed-in page
    // itself. Nothing in this class sets it back to false.
    if (hasTakenPlace && isSignInAttempt(call.name, response.clickTarget)) this.#hasTriedToSignIn = true;
    const wrongStart = detectWrongStartStateForAuthSurface({
      scope: session.config.browserNavigationScope,
      currentUrl: shownUrl,
      screenContent: pageText,
      signInAttempted: this.#hasTriedToSignIn,
    });
    if (wrongStart) host.turnFacts.recordRuntimeRevealedFact(wrongStart);
    host.screenCheckpoints.updateObservationScreenState(url);
  }

  /** Once for each answer of the model: what its later actions change builds on that. */
  #lacksWholeOutline(): boolean {
    const { conversationTrace: trace } = this.#host;
    const answer = trace.at(-1);
    // Compares by identity. Of three actions after one answer the first may get the whole outline,
    // and the others do not while that entry stays the last. With an empty trace both sides are
    // undefined, so the answer is no. When the outline is not needed, nothing is noted and the
    // next action asks again.
    if (answer === this.#answerWithOutline || !needsWholeOutline(trace)) return false;
    this.#answerWithOutline = answer;
    return true;
  }

  #logDrain(
    { drained: _, ...drain }: DrainResult,
    { name: actionName }: ToolCall,
    { session, iteration }: ToolCallContext,
  ): void {
    // Nothing was waiting when the action began, so there is nothing to tell.
    if (drain.pendingAtStart === 0) return;
    const { id: sessionId, projectId } = session;
    const details = { sessionId, actionName, iteration, ...drain, projectId };
    this.#host.log('info', 'BrowserActionExecutor', 'drain', details);
  }
}

/** Models also send calls without any arguments, and write a secret's name as if it were a text. */
function complete(call: ToolCall): ToolCall {
  // Turns a text that is a secret's name into the credential action, which is why the gates and
  // the choice of path must use this name and not the one the model sent.
  const { actionName: name, args } = typingByName(call.name, call.args ?? {});
  return { ...call, name, args };
}

const intentOf = ({ intent }: ToolCall['args']): string | undefined =>
  typeof intent === 'string' ? intent.trim() : undefined;

/**
 * For these kinds no address in the arguments could settle the matter, so they get the user's
 * places whatever they are called with.
 */
const LEADS_ANYWHERE = browserActionsOf('ask', 'upload', 'script', 'secret');

/** Most addresses are the app's own. From a local page every file of the machine is a link away. */
function leadsBeyondApp({ name, args }: ToolCall, { initialUrl = '' }: SessionConfig): boolean {
  if (LEADS_ANYWHERE.has(name) || isFileProtocolUrl(initialUrl)) return true;
  // "/cart", "?page=2" and "#top" stay on the app's site. A double slash at the start names
  // another host, so the pattern leaves it to the lines below.
  if (name !== 'navigate' || typeof args.url !== 'string' || /^(?:\/(?!\/)|[.?#])/.test(args.url))
    return false;
  const host = URL.parse(args.url)?.host;
  // Unsure cases count as leading beyond: an address that does not parse, or an app without a
  // usable initial address. The host includes the port, so the same name on another port is
  // another place.
  return !host || host !== URL.parse(initialUrl)?.host;
}
