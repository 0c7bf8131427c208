// Agents for whom the turn waits have one browser, one after the other: pages and sign-in carry over.
import {
  captureProjectBrowserProfile,
  isOutdated,
  type SignedIn,
  signedInAs,
} from '../../accounts/browserProfile.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import { messageOf } from '../../errors/errorText.ts';
import type { ExplorerRuntime } from '../../explorer/explorerRuntime.ts';
import { isCredentialAction } from '../../tools/browserTools.ts';
import { isFunctionCallPart } from '../../trace/parts.ts';
import type { ChatState } from '../chatState.ts';
import { isSameSite } from '../hearing/targetAddress.ts';
import type { LeadAgent } from '../lead.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { authContextOf } from './child/childSession.ts';
import type { ChildBrowser, ExplorerOrder } from './order.ts';

const signedIn = new WeakMap<ChatState, SignedIn>();

const accountsOf = async ({ baseDeps }: LeadAgent, { session }: ExplorerOrder) =>
  baseDeps.secretsService?.listProjectCredentials?.(session.projectId).catch(() => undefined);

/** The user may have deleted the account since then, or made it somebody else's. */
async function isOfFormerAccount(runtime: LeadAgent, order: ExplorerOrder): Promise<boolean> {
  const known = signedIn.get(runtime.chat);
  const accounts = known && (await accountsOf(runtime, order));
  return accounts !== undefined && isOutdated(known!, accounts);
}

/** Tells a child what other ones have left in it. */
export async function prepareBrowser(
  runtime: LeadAgent,
  turn: CoordinatorTurn,
  order: ExplorerOrder,
  sessionId: string,
): Promise<ChildBrowser> {
  const { computerUseService: browser } = runtime.baseDeps;
  const { resumes, session } = order;
  const place = placeOf(order);
  const isElsewhere = runtime.chat.sharedBrowserApp !== place;
  runtime.chat.sharedBrowserApp = place;
  if (resumes) {
    const isOpen = session.config.platform === 'mobile' || (await hasBrowser(browser, sessionId));
    const lastUrl = lastUrlOf(turn, resumes) ?? (isOpen ? undefined : resumes.result?.visitedUrls?.at(-1));
    return { sessionId, found: { isOpen, lastUrl } };
  }
  if (authContextOf(order).freshContextRequired || (await isOfFormerAccount(runtime, order))) {
    signedIn.delete(runtime.chat);
    await browser?.cleanupSession(sessionId).catch(error => {
      const details = { error: messageOf(error) };
      runtime.log('warn', 'CoordinatorRuntime', 'spawn_agent: logged-out reset failed', details);
    });
    return { sessionId };
  }
  const isUsed = !!browser?.getStorageState && (await hasBrowser(browser, sessionId));
  return { sessionId, isUsed, isElsewhere: isUsed && isElsewhere };
}

/** Where the same is tested in several places, each child has one of them. */
function placeOf({ session, intent: { startUrl } }: ExplorerOrder): string | undefined {
  const { initialUrl } = session.config;
  return startUrl && !isSameSite(startUrl, initialUrl) ? startUrl : initialUrl;
}

/** Only an open one has a state to show. */
const hasBrowser = async (
  browser: LeadAgent['baseDeps']['computerUseService'],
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
export async function keepSignIn(
  runtime: LeadAgent,
  order: ExplorerOrder,
  sessionId: string,
  agent: ExplorerRuntime,
): Promise<void> {
  const { baseDeps } = runtime;
  const log = (message: string, details?: object) =>
    runtime.log('info', 'CoordinatorRuntime', `authPrepass:${message}`, details);
  const account = lastAccountOf(agent);
  if (account) signedIn.set(runtime.chat, signedInAs(account, await accountsOf(runtime, order)));
  try {
    await baseDeps.computerUseService?.saveExtensionTemplate?.(sessionId);
    if (!authContextOf(order).profileCaptureAllowed) return;
    if (!agent.typedValues.hasTypedCredentialThisRun()) return log('capture_skipped_no_auth_evidence');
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
