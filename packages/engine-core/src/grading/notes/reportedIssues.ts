import { type IssueCategory, severityRank } from '@zorvanta/shared-types';

const SPEAKS_AGAINST_PASS: Readonly<Record<IssueCategory, boolean>> = {
  logical: true,
  environment: true,
  visual: false,
  content: false,
  ux: false,
};

/** A reported issue that speaks against a run which is said to have passed. */
export const reportedIssueCapsPassedRun = (severity: string, category: string): boolean =>
  severityRank(severity) >= severityRank('medium') && SPEAKS_AGAINST_PASS[category as IssueCategory];
