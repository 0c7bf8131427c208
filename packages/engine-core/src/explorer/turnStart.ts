// A turn from the user's message to the loop's end.
import type {
  AttachmentMeta,
  ChatMessage,
  ChatSession,
  IssueRecord,
  ProjectMemoryItem,
  TracePart,
} from '@zorvanta/shared-types';
import { seedSessionAuthProfile } from '../accounts/browserProfile.ts';
import type { ToolSetRequest } from '../contracts/loop.ts';
import type { CredentialSummary } from '../contracts/services.ts';
import { isExperimentEnabled } from '../ground/featureFlags.ts';
import { postUserMessage } from '../ground/postMessage.ts';
import { TOLD_STATUSES } from '../prompts/knownIssues.ts';
import { buildAttachmentParts, stripOldFileAttachments } from '../runtime/attachments.ts';
import { emitSessionStart } from '../runtime/sessionRecords.ts';
import {
  readMobileStartState,
  readWebStartState,
  type StartRequest,
  type StartState,
  surfaceOf,
} from '../runtime/startState.ts';
import { DEFAULT_MAX_ITERATIONS } from '../sinks/sinkEvents.ts';
import { EXTENSION_HINT } from '../supervision/supervisorPrompt.ts';
import { isTextPart } from '../trace/parts.ts';
import { stripOldPageSnapshots, stripOldScreenshots } from '../trace/upkeep.ts';
import { hydrateProjectCredentialContext } from './credentialRoles.ts';
import { buildPostLoopFallbackResult } from './result.ts';
import { assembleSystemPrompt } from './systemPrompt.ts';
import { redactPII } from './text.ts';
import type { Explorer } from './types.ts';

// ---- The turn

interface TurnMode extends ToolSetRequest {
  /** Begin with the shortest prompt, or with the shortest account of the page: experiments with the first answer's time. */
  fastStart: boolean;
  /**
   * Like fastStart, it keeps the snapshot out of the web start state and the screenshot out of the
   * request.
   */
  minimalContext: boolean;
}

interface ProjectContext {
  memoryItems: ProjectMemoryItem[];
  credentials: CredentialSummary[];
  knownIssues: IssueRecord[];
  /** The browser begins signed in, with all that earlier tests have left to that account. */
  isSeeded: boolean;
  /** As whom, where that is known. */
  seededAs?: string;
}

/**
 * Fills the turn's fields as it goes and catches no error itself, so whatever was set before a
 * failing step is what settleFailedTurn and endTurn find.
 */
