// What somebody does on one of several machines, by the same actions as the screens. Runs in a page of its own.
import type { AuthUser, SignInTokens } from '@zorvanta/shared/records';
import type { IssueRecord, TestPlanRecord } from '@zorvanta/shared-types';
import { pageSettings } from '../bridge/pageSettings.ts';
import { changeProject } from '../projects/changeProject.ts';
import { saveCredentialAction } from '../projects/credentials.ts';
import { issuesAtom, loadIssuesAction, saveIssueAction, updateIssueStatus } from '../projects/issues.ts';
import {
  createLabelAction,
  deleteLabelAction,
  labelsAtom,
  loadLabelsAction,
  updateLabelAction,
} from '../projects/labels.ts';
import {
  addMemoryAction,
  deleteMemoryAction,
  loadMemoryAction,
  memoryAtom,
  updateMemoryAction,
} from '../projects/memory.ts';
import { loadProjectsAction, projectsAtom } from '../projects/projects.ts';
import {
  changeTestPlanAction,
  createTestPlanAction,
  loadProjectTestPlansAction,
  testPlansAtom,
} from '../projects/testPlans.ts';
import { drainSyncQueue } from '../records/index.ts';
import { getPlatform } from '../services/platformServices.ts';
import { webAuthTokenStore } from '../signIn/tokens.ts';
import { recordsOwnerAtom } from '../state/account.ts';
import { appStore } from '../state/appStore.ts';
import { readDurableRecords } from '../state/durableRecords.ts';
import { toastsAtom } from '../state/toasts.ts';
import { deleteTestPlan } from './deleteTestPlan.ts';
import { recountChanges, refusedChangesAtom, sendAgain } from './outbox.ts';
import { signOut } from './signOut.ts';
import { startPlatform } from './startPlatform.ts';

export interface Deed {
  what: string;
  recordId: string;
  /** What was written, and stands nowhere else. Absent for a deletion. */
  word?: string;
  /** What stood in its place on the screen. */
  seen?: string;
  /** What the user was told when it did not work. */
  failure?: string;
}

const projectId = 'p1';
type Pick1 = <T>(items: readonly T[] | undefined) => T | undefined;

/** Each writes `word`, or deletes, and tells what it did. Nothing when there is nothing to do it to. */
const DEEDS: Record<string, (pick: Pick1, word: string) => Promise<Deed | undefined>> = {
  async 'make a plan'(_, word) {
    const steps = [{ type: 'action' as const, text: 'Open the shop' }];
    const { id } = await appStore.set(createTestPlanAction, { projectId, title: word, steps });
    return { what: 'make a plan', recordId: id, word };
  },
  'rename a plan': (pick, word) =>
    changePlan(pick, 'rename a plan', word, plan => ({ seen: plan.title, change: () => ({ title: word }) })),
  'add a step': (pick, word) =>
    changePlan(pick, 'add a step', word, () => ({
      change: ({ steps }) => ({ steps: [...steps, { type: 'action', text: word }] }),
    })),
  'tick a label': (pick, word) =>
    changePlan(pick, 'tick a label', word, () => ({
      change: ({ labels = [] }) => ({ labels: [...labels, word] }),
    })),
  async 'delete a plan'(pick) {
    const plan = pick(appStore.get(testPlansAtom)[projectId]);
    if (!plan) return undefined;
    await appStore.set(deleteTestPlan, { projectId, testPlanId: plan.id });
    return { what: 'delete a plan', recordId: plan.id };
  },
  async 'make a label'(_, word) {
    const { id } = await appStore.set(createLabelAction, { projectId, name: word });
    return { what: 'make a label', recordId: id, word };
  },
  async 'rename a label'(pick, word) {
    const label = pick(appStore.get(labelsAtom)[projectId]);
    if (!label) return undefined;
    await appStore.set(updateLabelAction, { ...label, name: word });
    return { what: 'rename a label', recordId: label.id, word, seen: label.name };
  },
  async 'delete a label'(pick) {
    const label = pick(appStore.get(labelsAtom)[projectId]);
    if (!label) return undefined;
    await appStore.set(deleteLabelAction, { projectId, labelId: label.id });
    return { what: 'delete a label', recordId: label.id };
  },
  async 'note a fact'(_, word) {
    const { id } = await appStore.set(addMemoryAction, { projectId, text: word });
    return { what: 'note a fact', recordId: id, word };
  },
  async 'correct a fact'(pick, word) {
    const item = pick(appStore.get(memoryAtom)[projectId]);
    if (!item) return undefined;
    await appStore.set(updateMemoryAction, { item, text: word });
    return { what: 'correct a fact', recordId: item.id, word, seen: item.text };
  },
  async 'delete a fact'(pick) {
    const item = pick(appStore.get(memoryAtom)[projectId]);
    if (!item) return undefined;
    await appStore.set(deleteMemoryAction, { projectId, memoryId: item.id });
    return { what: 'delete a fact', recordId: item.id };
  },
  async 'file an issue'(_, word) {
    const now = Date.now();
    const id = `issue-${word}`;
    const issue = { id, projectId, title: word, description: '', status: 'confirmed', severity: 'low' };
    const rest = { category: 'logical', reproSteps: [], url: '', createdAt: now, updatedAt: now };
    await appStore.set(saveIssueAction, { ...issue, ...rest } as unknown as IssueRecord);
    return { what: 'file an issue', recordId: id, word };
  },
  async 'resolve an issue'(pick) {
    const issue = pick(appStore.get(issuesAtom)[projectId]);
    if (!issue) return undefined;
    await appStore.set(updateIssueStatus, { issueId: issue.id, status: 'resolved' });
    return { what: 'resolve an issue', recordId: issue.id, word: '"status":"resolved"' };
  },
  async 'keep a result'(pick, word) {
    const plan = pick(appStore.get(testPlansAtom)[projectId]);
    if (!plan) return undefined;
    const now = Date.now();
    const run = { id: `run-${word}`, projectId, testPlanId: plan.id, sessionId: word, summary: word };
    await getPlatform().data.testPlanRuns.upsert({
      ...run,
      status: 'passed',
      createdAt: now,
      updatedAt: now,
    });
    return { what: 'keep a result', recordId: run.id, word };
  },
  async 'save a password'(_, word) {
    const { id } = await appStore.set(saveCredentialAction, { projectId, name: word, secret: word });
    return { what: 'save a password', recordId: id, word };
  },
  async 'share or unshare'() {
    const project = appStore.get(projectsAtom).find(({ id }) => id === 'p2');
    if (!project || project.isOwner === false) return undefined;
    const wordOf = (isShared = false) => `"orgShared":${isShared}`;
    await changeProject('p2', () => ({ orgShared: !project.orgShared }), { awaitCloud: true });
    const [word, seen] = [!project.orgShared, project.orgShared].map(wordOf);
    return { what: 'share or unshare', recordId: 'p2', word, seen };
  },
};

