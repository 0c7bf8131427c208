// What a plan's agent works with: the plan as it is stored by now, with its files, and the chat in which it talks.
import {
  type ChatSession,
  extractFileTags,
  isProjectFileAsset,
  type PlanStep,
  type ProjectFileRecord,
  type SessionConfig,
  type TestPlanRecord,
} from '@zorvanta/shared-types';
import { configOfProject, defaultProjectSessionConfig, findProject } from '../projects/chatSessionConfig.ts';
import { listCredentials } from '../projects/credentials.ts';
import { configOfPlan, forAgents } from '../projects/planConfig.ts';
import { loadProjectFilesAction, projectFilesAtom } from '../projects/projectFiles.ts';
import { renewProjectAction } from '../projects/projects.ts';
import { changeTestPlanAction } from '../projects/testPlans.ts';
import { attachProjectFilesToSteps, chatRepo, missingProjectFiles } from '../records/index.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';

const DELETED = 'This test plan has been deleted.';

export async function readPlan(testPlanId: string): Promise<TestPlanRecord> {
  const plan = await getPlatform().data.testPlans.get(testPlanId, { bypassCache: true });
  if (!plan) throw new Error(DELETED);
  return plan;
}

export interface PreparedRun {
  session: ChatSession;
  /** As it is stored by now, with the newest files that its steps name. */
  plan: TestPlanRecord;
  /** The chat of the run before. */
  earlierSessionId?: string;
}

/**
 * Everything that a run needs but its agent. Throws, in words for the user, when it cannot begin, or when the plan does not
 * satisfy `demand`. The run tells what it does in a new chat, which may be given its id.
 */
export async function preparePlanRun(
  testPlanId: string,
  sessionId?: string,
  demand?: (plan: TestPlanRecord) => Promise<void>,
): Promise<PreparedRun> {
  const stored = await readPlan(testPlanId);
  const files = await filesFor(stored);
  const missing = missingProjectFiles(stored.steps, files);
  if (missing) throw new Error(missing);
  await demand?.(stored);
  const { session, plan, earlierSessionId } = await newPlanChat(stored, sessionId);
  return {
    session,
    plan: { ...forAgents(plan), steps: attachProjectFilesToSteps(plan.steps, files) },
    earlierSessionId,
  };
}

/** The project's files by now, or as they were last loaded. Most plans need none. */
async function filesFor({
  projectId,
  steps,
}: Pick<TestPlanRecord, 'projectId' | 'steps'>): Promise<ProjectFileRecord[]> {
  const needsFiles = ({ text, fileAssets = [] }: PlanStep) =>
    extractFileTags(text).length > 0 || fileAssets.some(isProjectFileAsset);
  if (!steps.some(needsFiles)) return [];
  const files = await appStore
    .set(loadProjectFilesAction, projectId)
    .catch(() => appStore.get(projectFilesAtom)[projectId]);
  if (!files) throw new Error('The files that this plan names could not be loaded. Please try again.');
  return files;
}

/** The plan's chat, with the project's settings as they are by now. A plan without one gets it. */
export async function openPlanChat(plan: TestPlanRecord): Promise<ChatSession> {
  const session = await findPlanChat(plan);
  if (!session) return (await newPlanChat(plan)).session;
  const config = await configOf(plan);
  if (JSON.stringify(config) === JSON.stringify(session.config)) return session;
  await chatRepo.updateSessionFields(session.id, { config });
  return { ...session, config };
}

/** Chats lie on one machine. A plan whose link leads to another one still finds the chat that was used here last. */
export async function findPlanChat({
  id,
  projectId,
  chatSessionId,
}: Pick<TestPlanRecord, 'id' | 'projectId' | 'chatSessionId'>): Promise<ChatSession | null> {
  const linked = chatSessionId ? await chatRepo.getSession(chatSessionId) : null;
  if (linked) return linked;
  const own = (await chatRepo.listSessions(projectId)).filter(
    ({ kind, testPlanId, isArchived }) => kind === 'test_case_chat' && testPlanId === id && !isArchived,
  );
  const [latest] = own.sort((a, b) => b.updatedAt - a.updatedAt);
  return latest ? chatRepo.getSession(latest.id) : null;
}

/** A fresh chat takes the place of the plan's last one, which stays stored. */
async function newPlanChat(plan: TestPlanRecord, id?: string): Promise<PreparedRun> {
  const { id: testPlanId, projectId, title } = plan;
  const earlierSessionId = (await findPlanChat(plan))?.id;
  const purpose = { title: `Chat: ${title}`, kind: 'test_case_chat', testPlanId, ...(id && { id }) } as const;
  const session = await chatRepo.createSession(projectId, await configOf(plan), purpose);
  // Before the plan's page looks into the new chat.
  await takeProposalsAlong(earlierSessionId, session.id);
  const linked = await appStore.set(changeTestPlanAction, {
    testPlanId,
    edit: stored => ({ ...stored, chatSessionId: session.id }),
  });
  if (!linked) throw new Error(DELETED);
  return { session, plan: linked, earlierSessionId };
}

/** For a run that did not begin: the conversation before would be out of sight, behind a chat without a word. Never fails. */
export async function returnToEarlierChat({ session, plan, earlierSessionId }: PreparedRun): Promise<void> {
  if (!earlierSessionId) return;
  const edit = (stored: TestPlanRecord): TestPlanRecord =>
    stored.chatSessionId === session.id ? { ...stored, chatSessionId: earlierSessionId } : stored;
  await appStore.set(changeTestPlanAction, { testPlanId: plan.id, edit }).catch((error: unknown) => {
    console.warn('[test plan] It stays with an empty chat:', error);
  });
}

/** What the user has not decided on would be out of sight with the chat before. Never fails: the run matters more. */
async function takeProposalsAlong(from: string | undefined, sessionId: string): Promise<void> {
  if (!from) return;
  try {
    const messages = await chatRepo.listMessages(from, { withOutlines: false });
    const undecided = messages.filter(
      ({ actionName, actionArgs }) =>
        actionName === 'propose_update' && !actionArgs?.applied && !actionArgs?.cancelled,
    );
    await Promise.all(undecided.map(message => chatRepo.addMessage({ ...message, sessionId })));
  } catch (error) {
    console.warn('[test plan] Proposals stay in the chat before:', error);
  }
}

async function configOf({
  projectId,
  config,
}: Pick<TestPlanRecord, 'projectId' | 'config'>): Promise<SessionConfig> {
  await appStore.set(renewProjectAction, projectId);
  const [base, project, accounts] = await Promise.all([
    defaultProjectSessionConfig(projectId),
    findProject(projectId),
    listCredentials(projectId).catch(() => []),
  ]);
  const roles = accounts.map(({ name }) => name);
  return {
    ...base,
    ...configOfPlan({ config }),
    // What it was saved with is as old as the plan, which follows its project to another address, phone or browser.
    ...(project && (await configOfProject(project))),
    credentialRoleCatalog: { roles, seeded: roles, busy: [] },
  };
}
