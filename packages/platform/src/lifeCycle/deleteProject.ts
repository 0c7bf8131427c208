import { within } from '@zorvanta/engine-core';
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { cutOffAgents } from '../agents/storesOfProject.ts';
import { postUserActivity } from '../bridge/activityReports.ts';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { forgetUnsentMessages } from '../chats/sending/outgoingMessages.ts';
import { chatTabsAtom } from '../chats/tabs/chatTabs.ts';
import { getAgentOrchestrator } from '../chats/turns/chatAgents.ts';
import { credentialsAtom } from '../projects/credentials.ts';
import { deletedPlanTitlesAtom } from '../projects/deletedPlans.ts';
import { dismissedIssuesAtom, issuesAtom, resolvedIssuesAtom } from '../projects/issues.ts';
import { labelsAtom } from '../projects/labels.ts';
import { memoryAtom } from '../projects/memory.ts';
import { planDraftsAtom } from '../projects/planDrafts.ts';
import { releasePlanFiles } from '../projects/planFiles.ts';
import { projectFilesAtom } from '../projects/projectFiles.ts';
import { projectsAtom, projectsErrorAtom, projectVisitsAtom } from '../projects/projects.ts';
import { testPlansAtom } from '../projects/testPlans.ts';
import { writtenSignsAtom } from '../projects/written.ts';
import { chatRepo, chatRunRepo, deleteProjectRecords, othersHaveChats } from '../records/index.ts';
import { stopBatch } from '../runs/batches.ts';
import { removeRunners, STOP_PATIENCE_MS } from '../runs/runnerRegistry.ts';
import { batchRunAtom } from '../runs/whatRuns.ts';
import { getPlatform, type ImageStorage } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { durableRecordsAtom, durableRecordsSaved } from '../state/durableRecords.ts';
import { failureText } from '../state/failureText.ts';
import { formDraftsAtom } from '../state/formDrafts.ts';
import { withoutProject } from '../state/recordLists.ts';

/** Deletes the project with all that belongs to it: chats, recordings, passwords of test accounts, saved sign-in. */
export const deleteProjectAction = atom(null, async (get, set, projectId: string) => {
  set(projectsErrorAtom, null);
  const { projects, testPlans } = getPlatform().data;
  try {
    // Agents that went on would store their records and pictures anew.
    if (get(batchRunAtom)?.projectId === projectId) await stopBatch();
    await Promise.all([removeRunners(session => session.projectId === projectId), endLeadAgents(projectId)]);
    cutOffAgents(projectId);
    const plans = await testPlans.list({ projectId });
    // First of all: once the project is gone, nothing else tells a later start what it has left.
    set(unfinishedDeletionsAtom, deletions => ({ ...deletions, [projectId]: { plans } }));
    await durableRecordsSaved();
    // Where the web service refuses it or is away, nothing of the project may be lost.
    await projects.delete(projectId, { awaitCloud: true });
  } catch (error) {
    // Without its record, nobody but the next start can delete the rest.
    const isThere = await projects.get(projectId).catch(() => true);
    if (isThere) set(unfinishedDeletionsAtom, deletions => withoutProject(deletions, projectId));
    set(projectsErrorAtom, failureText(error, 'Failed to delete project'));
    throw error;
  }
  postUserActivity('project_deleted', projectId);
  void deleteBelongings(projectId);
  set(takeFromListsAction, projectId);
});

const takeFromListsAction = atom(null, (_get, set, projectId: string) => {
  set(projectsAtom, all => all.filter(project => project.id !== projectId));
  set(projectVisitsAtom, visits => withoutProject(visits, projectId));
  set(forgetProjectAction, projectId);
});

/** What this machine keeps of a project for the user. The project itself stays, and what is there for others. */
export const clearProjectDataAction = atom(null, async (get, set, projectId: string) => {
  await clearPictures(projectId);
  // Whoever signs out has no sign-in any more that the web service could answer.
  const known = () => get(testPlansAtom)[projectId] ?? [];
  const plans = (await othersHaveChats(projectId))
    ? []
    : await getPlatform().data.testPlans.list({ projectId }).catch(known);
  await deleteChats(projectId, plans);
  await deleteProjectRecords(projectId);
  set(forgetProjectAction, projectId);
});

/** Where others on this machine work in the project as well, only those of the user's own chats. */
export async function clearPictures(
  projectId: string,
  images: Pick<ImageStorage, 'clearProject' | 'deleteSession'> = getPlatform().imageStorage,
): Promise<void> {
  if (!(await othersHaveChats(projectId))) return images.clearProject(projectId);
  const chats = await chatRepo.listSessions(projectId);
  await Promise.all(chats.map(({ id }) => images.deleteSession(projectId, id)));
}

