// The order of the sections that an Explorer is told its job in. The texts stand in `prompts/`.
import type { IssueRecord, ProjectMemoryItem, SessionConfig } from '@zorvanta/shared-types';
import { getTestingEmailPolicy, getUserProvidedTestEmail } from '../accounts/testingEmailPolicy.ts';
import type { ToolSetRequest } from '../contracts/loop.ts';
import type { CredentialSummary, ExtensionManifest, SampleFile } from '../contracts/services.ts';
import { messageOf } from '../errors/errorText.ts';
import { buildBrowserActingSection, buildBrowserTroubleSection } from '../prompts/browser/acting.ts';
import { getExtensionPromptSection } from '../prompts/browser/extension.ts';
import { buildUploadSection } from '../prompts/browser/files.ts';
import { buildDefectsSection } from '../prompts/explorer/defects.ts';
import type { ExplorerSession } from '../prompts/explorer/session.ts';
import { buildIntroduction, buildTaskSection, DISCOVERY_TASK } from '../prompts/explorer/task.ts';
import { buildKnownIssuesSection } from '../prompts/knownIssues.ts';
import { buildProjectMemorySection } from '../prompts/memorySection.ts';
import { buildPhoneActingSection, PHONE_TROUBLE_PROMPT } from '../prompts/mobile/acting.ts';
import {
  buildTestingEmailPromptSection,
  buildUserProvidedEmailPromptSection,
} from '../prompts/testingEmail.ts';
import { buildTestPlanPromptSection } from '../prompts/testPlan.ts';
import { isMobileVisionOnly } from '../tools/mobileTools.ts';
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

/**
 * Stays the same for the whole conversation. What is the same in all sessions of a kind comes first, so that providers
 * find it in their cache.
 */
export async function assembleSystemPrompt(
  runtime: PromptRuntime,
  context: SystemPromptContext,
): Promise<string> {
  const { config, fastStart, credentials } = context;
  const session = describeSession(runtime, context);
  const { isDiscoveryRun } = session;
  const isMobile = session.platform !== 'web';
  const usableCredentials = isDiscoveryRun ? [] : credentials;
  return joined(
    buildIntroduction(session),
    isDiscoveryRun ? DISCOVERY_TASK : buildTaskSection(session),
    buildDefectsSection(session),
    actingSection(session, config),
    !fastStart && (isMobile ? PHONE_TROUBLE_PROMPT : buildBrowserTroubleSection(session)),
    !isDiscoveryRun && buildTestPlanPromptSection({ isMobile }),
    !fastStart && !isMobile && (await equipmentSections(runtime, session, config)),
    session.hasTestEmail && emailSection(context),
    buildProjectMemorySection(
      fastStart ? [] : context.memoryItems,
      usableCredentials,
      credentialToolName(isMobile),
    ),
    !isDiscoveryRun && buildCredentialRolePromptSection(config.credentialRoleCatalog),
    !fastStart && buildKnownIssuesSection(context.knownIssues),
    `Today is ${currentDate()}.\n`,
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

const actingSection = (session: ExplorerSession, { mobileConfig }: SessionConfig): string =>
  session.platform === 'web'
    ? buildBrowserActingSection(session)
    : buildPhoneActingSection({
        platform: session.platform,
        visionOnly: isMobileVisionOnly(mobileConfig),
      });

/** What this browser has besides the page. */
async function equipmentSections(
  runtime: PromptRuntime,
  { isDiscoveryRun }: ExplorerSession,
  { extensionPath }: SessionConfig,
): Promise<string> {
  const [sampleFiles, manifest] = await Promise.all([
    isDiscoveryRun ? [] : listSampleFiles(runtime),
    readExtensionManifest(runtime, extensionPath),
  ]);
  return joined(!isDiscoveryRun && buildUploadSection(sampleFiles), getExtensionPromptSection(manifest));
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

const currentDate = (): string =>
  new Date().toLocaleDateString('en-US', {
    weekday: 'long',
    month: 'long',
    day: 'numeric',
    year: 'numeric',
  });

const joined = (...sections: (string | false)[]): string => sections.filter(Boolean).join('');
