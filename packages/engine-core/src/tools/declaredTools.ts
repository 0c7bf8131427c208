// Nothing here calls it. These are the agents' tools for hosts that run a model themselves, in both forms: as the model
// library takes them, and declared for those who do without it.
import { agentMetaTools, checkEmail, reportIssue } from './agentToolDefs.ts';
import { browserActionTools, browserActionToolsSnapshotOnly } from './browserToolDefs.ts';
import { type AiToolDefinition, type DefinedTool, toToolSet, withIntentFields } from './defineTool.ts';
import {
  type FunctionDeclaration,
  type FunctionDeclarationGroup,
  toDeclaration,
  toDeclarations,
} from './functionDeclarations.ts';
import { iosActionTools, mobileActionTools } from './mobileToolDefs.ts';
import {
  explorationBlocked,
  proposeUpdate,
  runComplete,
  runWithCredentialRole,
  signalStep,
} from './runnerToolDefs.ts';

export {
  AGENT_TOOL_SET,
  AGENT_TOOL_SET_SNAPSHOT_ONLY,
  getMobileAgentToolSet,
} from './agentToolDefs.ts';
export {
  getMobileRunnerToolSet,
  RUNNER_TOOL_SET,
  RUNNER_TOOL_SET_EDIT_ONLY,
  RUNNER_TOOL_SET_SNAPSHOT_ONLY,
} from './runnerToolDefs.ts';

// ---- Actions in a browser ----

export const BROWSER_TOOL_SET = toToolSet(browserActionTools);
export const BROWSER_TOOL_SET_SNAPSHOT_ONLY = toToolSet(browserActionToolsSnapshotOnly);

export const BASE_BROWSER_ACTIONS = toDeclarations(browserActionTools);
/**
 * Here `intent` and `screen` come before an action's own arguments, and both are required: a
 * resize asks for intent, screen, width and height. The BASE lists leave the two out.
 */
export const BROWSER_ACTIONS_WITH_INTENT = toDeclarations(browserActionTools.map(withIntentFields));
export const BASE_BROWSER_ACTIONS_SNAPSHOT_ONLY = toDeclarations(browserActionToolsSnapshotOnly);
export const BROWSER_ACTIONS_WITH_INTENT_SNAPSHOT_ONLY = toDeclarations(
  browserActionToolsSnapshotOnly.map(withIntentFields),
);
/**
 * Second names for the same arrays, not copies: a host that changes one changes the other.
 */
export {
  BASE_BROWSER_ACTIONS as BROWSER_ACTIONS,
  BASE_BROWSER_ACTIONS_SNAPSHOT_ONLY as BROWSER_ACTIONS_SNAPSHOT_ONLY,
};

// ---- Actions on a phone ----

/** Every value but "android" means an iPhone. */
const mobileActionToolsFor = (platform: string): DefinedTool[] =>
  platform === 'android' ? mobileActionTools : iosActionTools;

export const MOBILE_TOOL_SET = toToolSet(mobileActionTools);
const IOS_TOOL_SET = toToolSet(iosActionTools);
/**
 * Both sets are built once, at import, and every caller gets the same object. The platform has no
 * default here, unlike in the functions below.
 */
export const getMobileToolSetForPlatform = (platform: string): Record<string, AiToolDefinition> =>
  platform === 'android' ? MOBILE_TOOL_SET : IOS_TOOL_SET;

export const BASE_MOBILE_ACTIONS = toDeclarations(mobileActionTools);
export { BASE_MOBILE_ACTIONS as MOBILE_ACTIONS };
export const MOBILE_ACTIONS_WITH_INTENT = toDeclarations(mobileActionTools.map(withIntentFields));

/**
 * The default applies only when the argument is left out. The list is built anew at each call, so
 * a caller may add to it without touching that of another.
 */
export const getMobileActionsForPlatform = (devicePlatform = 'android'): FunctionDeclaration[] =>
  toDeclarations(mobileActionToolsFor(devicePlatform));

