// The stored records as agents see them. They read what is stored, and write as the screens do, so that nobody works
// with an old list.
import { type AgentDependencies, ensureUrlProtocol } from '@zorvanta/engine-core';
import type { TestPlanV2Run } from '@zorvanta/shared-types';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { addJournalEntry, listJournal, readAppMap, saveAppMap } from '../projects/appKnowledge.ts';
import { changeProject } from '../projects/changeProject.ts';
import { findProject } from '../projects/chatSessionConfig.ts';
import {
  demandSecrets,
  findProjectSecrets,
  listCredentials,
  saveCredentialAction,
} from '../projects/credentials.ts';
import { changeIssueAction, saveIssueAction, updateIssueStatus } from '../projects/issues.ts';
import { addMemoryAction, deleteMemoryAction, listMemory, saveMemoryAction } from '../projects/memory.ts';
import { forAgents } from '../projects/planConfig.ts';
import { changeTestPlanAction, upsertTestPlanInCache } from '../projects/testPlans.ts';
import {
  isOwnPhoneApp,
  isSharedProject,
  noteWritten,
  ownAddressOf,
  writtenAmong,
} from '../projects/written.ts';
import { storeRun } from '../runs/runsUnderWay.ts';
import { noteRunToShare } from '../runs/sharedPictures.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';

/**
 * Holds when an agent names no limit for the project's journal; the journal of one session has no
 * such default.
 */
const MOST_JOURNAL_ENTRIES = 20;

/** Agents go on without what cannot be read; the user has been told. */
const orNone = <T>(list: Promise<T[]>): Promise<T[]> => list.catch(() => []);

/**
 * Ids of the runs whose passwords have been asked for, kept as long as the page lives. A run that
 * is stored many times while it goes on is thus checked once, and not held up halfway by a later
 * change to an account.
 */
const admitted = new Set<string>();

/** A run begins with its record. */
async function admit({ id, projectId, testPlanId, status }: TestPlanV2Run): Promise<void> {
  // A run that is stored with another status than "running" has nothing left to begin, so it is
  // not checked.
  if (status !== 'running' || admitted.has(id)) return;
  const plan = await getPlatform()
    .data.testPlans.get(testPlanId)
    .catch(() => null);
  // Throws if a password is missing, and the id is then not added: the next attempt is checked
  // anew. A plan that is missing or cannot be read gives null, and its run is admitted without
  // this check.
  if (plan) await demandSecrets(projectId, plan);
  admitted.add(id);
}

