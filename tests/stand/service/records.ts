// The records of all members, and who may see and change which.
import type {
  BatchRunRecord,
  CredentialRecord,
  IssueRecord,
  JournalEntry,
  LabelRecord,
  ProjectMemoryItem,
  ProjectRecord,
  TestPlanRecord,
  TestPlanV2Run,
} from '@zorvanta/shared-types';
import type { AppMapRecord } from '../../../packages/platform/src/records/entityRepositories.ts';
import type { Member } from './accounts.ts';
import { type Call, checkFields, Misuse, Refusal, type Routes } from './routes.ts';

/**
 * `projectId` is optional because a project belongs to itself. Hence the many places that read
 * `projectId ?? id`.
 */
type StoredRecord = { id: string; projectId?: string } & Record<string, unknown>;
/**
 * Makes even the optional fields of a type required here. The value 1 means nothing: at run time
 * just the names are read.
 */
type Fields<T> = Record<keyof T, 1>;

/**
 * Kept apart from `ofProject`, as not every kind has both: projects lack a `projectId`, journal
 * entries lack `updatedAt`.
 */
const times: Fields<{ createdAt: number; updatedAt: number }> = { createdAt: 1, updatedAt: 1 };
const ofProject: Fields<{ id: string; projectId: string }> = { id: 1, projectId: 1 };

/** Every field that a record of each kind may have: the compiler tells when one is missing here. */
const KINDS = {
  projects: {
    ...times,
    ...{ id: 1, name: 1, targetType: 1, defaultUrl: 1, mobileConfig: 1, extensionPath: 1 },
    ...{ persistBrowserProfile: 1, orgShared: 1, isOwner: 1, sharedVia: 1 },
  } satisfies Fields<ProjectRecord>,
  'test-plans': {
    ...times,
    ...ofProject,
    ...{ title: 1, steps: 1, authMode: 1, sourceSessionId: 1, chatSessionId: 1, config: 1, labels: 1 },
    ...{ sortIndices: 1, teamAccess: 1, lastEditedBy: 1, lastEditedByName: 1 },
  } satisfies Fields<TestPlanRecord>,
  'test-plan-runs': {
    ...times,
    ...ofProject,
    ...{ testPlanId: 1, sessionId: 1, status: 1, origin: 1, retryOfSessionId: 1, endedAt: 1, stepResults: 1 },
    ...{ batchRunId: 1, batchSeq: 1, summary: 1, errorMessage: 1, terminationReason: 1, videoUrl: 1 },
    ...{ messages: 1, ranBy: 1, supersededByRunId: 1, place: 1, layout: 1, dismissedCauses: 1 },
  } satisfies Fields<TestPlanV2Run>,
  'batch-runs': {
    ...times,
    ...ofProject,
    ...{ status: 1, mode: 1, planCount: 1, endedAt: 1 },
  } satisfies Fields<BatchRunRecord>,
  issues: {
    ...times,
    ...ofProject,
    ...{ status: 1, title: 1, description: 1, severity: 1, category: 1, confidence: 1, reproSteps: 1 },
    ...{ hasScreenshot: 1, screenshotUrl: 1, url: 1, detectedAt: 1, detectedInSessionId: 1 },
    ...{ detectedInRunId: 1, relatedTestPlanId: 1, relatedStepIndex: 1, evidence: 1, resolvedAt: 1 },
    dismissedAt: 1,
  } satisfies Fields<IssueRecord>,
  labels: { ...times, ...ofProject, name: 1, color: 1 } satisfies Fields<LabelRecord>,
  memory: { ...times, ...ofProject, text: 1, source: 1, category: 1 } satisfies Fields<ProjectMemoryItem>,
  credentials: {
    ...times,
    ...ofProject,
    ...{ name: 1, secret: 1, login: 1, pooled: 1 },
  } satisfies Fields<CredentialRecord>,
  'app-map': { ...times, ...ofProject, data: 1 } satisfies Fields<AppMapRecord>,
  journal: {
    ...ofProject,
    ...{ sessionId: 1, turnIndex: 1, timestamp: 1, createdAt: 1, goal: 1, lane: 1, coverage: 1 },
    ...{ entityStatesReached: 1, skipped: 1, appMapDelta: 1, proposals: 1, findings: 1, smartActions: 1 },
    isTask: 1,
  } satisfies Fields<JournalEntry>,
};
type Kind = keyof typeof KINDS;

/**
 * Asks for own names, so that inherited ones such as `toString` do not pass for a kind.
 */
const isKind = (name: string | undefined): name is Kind => name !== undefined && Object.hasOwn(KINDS, name);

/**
 * Keeps records by kind and id, and derives all rights from who owns the project. Writes by `put`
 * are checked in full, reads go through `#list` and `#seen`, which hide or refuse what a member
 * has no access to.
 */
