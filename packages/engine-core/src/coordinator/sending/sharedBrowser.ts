// Agents for whom the turn waits have one browser, one after the other: pages and sign-in carry over.
import {
  areOfOne,
  captureProjectBrowserProfile,
  isOutdated,
  type SignedIn,
  seedSessionAuthProfile,
  signedInAs,
} from '../../accounts/browserProfile.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import { messageOf } from '../../errors/errorText.ts';
import type { ExplorerRuntime } from '../../explorer/explorerRuntime.ts';
import type { ChatState } from '../chatState.ts';
import { isSameSite } from '../hearing/targetAddress.ts';
import type { LeadAgent } from '../lead.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { authContextOf } from './child/childSession.ts';
import type { ChildBrowser, ExplorerOrder } from './order.ts';

/** What is known of the chat's own browser. */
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
  const { account } = signedIn.get(runtime.chat) ?? {};
  // A guest may sign in, and be stopped before anybody hears of it.
  if (!account) signedIn.delete(runtime.chat);
  if (resumes) {
    const isOpen = session.config.platform === 'mobile' || (await hasBrowser(browser, sessionId));
    const lastUrl = lastUrlOf(turn, resumes) ?? (isOpen ? undefined : resumes.result?.visitedUrls?.at(-1));
    return { sessionId, found: { isOpen, lastUrl }, account: isOpen ? resumes.result?.account : undefined };
  }
  // Nobody has signed in since a guest has found the defect, and what it takes to see it may still be in the cart.
  const isAsFound = turn.retested !== undefined && account === '' && order.intent.authMode !== 'under_test';
  const isToBeFresh = authContextOf(order).freshContextRequired && !isAsFound;
  if (isToBeFresh || (await isOfFormerAccount(runtime, order))) {
    signedIn.delete(runtime.chat);
    await browser?.cleanupSession(sessionId).catch(error => {
      const details = { error: messageOf(error) };
      runtime.log('warn', 'CoordinatorRuntime', 'spawn_agent: logged-out reset failed', details);
    });
    return { sessionId, account: await accountInNewBrowser(runtime, order) };
  }
  const isUsed = !!browser?.getStorageState && (await hasBrowser(browser, sessionId));
  if (!isUsed) return { sessionId, isUsed, account: await accountInNewBrowser(runtime, order) };
  return { sessionId, isUsed, isElsewhere, account };
}

/** Nobody, unless it brings the project's kept sign-in. A phone and a browser with an extension keep what they have. */
export async function accountInNewBrowser(
  { baseDeps }: LeadAgent,
  order: ExplorerOrder,
): Promise<string | undefined> {
  const { session } = order;
  const { platform, extensionPath } = session.config;
  if (platform === 'mobile' || extensionPath) return undefined;
  if (authContextOf(order).forceLoggedOut) return '';
  const seed = await seedSessionAuthProfile({ ...session }, session.projectId, baseDeps).catch(
    () => undefined,
  );
  return seed?.seeded === false ? '' : undefined;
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
  const { account } = agent.getResult();
  // An agent that was asked something may go on in a browser of its own.
  if (!order.resumes?.browserId && account !== signedIn.get(runtime.chat)?.account)
    signedIn.set(runtime.chat, account ? signedInAs(account, await accountsOf(runtime, order)) : { account });
  try {
    await baseDeps.computerUseService?.saveExtensionTemplate?.(sessionId);
    if (!authContextOf(order).profileCaptureAllowed) return;
    if (!agent.typedValues.hasTypedCredentialThisRun()) return log('capture_skipped_no_auth_evidence');
    const { projectId } = order.session;
    const kept = await baseDeps.computerUseService?.getProjectProfile?.(projectId);
    // A new browser has brought the kept sign-in along.
    const before = agent.baseDeps.signedInAs ?? kept?.account;
    const people = [...agent.typedValues.people, before];
    if (!areOfOne(people, await accountsOf(runtime, order))) return log('capture_skipped_several_accounts');
    log('capture', await captureProjectBrowserProfile(sessionId, projectId, baseDeps, account));
  } catch (error) {
    log('capture_error', { error: messageOf(error) });
  }
}