export const getMobileToolsForPlatform = (devicePlatform = 'android'): FunctionDeclaration[] =>
  toDeclarations(mobileActionToolsFor(devicePlatform).map(withIntentFields));

// ---- The Explorer ----

export const AGENT_META_TOOLS = toDeclarations(agentMetaTools);

/**
 * Actions and meta tools share a single group, so a host has to read `functionDeclarations` of the
 * first entry to see them all.
 */
export const ASSISTANT_V2_TOOLS: FunctionDeclarationGroup[] = [
  { functionDeclarations: [...BROWSER_ACTIONS_WITH_INTENT, ...AGENT_META_TOOLS] },
];
export const ASSISTANT_V2_TOOLS_SNAPSHOT_ONLY: FunctionDeclarationGroup[] = [
  { functionDeclarations: [...BROWSER_ACTIONS_WITH_INTENT_SNAPSHOT_ONLY, ...AGENT_META_TOOLS] },
];

export const getMobileAssistantV2Tools = (devicePlatform = 'android'): FunctionDeclarationGroup[] => [
  { functionDeclarations: [...getMobileToolsForPlatform(devicePlatform), ...AGENT_META_TOOLS] },
];
/**
 * Called without a platform, so this is the list for Android, fixed at import. For an iPhone call
 * the function.
 */
export const MOBILE_ASSISTANT_V2_TOOLS = getMobileAssistantV2Tools();

// ---- The Runner ----

export const SIGNAL_STEP_DECL = toDeclaration(signalStep);
export const PROPOSE_UPDATE_DECL = toDeclaration(proposeUpdate);
/**
 * Kept as a constant because the filter below finds it by identity.
 */
export const RUN_WITH_CREDENTIAL_ROLE_DECL = toDeclaration(runWithCredentialRole);

/**
 * Single tools go through `toDeclaration`, which throws for a tool without a declaration, so such
 * a mistake would stop the import. `toDeclarations` would silently leave that tool out.
 */
export const RUNNER_META_TOOLS: FunctionDeclaration[] = [
  toDeclaration(runComplete),
  PROPOSE_UPDATE_DECL,
  RUN_WITH_CREDENTIAL_ROLE_DECL,
  ...toDeclarations([reportIssue, explorationBlocked, checkEmail]),
];
/**
 * Compares objects and not names. It works because RUNNER_META_TOOLS holds the constant itself; an
 * equal object made elsewhere would stay in the list.
 */
export const RUNNER_EXECUTION_META_TOOLS = RUNNER_META_TOOLS.filter(
  declaration => declaration !== RUN_WITH_CREDENTIAL_ROLE_DECL,
);

/** The step's signal comes first, as it does in a run. */
const executionTools = (actions: FunctionDeclaration[]): FunctionDeclarationGroup[] => [
  { functionDeclarations: [SIGNAL_STEP_DECL, ...actions, ...RUNNER_EXECUTION_META_TOOLS] },
];

/**
 * `executionTools` runs at import and reads the signal and the meta tools, so both constants have
 * to be defined above this line.
 */
export const RUNNER_TOOLS = executionTools(BROWSER_ACTIONS_WITH_INTENT);
export const RUNNER_TOOLS_SNAPSHOT_ONLY = executionTools(BROWSER_ACTIONS_WITH_INTENT_SNAPSHOT_ONLY);
export const getMobileRunnerTools = (devicePlatform = 'android'): FunctionDeclarationGroup[] =>
  executionTools(getMobileToolsForPlatform(devicePlatform));
export const MOBILE_RUNNER_TOOLS = getMobileRunnerTools();

/**
 * For changing a plan without running it: no actions and no step signal. The tool for credential
 * roles, filtered out of the execution lists, is offered here.
 */
export const RUNNER_TOOLS_EDIT_ONLY: FunctionDeclarationGroup[] = [
  { functionDeclarations: [PROPOSE_UPDATE_DECL, RUN_WITH_CREDENTIAL_ROLE_DECL] },
];
