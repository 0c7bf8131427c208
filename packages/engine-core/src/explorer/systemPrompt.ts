// The order of the sections that an Explorer is told its job in. The texts stand in `prompts/`.
import type { IssueRecord, ProjectMemoryItem, SessionConfig } from '@zorvanta/shared-types';
import type { ToolSetRequest } from '../contracts/loop.ts';
import type { CredentialSummary } from '../contracts/services.ts';
import { buildBrowserActingSection, buildBrowserTroubleSection } from '../prompts/browser/acting.ts';
import { buildDefectsSection } from '../prompts/explorer/defects.ts';
import { buildMethodSection } from '../prompts/explorer/method.ts';
import type { ExplorerSession } from '../prompts/explorer/session.ts';
import { buildIntroduction, buildTaskSection, DISCOVERY_TASK } from '../prompts/explorer/task.ts';
import { buildKnownIssuesSection } from '../prompts/knownIssues.ts';
import { buildProjectMemorySection, credentialToolName } from '../prompts/memorySection.ts';
import { buildPhoneActingSection, PHONE_TROUBLE_PROMPT } from '../prompts/mobile/acting.ts';
import { buildTestPlanPromptSection } from '../prompts/testPlan.ts';
import { currentDate } from '../reading/currentDate.ts';
import { buildEmailSection, buildEquipmentSections } from '../runtime/sessionSections.ts';
import { isMobileVisionOnly } from '../tools/mobileTools.ts';
import { buildCredentialRolePromptSection } from './credentialRoles.ts';
import type { Explorer } from './types.ts';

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

type PromptRuntime = Pick<Explorer, 'baseDeps' | 'log' | 'runtimeName'>;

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
    !isDiscoveryRun && buildMethodSection(session),
    buildDefectsSection(session),
    actingSection(session, config),
    !fastStart && (isMobile ? PHONE_TROUBLE_PROMPT : buildBrowserTroubleSection(session)),
    !isDiscoveryRun && buildTestPlanPromptSection({ isMobile }),
    !fastStart &&
      !isMobile &&
      (await buildEquipmentSections(runtime, config, { mayUpload: !isDiscoveryRun })),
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

const emailSection = ({ config, isMobile }: SystemPromptContext): string =>
  buildEmailSection(config, { isMobile });

const actingSection = (session: ExplorerSession, { mobileConfig }: SessionConfig): string =>
  session.platform === 'web'
    ? buildBrowserActingSection(session)
    : buildPhoneActingSection({
        platform: session.platform,
        visionOnly: isMobileVisionOnly(mobileConfig),
      });

const joined = (...sections: (string | false)[]): string => sections.filter(Boolean).join('');
