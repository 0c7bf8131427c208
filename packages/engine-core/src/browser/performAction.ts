import { browserActionsOf, INPUTS } from '../contracts/actionKinds.ts';
import type { BrowserActionRequest, EnvState, EnvStateMetadata } from '../contracts/browserService.ts';
import { LOST_MEANWHILE } from '../errors/lostPage.ts';
import type { ActionCall, ActionOutcome } from './actions/action.ts';
import { ACTIONS, type EngineActionName } from './actions/index.ts';
import { waitForWrites } from './activity/writeDrain.ts';
import { captureState } from './capture/captureState.ts';
import { tellMereClosing } from './clicking/judgeClick.ts';
import { watchForBlocks } from './guards/watchForBlocks.ts';
import { TimeLimitError } from './limits.ts';
import { stopLoading } from './navigation/arrival.ts';
import { forgetFiles } from './navigation/freshFiles.ts';
import { keepInside } from './navigation/keepInside.ts';
import { closeRefusedFiles } from './navigation/localFiles.ts';
import type { HeldSession } from './sessions/heldSession.ts';
import { closeWhenIdle } from './sessions/idle.ts';
import { readySession } from './sessions/readySession.ts';
import { withRecovery } from './sessions/recovery.ts';
import type { BrowserSession } from './sessions/session.ts';

/** What an action that was stopped gets to come to its end. After that its page goes, so that the next one can begin. */
const STOP_LIMIT_MS = 15_000;
/** And that is what its server gets to answer in. Then the page before it stays. */
const STOPPED_SERVER_MS = 5_000;

const MAY_LEAVE = browserActionsOf('navigate', 'tab', 'click', 'key');
const LEAVES_RING = browserActionsOf('look', 'scroll', 'wait', 'check');
const SAVING_LIMIT_MS = 4000;

/** They mean something that the agent has seen. */
const NEEDS_SEEN_PAGE = browserActionsOf(...INPUTS, 'hover', 'script');
/** Of everything else it may matter that it happens once: an order is paid, or a record added. */
const IS_REPEATABLE = browserActionsOf('look', 'open', 'wait', 'check', 'scroll', 'resize');

const NOT_DONE =
  'The page had to be opened again before this action, which was not carried out. Look at the page as it is now.';
const failWith = (error: string): ActionOutcome => ({ metadata: { error } });

/** One action from beginning to end, when it is its session's turn. */
export async function performAction(
  held: HeldSession,
  request: BrowserActionRequest,
  stop?: AbortSignal,
): Promise<EnvState> {
  return held.inTurn(async turn => {
    clearTimeout(held.idleTimer);
    const isOtherPage = await readySession(held, request, turn.signal);
    const { action: patience } = held.host.patience;
    const endAfter = (milliseconds: number) =>
      setTimeout(() => {
        // Whatever still works on this page must not get in the way of the next action.
        held.browser?.giveUp(held.browser.page);
        turn.abort(new TimeLimitError(request.action, patience));
      }, milliseconds);
    let limit = endAfter(patience);
    let serverLimit: NodeJS.Timeout | undefined;
    const hurry = () => {
      clearTimeout(limit);
      limit = endAfter(STOP_LIMIT_MS);
      serverLimit = setTimeout(() => {
        if (held.browser?.activity.awaitsServer) stopLoading(held.browser.page).catch(() => {}); // The page is gone.
      }, STOPPED_SERVER_MS);
    };
    stop?.addEventListener('abort', hurry);
    try {
      const signal = stop ? AbortSignal.any([turn.signal, stop]) : turn.signal;
      signal.throwIfAborted();
      const { action } = request;
      const carryOut = (session: BrowserSession) => act(session, request, held, signal);
      const maybeDone = IS_REPEATABLE.has(action) ? undefined : failWith(LOST_MEANWHILE);
      const outcome =
        isOtherPage && NEEDS_SEEN_PAGE.has(action)
          ? failWith(NOT_DONE)
          : await withRecovery(held, signal, carryOut, maybeDone ? async () => maybeDone : carryOut);
      signal.throwIfAborted();
      // Many pages are lost by what an action has set off.
      const afterLoss = { ...outcome, metadata: { ...maybeDone?.metadata, ...outcome.metadata } };
      const shown = await withRecovery(
        held,
        signal,
        session => showOutcome(session, request, outcome),
        session => showOutcome(session, request, afterLoss),
      );
      return describeAction(held.browser!, shown);
    } catch (error) {
      // Errors quote addresses and what the page says.
      const { guards } = held.browser ?? {};
      if (guards && error instanceof Error) error.message = guards.secrets.hideIn(error.message);
      throw error;
    } finally {
      stop?.removeEventListener('abort', hurry);
      clearTimeout(limit);
      clearTimeout(serverLimit);
      closeWhenIdle(held);
      if (held.browser) void held.screencast.follow(held.browser.page);
    }
  }, stop);
}