export const agentRepositories = {
  issuesRepo: {
    async list(projectId, { status, mustBeRead } = {}) {
      const reading = getPlatform().data.issues.list({ projectId });
      // With `mustBeRead` a failed reading reaches the caller; otherwise it looks like a project
      // without issues.
      const issues = await (mustBeRead ? reading : orNone(reading));
      // Makes a list of either form: "confirmed" becomes ["confirmed"], and a list stays as it is.
      // Without a status nothing is filtered.
      const wanted = status && [status].flat();
      return wanted ? issues.filter(issue => wanted.includes(issue.status)) : issues;
    },
    upsert: issue => appStore.set(saveIssueAction, issue),
    change: (issueId, edit) => appStore.set(changeIssueAction, { issueId, edit }),
    async decide(fallbackIssue, status) {
      const decision = { issueId: fallbackIssue.id, status, fallbackIssue };
      const listed = await appStore.set(updateIssueStatus, decision);
      // The action answers with the issue as it stands afterwards. If that is not the status asked
      // for, the agent has to hear of it, or it would tell the user of a decision that was not
      // taken.
      if (listed?.status !== status) throw new Error('Somebody else has confirmed it meanwhile.');
    },
  },
  memoryRepo: {
    list: projectId => orNone(listMemory(projectId)),
    upsert: item => appStore.set(saveMemoryAction, item),
    upsertUnique: (projectId, text, source) => appStore.set(addMemoryAction, { projectId, text, source }),
    async delete(memoryId) {
      // The action needs the project as well as the id, so the note is read first. An unknown id
      // does nothing.
      const item = await getPlatform().data.memory.get(memoryId);
      if (item) await appStore.set(deleteMemoryAction, { projectId: item.projectId, memoryId });
    },
  },
  appMapRepo: {
    // A map that could not be read must not pass for an empty one: what an agent adds would take its place.
    get: readAppMap,
    save: saveAppMap,
  },
  journalRepo: {
    // The project is taken from the entry itself, not from the first argument.
    append: (_projectId, entry) => addJournalEntry(entry),
    list: (projectId, limit = MOST_JOURNAL_ENTRIES) => orNone(listJournal(projectId, { limit })),
    listForSession: (projectId, sessionId, limit) => orNone(listJournal(projectId, { sessionId, limit })),
  },
  projectsRepo: {
    get: projectId => getPlatform().data.projects.get(projectId),
    // Passes on the address alone, so that other fields which the user changes at the same time
    // are kept.
    updateDefaultUrl: (projectId, defaultUrl) => changeProject(projectId, () => ({ defaultUrl })),
  },
  testPlanV2Repo: {
    list: async projectId => (await orNone(getPlatform().data.testPlans.list({ projectId }))).map(forAgents),
    listLabels: projectId => orNone(getPlatform().data.labels.list({ projectId })),
    async get(id) {
      const plan = await getPlatform().data.testPlans.get(id);
      return plan && forAgents(plan);
    },
    async upsert(plan) {
      // Stored first: if that fails, the screens do not show a plan that was not saved.
      await getPlatform().data.testPlans.upsert(plan);
      upsertTestPlanInCache(plan);
    },
    change: (testPlanId, edit) => appStore.set(changeTestPlanAction, { testPlanId, edit }),
  },
  testPlanV2RunRepo: {
    get: id => getPlatform().data.testPlanRuns.get(id),
    // The limit is sent as text, and left out altogether when it is undefined or 0. Failures reach
    // the caller here, unlike in the lists that go through `orNone`.
    list: (testPlanId, limit) =>
      getPlatform().data.testPlanRuns.list({ testPlanId, ...(limit && { limit: String(limit) }) }),
    async upsert(run) {
      // Comes before storing, so that a refused run leaves no record behind.
      await admit(run);
      await storeRun(run);
      // Once the run has ended and its last state is stored, it is noted for sharing.
      if (run.status !== 'running') noteRunToShare(run.id);
    },
  },
  authorship: {
    async isShared(projectId) {
      const project = await findProject(projectId);
      return project !== null && isSharedProject(project);
    },
    async ownAddress(projectId) {
      const project = await findProject(projectId);
      const address = project && (await ownAddressOf(project));
      return address ? ensureUrlProtocol(address) : undefined;
    },
    async isOwnPhoneApp(projectId, identifier) {
      const project = await findProject(projectId);
      // A project that is not found lets the app pass as its own, while `isShared` answers false
      // for it and `ownAddress` undefined.
      return project === null || isOwnPhoneApp(project, identifier);
    },
    writtenAmong,
    noteWritten,
  },
  secretsService: {
    // Names and logins. Whoever types a secret asks the host for it.
    async listProjectCredentials(projectId) {
      const credentials = await listCredentials(projectId);
      // The key `login` is left out when there is none, so that agents do not see an empty one.
      return credentials.map(({ name, login }) => (login ? { name, login } : { name }));
    },
    findProjectSecrets,
    async upsertProjectCredential(projectId, name, secret, replacedAs?) {
      // If the project, the name or the secret is missing, nothing is saved and nothing is thrown.
      if (projectId && name && secret) {
        await appStore.set(saveCredentialAction, { projectId, name, secret, replacedAs, isFromChat: true });
      }
    },
    // Where there is no desktop host, this does nothing and resolves to undefined.
    setSiteSignIn: async (projectId, signIn) => getDesktopApi()?.secrets.setSiteSignIn(projectId, signIn),
  },
} satisfies Partial<AgentDependencies>;
