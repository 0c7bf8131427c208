// What has to be there before the model is asked for the first time.
import { type ChatSession, newId, type TestPlanRecord, type TracePart } from '@zorvanta/shared-types';
import { resolveProjectAuthContext } from '../../accounts/authContext.ts';
import { isSeeded } from '../../accounts/browserProfile.ts';
import {
  listProjectCredentialsForLoginPolicy,
  seedSessionCredentials,
} from '../../accounts/projectCredentials.ts';
import { listTestAccounts } from '../../accounts/testAccounts.ts';
import { messageOf } from '../../errors/errorText.ts';
import { addMessage } from '../../ground/postMessage.ts';
import { resolveSavedPlanInitialUrl } from '../../plans/planAddresses.ts';
import { TOLD_STATUSES } from '../../prompts/knownIssues.ts';
import { emitSessionStart } from '../../runtime/sessionRecords.ts';
import { surfaceOf } from '../../runtime/startState.ts';
import { freeBrowser, type RunEnd } from '../end/endRun.ts';
import type { PlanRun } from '../planRun.ts';
import { leaveOutSignIn, openApp, startPhone, waitForPhone } from './openApp.ts';
import { OPENING, type Opening } from './opening.ts';
import { buildRunnerPrompt } from './runnerPrompt.ts';
import { beginsSignedOut } from './signedOutStart.ts';
import { blockEmptyPlan, blockMissingFiles } from './startBlocks.ts';
import { withinBudget } from './startBudget.ts';
import { takeAnswersAlong } from './userAnswers.ts';

/**
 * What `work` resolves with is dropped. A stage passes its findings on through the `Opening` or
 * the run, and ends the start by throwing or by deciding the run.
 */
interface Stage {
  name: string;
  work(opening: Opening): Promise<unknown>;
  /** Of its own, outside of the common budget. */
  limitMs?: number;
  /** The run can do without it. */
  isOptional?: boolean;
  /**
   * Left out, the stage runs on both surfaces.
   */
  only?: 'web' | 'phone';
}

/** A virtual phone takes up to 210 seconds to start, and then the app is installed. */
const PHONE_PATIENCE_MS = 300_000;
/**
 * 24 × 60 × 60 × 1000. As a limit of its own it keeps the two stages that use it from drawing on
 * the common budget.
 */
const A_DAY_MS = 86_400_000;
/**
 * For optional stages that name no limit. There are four of them, so together they can take 4 × 5
 * = 20 seconds outside of the common budget.
 */
const OPTIONAL_PATIENCE_MS = 5000;
/** A model may have to read them first. */
const ANSWERS_PATIENCE_MS = 30_000;

/** In this order. A stage that books the run is the last one. */
const STAGES: readonly Stage[] = [
  { name: 'earlier answers', work: takeAnswers, isOptional: true, limitMs: ANSWERS_PATIENCE_MS },
  { name: 'opening message', work: postOpening },
  { name: 'steps', work: ({ run }) => blockEmptyPlan(run) },
  { name: 'upload asset preflight', work: ({ run }) => blockMissingFiles(run) },
  { name: 'browser cleanup', work: takeFreshBrowser },
  { name: 'testing email policy', work: attachEmailPolicy, isOptional: true },
  { name: 'memory load', work: loadMemory },
  { name: 'credential metadata load', work: loadAccounts },
  { name: 'credential seeding', work: seedAccounts },
  { name: 'known issue load', work: loadKnownIssues },
  { name: 'earlier runs', work: findEarlierRuns, isOptional: true },
  { name: 'conversation reset', work: openConversation },
  { name: 'auth profile load', work: loadProfile, isOptional: true },
  { name: 'credential login-policy load', work: configureSession },
  { name: 'signed-out start', work: forgetSignIn, only: 'web', limitMs: A_DAY_MS },
  { name: 'wait for the phone', work: waitForPhone, only: 'phone', limitMs: A_DAY_MS },
  { name: 'mobile session initialization', work: startPhone, only: 'phone', limitMs: PHONE_PATIENCE_MS },
  { name: 'initial browser state', work: openApp, only: 'web' },
  { name: 'auth probe', work: leaveOutSignIn },
  { name: 'runner prompt build', work: writePrompt },
  { name: 'screencast startup', work: startScreencast, isOptional: true },
  { name: 'initial trace persistence', work: showApp },
];