async function act(
  session: BrowserSession,
  request: BrowserActionRequest,
  { hooks }: HeldSession,
  signal: AbortSignal,
): Promise<ActionOutcome> {
  const { context, page } = session;
  const { action, args } = request;
  const call: ActionCall = { session, action, args };
  session.signal = signal;
  if (args.goesOn !== true) session.view.outlines.beginAnswer();
  session.view.outlines.noteWritten(args.text ?? args.value ?? args.label);
  session.tabs.dialogAnswer = typeof args.dialogAnswer === 'string' ? args.dialogAnswer : undefined;
  try {
    // The ring tells where the latest click went, and is in the way of whatever is done next.
    if (!LEAVES_RING.has(action)) session.view.click = undefined;
    // What is still being saved would be lost with the page.
    if (MAY_LEAVE.has(action)) await waitForWrites(session, SAVING_LIMIT_MS, signal);
    await forgetFiles(session, request).catch(() => {}); // The page may hang.
    const ofHost = hooks.dispatchPlatformAction(call);
    if (ofHost) return await ofHost;
    if (!Object.hasOwn(ACTIONS, action)) throw new Error(`Unknown browser action: ${action}`);
    return await ACTIONS[action as EngineActionName](call as never);
  } catch (error) {
    const hasClosedItself = page.isClosed() && !session.hasLost(page) && !context.isClosed();
    if (!hasClosedItself && !isAboutLeftDocument(error)) throw error;
    const event = hasClosedItself ? 'closed' : 'went to another document';
    return {
      metadata: { note: `The page ${event} before this action was finished. Look whether it took effect.` },
    };
  }
}

function isAboutLeftDocument(error: unknown): boolean {
  return /Execution context was destroyed|Frame was detached/i.test(String(error));
}

/** By now the action has happened and its effect has shown. Looks at where that has led, and shows the page. */
async function showOutcome(
  session: BrowserSession,
  request: BrowserActionRequest,
  outcome: ActionOutcome,
): Promise<EnvState> {
  await session.tabs.follow();
  await closeRefusedFiles(session);
  const containment = await keepInside(session, request);
  await watchForBlocks(session, request);
  const state = await captureState(session, {
    full: outcome.fullOutline === true || request.args.fullSnapshot === true,
    picture: outcome.picture,
  });
  tellMereClosing(session, outcome.metadata ?? {}, state);
  const error = explainTiming(session, request, outcome.metadata?.error);
  return { ...state, metadata: { ...outcome.metadata, ...(error && { error }), ...containment } };
}

/** Models take longer for an answer than many a message stays. */
const explainTiming = ({ view }: BrowserSession, { args }: BrowserActionRequest, error?: string) =>
  error && args.goesOn !== true && view.outlines.hasTakenAway(args)
    ? `${error} It was there when you last looked. If it stays only for seconds, such as an "Undo", that is no fault of the app: bring it back, and use it in the same answer as what brings it.`
    : error;

/** Notes and events are told only once, so this waits until nothing can get lost any more. */
function describeAction(
  session: BrowserSession,
  { screenshot, metadata = {}, ...texts }: EnvState,
): EnvState {
  const notes = [metadata.note, ...session.takeNotes()].filter(Boolean);
  const described: EnvStateMetadata = {
    ...metadata,
    ...(notes.length > 0 && { note: notes.join('\n') }),
    ...session.tabs.describe(),
    events: session.activity.takeDigest(),
  };
  const { config, guards } = session;
  return { screenshot, ...guards.secrets.hideIn({ ...texts, metadata: described }, config) };
}