export async function runTurn(
  runtime: Explorer,
  given: ChatSession,
  text: string,
  attachments: AttachmentMeta[],
): Promise<void> {
  const { turn } = runtime;
  const session = await openSession(runtime, given);
  // Set before the steps that follow can fail, because keepConversation stores nothing for a turn
  // without a session.
  turn.session = session;
  rememberAttachments(runtime, attachments);
  const mode = readMode(session);
  const message = await postUserMessage(runtime, text, attachments);
  turn.messageId = message.id;
  const context = await loadProjectContext(runtime, session);
  emitSessionStart(runtime, session, context);

  // Has to come after the project context, from which a new system prompt is built, and before
  // addRequest, whose entry would make the conversation look old.
  const isFirstMessage = await openConversation(runtime, session, mode, context);
  // An agent that takes over a page does not begin anew even when its conversation is new, so it
  // hears nothing of leftovers.
  const beginsAnew = isFirstMessage && !runtime.baseDeps.takesOverPage;
  const { isBrowserUsed, signedInAs } = runtime.baseDeps;
  // A seeded profile counts only off mobile, while isBrowserUsed counts on either platform.
  const isUsed = isBrowserUsed || (context.isSeeded && !mode.isMobile);
  // A used browser's own account wins even when it is unknown: with isBrowserUsed set, signedInAs
  // undefined and seededAs "anna", the notice tells of leftovers but names no account.
  const account = isBrowserUsed ? signedInAs : context.seededAs;
  const leftovers = beginsAnew && isUsed ? tellLeftovers(account) : '';
  const request: StartRequest = {
    opening: `User request:\n${redactPII(text)}\n${leftovers}`,
    sourceText: runtime.baseDeps.startUrl ?? text,
    sourceLabel: 'message',
    isFirstMessage: beginsAnew,
  };
  const start = mode.isMobile
    ? await readMobileStartState(runtime, session, { ...request, task: text })
    : await readWebStartState(runtime, session, request, {
        memoryItems: context.memoryItems,
        withSnapshot: !mode.minimalContext && !mode.fastStart,
      });
  // A new browser has loaded its first page by itself.
  const isNewBrowser = beginsAnew && !runtime.baseDeps.isBrowserUsed;
  // Without a start page this stays undefined; otherwise the page is copied, so the flag is not
  // written into the start state.
  turn.startPage = start.page && { ...start.page, ...(isNewBrowser && { isLoaded: true }) };
  runtime.turnFacts.recordStartupMilestone('initial_state_ready', {
    platform: mode.isMobile ? 'mobile' : 'web',
  });
  // Kept on the turn so that endTurn can tear the screencast down even if the loop throws.
  turn.screencast = await runtime.recording.setupScreencast(session);
  await addRequest(runtime, session, mode, start, message);

  const { maxIterationsPerTurn, preserveAllPageSnapshots, extensionPath } = session.config;
  const outcome = await runtime.runLoop({
    session,
    maxIterations: maxIterationsPerTurn ?? DEFAULT_MAX_ITERATIONS,
    isMobile: mode.isMobile,
    snapshotOnly: mode.snapshotOnly,
    devicePlatform: mode.devicePlatform,
    taskDescription: text,
    preserveAllPageSnapshots,
    supervisorHints: extensionPath ? EXTENSION_HINT : undefined,
    runJsLoopRecoveryPolicy: runtime.baseDeps.isDiscoveryRun ? 'partial_sitemap_salvage' : 'warn_response',
  });
  // Copied ahead of the early return below, so endTurn can emit the blocked event even when the
  // agent has already left a result.
  turn.endedBlocked = outcome.blocked;
  // A stop in the last iteration ends the loop like any other, but the agent has not finished anything.
  if (turn.lastResult || !runtime.isRunning) return;
  // Reached only when the run was not stopped and nobody has settled a result, so that endTurn and
  // the lead agent do not find null.
  turn.lastResult = buildPostLoopFallbackResult(runtime, outcome);
  const { status } = turn.lastResult;
  runtime.log('warn', 'ExplorerRuntime', 'Post-loop recovery: lastResult was null', {
    status,
    blockedReason: outcome.blockedReason,
  });
}

/** A plan that leaves out who has to sign in is run as whoever was there last. */
const tellLeftovers = (account = '') => `
Other tests have used your browser before. What they did may still show, such as a sign-in or things in a cart: that is no defect, and no result of yours. A page that was left open may be from before the last change of the app: load it anew before you judge it. The plan in your report begins in an empty browser${account && `, and yours is signed in as "${account}", unless the app has ended that: if you work as that account, the plan has to sign in as it first`}.
`;

const readMode = (session: ChatSession): TurnMode => ({
  ...surfaceOf(session),
  fastStart: isExperimentEnabled('ZORVANTA_EXPERIMENT_FAST_START_PROMPT'),
  minimalContext: isExperimentEnabled('ZORVANTA_EXPERIMENT_MINIMAL_INITIAL_CONTEXT'),
});

// ---- What the turn works with

async function openSession(runtime: Explorer, given: ChatSession): Promise<ChatSession> {
  const { chatRepo, projectsRepo } = runtime.baseDeps;
  // Assigned before the first wait, so endTurn still knows the project if a lookup below fails.
  runtime.currentProjectId = given.projectId;
  runtime.currentSessionKind = given.kind ?? null;
  // A failed lookup counts as no project: the turn goes on without a name, and endTurn then shows
  // no notification. A failing getSession below is not caught and ends the turn.
  const project = await projectsRepo?.get(given.projectId).catch(() => null);
  runtime.currentProjectName = project?.name ?? null;

  // The stored session wins over the one handed in, which serves only when the repository has
  // none.
  const stored = (await chatRepo.getSession(runtime.sessionId)) ?? given;
  // The turn writes into its configuration, which may be the caller's own.
  return { ...stored, config: { ...stored.config }, activeRunId: stored.activeRunId ?? null };
}

/**
 * The turn's list holds this message's files alone, while the runtime's list grows over the turns.
 * With a and b known and b and c sent, currentAttachments is b, c and knownAttachments becomes a,
 * b, c.
 */
function rememberAttachments(runtime: Explorer, attachments: AttachmentMeta[]): void {
  runtime.turn.currentAttachments = attachments;
  const known = new Set(runtime.knownAttachments.map(({ id }) => id));
  runtime.knownAttachments.push(...attachments.filter(({ id }) => !known.has(id)));
}

