// The Explorer's tools for hosts that talk to a provider without the model library.
import { agentMetaTools } from './agentToolDefs.ts';
import { BROWSER_ACTIONS_WITH_INTENT, BROWSER_ACTIONS_WITH_INTENT_SNAPSHOT_ONLY } from './browserTools.ts';
import { type FunctionDeclarationGroup, toDeclarations } from './defineTool.ts';
import { getMobileToolsForPlatform } from './mobileTools.ts';

/**
 * Comes from the same list as `AGENT_META_TOOL_SET`, so both kinds of host follow one definition
 * of each tool.
 */
export const AGENT_META_TOOLS = toDeclarations(agentMetaTools);

/**
 * Everything goes into a single group, with the browser actions ahead of the meta tools.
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
 * Called without a platform, so this constant holds the Android tools; for another platform call
 * the function.
 */
export const MOBILE_ASSISTANT_V2_TOOLS = getMobileAssistantV2Tools();