async function endLeadAgents(projectId: string): Promise<void> {
  const agents = getAgentOrchestrator();
  const sessions = await chatRepo.listSessions(projectId);
  await Promise.all(
    sessions.map(async ({ id }) => {
      await within(STOP_PATIENCE_MS, Promise.resolve(agents?.getExistingAgent(id)?.stop('user_stopped')));
      agents?.removeAgent(id);
    }),
  );
}

const LISTS = [
  testPlansAtom,
  labelsAtom,
  projectFilesAtom,
  issuesAtom,
  resolvedIssuesAtom,
  dismissedIssuesAtom,
  credentialsAtom,
  memoryAtom,
  chatTabsAtom,
  deletedPlanTitlesAtom,
  writtenSignsAtom,
];

/** Takes what belongs to a project out of the shared lists. Nothing is deleted. */
const forgetProjectAction = atom(null, (get, set, projectId: string) => {
  const planIds = new Set(get(testPlansAtom)[projectId]?.map(({ id }) => id));
  set(planDraftsAtom, drafts =>
    Object.fromEntries(Object.entries(drafts).filter(([planId]) => !planIds.has(planId))),
  );
  set(formDraftsAtom, drafts =>
    Object.fromEntries(Object.entries(drafts).filter(([form]) => !form.endsWith(projectId))),
  );
  for (const lists of LISTS) set(lists as typeof testPlansAtom, all => withoutProject(all, projectId));
  if (get(batchRunAtom)?.projectId === projectId) set(batchRunAtom, null);
  // How its screens were left.
  for (const key of Object.keys(localStorage)) if (key.endsWith(projectId)) localStorage.removeItem(key);
});

interface UnfinishedDeletion {
  /** Their files still lie with the host when they themselves are gone. */
  plans: TestPlanRecord[];
}

/** By id: projects that the user has deleted and that are not all gone. Nobody could reach them later, so none may be left. */
const unfinishedDeletionsAtom = durableRecordsAtom<UnfinishedDeletion>('deletedProjects');

/** For what a closed window or a busy host has left over. */
export function finishProjectDeletions(): void {
  for (const projectId of Object.keys(appStore.get(unfinishedDeletionsAtom))) void finishDeletion(projectId);
}

async function finishDeletion(projectId: string): Promise<void> {
  if (!(await attempt('records', deleteLeftRecords(projectId)))) return;
  appStore.set(takeFromListsAction, projectId);
  await deleteBelongings(projectId);
}

async function deleteLeftRecords(projectId: string): Promise<void> {
  const { projects } = getPlatform().data;
  if (await projects.get(projectId)) await projects.delete(projectId, { awaitCloud: true });
  await deleteProjectRecords(projectId);
}

async function deleteBelongings(projectId: string): Promise<void> {
  const { plans = [] } = appStore.get(unfinishedDeletionsAtom)[projectId] ?? {};
  const results = await Promise.all([
    attempt('project images', getPlatform().imageStorage.clearProject(projectId)),
    attempt('local chat data', deleteChats(projectId, plans)),
    attempt('passwords of test accounts', deletePasswords(projectId)),
    attempt('saved sign-in', getDesktopApi()?.computerUse.clearProjectProfile(projectId)),
  ]);
  if (results.includes(false)) return;
  appStore.set(unfinishedDeletionsAtom, ({ [projectId]: _done, ...others }) => others);
}

async function attempt(what: string, deletion: Promise<void> | undefined): Promise<boolean> {
  try {
    await deletion;
    return true;
  } catch (error) {
    console.warn(`[deleteProjectAtom] Failed to clear ${what}:`, error);
    return false;
  }
}

/** The chats go last: only they tell the next attempt which files there are. */
async function deleteChats(projectId: string, plans: readonly TestPlanRecord[]): Promise<void> {
  const chatIds = (await chatRepo.listSessions(projectId)).map(session => session.id);
  // What is written to a plan's agent goes by the plan.
  forgetUnsentMessages([...chatIds, ...plans.map(({ id }) => id)]);
  for (const plan of plans) await releasePlanFiles(plan);
  const host = getDesktopApi();
  await Promise.all(
    chatIds.flatMap(id => [
      host?.attachments.deleteUnreferenced(id, true),
      host?.videoStorage.deleteSession(projectId, id),
    ]),
  );
  await Promise.all([chatRepo.deleteSessionsForProject(projectId), chatRunRepo.deleteByProject(projectId)]);
}

export async function deletePasswords(projectId: string): Promise<void> {
  const secrets = getDesktopApi()?.secrets;
  const accounts = (await secrets?.listProjectCredentials(projectId)) ?? [];
  for (const { name } of accounts) await secrets?.deleteProjectCredential(projectId, name);
  await secrets?.setSiteSignIn(projectId, null);
}
