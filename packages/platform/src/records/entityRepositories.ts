import type {
  AppMap,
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
import { compareNewestFirst, PAGING_QUERY_KEYS } from '../bridge/webClient.ts';

/** Fields that a record must have, as text; `limit` and `offset` cut the list instead. */
export type EntityQuery = Record<string, string>;

export interface ListOptions {
  /**
   * What was last read here is enough, with all that waits here. For whoever has something to store: nobody is asked before
   * it is safe, unless this machine knows nothing at all.
   */
  fromHere?: boolean;
}

/** One kind of the user's records, wherever this installation keeps them. */
export interface EntityRepository<T extends { id: string }> {
  /** Newest first unless the web service has an order of its own. */
  list(query?: EntityQuery, options?: ListOptions): Promise<T[]>;
  get(id: string, options?: { bypassCache?: boolean }): Promise<T | null>;
  /**
   * Done when the record is safe on this machine. With `awaitCloud`, done when the web service has taken it, and
   * nothing is stored when it refuses; without a web service there is nothing more to wait for. `from` is the version
   * that was changed, where no screen shows it any more: whatever is the same in both is as others have left it. After
   * `signal`, nobody waits for the service any more, and what is not on its way to it stays here.
   */
  upsert(record: T, options?: { awaitCloud?: boolean; from?: T; signal?: AbortSignal }): Promise<void>;
  bulkUpsert(records: T[]): Promise<void>;
  /** Writes fields over the record as others have left it. Safe on this machine at once. Null when it is known to be gone. */
  change(id: string, edit: (stored: T) => T): Promise<T | null>;
  /** As with `upsert`. */
  delete(id: string, options?: { awaitCloud?: boolean }): Promise<void>;
  /** Moves a record within one sort scope. */
  patchOrder(id: string, scopeKey: string, sortIndex: number): Promise<unknown>;
  /** Numbers the records of a sort scope 1, 2, 3 and so on, in the order of `ids`. */
  rebalanceOrder(scopeKey: string, ids: string[]): Promise<unknown>;
}

/** One for each project. */
export interface AppMapRecord {
  id: string;
  projectId: string;
  data: AppMap;
  createdAt?: number;
  updatedAt?: number;
}

export interface EntityRepositories {
  projects: EntityRepository<ProjectRecord>;
  testPlans: EntityRepository<TestPlanRecord>;
  testPlanRuns: EntityRepository<TestPlanV2Run>;
  issues: EntityRepository<IssueRecord>;
  labels: EntityRepository<LabelRecord>;
  memory: EntityRepository<ProjectMemoryItem>;
  /** What is stored on this machine has an empty `secret`: secrets belong to the host's store alone. */
  credentials: EntityRepository<CredentialRecord>;
  appMap: EntityRepository<AppMapRecord>;
  journal: EntityRepository<JournalEntry>;
  /** Only for a web service, which keeps others out of a project while a batch runs there. */
  batchRuns?: EntityRepository<BatchRunRecord>;
}

export function withoutSecret(record: CredentialRecord): CredentialRecord {
  return { ...record, secret: '' };
}

/** Selects stored records as the web service would: newest first, then the page that was asked for. */
export function selectRecords<T extends { id: string }>(records: T[], query: EntityQuery = {}): T[] {
  const start = positive(query.offset) ?? 0;
  const length = positive(query.limit);
  return records
    .filter(record => matchesQuery(record, query))
    .sort(compareNewestFirst)
    .slice(start, length && start + length);
}

export function matchesQuery(record: object, query: EntityQuery = {}): boolean {
  return Object.entries(query).every(
    ([field, value]) =>
      PAGING_QUERY_KEYS.includes(field) || (record as Record<string, unknown>)[field] === value,
  );
}

function positive(text: string | undefined): number | undefined {
  const value = Number(text);
  return Number.isFinite(value) && value > 0 ? value : undefined;
}
