// The Runner's tools for hosts that talk to a provider without the model library.
import { checkEmail, reportIssue } from './agentToolDefs.ts';
import { BROWSER_ACTIONS_WITH_INTENT, BROWSER_ACTIONS_WITH_INTENT_SNAPSHOT_ONLY } from './browserTools.ts';
import {
  type FunctionDeclaration,
  type FunctionDeclarationGroup,
  toDeclaration,
  toDeclarations,
} from './defineTool.ts';
import { getMobileToolsForPlatform } from './mobileTools.ts';
import {
  explorationBlocked,
  proposeUpdate,
  runComplete,
  runWithCredentialRole,
  signalStep,
} from './runnerToolDefs.ts';

/**
 * Kept apart from RUNNER_META_TOOLS because executionTools puts it in front of the actions.
 */
export const SIGNAL_STEP_DECL = toDeclaration(signalStep);
export const PROPOSE_UPDATE_DECL = toDeclaration(proposeUpdate);
/**
 * The filter for execution tools compares by reference, so the list below must hold this very
 * object. A second declaration of the same tool could slip through.
 */
export const RUN_WITH_CREDENTIAL_ROLE_DECL = toDeclaration(runWithCredentialRole);

/**
 * read_source_document is absent here although the Runner's tool set has it; the tests count it
 * among the tools that exist only for the model library.
 */
export const RUNNER_META_TOOLS: FunctionDeclaration[] = [
  toDeclaration(runComplete),
  PROPOSE_UPDATE_DECL,
  RUN_WITH_CREDENTIAL_ROLE_DECL,
  ...toDeclarations([reportIssue, explorationBlocked, checkEmail]),
];
/**
 * Of the six declarations five remain, since a run in progress does not start another with a
 * different account.
 */
export const RUNNER_EXECUTION_META_TOOLS = RUNNER_META_TOOLS.filter(
  declaration => declaration !== RUN_WITH_CREDENTIAL_ROLE_DECL,
);

/** The step's signal comes first, as it does in a run. */
const executionTools = (actions: FunctionDeclaration[]): FunctionDeclarationGroup[] => [
  { functionDeclarations: [SIGNAL_STEP_DECL, ...actions, ...RUNNER_EXECUTION_META_TOOLS] },
];

export const RUNNER_TOOLS = executionTools(BROWSER_ACTIONS_WITH_INTENT);
export const RUNNER_TOOLS_SNAPSHOT_ONLY = executionTools(BROWSER_ACTIONS_WITH_INTENT_SNAPSHOT_ONLY);
/**
 * Without an argument this gives the Android tools, which is also what the constant below holds
 * from load time on.
 */
export const getMobileRunnerTools = (devicePlatform = 'android'): FunctionDeclarationGroup[] =>
  executionTools(getMobileToolsForPlatform(devicePlatform));
export const MOBILE_RUNNER_TOOLS = getMobileRunnerTools();

/**
 * Offers the same two tools as RUNNER_TOOL_SET_EDIT_ONLY, and the tests compare the two by name,
 * so a change to one needs the same change in the other.
 */
export const RUNNER_TOOLS_EDIT_ONLY: FunctionDeclarationGroup[] = [
  { functionDeclarations: [PROPOSE_UPDATE_DECL, RUN_WITH_CREDENTIAL_ROLE_DECL] },
];