async function changePlan(
  pick: Pick1,
  what: string,
  word: string,
  edit: (shown: TestPlanRecord) => {
    seen?: string;
    change: (stored: TestPlanRecord) => Partial<TestPlanRecord>;
  },
): Promise<Deed | undefined> {
  const shown = pick(appStore.get(testPlansAtom)[projectId]);
  if (!shown) return undefined;
  const { seen, change } = edit(shown);
  const changed = await appStore.set(changeTestPlanAction, {
    testPlanId: shown.id,
    edit: stored => ({ ...stored, ...change(stored) }),
  });
  return { what, recordId: shown.id, word, seen, ...(!changed && { failure: 'It has been deleted.' }) };
}

const machine = {
  deeds: Object.keys(DEEDS),

  async open(url: string, user: AuthUser, tokens: SignInTokens): Promise<void> {
    pageSettings.webApiUrl = url;
    await webAuthTokenStore.setData({ ...tokens, user, expiresAt: Date.now() + 3_600_000, isBrought: true });
    appStore.set(recordsOwnerAtom, JSON.parse(localStorage.getItem('cache:owner') ?? 'null'));
    await startPlatform();
    await machine.look();
  },

  /** Reads all lists anew. */
  async look(): Promise<void> {
    const lists = [loadProjectTestPlansAction, loadLabelsAction, loadMemoryAction, loadIssuesAction];
    await Promise.allSettled([
      appStore.set(loadProjectsAction),
      ...lists.map(load => appStore.set(load, projectId)),
    ]);
  },

  /** `chance`, between 0 and 1, chooses the record. */
  async act(what: string, word: string, chance: number): Promise<Deed | undefined> {
    const pick: Pick1 = (items = []) => items[Math.floor(chance * items.length)];
    try {
      return await DEEDS[what]!(pick, word);
    } catch (error) {
      return { what, recordId: '', word, failure: String(error) };
    }
  },

  /** Resolves when nothing is on its way to the service, whether it has arrived or waits again. */
  async pause(): Promise<void> {
    const names = async () => {
      const { held = [], pending = [] } = await navigator.locks.query();
      return [...held, ...pending].filter(({ name }) => name?.startsWith('zorvanta-sync:'));
    };
    while ((await names()).length > 0) await new Promise(resolve => setTimeout(resolve, 10));
  },

  /** Sends what waits, and gives how much is left. */
  async settle(): Promise<number> {
    await drainSyncQueue();
    return (await machine.waiting()).length;
  },

  async waiting(): Promise<string[]> {
    const { listSyncEntries } = await import('../records/cloud/syncQueue.ts');
    const entries = await listSyncEntries(appStore.get(recordsOwnerAtom));
    return entries.flatMap(({ status, entityId }) => (status === 'failed' ? [] : entityId));
  },

  /** All that the user can still read of changes that did not go through. */
  async told(): Promise<string> {
    await recountChanges();
    const { listSyncEntries } = await import('../records/cloud/syncQueue.ts');
    const refused = (await listSyncEntries()).filter(({ status }) => status === 'failed');
    const shown = appStore.get(refusedChangesAtom);
    const kept = (await readDurableRecords()).filter(({ kind }) => kind === 'overtakenSteps');
    return JSON.stringify([refused, shown, kept, appStore.get(toastsAtom)]);
  },

  /** As often as it takes: each may find that somebody has gone on meanwhile. */
  async sendAllAgain(): Promise<void> {
    for (const change of appStore.get(refusedChangesAtom)) await sendAgain(change);
  },

  signOut,
};

export type Machine = typeof machine;

Object.assign(globalThis, { machine });
