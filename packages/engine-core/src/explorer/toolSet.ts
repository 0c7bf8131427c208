// The tools that an Explorer is offered. One that cannot work in its session costs the model attention at every call,
// and a call in vain when it is tried all the same.
import { hasReadableInbox } from '../accounts/testingEmailPolicy.ts';
import { actionsOf } from '../contracts/actionKinds.ts';
import type { ToolSetRequest } from '../contracts/loop.ts';
import type { ToolSet } from '../llm/modelClient.ts';
import { refsFromAttachments } from '../runtime/sourceDocumentReader.ts';
import {
  AGENT_TOOL_SET,
  AGENT_TOOL_SET_SNAPSHOT_ONLY,
  getMobileAgentToolSet,
} from '../tools/agentToolDefs.ts';
import { DISCOVERY_REPORT } from '../tools/assistantReportTool.ts';
import type { Explorer } from './types.ts';

export function toolSetFor(runtime: Explorer, request: ToolSetRequest): ToolSet {
  const missing = missingTools(runtime, request);
  const offered = Object.entries(allTools(request)).filter(([name]) => !missing.has(name));
  return { ...Object.fromEntries(offered), ...(runtime.baseDeps.isDiscoveryRun && DISCOVERY_REPORT) };
}

function allTools({ isMobile, snapshotOnly, devicePlatform = 'android' }: ToolSetRequest): ToolSet {
  if (isMobile) return getMobileAgentToolSet(devicePlatform);
  return snapshotOnly ? AGENT_TOOL_SET_SNAPSHOT_ONLY : AGENT_TOOL_SET;
}

function missingTools(
  { baseDeps, turn, knownAttachments }: Explorer,
  { snapshotOnly }: ToolSetRequest,
): Set<string> {
  const { isDiscoveryRun, fileReadService } = baseDeps;
  const config = turn.session?.config;
  const hasFiles = fileReadService !== undefined || knownAttachments.length > 0;
  const needs: [present: unknown, ...tools: string[]][] = [
    // Every turn begins in an open browser.
    [false, 'open_web_browser'],
    [hasReadableInbox(config), 'check_email'],
    [turn.hasCredentials, ...actionsOf('secret')],
    [config?.credentialRoleCatalog, 'select_credential_role'],
    [refsFromAttachments(knownAttachments).length > 0, 'read_source_document'],
    [hasFiles, 'read_file'],
    [hasFiles && !snapshotOnly, 'view_image'],
    [turn.hasTwoTabs || config?.extensionPath, ...actionsOf('tab')],
    [!isDiscoveryRun, ...TESTING_TOOLS],
  ];
  return new Set(needs.flatMap(([present, ...tools]) => (present ? [] : tools)));
}

/** An agent that maps the app changes nothing in it, and needs nobody's help for that. */
const TESTING_TOOLS = [
  ...actionsOf('secret', 'upload', 'drag'),
  'http_request',
  ...['check_email', 'select_credential_role', 'ask_user'],
];