/** Leaves a run that cannot begin with its verdict. */
export async function prepare(run: PlanRun, end: RunEnd): Promise<void> {
  // One object for all stages, filled as they pass. The values here are what later stages find
  // when nothing better was loaded: no memory, no issues, and no step left out for a sign-in.
  // `profile` and `firstScreen` are simply absent at first.
  const opening: Opening = { run, end, memoryItems: [], knownIssues: [], signIn: { mode: 'run_all' } };
  const surface = surfaceOf(run.session).isMobile ? 'phone' : 'web';
  for (const stage of STAGES) {
    // On a phone this passes over "signed-out start" and "initial browser state", on the web over
    // the two phone stages.
    if (stage.only && stage.only !== surface) continue;
    await pass(stage, opening);
    // A stage can settle the verdict without throwing, so this is asked after each one. `startRun`
    // asks the same before it calls the model.
    if (run.isDecided) return;
  }
}

async function pass({ name, work, limitMs, isOptional }: Stage, opening: Opening): Promise<void> {
  const { run } = opening;
  // "earlier answers" gets its own 30,000 ms, "earlier runs" the 5000 ms for optional stages, and
  // "memory load" undefined, which leaves it to the common budget.
  const limit = limitMs ?? (isOptional ? OPTIONAL_PATIENCE_MS : undefined);
  try {
    await withinBudget(run, name, () => work(opening), limit);
  } catch (error) {
    // A stop gets through even from an optional stage. Swallowed here, it would let the next stage
    // begin in a run that is already over.
    if (!isOptional || run.signal.aborted) throw error;
    run.runtime.log('warn', 'RunnerRuntime', 'startRun:stage_failed', { name, error: messageOf(error) });
  }
}

// ---- The chat

/** Before the message that opens the run: whoever answers late comes too late. */
async function takeAnswers({ run, end }: Opening): Promise<void> {
  // The function is asked anew at each call. It turns false once `postOpening` has set the id, so
  // work that outlives its 30 seconds can tell that the opening is there.
  await takeAnswersAlong(run, () => end.openingMessageId === undefined);
}

async function postOpening({ run, end }: Opening): Promise<void> {
  const message = { sessionId: run.session.id, timestamp: Date.now() };
  // Set before the message is stored, so late answers are shut out during the wait as well, and
  // `end` knows the id even if storing fails.
  end.openingMessageId = newId('msg');
  await addMessage(run.messageHost, {
    ...message,
    id: end.openingMessageId,
    role: 'user',
    text: 'Run test plan',
    actionName: 'run_test_plan',
  });
  // Only the first override is told. `run.plan` already has the overrides applied, so the role
  // read below is this run's. Without an override, or with an index beyond the steps, nothing more
  // is posted. Index 0 is told as step 1.
  const [override] = run.options.credentialRoleOverrides ?? [];
  const step = override && run.plan.steps[override.stepIndex];
  if (!step?.credentialRole) return;
  const { credentialRole, text: stepText } = step;
  await addMessage(run.messageHost, {
    ...message,
    id: newId('msg'),
    role: 'model',
    text: `This run: ${credentialRole}`,
    actionName: 'run_with_credential_role',
    actionArgs: {
      stepIndex: override.stepIndex + 1,
      role: credentialRole,
      credentialRole,
      stepText,
      temporary: true,
    },
  });
}

// ---- The project

async function attachEmailPolicy({ run }: Opening): Promise<void> {
  // The session is replaced, so later stages have to take it from `run` again. If this fails, the
  // run goes on with the one it had.
  run.session = await run.runtime.emailState.ensureTestingEmailPolicyAttached(run.session, {
    forceRefresh: true,
  });
}

