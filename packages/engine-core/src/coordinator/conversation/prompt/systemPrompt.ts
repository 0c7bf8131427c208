// The order of the sections that the lead agent is told its job in. Each stands in a module of its own.
import type { ChatSession, JournalEntry } from '@zorvanta/shared-types';
import { listTestAccounts } from '../../../accounts/testAccounts.ts';
import { hasReadableInbox } from '../../../accounts/testingEmailPolicy.ts';
import { messageOf } from '../../../errors/errorText.ts';
import { buildTestPlanPromptSection } from '../../../prompts/testPlan.ts';
import { currentDate } from '../../../reading/currentDate.ts';
import type { LeadAgent } from '../../lead.ts';
import { listPlans } from '../../project/savedPlans.ts';
import { AUTH_WALLS } from './authWalls.ts';
import { buildCapabilities } from './capabilities.ts';
import { buildCheckpointModel } from './checkpointModel.ts';
import { buildDecisionLoop } from './decisionLoop.ts';
import type { LeadSession } from './leadSession.ts';
import { buildProjectKnowledge, describeNewRecords, type ProjectKnowledge } from './projectKnowledge.ts';
import { REGRESSION_TESTING, RETEST_HANDLING } from './repeatedTests.ts';
import { buildRole } from './role.ts';
import { AUTOPILOT, buildSessionConfig } from './sessionConfig.ts';
import { buildSpawningRules } from './spawningRules.ts';

type PromptRuntime = Pick<LeadAgent, 'baseDeps' | 'log'>;

/**
 * Made once for each chat, and again when its app changes. What is the same in all chats of a kind comes first, so that providers find it in their
 * cache.
 */
export async function buildSystemPrompt(runtime: PromptRuntime, session: ChatSession): Promise<string> {
  const { config } = session;
  const lead = describeSession(session);
  return [
    buildRole(lead),
    buildCapabilities(lead),
    buildDecisionLoop(lead),
    buildCheckpointModel(lead),
    buildSpawningRules(lead),
    AUTH_WALLS,
    REGRESSION_TESTING,
    RETEST_HANDLING,
    buildTestPlanPromptSection({ isMobile: lead.platform !== 'web' }),
    buildSessionConfig(lead, config),
    buildProjectKnowledge(await readKnowledge(runtime, session)),
    config.autoApprove === true ? AUTOPILOT : '',
  ].join('');
}

/** A chat goes on for days, and knows only the date, the plans and the accounts of its beginning. */
export async function describeNews(
  runtime: PromptRuntime & Pick<LeadAgent, 'systemPromptText'>,
  session: ChatSession,
): Promise<string> {
  const { systemPromptText: prompt } = runtime;
  const news = describeNewRecords(await readKnowledge(runtime, session), prompt ?? '');
  const today = currentDate();
  return [
    prompt && !prompt.includes(today) ? `[Today is ${today}.]` : '',
    news &&
      `[New since the lists of your instructions were written. Where they say otherwise, this holds:]\n${news.trim()}`,
  ]
    .filter(Boolean)
    .join('\n\n');
}

const WIDEST_PHONE_VIEW = 768;

function describeSession({ config }: ChatSession): LeadSession {
  const { mobileConfig, extensionPath, screenWidth, parallelChildren } = config;
  const phone = mobileConfig?.platform === 'ios' ? 'ios' : 'android';
  const platform = config.platform === 'mobile' ? phone : 'web';
  return {
    platform,
    isParallel: platform === 'web' && parallelChildren === true,
    hasInbox: hasReadableInbox(config),
    // A browser extension runs on no phone.
    canRetestOnPhoneView: platform === 'web' && !extensionPath && screenWidth > WIDEST_PHONE_VIEW,
  };
}

/** A list that cannot be read is missing from the prompt, and the chat goes on. */
async function readKnowledge(runtime: PromptRuntime, session: ChatSession): Promise<ProjectKnowledge> {
  const { baseDeps } = runtime;
  const { projectId } = session;
  const orElse = async <Value>(fallback: Value, read: () => Promise<Value> | undefined): Promise<Value> => {
    try {
      return (await read()) ?? fallback;
    } catch (error) {
      runtime.log('warn', 'QAModel', 'project_knowledge_unreadable', { error: messageOf(error) });
      return fallback;
    }
  };
  const [memory, credentials, issues, plans, appMap, journal] = await Promise.all([
    orElse([], () => baseDeps.memoryRepo.list(projectId)),
    orElse([], () => listTestAccounts(baseDeps, projectId)),
    orElse([], () => baseDeps.issuesRepo.list(projectId, { status: ['confirmed', 'dismissed'] })),
    orElse([], () => listPlans(baseDeps, projectId)),
    orElse(null, () => baseDeps.appMapRepo?.get(projectId)),
    orElse([], () => readJournal(runtime, session)),
  ]);
  return { memory, credentials, issues, plans, appMap, journal };
}

const MOST_JOURNAL_ENTRIES = 5;

async function readJournal(
  { baseDeps: { journalRepo } }: PromptRuntime,
  { id, projectId }: ChatSession,
): Promise<JournalEntry[]> {
  const entries =
    (await journalRepo?.listForSession?.(projectId, id, MOST_JOURNAL_ENTRIES)) ??
    (await journalRepo?.list(projectId)) ??
    [];
  return entries.filter(({ sessionId }) => sessionId === id).slice(0, MOST_JOURNAL_ENTRIES);
}
