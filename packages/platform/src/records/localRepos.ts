// Nothing here calls `projectsLocalRepo`, `memoryLocalRepo`, `testPlanLocalRepo`, `issueLocalRepo` and `labelLocalRepo`:
// screens and agents go through `EntityRepositories`, which keep the same records. These are for whoever needs this machine's
// own, whatever a web service has.
import type { IssuesRepo, MemoryRepo } from '@zorvanta/engine-core';
import {
  type ChatRun,
  type IssueRecord,
  type IssueStatus,
  type LabelRecord,
  newId,
  type ProjectMemoryItem,
  type ProjectRecord,
  severityRank,
  type TestPlanRecord,
} from '@zorvanta/shared-types';
import { requestToPromise } from './connection.ts';
import { LocalDatabase } from './localDatabase.ts';
import { RecordStore } from './recordStore.ts';

const projects = new RecordStore<ProjectRecord>(LocalDatabase, 'projects');
const chatRuns = new RecordStore<ChatRun>(LocalDatabase, 'chatRuns');
const memoryItems = new RecordStore<ProjectMemoryItem>(LocalDatabase, 'projectMemoryItems');
const testPlans = new RecordStore<TestPlanRecord>(LocalDatabase, 'testPlansV2');
const issues = new RecordStore<IssueRecord>(LocalDatabase, 'issues');
const labels = new RecordStore<LabelRecord>(LocalDatabase, 'labels');

/**
 * A missing time counts as 0 and so comes last. Without that the difference would be NaN, and the
 * order could not be relied on.
 */
const newestCreated = (a: { createdAt?: number }, b: { createdAt?: number }) =>
  (b.createdAt || 0) - (a.createdAt || 0);
const newestUpdated = (a: { updatedAt?: number }, b: { updatedAt?: number }) =>
  (b.updatedAt || 0) - (a.updatedAt || 0);

/** `createdAt` and `updatedAt` of a record that is made now. */
function madeNow(): { createdAt: number; updatedAt: number } {
  // The clock is read once, so a new record has two equal times.
  const now = Date.now();
  return { createdAt: now, updatedAt: now };
}

export const projectsLocalRepo = {
  list: async () => (await projects.list()).sort(newestUpdated),
  get: (id: string) => projects.get(id),
  upsert: (project: ProjectRecord) => projects.upsert(project),
  // Removes the project's own record and nothing that belongs to it, unlike the `projects` of
  // `createLocalEntityRepositories`, which clear the other stores too.
  delete: (id: string) => projects.delete(id),
  clear: () => projects.clear(),
};

export const chatRunRepo = {
  listBySession: async (sessionId: string) =>
    (await chatRuns.listBy('sessionId', sessionId)).sort(newestCreated),
  /** Reads every run: nothing sorts them by plan. */
  async listByTestPlanId(testPlanId: string): Promise<ChatRun[]> {
    // A blank id ends here, before the whole store is read and before it could match runs whose
    // `testPlanId` is an empty string.
    const id = testPlanId.trim();
    if (!id) return [];
    return (await chatRuns.list()).filter(run => run.testPlanId === id).sort(newestCreated);
  },
  get: (id: string) => chatRuns.get(id),
  upsert: (run: ChatRun) => chatRuns.upsert(run),
  async create(
    fields: Pick<ChatRun, 'projectId' | 'sessionId' | 'mode' | 'title' | 'plan' | 'testPlanId'>,
  ): Promise<ChatRun> {
    // The fields come first, so the id, status and times made here win over any of the same name
    // that a caller passes along.
    const run: ChatRun = { ...fields, id: newId('run'), status: 'active', ...madeNow() };
    await chatRuns.upsert(run);
    return run;
  },
  deleteBySession: (sessionId: string) => chatRuns.deleteBy('sessionId', sessionId),
  deleteByProject: (projectId: string) => chatRuns.deleteBy('projectId', projectId),
};

export const memoryLocalRepo = {
  /** Empty when it cannot be read: agents go on without, and the user has been told. */
  list: async (projectId: string) =>
    (await memoryItems.listBy('projectId', projectId).catch(() => [])).sort(newestUpdated),
  // Stores the item as it is, with no look for another of the same text; `upsertUnique` does that.
  upsert: (item: ProjectMemoryItem) => memoryItems.upsert(item),
  async create(projectId: string, text: string, source: ProjectMemoryItem['source']) {
    const item: ProjectMemoryItem = { id: newId('mem'), projectId, text, source, ...madeNow() };
    await memoryItems.upsert(item);
    return item;
  },
  async upsertUnique(
    projectId: string,
    text: string,
    source: ProjectMemoryItem['source'],
  ): Promise<ProjectMemoryItem> {
    // What is stored below is the trimmed form, so ' Login needs a code ' and 'Login needs a code'
    // are one fact. Upper and lower case still make two.
    const [project, fact] = [projectId.trim(), text.trim()];
    if (!project || !fact) throw new Error('projectId and text are required');
    // One transaction, or two agents that learn the same at once would both find nothing and store it twice.
    return memoryItems.inStore('readwrite', async store => {
      // Until the put below, requests of this transaction are all that may be awaited: it closes
      // by itself once it has none left, and the put would fail.
      const known: ProjectMemoryItem[] = await requestToPromise(store.index('projectId').getAll(project));
      // Where `create` has stored the same text several times, the item updated last is renewed
      // and the others stay. An item without a text matches nothing, since a fact is not empty
      // here.
      const same = known.sort(newestUpdated).find(item => item.text?.trim() === fact);
      // A known fact keeps its id, text and `createdAt`, so the put replaces it. Its `source`
      // becomes that of whoever learned it last.
      const item: ProjectMemoryItem = same
        ? { ...same, source, updatedAt: Date.now() }
        : { id: newId('mem'), projectId: project, text: fact, source, ...madeNow() };
      await requestToPromise(store.put(item));
      return item;
    });
  },
  delete: (id: string) => memoryItems.delete(id),
  deleteByProject: (projectId: string) => memoryItems.deleteBy('projectId', projectId),
  clear: () => memoryItems.clear(),
} satisfies MemoryRepo & Record<string, unknown>;

