// The order of the sections that an Explorer is told its job in. The texts stand in `prompts/`.
import type { IssueRecord, ProjectMemoryItem, SessionConfig } from '@zorvanta/shared-types';
import { getTestingEmailPolicy, getUserProvidedTestEmail } from '../accounts/testingEmailPolicy.ts';
import type { ToolSetRequest } from '../contracts/loop.ts';
import type { CredentialSummary, ExtensionManifest, SampleFile } from '../contracts/services.ts';
import { messageOf } from '../errors/errorText.ts';
import { ACTION_NARRATION_PROMPT } from '../prompts/actionNarration.ts';
import { CLICK_INDICATOR_PROMPT } from '../prompts/browser/clickIndicator.ts';
import { getExtensionPromptSection, getNoExtensionGuardPrompt } from '../prompts/browser/extension.ts';
import { getFailureHandlingPrompt } from '../prompts/browser/failureHandling.ts';
import { SNAPSHOT_ONLY_PROMPT } from '../prompts/browser/snapshotOnly.ts';
import { getTabManagementPromptSection } from '../prompts/browser/tabs.ts';
import { getBrowserTargetingPolicyPrompt } from '../prompts/browser/targeting.ts';
import { buildCoreRulesSection } from '../prompts/explorer/coreRules.ts';
import { DISCOVERED_AREAS_PROMPT, DISCOVERY_MODE_PROMPT } from '../prompts/explorer/discovery.ts';
import { buildExplorationSection } from '../prompts/explorer/exploration.ts';
import { buildFastStartRules } from '../prompts/explorer/fastStart.ts';
import { buildGoalSection } from '../prompts/explorer/goal.ts';
import { buildQualityObservationSection } from '../prompts/explorer/qualityObservation.ts';
import { buildSampleFilesSection } from '../prompts/explorer/sampleFiles.ts';
import { buildSecurityBoundariesSection } from '../prompts/explorer/securityBoundaries.ts';
import { SELF_REFLECTION_PROMPT } from '../prompts/explorer/selfReflection.ts';
import type { ExplorerSession } from '../prompts/explorer/session.ts';
import { buildKnownIssuesSection } from '../prompts/knownIssues.ts';
import { buildProjectMemorySection, compactMemorySection } from '../prompts/memorySection.ts';
import { getMobileFailureHandlingPrompt } from '../prompts/mobile/failureHandling.ts';
import { getMobilePlatformPromptSection } from '../prompts/mobile/interaction.ts';
import {
  buildTestingEmailPromptSection,
  buildUserProvidedEmailPromptSection,
} from '../prompts/testingEmail.ts';
import { isMobileVisionOnly } from '../tools/mobileTools.ts';
import { buildDraftTestPlanPromptSection } from '../tools/planStepGuidance.ts';
import { buildCredentialRolePromptSection, credentialToolName } from './credentialRoles.ts';
import type { ExplorerRuntime } from './explorerRuntime.ts';

/** What is known when the first turn of an Explorer begins. */
export interface SystemPromptContext extends ToolSetRequest {
  config: SessionConfig;
  /** The agent is to begin at once, with the shortest prompt it can work with. */
  fastStart: boolean;
  memoryItems: readonly ProjectMemoryItem[];
  credentials: readonly CredentialSummary[];
  /** Confirmed and dismissed ones. */
  knownIssues: readonly IssueRecord[];
}

type PromptRuntime = Pick<ExplorerRuntime, 'baseDeps' | 'log'>;

/** Stays the same for the whole conversation, so that providers can cache it. */
export async function assembleSystemPrompt(
  runtime: PromptRuntime,
  context: SystemPromptContext,
): Promise<string> {
  const session = describeSession(runtime, context);
  if (context.fastStart) return assembleFastStart(session, context);
  const platformRules =
    session.platform === 'web'
      ? await webRules(runtime, session, context.config)
      : mobileRules(session, context.config);
  return joined(
    `You are Zorvanta QA Agent\n${currentDate()}\n\n`,
    buildGoalSection(session),
    session.isDiscoveryRun && DISCOVERY_MODE_PROMPT,
    buildCoreRulesSection(session),
    buildSecurityBoundariesSection(session),
    session.hasTestEmail && emailSection(context),
    platformRules,
    !session.isDiscoveryRun && buildExplorationSection(session),
    buildDraftTestPlanPromptSection({ isMobile: session.platform !== 'web' }),
    SELF_REFLECTION_PROMPT,
    session.isDiscoveryRun && DISCOVERED_AREAS_PROMPT,
    buildProjectMemorySection(context.memoryItems, context.credentials, credentialToolName(context.isMobile)),
    buildCredentialRolePromptSection(context.config.credentialRoleCatalog),
    buildKnownIssuesSection(context.knownIssues),
    buildQualityObservationSection(session),
    session.platform === 'web' && !session.snapshotOnly && CLICK_INDICATOR_PROMPT,
  );
}

