/*
 * Deletes a project in two stages. The action stops the project's runners, has the platform delete
 * the record, then notes the id in a durable list and takes the project out of the shared lists.
 * Pictures, chats, passwords and the saved sign-in are cleared in the background, and the note
 * goes once all of that has succeeded. `finishProjectDeletions` repeats the clearing for ids still
 * noted, so it needs the durable records to be loaded first.
 */
import { atom } from 'jotai';
import { forgetUnsentMessages } from '../agents/outgoingMessages.ts';
import { removeRunners } from '../agents/runnerRegistry.ts';
import { postUserActivity } from '../bridge/activityReports.ts';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { getPlatform } from '../bridge/platformServices.ts';
import { chatRepo, chatRunRepo } from '../local/index.ts';
import { appStore } from './appStore.ts';
import { getAgentOrchestrator } from './chatAgents.ts';
import { chatTabsAtom } from './chatTabs.ts';
import { credentialsAtom } from './credentials.ts';
import { durableRecordsAtom } from './durableRecords.ts';
import { failureText } from './failureText.ts';
import { issuesAtom, resolvedIssuesAtom } from './issues.ts';
import { labelsAtom } from './labels.ts';
import { memoryAtom } from './memory.ts';
import { projectFilesAtom } from './projectFiles.ts';
import { projectsAtom, projectsErrorAtom, projectVisitsAtom } from './projects.ts';
import { withoutProject } from './recordLists.ts';
import { testPlansAtom } from './testPlans.ts';

/** Deletes the project with all that belongs to it: chats, pictures, passwords of test accounts, saved sign-in. */
export const deleteProjectAction = atom(null, async (_get, set, projectId: string) => {
  set(projectsErrorAtom, null);
  // A run that went on would store its record anew.
  await removeRunners(session => session.projectId === projectId);
  // When this fails, the lists and belongings are still untouched, because everything below waits
  // for the record to be gone.
  try {
    await getPlatform().data.projects.delete(projectId);
  } catch (error) {
    set(projectsErrorAtom, failureText(error, 'Failed to delete project'));
    throw error;
  }
  postUserActivity('project_deleted', projectId);
  // Noted before the clearing starts: if the window closes halfway, the id is what the next start
  // finds the leftovers by.
  set(unfinishedDeletionsAtom, deletions => ({ ...deletions, [projectId]: true }));
  void deleteBelongings(projectId);
  set(projectsAtom, projects => projects.filter(project => project.id !== projectId));
  set(testPlansAtom, plans => withoutProject(plans, projectId));
  set(labelsAtom, labels => withoutProject(labels, projectId));
  set(projectFilesAtom, files => withoutProject(files, projectId));
  set(issuesAtom, issues => withoutProject(issues, projectId));
  set(resolvedIssuesAtom, issues => withoutProject(issues, projectId));
  set(credentialsAtom, credentials => withoutProject(credentials, projectId));
  set(memoryAtom, memory => withoutProject(memory, projectId));
  set(chatTabsAtom, tabs => withoutProject(tabs, projectId));
  set(projectVisitsAtom, visits => withoutProject(visits, projectId));
});

/** Ids of deleted projects whose belongings are not all gone. Nobody could reach them later, so none may be left. */
const unfinishedDeletionsAtom = durableRecordsAtom<true>('deletedProjects');

/** For what a closed window or a busy host has left over. */
export function finishProjectDeletions(): void {
  for (const projectId of Object.keys(appStore.get(unfinishedDeletionsAtom)))
    void deleteBelongings(projectId);
}

async function deleteBelongings(projectId: string): Promise<void> {
  // All four are already running when `attempt` gets their promises. Since it turns a rejection
  // into false, one failure does not cut short the wait for the others.
  const results = await Promise.all([
    attempt('project images', getPlatform().imageStorage.clearProject(projectId)),
    attempt('local chat data', deleteChats(projectId)),
    attempt('passwords of test accounts', deletePasswords(projectId)),
    attempt('saved sign-in', getDesktopApi()?.computerUse.clearProjectProfile(projectId)),
  ]);
  // A single false keeps the note, and the next pass runs all four again, including those that had
  // succeeded.
  if (results.includes(false)) return;
  appStore.set(unfinishedDeletionsAtom, ({ [projectId]: _done, ...others }) => others);
}

/**
 * Without a desktop host `deletion` can be undefined, which counts as done: there is nothing to
 * wait for.
 */
async function attempt(what: string, deletion: Promise<void> | undefined): Promise<boolean> {
  try {
    await deletion;
    return true;
  } catch (error) {
    console.warn(`[deleteProjectAtom] Failed to clear ${what}:`, error);
    return false;
  }
}

async function deleteChats(projectId: string): Promise<void> {
  const chatIds = (await chatRepo.listSessions(projectId)).map(session => session.id);
  // An agent that went on would store its chat anew.
  for (const id of chatIds) getAgentOrchestrator()?.removeAgent(id);
  forgetUnsentMessages(chatIds);
  // Videos go before the sessions, because their ids come from the session list: if one fails
  // here, the sessions stay and a later pass can list them again.
  await Promise.all(chatIds.map(id => getDesktopApi()?.videoStorage.deleteSession(projectId, id)));
  await Promise.all([chatRepo.deleteSessionsForProject(projectId), chatRunRepo.deleteByProject(projectId)]);
}

async function deletePasswords(projectId: string): Promise<void> {
  const secrets = getDesktopApi()?.secrets;
  const accounts = (await secrets?.listProjectCredentials(projectId)) ?? [];
  for (const { name } of accounts) await secrets?.deleteProjectCredential(projectId, name);
  await secrets?.setSiteSignIn(projectId, null);
}
