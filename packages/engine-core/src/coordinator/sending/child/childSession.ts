// What a child is given, and how its session differs from the chat's.
import { type ChatSession, type SessionConfig, screenOf } from '@zorvanta/shared-types';
import { type ProjectAuthContext, resolveProjectAuthContext } from '../../../accounts/authContext.ts';
import type { AgentDependencies } from '../../../contracts/coordinator.ts';
import type { ExplorerDeps, PlanRequest } from '../../../contracts/explorer.ts';
import { ExplorerRuntime } from '../../../explorer/explorerRuntime.ts';
import { unlessAborted } from '../../../ground/abort.ts';
import { addressesIn } from '../../../scope/addressesInText.ts';
import { extractHttpUrls } from '../../../scope/navigationScope.ts';
import { withoutForbiddenPlaces } from '../../../scope/userPlaces.ts';
import { isSameSite } from '../../hearing/targetAddress.ts';
import type { LeadAgent } from '../../lead.ts';
import { comparableUrl, hasNonRootHttpPath, sameHttpOrigin } from '../../project/webAddresses.ts';
import type { CoordinatorTurn } from '../../turn.ts';
import { type ChildBrowser, type ExplorerOrder, type FoundBrowser, SIGNING_IN } from '../order.ts';
import { laterWords, wordsBehindRun } from '../userWords.ts';
import { childChatStore, childImageStore } from './childChatStore.ts';

/** Begins a conversation of its own. `id` also names the browser: children with the same one share page and sign-in. */
export function childSession(
  session: ChatSession,
  changes: Pick<ChatSession, 'id' | 'kind'> & Partial<ChatSession>,
): ChatSession {
  const {
    conversationTrace: _trace,
    contextSummary: _summary,
    summarizedUpToMessageId: _covered,
    lastTokenCount: _count,
    unfinishedWork: _work,
    ...rest
  } = session;
  return { ...rest, ...changes };
}

/** What speaks to the user, and what was checked when the turn began, stays with the Coordinator. */
export function childDeps({ baseDeps, sessionId, turn }: LeadAgent, session: ChatSession) {
  const {
    notificationService: _notifications,
    projectsRepo: _projects,
    llmAccessService: _access,
    emailPolicyResolver: _policy,
    sampleFilesService: _samples,
    fileReadService: _files,
    // A saved plan may be about any app of the project.
    isForeignAccount: _isForeign,
    ...shared
  }: AgentDependencies = baseDeps;
  return {
    ...shared,
    chatRepo: childChatStore(session, baseDeps.chatRepo),
    imageStorageService: childImageStore(baseDeps.imageStorageService, sessionId),
    spawnedByCoordinator: true,
    // A saved plan is run to its end.
    takeLaterWords: laterWords(turn, turn.isTimed && session.kind !== 'test_run'),
    untilHeard: () => unlessAborted(turn.signal, () => untilHeard(turn)),
  };
}

/** The user may write on meanwhile. */
async function untilHeard(turn: CoordinatorTurn): Promise<void> {
  for (let heard: unknown; heard !== turn.beingRead; ) {
    heard = turn.beingRead;
    await heard;
  }
}

// ---- Explorers

export const authContextOf = ({ session, intent }: ExplorerOrder): ProjectAuthContext =>
  resolveProjectAuthContext({ runKind: 'live_child', sessionConfig: session.config, areaIntent: intent });

export function newExplorer(
  runtime: LeadAgent,
  order: ExplorerOrder,
  { sessionId: id, found, isUsed, isElsewhere, account }: ChildBrowser,
  task: string,
): { explorer: ExplorerRuntime; session: ChatSession } {
  const config = childConfig(order, runtime.turn);
  const beginsAtLastPage = found?.isOpen === false && !entranceOf(order);
  const session = childSession(order.session, {
    id,
    kind: 'assistant_v2',
    config: beginsAtLastPage ? { ...config, initialUrl: startUrlOf(config, found) } : config,
  });
  const deps: ExplorerDeps = {
    ...childDeps(runtime, session),
    isChildAgent: true,
    isForeignAccount: runtime.baseDeps.isForeignAccount,
    planRequest: planRequestOf(runtime, order),
    isDiscoveryRun: config.isDiscoveryRun,
    takesOverPage: found?.isOpen,
    isBrowserUsed: isUsed,
    signedInAs: account,
    startUrl: isElsewhere || beginsAtLastPage ? session.config.initialUrl : firstPageOf(order, task),
  };
  return { explorer: new ExplorerRuntime(id, deps), session };
}

