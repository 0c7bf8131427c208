// How a session has to begin with regard to sign-in, and whether its end may be kept for later ones.
import type { AreaIntent, AuthMode, SessionConfig, TestPlanRecord } from '@zorvanta/shared-types';
import type { ProjectProfile } from '../contracts/browserService.ts';
import type { CredentialSummary } from '../contracts/services.ts';
import { type AuthPrepassDecision, accountOfSetup, decideAuthPrepass } from './authPrepass.ts';
import {
  isOutdated,
  isSeeded,
  NO_PROFILE_SEED,
  outcomeOf,
  type ProfileSeedOutcome,
  seedOf,
} from './browserProfile.ts';
import {
  accountOf,
  type CredentialForLoginPolicy,
  deriveLoginCredentialIdentities,
} from './projectCredentials.ts';

export interface ProjectAuthContextInput {
  /** A run of a saved plan, or an agent that was sent out from a chat. */
  runKind: 'runner_plan' | 'live_child';
  sessionConfig: Partial<SessionConfig>;
  /** Of a plan's run. */
  testPlan?: Pick<TestPlanRecord, 'steps' | 'authMode'>;
  /** Of an agent in a chat. */
  areaIntent?: Pick<AreaIntent, 'authMode' | 'startState'>;
  capturedProfile?: ProjectProfile | null;
  projectCredentials?: readonly CredentialForLoginPolicy[];
}

export interface ProjectAuthContext {
  runKind: ProjectAuthContextInput['runKind'];
  authMode?: AuthMode;
  startState: AreaIntent['startState'];
  forceLoggedOut: boolean;
  /** The browser context of an earlier agent must not be taken over. */
  freshContextRequired: boolean;
  loginCredentialIdentities: string[];
  hasProvisionedLoginIdentity: boolean;
  profileSeed: ProfileSeedOutcome;
  profileCaptureAllowed: boolean;
  /** To be laid over the session's configuration. */
  sessionConfigPatch: Partial<SessionConfig>;
  /** Of a plan's run. */
  runner?: RunnerAuthContext;
}

export interface RunnerAuthContext {
  prepassDecision: AuthPrepassDecision;
  /** Steps that may come to be skipped, counted from 0. */
  conditionalAuthStepIndexes: number[];
  profileCaptureAllowed: boolean;
}

export function resolveProjectAuthContext(input: ProjectAuthContextInput): ProjectAuthContext {
  const { runKind, sessionConfig, testPlan, areaIntent, projectCredentials = [] } = input;
  const isPlanRun = runKind === 'runner_plan';
  const authMode = isPlanRun ? testPlan?.authMode : areaIntent?.authMode;
  const forceLoggedOut =
    sessionConfig.forceLoggedOut === true ||
    authMode === 'under_test' ||
    areaIntent?.startState === 'logged_out';
  const startsSignedOut = forceLoggedOut || isOfOtherAccount(input);
  const { persistBrowserProfile } = sessionConfig;
  const usesProfile = isPlanRun ? persistBrowserProfile === true : persistBrowserProfile !== false;
  const seed = usesProfile && !startsSignedOut ? seedOf(input.capturedProfile) : undefined;
  const profileCaptureAllowed = persistBrowserProfile === true && !forceLoggedOut;

  const identities = deriveLoginCredentialIdentities(projectCredentials);
  const login = {
    loginCredentialIdentities: identities,
    hasProvisionedLoginIdentity: identities.length > 0,
    forceLoggedOut,
  };
  return {
    runKind,
    ...(authMode && { authMode }),
    ...login,
    startState: forceLoggedOut ? 'logged_out' : 'default',
    freshContextRequired: forceLoggedOut,
    profileSeed: seed ? outcomeOf(seed) : NO_PROFILE_SEED,
    profileCaptureAllowed,
    sessionConfigPatch: {
      ...login,
      // What the session inherited would sign it in all the same.
      ...(startsSignedOut && { seedCookies: undefined, seedLocalStorage: undefined }),
      ...seed,
    },
    ...(isPlanRun && { runner: resolveRunnerAuthContext(input, forceLoggedOut, profileCaptureAllowed) }),
  };
}

export function resolveRunnerAuthContext(
  input: ProjectAuthContextInput,
  forceLoggedOut: boolean,
  profileCaptureAllowed: boolean,
): RunnerAuthContext {
  const { testPlan, sessionConfig } = input;
  const { persistBrowserProfile } = sessionConfig;
  const prepassDecision: AuthPrepassDecision =
    testPlan && bringsSignIn(input) && !isOfOtherAccount(input)
      ? decideAuthPrepass(testPlan, { forceLoggedOut, persistBrowserProfile }, ownerOfProfile(input))
      : { mode: 'run_all' };
  return {
    prepassDecision,
    conditionalAuthStepIndexes: prepassDecision.mode === 'probe' ? prepassDecision.setupStepIndexes : [],
    profileCaptureAllowed: testPlan !== undefined && profileCaptureAllowed,
  };
}

/** Without one nobody can be signed in, and a probe that says so is wrong about the page. */
const bringsSignIn = ({ capturedProfile, sessionConfig }: ProjectAuthContextInput): boolean =>
  seedOf(capturedProfile) !== undefined || isSeeded(sessionConfig);

/** A project keeps one sign-in, and its plans may sign in as several people. */
function isOfOtherAccount(input: ProjectAuthContextInput): boolean {
  const { runKind, capturedProfile, testPlan, projectCredentials = [] } = input;
  if (capturedProfile && isOutdated(capturedProfile, projectCredentials)) return true;
  const wanted = runKind === 'runner_plan' && testPlan && accountOfSetup(testPlan, projectCredentials);
  const owner = ownerOfProfile(input);
  if (!wanted || !owner) return false;
  // Several accounts may share the login that the plan names.
  return accountOf(wanted, [owner, ...projectCredentials]) !== owner;
}

function ownerOfProfile({
  capturedProfile,
  projectCredentials = [],
}: ProjectAuthContextInput): CredentialSummary | undefined {
  const name = capturedProfile?.account;
  return name ? (accountOf(name, projectCredentials) ?? { name }) : undefined;
}