function assembleFastStart(
  session: ExplorerSession,
  { config, credentials, isMobile }: SystemPromptContext,
): string {
  const isWeb = session.platform === 'web';
  const target = isWeb
    ? 'browser tools to explore and test the requested page'
    : 'the device tools to explore and test the requested app';
  return joined(
    `You are Zorvanta QA Agent.\n${currentDate()}\n\n`,
    session.isDiscoveryRun ? 'Act quickly.\n\n' : `Act quickly. Use ${target}.\n\n`,
    isWeb ? getBrowserTargetingPolicyPrompt(session) : ACTION_NARRATION_PROMPT,
    buildFastStartRules(session),
    session.isDiscoveryRun && DISCOVERY_MODE_PROMPT,
    compactMemorySection(credentials, credentialToolName(isMobile)),
    buildCredentialRolePromptSection(config.credentialRoleCatalog),
  );
}

function describeSession({ baseDeps }: PromptRuntime, context: SystemPromptContext): ExplorerSession {
  const { isMobile, devicePlatform, snapshotOnly } = context;
  const isDiscoveryRun = baseDeps.isDiscoveryRun === true;
  const phone = devicePlatform === 'ios' ? 'ios' : 'android';
  return {
    platform: isMobile ? phone : 'web',
    snapshotOnly: !isMobile && snapshotOnly,
    isDiscoveryRun,
    // A discovery run fills in no form, so it is told of no address either.
    hasTestEmail: !isDiscoveryRun && emailSection(context) !== '',
  };
}

function emailSection({ config, isMobile }: SystemPromptContext): string {
  const userEmail = getUserProvidedTestEmail(config);
  return userEmail
    ? buildUserProvidedEmailPromptSection(userEmail)
    : buildTestingEmailPromptSection(getTestingEmailPolicy(config), { isMobile });
}

const mobileRules = ({ platform }: ExplorerSession, { mobileConfig }: SessionConfig): string =>
  getMobilePlatformPromptSection(isMobileVisionOnly(mobileConfig), platform) +
  getMobileFailureHandlingPrompt();

async function webRules(
  runtime: PromptRuntime,
  session: ExplorerSession,
  { extensionPath }: SessionConfig,
): Promise<string> {
  const [sampleFiles, manifest] = await Promise.all([
    listSampleFiles(runtime),
    readExtensionManifest(runtime, extensionPath),
  ]);
  return joined(
    getBrowserTargetingPolicyPrompt(session),
    session.snapshotOnly && SNAPSHOT_ONLY_PROMPT,
    getFailureHandlingPrompt(undefined, session),
    buildSampleFilesSection(sampleFiles),
    manifest
      ? getExtensionPromptSection(manifest)
      : getNoExtensionGuardPrompt() + getTabManagementPromptSection(),
  );
}

// An agent can do its work without either, so neither may cost the turn.

async function listSampleFiles(runtime: PromptRuntime): Promise<SampleFile[]> {
  try {
    return (await runtime.baseDeps.sampleFilesService?.list()) ?? [];
  } catch (error) {
    runtime.log('warn', 'ExplorerRuntime', 'Failed to fetch sample files', { error: messageOf(error) });
    return [];
  }
}

async function readExtensionManifest(
  runtime: PromptRuntime,
  extensionPath: string | undefined,
): Promise<ExtensionManifest | null> {
  if (!extensionPath) return null;
  try {
    return (await runtime.baseDeps.getExtensionManifest?.(extensionPath)) ?? null;
  } catch (error) {
    runtime.log('warn', 'ExplorerRuntime', 'Failed to read extension manifest', { error: messageOf(error) });
    return null;
  }
}

function currentDate(): string {
  const date = new Date().toLocaleDateString('en-US', {
    weekday: 'long',
    month: 'long',
    day: 'numeric',
    year: 'numeric',
  });
  return `Current date: ${date}`;
}

const joined = (...sections: (string | false)[]): string => sections.filter(Boolean).join('');