/** Of several things, each agent has one. */
function planRequestOf({ chat, turn }: LeadAgent, { label, session }: ExplorerOrder): PlanRequest {
  const { initialUrl, replacedUrl: projectUrl = initialUrl } = session.config;
  if (label === SIGNING_IN) return { texts: [], projectUrl };
  const said = [...turn.notes, wordsBehindRun(turn)].join('\n\n');
  const wanted = { texts: [turn.goal], said, projectUrl };
  if (turn.scope === 'specific') return wanted;
  const others = (chat.unfinished?.approved ?? []).filter(({ plan }) => plan.area !== label);
  return {
    ...wanted,
    others: others.map(({ plan }) => [plan.area, ...(plan.focus ?? [])].join(' ')),
  };
}

/**
 * The user's own address, where it is more than the front door. A link to a preview or a variant leaves something in the
 * browser, without which all other pages belong to another version of the app, or to none.
 */
export function entranceOf({ session, intent }: ExplorerOrder): string | undefined {
  const { initialUrl } = session.config;
  const isEntrance = hasNonRootHttpPath(initialUrl) && sameHttpOrigin(intent.startUrl, initialUrl);
  return isEntrance && comparableUrl(intent.startUrl) !== comparableUrl(initialUrl) ? initialUrl : undefined;
}

/**
 * As the message was understood, or else wherever the browser is. The first address in the words of a task may be the one that
 * the user wants left alone.
 */
function firstPageOf({ session, intent, prompt }: ExplorerOrder, task: string): string {
  const { initialUrl = 'about:blank' } = session.config;
  if (intent.startUrl) return intent.startUrl;
  if (initialUrl === 'about:blank') return task;
  const isNamed = extractHttpUrls(prompt).some(url => comparableUrl(url) === comparableUrl(initialUrl));
  return isNamed ? initialUrl : '';
}

/** Where the other child stopped, unless that was outside of the app. */
const startUrlOf = ({ initialUrl }: SessionConfig, { lastUrl }: FoundBrowser): string | undefined =>
  sameHttpOrigin(lastUrl, initialUrl) ? lastUrl : initialUrl;

/** "The cart is at shop.test/basket" corrects the address that a plan has, and no agent has made it up. */
const pagesNamed = ({ userTexts }: CoordinatorTurn, app: string | undefined): string[] =>
  userTexts
    .flatMap(({ text }) => addressesIn(withoutForbiddenPlaces(text)))
    .filter(url => hasNonRootHttpPath(url) && isSameSite(url, app));

function childConfig(order: ExplorerOrder, turn: CoordinatorTurn): SessionConfig {
  const { session, intent, allowAuthStateMutation = false } = order;
  const { config } = session;
  const { forceLoggedOut } = authContextOf(order);
  const { isDiscovery = false, requiredCapabilities: capabilities, identityPosture } = intent;
  // A discovery sends no form, and the user's own address takes the place of any other.
  const usesTestAddress =
    !config.userProvidedTestEmail && identityPosture !== 'user_provided_identity' && !isDiscovery;
  return {
    ...config,
    ...(intent.layout && screenOf(intent.layout)),
    // The browser begins there, and opens the address of the task after it.
    initialUrl: entranceOf(order) ?? intent.startUrl ?? config.initialUrl,
    browserNavigationScope: intent.scope
      ? [...intent.scope, ...pagesNamed(turn, config.initialUrl)]
      : config.browserNavigationScope,
    allowExternalNavigation: intent.allowExternalNavigation,
    allowAuthStateMutation,
    requiredCapabilities: capabilities.length > 0 ? { capabilities } : config.requiredCapabilities,
    testingEmailPolicy: usesTestAddress ? config.testingEmailPolicy : undefined,
    isDiscoveryRun: isDiscovery,
    forceLoggedOut,
    ...(forceLoggedOut && { seedCookies: undefined, seedLocalStorage: undefined }),
  };
}
