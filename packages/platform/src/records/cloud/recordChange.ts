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
  /** Of a test account: when the versions were made that the user knew, and means to replace. */
  replaces?: unknown[];
  /** What earlier attempts have put into the changed fields, without anybody hearing whether it arrived. */
  sent?: Record<string, unknown[]>;
}

/** Only the machine that has made such a record writes all of it. */
export const isLog = ({ entityPath }: Pick<Entity, 'entityPath'>): boolean =>
  ['test-plan-runs', 'batch-runs', 'journal'].includes(entityPath);

/** Of a run or a batch. As long as the service has not heard of it, no other one gets into the project. */
export const isEndOfWork = ({ entityPath, payload }: Pick<RecordChange, 'entityPath' | 'payload'>): boolean =>
  isWork({ entityPath }) && payload !== null && payload.status !== 'running';

export const isWork = ({ entityPath }: Pick<Entity, 'entityPath'>): boolean =>
  ['test-plan-runs', 'batch-runs'].includes(entityPath);

/** What the first attempt to send a new record has said. Nothing before there was one. */
export function firstAttempt({ sent }: Pick<RecordChange, 'sent'>): StoredFields | undefined {
  if (!sent) return undefined;
  const count = sent.id?.length ?? 0;
  const fields = Object.entries(sent).filter(([, values]) => values.length >= count);
  return Object.fromEntries(fields.map(([field, values]) => [field, values[0]])) as StoredFields;
}

/** Whoever changes a test account gives it a secret, and with it all that there is. */
export const isWrittenWhole = (entity: Pick<Entity, 'entityPath'>): boolean =>
  isLog(entity) || entity.entityPath === 'credentials';

/** The service does not have the record yet, and nobody else can show it. */
export const isNewRecord = ({ operation, base }: Pick<RecordChange, 'operation' | 'base'>): boolean =>
  operation === 'upsert' && !base;

/** What a change comes to by now. */
export interface OutgoingChange {
  /** Absent when there is nothing to store. */
  record?: StoredFields;
  /** What it takes the place of. */
  newest?: StoredFields;
  /** The service has the record as it is to be: an earlier attempt has arrived, or others have decided. */
  isStored?: boolean;
  /** What the user alone can decide, with the reason. */
  left?: Pick<RecordChange, 'payload' | 'base'> & { reason: string };
}
