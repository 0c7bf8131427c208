import { durableRecordsAtom } from './durableRecords.ts';

/**
 * What the user has typed into forms and not sent off, by form. The name of a project's own form ends with the project's
 * id. It is written to the disk: no secrets.
 */
export const formDraftsAtom = durableRecordsAtom<object>('formDrafts');