export const testPlanLocalRepo = {
  // A failed read rejects here, unlike in the lists of `memoryLocalRepo` and `issueLocalRepo`.
  list: async (projectId: string) => (await testPlans.listBy('projectId', projectId)).sort(newestUpdated),
  get: (id: string) => testPlans.get(id),
  upsert: (plan: TestPlanRecord) => testPlans.upsert(plan),
  async create(
    fields: Pick<TestPlanRecord, 'projectId' | 'title' | 'steps' | 'sourceSessionId' | 'config'>,
  ): Promise<TestPlanRecord> {
    const plan: TestPlanRecord = { ...fields, id: newId('tpv2'), ...madeNow() };
    await testPlans.upsert(plan);
    return plan;
  },
  // The plan alone: its runs lie in another store and stay.
  delete: (id: string) => testPlans.delete(id),
  deleteByProject: (projectId: string) => testPlans.deleteBy('projectId', projectId),
  clear: () => testPlans.clear(),
};

export const issueLocalRepo = {
  /** The worst first, and among equals the newest. Empty when they cannot be read, as for `memoryLocalRepo`. */
  async list(
    projectId: string,
    filter: { status?: IssueStatus | IssueStatus[] } = {},
  ): Promise<IssueRecord[]> {
    const found = await issues.listBy('projectId', projectId).catch(() => []);
    // One status and a list of them are brought to the same form: 'pending' becomes ['pending'].
    // Without a filter every issue passes, but with an empty list none does.
    const statuses = filter.status === undefined ? undefined : [filter.status].flat();
    // The age decides where the ranks are equal, because their difference is then 0 and `||` goes
    // on to `newestCreated`. Two issues of severity 'high' made at 100 and 200 come as 200, 100.
    return found
      .filter(issue => !statuses || statuses.includes(issue.status))
      .sort((a, b) => severityRank(b.severity) - severityRank(a.severity) || newestCreated(a, b));
  },
  get: (id: string) => issues.get(id),
  upsert: (issue: IssueRecord) => issues.upsert(issue),
  async create(fields: Omit<IssueRecord, 'id' | 'createdAt' | 'updatedAt'>): Promise<IssueRecord> {
    const issue: IssueRecord = { ...fields, id: newId('issue'), ...madeNow() };
    await issues.upsert(issue);
    return issue;
  },
  /** Null when the issue is gone. */
  updateStatus(id: string, status: IssueStatus): Promise<IssueRecord | null> {
    // Read once, so that an issue resolved now has the same `updatedAt` and `resolvedAt`.
    const now = Date.now();
    // The edit starts from the stored issue, not from one the caller holds. Spreading `false` adds
    // nothing, so an earlier `resolvedAt` survives: resolved at 100 and confirmed at 200 leaves
    // `resolvedAt` 100 and `updatedAt` 200. Resolving again at 300 sets both to 300.
    return issues.change(id, stored => ({
      ...stored,
      status,
      updatedAt: now,
      ...(status === 'resolved' && { resolvedAt: now }),
    }));
  },
  async countByStatus(projectId: string): Promise<Record<'pending' | 'confirmed' | 'resolved', number>> {
    // Not caught, unlike in `list`: a failed read rejects and is not mistaken for a project
    // without issues.
    const found = await issues.listBy('projectId', projectId);
    // Goes through the issues once for each status. An issue with a status other than these three
    // is in no count, so their sum can be less than the number of issues.
    const count = (status: IssueStatus) => found.filter(issue => issue.status === status).length;
    return { pending: count('pending'), confirmed: count('confirmed'), resolved: count('resolved') };
  },
  delete: (id: string) => issues.delete(id),
  deleteByProject: (projectId: string) => issues.deleteBy('projectId', projectId),
  clear: () => issues.clear(),
} satisfies IssuesRepo & Record<string, unknown>;

export const labelLocalRepo = {
  // Sorted by name in the order of the user's language, not by age. A label without a name counts
  // as an empty one and comes first.
  list: async (projectId: string) =>
    (await labels.listBy('projectId', projectId)).sort((a, b) => (a.name ?? '').localeCompare(b.name ?? '')),
  get: (id: string) => labels.get(id),
  upsert: (label: LabelRecord) => labels.upsert(label),
  delete: (id: string) => labels.delete(id),
  deleteByProject: (projectId: string) => labels.deleteBy('projectId', projectId),
  clear: () => labels.clear(),
};