/**
 * The steps run one after another, and a rejection in one of them ends the turn before the
 * conversation is opened.
 */
async function loadProjectContext(runtime: Explorer, session: ChatSession): Promise<ProjectContext> {
  const { baseDeps } = runtime;
  const { projectId } = session;
  const memoryItems = await baseDeps.memoryRepo.list(projectId);
  const credentials = await hydrateProjectCredentialContext(runtime, session);
  const { seeded, cookies, origins, account } = await seedSessionAuthProfile(session, projectId, baseDeps);
  if (seeded) runtime.log('info', 'ExplorerRuntime', 'authPrepass:seeded_profile', { cookies, origins });
  // Issues in other statuses do not get into the system prompt by this way.
  const knownIssues = await baseDeps.issuesRepo.list(projectId, { status: TOLD_STATUSES });

  const [memory, issues] = [memoryItems.length, knownIssues.length];
  runtime.log('info', 'ExplorerRuntime', 'Context loaded', {
    projectId,
    memory,
    credentials: credentials.length,
    issues,
  });
  runtime.turnFacts.recordStartupMilestone('context_loaded', {
    projectId,
    memoryCount: memory,
    credentialCount: credentials.length,
    issueCount: issues,
  });
  return { memoryItems, credentials, knownIssues, isSeeded: seeded, seededAs: account };
}

// ---- The conversation

/** Loads it, or opens a new one with the system prompt. True when it is new. */
async function openConversation(
  runtime: Explorer,
  session: ChatSession,
  mode: TurnMode,
  context: ProjectContext,
): Promise<boolean> {
  const trace = await runtime.ensureConversationTraceLoaded(session);
  // The count stored with the session goes first, even when it is 0; the runtime's own serves only
  // when the session has none.
  const tokenCount = session.lastTokenCount ?? runtime.tokenCount;
  // Done before this turn's request is added, so the request itself cannot be swallowed by the
  // summary.
  await runtime.summaryState.maybeSummarizeContext(session, {
    source: 'ExplorerRuntime',
    iteration: 0,
    tokenCount,
  });
  if (trace.length === 0) {
    // Assembled only for an empty conversation. Later turns keep the prompt they began with, so
    // memory or issues that changed since are not worked into it here.
    runtime.systemPromptText = await assembleSystemPrompt(runtime, {
      config: session.config,
      ...mode,
      ...context,
    });
    // The prompt is stored as the first user entry, which is where later turns read it back from.
    trace.push({ role: 'user', parts: [{ text: runtime.systemPromptText }] });
    return true;
  }
  const [first] = trace;
  // Only a leading user entry that starts with text is taken for the prompt, and a prompt that the
  // runtime already holds is not replaced.
  const opening = first?.role === 'user' ? first.parts[0] : undefined;
  if (opening && isTextPart(opening)) runtime.systemPromptText ??= opening.text;
  // One entry alone is a prompt that no request ever followed. If reading the start state fails in
  // a first turn, keepConversation stores just the prompt; the next turn finds length 1 and counts
  // as the first message again.
  return trace.length === 1;
}

/** The user's request, with the app as it looks now. */
async function addRequest(
  runtime: Explorer,
  session: ChatSession,
  mode: TurnMode,
  { contextText, screenshot }: StartState,
  { timestamp }: ChatMessage,
): Promise<void> {
  const { conversationTrace: trace } = runtime;
  const parts: TracePart[] = [{ text: contextText }];
  // Each of the three modes is enough to leave the picture out; the text of the start state goes
  // in regardless.
  if (screenshot && !mode.snapshotOnly && !mode.minimalContext && !mode.fastStart) {
    parts.push({ inlineData: { mimeType: 'image/png', data: screenshot } });
  }
  parts.push(...(await buildAttachmentParts(runtime, runtime.turn.currentAttachments)));
  // Carries the time of the posted chat message, not the time at which the entry was added.
  trace.push({ role: 'user', parts, _userTurnAt: timestamp });

  // Runs after the push, so the new screenshot is among those weighed, and before storing, so what
  // it strips is not stored either.
  stripOldScreenshots(trace);
  // The newest outlines are stored whole, so they are pruned only afterwards.
  await runtime.persistConversationTrace(session, trace);
  // Changes the conversation that the loop is about to use, after the whole one was stored. A
  // session that preserves all snapshots skips this, but old file attachments are stripped in
  // either case.
  if (!session.config.preserveAllPageSnapshots) stripOldPageSnapshots(runtime, trace, mode.snapshotOnly);
  stripOldFileAttachments(trace);
}
