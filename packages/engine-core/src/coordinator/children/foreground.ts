// The turn waits for the child. All of them share one browser, one after the other: pages and sign-in carry over.
import type { ChatSession } from '@zorvanta/shared-types';
import { captureProjectBrowserProfile } from '../../accounts/browserProfile.ts';
import { childBrowserOf } from '../../contracts/coordinator.ts';
import type { ExplorerResult } from '../../contracts/explorer.ts';
import { messageOf } from '../../errors/errorText.ts';
import type { ExplorerRuntime } from '../../explorer/explorerRuntime.ts';
import { isCredentialAction } from '../../tools/browserTools.ts';
import { isFunctionCallPart } from '../../trace/parts.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import { keepWait } from '../conversation/unfinishedWork.ts';
import type { CoordinatorRuntime } from '../coordinatorRuntime.ts';
import type { ChildState, CoordinatorTurn } from '../turn.ts';
import { endChild, recordEnd } from './childEnd.ts';
import type { ChildBrowser } from './childPrompt.ts';
import { authContextOf } from './childSession.ts';
import { enterExplorer, explore } from './explorerChild.ts';
import { askUser, haltAfter } from './halts.ts';
import { orderAfterFacts } from './resumeFromFacts.ts';
import type { SpawnOutcome } from './spawn.ts';
import type { ExplorerOrder } from './spawnGates.ts';

export async function runInForeground(
  runtime: CoordinatorRuntime,
  turn: CoordinatorTurn,
  order: ExplorerOrder,
): Promise<Extract<SpawnOutcome, { kind: 'ended' }>> {
  // It may have waited for its turn in the browser.
  turn.signal.throwIfAborted();
  const entered = await enterExplorer(runtime, turn, order);
  const { child } = entered;
  const sessionId = childBrowserOf(runtime.sessionId);
  const browser = await prepareBrowser(runtime, turn, order, sessionId);

  const { agent, end } = await explore(runtime, turn, order, entered, browser);
  const halt = agent && haltAfter(runtime, turn, order.session, agent, end.result);
  endChild(runtime, turn, child, end);
  await Promise.all([
    recordEnd(runtime, turn, entered),
    agent && !turn.signal.aborted && keepSignIn(runtime, order, sessionId, agent),
  ]);

  if (turn.signal.aborted) return { kind: 'ended', child, halted: false };
  if (halt && (await askUser(runtime, turn, halt.ask))) {
    return { kind: 'ended', child, halted: true, haltReason: halt.reason };
  }
  const halted = await waitsForUser(runtime, turn, order, child);
  const next = halted ? undefined : orderAfterFacts(runtime, order, child);
  return next ? runInForeground(runtime, turn, next) : { kind: 'ended', child, halted };
}

// ---- The browser that they share

/** Tells a child what other ones have left in it. */
async function prepareBrowser(
  runtime: CoordinatorRuntime,
  turn: CoordinatorTurn,
  order: ExplorerOrder,
  sessionId: string,
): Promise<ChildBrowser> {
  const { computerUseService: browser } = runtime.baseDeps;
  const { resumes, session } = order;
  if (resumes) {
    const isOpen = session.config.platform === 'mobile' || (await hasBrowser(browser, sessionId));
    const lastUrl = lastUrlOf(turn, resumes) ?? (isOpen ? undefined : resumes.result?.visitedUrls?.at(-1));
    return { sessionId, found: { isOpen, lastUrl } };
  }
  if (authContextOf(order).freshContextRequired) {
    await browser?.cleanupSession(sessionId).catch(error => {
      const details = { error: messageOf(error) };
      runtime.log('warn', 'CoordinatorRuntime', 'spawn_agent: logged-out reset failed', details);
    });
    return { sessionId };
  }
  return { sessionId, isUsed: !!browser?.getStorageState && (await hasBrowser(browser, sessionId)) };
}

/** Only an open one has a state to show. */
const hasBrowser = async (
  browser: CoordinatorRuntime['baseDeps']['computerUseService'],
  sessionId: string,
): Promise<boolean> => {
  if (!browser?.getStorageState) return true;
  return browser.getStorageState(sessionId).then(
    () => true,
    () => false,
  );
};

/** Its steps tell where it stood last. Its result does not: that lists pages in the order of the first visit. */
const lastUrlOf = ({ messages }: CoordinatorTurn, { id }: ChildState): string | undefined =>
  messages.findLast(({ childAgent, url }) => childAgent?.id === id && url)?.url;

/** The project's next sessions begin signed in, once a child has signed in with one of its accounts. */
async function keepSignIn(
  runtime: CoordinatorRuntime,
  order: ExplorerOrder,
  sessionId: string,
  agent: ExplorerRuntime,
): Promise<void> {
  const { baseDeps } = runtime;
  const log = (message: string, details?: object) =>
    runtime.log('info', 'CoordinatorRuntime', `authPrepass:${message}`, details);
  try {
    await baseDeps.computerUseService?.saveExtensionTemplate?.(sessionId);
    if (!authContextOf(order).profileCaptureAllowed) return;
    if (!agent.typedValues.hasTypedCredentialThisRun()) return log('capture_skipped_no_auth_evidence');
    const account = lastAccountOf(agent);
    const { projectId } = order.session;
    log('capture', await captureProjectBrowserProfile(sessionId, projectId, baseDeps, account));
  } catch (error) {
    log('capture_error', { error: messageOf(error) });
  }
}

function lastAccountOf({ conversationTrace }: ExplorerRuntime): string | undefined {
  const calls = conversationTrace.flatMap(({ parts }) => parts.filter(isFunctionCallPart));
  const name = calls.findLast(({ functionCall }) => isCredentialAction(functionCall.name))?.functionCall.args
    .credentialName;
  return typeof name === 'string' ? name : undefined;
}

// ---- Only the user can help it on

/** Asks the child's question, once a turn. */
async function waitsForUser(
  runtime: CoordinatorRuntime,
  turn: CoordinatorTurn,
  { session }: ExplorerOrder,
  { id, result }: ChildState,
): Promise<boolean> {
  const question = result && questionIn(result);
  // Nobody is there to answer an agent that works on its own.
  if (!question || session.config.autoApprove === true) return false;
  if (turn.isPaused) return true;
  turn.isPaused = true;
  const { userPause: pause } = result;
  return askUser(runtime, turn, async () => {
    if (pause) await keepWait(runtime, { ...pause, childId: id, task: turn.goal, reAskCount: 0 });
    await postQuestion(runtime, session, question, pause?.options);
  });
}

const REQUEST = /^\s*ask_user:\s*(?:\[(?:email-wait|wait:[^\]]*)\]\s*)?/i;

function questionIn({ status, summary, userPause }: ExplorerResult): string | undefined {
  if (status === 'blocked' && userPause) return userPause.question.trim();
  // A page may say so too, and then it is a finding.
  const needsMail = status !== 'completed' && /please paste the verification (?:link|code)/i.test(summary);
  return needsMail || REQUEST.test(summary) ? summary.replace(REQUEST, '').trim() : undefined;
}

const postQuestion = (
  runtime: CoordinatorRuntime,
  session: ChatSession,
  question: string,
  options: string[] | undefined,
): Promise<void> =>
  emitCoordinatorMessage(runtime, session, question, {
    actionName: 'ask_user',
    actionArgs: { question, ...(options?.length && { options }) },
  });
