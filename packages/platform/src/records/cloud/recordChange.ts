// What lies between two versions of a record, and may have to wait for the web service.

export type StoredFields = { id: string } & Record<string, unknown>;

/** A record of one kind: "test-plans", "labels" and so on. */
export interface Entity {
  entityPath: string;
  entityId: string;
}

/** What a user has done to a record. */
export interface RecordChange extends Entity {
  operation: 'upsert' | 'delete';
  /** The record as the user has left it; null for a deletion. */
  payload: StoredFields | null;
  /** The record from which the change was made. Absent for new ones, and for logs that are written as a whole. */
  base?: StoredFields;
  /** What earlier attempts have put into the changed fields, without anybody hearing whether it arrived. */
  sent?: Record<string, unknown[]>;
}

/** Only the machine that has made such a record writes all of it. */
export const isLog = ({ entityPath }: Pick<Entity, 'entityPath'>): boolean =>
  ['test-plan-runs', 'batch-runs', 'journal'].includes(entityPath);

/** The service does not have the record yet, and nobody else can show it. */
export const isNewRecord = ({ operation, base }: Pick<RecordChange, 'operation' | 'base'>): boolean =>
  operation === 'upsert' && !base;