export class Records {
  /** Every change that was accepted, in its order: "Anna PUT labels/l1". */
  readonly changes: string[] = [];
  readonly #stored = new Map<Kind, Map<string, StoredRecord>>();
  /** Of each project. */
  readonly #owners = new Map<string, Member>();

  /** As the service has it, whoever may see it. */
  all<T>(kind: Kind): T[] {
    return [...this.#of(kind).values()] as T[];
  }

  /**
   * Used by the routes and by the engine alike. All checks come before the record is stored and
   * noted, so a refused one leaves no trace. An existing record is replaced as a whole, not
   * merged.
   */
  put<T extends { id: string }>(member: Member, kind: Kind, record: T): void {
    // Each name goes in with a `?`, since a record may lack any of its fields.
    checkFields(
      kind,
      record,
      Object.keys(KINDS[kind]).map(name => `${name}?`),
    );
    const stored = { ...record } as StoredRecord;
    const projectId = kind === 'projects' ? stored.id : stored.projectId;
    if (!projectId) throw new Misuse(`${kind}: without projectId`);
    // Whoever first puts a project owns it. This has to precede the access check, which would
    // otherwise refuse every new project.
    if (kind === 'projects' && !this.#owners.has(projectId)) this.#owners.set(projectId, member);
    // Members who share a project may change what is in it, but the project record itself takes
    // its owner.
    this.#demandAccess(member, projectId, kind === 'projects' ? 'own' : 'edit');
    if (kind === 'test-plan-runs' || kind === 'batch-runs') {
      this.#demandFreeProject(kind, stored as unknown as TestPlanV2Run);
    }
    this.#of(kind).set(stored.id, stored);
    // `#demandFreeProject` reads the starter of a run out of this text, so its form matters: name
    // first, kind and id last.
    this.changes.push(`${member.name} PUT ${kind}/${stored.id}`);
  }

  readonly routes: Routes = {
    'GET /api/sync/entities/:kind': {
      query: ['projectId', 'testPlanId', 'sessionId', 'status', 'limit', 'offset'],
      answer: ({ member, places: [kind], query }) => ({ items: this.#list(member, kindOf(kind), query) }),
    },
    'GET /api/sync/entities/:kind/:id': {
      answer: ({ member, places: [kind, id] }) => ({ entity: this.#seen(member, kindOf(kind), id!) }),
    },
    'GET /api/sync/entities/batch-runs/:id': {
      answer: ({ member, places: [id] }) => ({
        batchRun: this.#seen(member, 'batch-runs', id!),
        runs: this.all<TestPlanV2Run>('test-plan-runs').filter(run => run.batchRunId === id),
      }),
    },
    'PUT /api/sync/entities/:kind/:id': {
      fields: ['*'],
      answer: ({ member, places: [kind, id], body }) => {
        // The id in the address and the one in the record must agree, because `put` stores under
        // the latter.
        if (body.id !== id) throw new Misuse(`${kind}/${id}: the record says ${body.id}`);
        this.put(member, kindOf(kind), body);
        return {};
      },
    },
    'POST /api/sync/entities/:kind/bulk': {
      fields: ['items'],
      answer: ({ member, places: [kind], body }) => {
        // One after another: records before a refused one stay stored.
        for (const record of body.items) this.put(member, kindOf(kind), record);
        return {};
      },
    },
    'DELETE /api/sync/entities/:kind/:id': {
      answer: ({ member, places: [kind, id] }) => {
        // Refuses an unknown record with 404 and one in a foreign project with 403. The next line
        // then asks for more when a project itself is to go.
        const record = this.#seen(member, kindOf(kind), id!);
        this.#demandAccess(member, record.projectId ?? record.id, kind === 'projects' ? 'own' : 'edit');
        this.#of(kindOf(kind)).delete(id!);
        // From now on it takes nothing that belongs to it.
        if (kind === 'projects') this.#owners.delete(id!);
        this.changes.push(`${member.name} DELETE ${kind}/${id}`);
        return {};
      },
    },
    'PATCH /api/sync/entities/:kind/:id/order': {
      fields: ['scopeKey', 'sortIndex'],
      // A single move is a list of one, numbered from the wanted index.
      answer: call => this.#sort(call, [call.places[1]!], call.body.sortIndex),
    },
    'POST /api/sync/entities/:kind/order/rebalance': {
      fields: ['scopeKey', 'ids'],
      // Numbers all given ids anew from 1, in their order.
      answer: call => this.#sort(call, call.body.ids, 1),
    },
  };

  /**
   * Sets the place of each id within one scope and keeps those of other scopes: ids b, a with
   * `first` 1 give b 1 and a 2. It writes past `put`, so nothing is added to `changes`.
   */
  #sort({ member, places: [kind], body }: Call, ids: string[], first: number): object {
    ids.forEach((id, place) => {
      const record = this.#seen(member, kindOf(kind), id);
      const sortIndices = { ...(record.sortIndices as object), [body.scopeKey]: first + place };
      this.#of(kindOf(kind)).set(id, { ...record, sortIndices });
    });
    return {};
  }

  /**
   * What is left of the query after `limit` and `offset` are taken out has to equal the fields of
   * a record. Rights and filters apply before the cut, so pages count just what the member may
   * see. Newest come first: offset 40 with limit 20 gives places 40 to 59, and without a limit the
   * rest follows.
   */
  #list(
    member: Member,
    kind: Kind,
    { limit, offset = '0', ...wanted }: Record<string, string>,
  ): StoredRecord[] {
    const start = Number(offset);
    return this.all<StoredRecord>(kind)
      .filter(record => this.#accessOf(member, record.projectId ?? record.id))
      .filter(record => Object.entries(wanted).every(([field, value]) => record[field] === value))
      .map(record => this.#as(member, kind, record))
      .toSorted((a, b) => Number(b.createdAt) - Number(a.createdAt))
      .slice(start, limit ? start + Number(limit) : undefined);
  }

  /**
   * Every read or change of a single record by id starts here. `edit` is enough to pass, and the
   * owner passes too.
   */
  #seen(member: Member, kind: Kind, id: string): StoredRecord {
    const record = this.#of(kind).get(id);
    if (!record) throw new Refusal(404, { error: 'There is no such record' });
    this.#demandAccess(member, record.projectId ?? record.id, 'edit');
    return this.#as(member, kind, record);
  }

  /** Whether a project is shared is told differently to its owner and to others. */
  #as(member: Member, kind: Kind, record: StoredRecord): StoredRecord {
    // Having `edit` means that access comes from sharing. The answer is a copy, so the stored
    // project keeps what its owner put.
    const isForeign = kind === 'projects' && this.#accessOf(member, record.id) === 'edit';
    return isForeign ? { ...record, isOwner: false, sharedVia: 'org' } : record;
  }

  #accessOf(member: Member, projectId: string): 'own' | 'edit' | undefined {
    const owner = this.#owners.get(projectId);
    if (owner?.id === member.id) return 'own';
    // The owner must have an organisation. Without this condition, two members who have none would
    // count as colleagues, as undefined equals undefined. When Anna shares a project, Ben of the
    // same shop gets `edit` and Cleo gets nothing.
    const isShared = this.#of('projects').get(projectId)?.orgShared && owner?.organisation;
    return isShared && owner?.organisation === member.organisation ? 'edit' : undefined;
  }

  #demandAccess(member: Member, projectId: string, wanted: 'own' | 'edit'): void {
    const access = this.#accessOf(member, projectId);
    // Owners may do whatever is asked, others just what matches their access. No access at all
    // matches neither.
    if (access === 'own' || access === wanted) return;
    throw new Refusal(403, { error: 'Project not owned', code: 'PROJECT_OWNERSHIP_FORBIDDEN' });
  }

  /** One run or batch uses it at a time. */
  #demandFreeProject(kind: Kind, { id, projectId, status, batchRunId = id }: TestPlanV2Run): void {
    // Just the start of a run or batch is checked. Later versions of a stored one pass, or it
    // could never be completed. A record without `batchRunId` stands for itself by its own id.
    if (status !== 'running' || this.#of(kind).has(id)) return;
    // Giving each batch its own id as `batchRunId` lets its runs be compared with it: while batch
    // b1 runs, a run of b1 passes, but a single run r2 is refused.
    const batches = this.all<TestPlanV2Run>('batch-runs').map(batch => ({ ...batch, batchRunId: batch.id }));
    const holder = [...batches, ...this.all<TestPlanV2Run>('test-plan-runs')].find(
      other => other.projectId === projectId && other.status === 'running' && other.batchRunId !== batchRunId,
    );
    if (!holder) return;
    // The ending fits both `test-plan-runs/` and `batch-runs/`. The first match is the change that
    // started the holder, and the word before its first space is the member's name.
    const starter = this.changes.find(change => change.endsWith(`-runs/${holder.id}`));
    throw new Refusal(409, {
      error: '',
      code: 'PROJECT_RUN_IN_PROGRESS',
      runId: holder.id,
      kind: holder.batchRunId ? 'batch' : 'run',
      startedAt: new Date(holder.createdAt).toISOString(),
      startedByLabel: starter?.split(' ')[0],
    });
  }

  /**
   * An empty map is stored as soon as a kind is first asked for, so that what callers set in it is
   * kept.
   */
  #of(kind: Kind): Map<string, StoredRecord> {
    const records = this.#stored.get(kind) ?? new Map();
    this.#stored.set(kind, records);
    return records;
  }
}

/**
 * Turns the name from an address into a kind. An unknown one is a `Misuse`, not a `Refusal`, like
 * a record without a project.
 */
function kindOf(name: string | undefined): Kind {
  if (!isKind(name)) throw new Misuse(`unknown kind of records: ${name}`);
  return name;
}
