// An agent that can do nothing but act, with everything that leaves it on the way.
import type { ChatSession, RevealedFact, SessionConfig } from '@zorvanta/shared-types';
import type { EnvState, IComputerUseService } from '../contracts/browserService.ts';
import type { IMobileActionExecutor, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import type { SinkEvent } from '../contracts/sink.ts';
import { forwardMessage } from '../runtime/messageForwarding.ts';
import { ActionPaths, type ActionPathsHost } from './actionPaths.ts';
import { BrowserActionExecutor } from './browserActionExecutor.ts';
import { ScreenCheckpoints } from './screenCheckpoints.ts';
import { TypedValues } from './typedValues.ts';

/**
 * The default session of `startAgent`; a test against a real browser passes the id of the session
 * it opened.
 */
export const SESSION_ID = 'session-1';

/** A browser that answers every action with the same page, and keeps the requests. */
export function fakeBrowser(page: Partial<EnvState> = {}) {
  // Each request is kept by reference, in call order, before the answer is made. The `page` fields
  // are spread at the time of the call, so a test that changes the returned `page` changes the
  // next answer, and a field in it wins over the default url and screenshot.
  const requests: Parameters<IComputerUseService['invoke']>[0][] = [];
  const browser: IComputerUseService = {
    async invoke(request) {
      requests.push(request);
      return { screenshot: 'cGljdHVyZQ==', url: 'https://shop.test/', ...page };
    },
    async cleanupSession() {},
  };
  return { requests, browser, page };
}

interface AgentOptions {
  browser: IComputerUseService;
  config?: Partial<SessionConfig>;
  notesScreensDown?: boolean;
  phone?: IMobileActionExecutor;
  sessionId?: string;
}

export function startAgent({
  browser,
  config,
  notesScreensDown = false,
  phone,
  sessionId = SESSION_ID,
}: AgentOptions) {
  // The cast hides that only the id, the project and the config are filled in; code that reads
  // other fields of the session gets undefined here. Fields of `config` win over the defaults.
  const session = {
    id: sessionId,
    projectId: 'project-1',
    config: { model: 'test:model', screenWidth: 1280, screenHeight: 720, ...config },
  } as ChatSession;
  const facts: RevealedFact[] = [];
  const errors: string[] = [];
  const events: unknown[] = [];
  const sinkEvents: SinkEvent[] = [];
  const sink = { emit: (event: SinkEvent) => void sinkEvents.push(event), async flush() {}, destroy() {} };
  // `push` returns the new length, so this is true for every event, as if a listener had taken it.
  const emitter = { emit: (name: string, payload: unknown) => events.push({ name, payload }) > 0 };

  // Held in variables because the host and the caller must share the same instances: a test can
  // then look at what the actions left in them.
  const typedValues = new TypedValues();
  const checkpoints = new ScreenCheckpoints({ isObservationCheckpointEnabled: () => notesScreensDown });
  // Callbacks either do nothing, return a fixed answer or fill one of the arrays above. Log lines
  // go into the same sink as the messages, so `sinkEvents` holds both in their order.
  const host: ActionPathsHost = {
    baseDeps: {},
    unattendedRun: true,
    conversationTrace: [],
    _currentTaskDescription: 'Try the shop.',
    browserActionExecutor: new BrowserActionExecutor(browser, emitter, { async save() {} }),
    mobileActionExecutor: phone ?? null,
    runAbortSignal: undefined,
    emailState: {
      _canonicalEmailWritten: false,
      _canonicalEmailUsedForSignup: false,
      _emailVerificationExpected: false,
      _fetchedEmailTexts: [],
    },
    typedValues,
    screenCheckpoints: checkpoints,
    turnFacts: {
      recordStartupMilestone() {},
      recordRuntimeRevealedFact: fact => void facts.push(fact),
    },
    currentPlanStepIndex: () => 2,
    onBrowserActionDispatched() {},
    onBrowserActionError: (_, error) => void errors.push(error),
    currentPlanStepText: () => 'Buy a mug.',
    log: (level, source, msg, data) => sink.emit({ kind: 'log', ts: 0, sessionId, level, source, msg, data }),
  };
  const paths = new ActionPaths(host);

  // Shared by all calls of one agent, and raised before the action runs: the first call is step 1
  // with the id `call-1`, and a call that throws still uses up its number.
  let stepIndex = 0;
  async function act(
    name: string,
    args: Record<string, unknown> = {},
    context: Partial<ToolCallContext> = {},
  ): Promise<ToolCallResult> {
    stepIndex += 1;
    // `context` is spread last, so a test can override any default, even `stepIndex`. The call is
    // mobile exactly when a phone was passed in.
    const result = await paths.executeAction(
      { name, args, toolCallId: `call-${stepIndex}` },
      {
        isMobile: phone !== undefined,
        snapshotOnly: false,
        iteration: 1,
        sessionId,
        session,
        callIndex: 0,
        calls: [],
        skipScreenshotSet: new Set(),
        stepIndex,
        turnTimestamp: 1_750_000_000,
        ...context,
      },
    );
    // Reached only when the action did not throw, and skipped for results without a message.
    if (result.message) forwardMessage(sink, { sessionId, message: result.message });
    return result;
  }
  // The arrays are live: later calls of `act` go on filling them, so a test need not fetch them
  // again.
  return { act, host, paths, checkpoints, typedValues, facts, errors, events, sinkEvents };
}
