import { durableRecordsAtom } from '../state/durableRecords.ts';

/** By project, then by plan: what deleted plans were called. The dashboard still shows their latest runs. */
export const deletedPlanTitlesAtom =
  durableRecordsAtom<Readonly<Record<string, string | undefined>>>('deletedPlanTitles');