async function loadMemory(opening: Opening): Promise<void> {
  const { runtime, session } = opening.run;
  // Read by `openConversation` and `writePrompt`, which therefore come later in the list. The
  // stage is not optional: without an answer from the store the run does not begin.
  opening.memoryItems = await runtime.baseDeps.memoryRepo.list(session.projectId);
}

async function loadAccounts({ run }: Opening): Promise<void> {
  run.accounts = await listTestAccounts(run.runtime.baseDeps, run.session.projectId);
}

async function seedAccounts({ run: { runtime, session } }: Opening): Promise<void> {
  await seedSessionCredentials(session.id, session.projectId, runtime.baseDeps);
}

async function loadKnownIssues(opening: Opening): Promise<void> {
  const { runtime, session } = opening.run;
  const { issuesRepo } = runtime.baseDeps;
  // Filtered by the store, so issues with other statuses never reach the prompt by this way.
  opening.knownIssues = await issuesRepo.list(session.projectId, { status: TOLD_STATUSES });
}

async function findEarlierRuns({ run }: Opening): Promise<void> {
  const { id, testPlanId } = run.record;
  // Also if the store does not answer.
  run.hasRunBefore = true;
  // Two are asked for because this run's own record is stored already and may be one of them. With
  // [this, other] there was an earlier run, with [this] alone there was none. A store without
  // `list` counts as having none.
  const latest = (await run.runtime.baseDeps.testPlanV2RunRepo.list?.(testPlanId, 2)) ?? [];
  // Whoever drafts a plan in a chat has carried it out there.
  run.hasRunBefore = run.authoredPlan.sourceSessionId !== undefined || latest.some(other => other.id !== id);
}

// ---- The session

async function takeFreshBrowser({ run, end }: Opening): Promise<void> {
  // Set before the wait, so that the end of the run knows of it even if freeing the browser fails
  // halfway.
  end.hasTouchedBrowser = true;
  await freeBrowser(run);
}

/** A run begins its conversation anew, in a session that may be as new. */
async function openConversation({ run, memoryItems }: Opening): Promise<void> {
  const { runtime, session, accounts } = run;
  const { baseDeps } = runtime;
  const { chatRepo } = baseDeps;
  emitSessionStart({ sessionId: session.id, baseDeps }, session, { memoryItems, credentials: accounts });
  // `writePrompt` and `showApp` push onto this array, so both have to come after this stage;
  // otherwise their entries would be lost here.
  runtime.conversationTrace = [];
  const fresh = { conversationTrace: [] };
  // A stored session only has its trace emptied, and its other fields stay as they are. One that
  // the store does not know yet is written whole.
  if (await chatRepo.getSession(session.id)) await chatRepo.updateSessionFields(session.id, fresh);
  else await chatRepo.upsertSession({ ...session, ...fresh });
}

async function loadProfile(opening: Opening): Promise<void> {
  const { runtime, session } = opening.run;
  // The profile then stays undefined, just as when loading it fails, and `configureSession` and
  // `forgetSignIn` have to cope with that.
  if (!session.config.persistBrowserProfile) return;
  opening.profile = await runtime.baseDeps.computerUseService.getProjectProfile?.(session.projectId);
}

/** From here on the session has the run's own configuration, which is never stored: later chats must not inherit it. */
async function configureSession(opening: Opening): Promise<void> {
  const { run, profile: capturedProfile } = opening;
  const { runtime, session, plan } = run;
  const { secretsService, testPlanV2Repo } = runtime.baseDeps;
  const { profileCaptureAllowed, profileSeed, sessionConfigPatch, runner } = resolveProjectAuthContext({
    runKind: 'runner_plan',
    sessionConfig: session.config,
    testPlan: plan,
    capturedProfile,
    projectCredentials: await listProjectCredentialsForLoginPolicy(session.projectId, secretsService),
  });
  if (profileSeed.seeded) runtime.log('info', 'RunnerRuntime', 'authPrepass:seeded_profile', profileSeed);
  // The browser may have brought somebody else's sign-in along, and the next run must not find this one's.
  const isOtherAccount = Boolean(run.options.credentialRoleOverrides?.length);
  const planText = JSON.stringify([plan.title, plan.steps]);
  // A store without this lookup gives undefined, since the chain ends before `catch`; a failed
  // lookup gives an empty list. Neither keeps the run from starting, and only the names go into
  // the configuration.
  const spelledOut = await secretsService?.findProjectSecrets?.(session.projectId, planText).catch(() => []);
  // The decision was made without regard to the override. With another account, `signIn` therefore
  // stays at "run_all" and the sign-in steps are carried out.
  if (runner && !isOtherAccount) opening.signIn = runner.prepassDecision;
  // A new object, so the session that `startRun` was given keeps its configuration. Order matters:
  // the patch wins over the stored values, and the three fields after it win over the patch.
  run.session = {
    ...session,
    config: {
      ...session.config,
      ...sessionConfigPatch,
      initialUrl: startAddress(session, plan),
      isTestPlanReplay: true,
      spelledOutCredentials: spelledOut?.map(({ name }) => name),
    },
  };
  run.mayKeepProfile = profileCaptureAllowed && !isOtherAccount && !surfaceOf(session).isMobile;
  // Narrower than keeping the profile: the plan as authored must not have settled its `authMode`,
  // and there must be a repository for plans.
  run.mayLearnSignIn = run.mayKeepProfile && !run.authoredPlan.authMode && testPlanV2Repo !== undefined;
}

/** Where the browser would bring a sign-in along that the plan has no use for. */
async function forgetSignIn(opening: Opening): Promise<void> {
  const { run, signIn, profile } = opening;
  const { config } = run.session;
  // Without a seeded sign-in there is nothing to forget, and `beganAs` stays unset.
  if (!isSeeded(config)) return;
  if (!(await beginsSignedOut(run, signIn))) {
    run.beganAs = profile?.account;
    return;
  }
  // Only the seeds go; the rest of the configuration from `configureSession` stays. This has to
  // happen before `openApp`, which comes later in the list.
  run.session = {
    ...run.session,
    config: { ...config, seedCookies: undefined, seedLocalStorage: undefined },
  };
  // The earlier decision counted on the seeds that were just dropped, so no step may be left out
  // because of it.
  opening.signIn = { mode: 'run_all' };
}

/** The plan's own address counts, whatever the chat was about before. */
export const startAddress = ({ config }: ChatSession, plan: TestPlanRecord): string | undefined =>
  resolveSavedPlanInitialUrl(config.initialUrl, plan) ?? config.initialUrl;

// ---- What the model reads

async function writePrompt({ run, memoryItems, knownIssues }: Opening): Promise<void> {
  const { runtime, session } = run;
  const facts = { ...surfaceOf(session), memoryItems, knownIssues };
  runtime.systemPromptText = await buildRunnerPrompt(run, facts);
  // The first entry of the new conversation. It is in memory only until `showApp` has added the
  // screen and stores both together.
  runtime.conversationTrace.push({ role: 'user', parts: [{ text: runtime.systemPromptText }] });
}

async function startScreencast({ run, end }: Opening): Promise<void> {
  // Handed over through `end`, which `startRun` passes on to `endRun`.
  end.screencast = await run.runtime.recording.setupScreencast(run.session);
}

async function showApp({ run, firstScreen }: Opening): Promise<void> {
  const { runtime, session } = run;
  // Without a first screen the model gets the `OPENING` text alone, and no picture.
  const { contextText = OPENING, screenshot } = firstScreen ?? {};
  const parts: TracePart[] = [{ text: contextText }];
  // A session that works from snapshots only gets the text, even if a screenshot was taken.
  if (screenshot && !surfaceOf(session).snapshotOnly) {
    parts.push({ inlineData: { mimeType: 'image/png', data: screenshot } });
  }
  runtime.conversationTrace.push({ role: 'user', parts });
  await runtime.persistConversationTrace(session, runtime.conversationTrace);
}
