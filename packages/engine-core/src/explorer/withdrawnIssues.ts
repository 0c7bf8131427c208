// An agent often learns a step later that a defect of its own is none. The user must not have to find that out again.
import { withdrawIssues } from '../issues/withdrawIssues.ts';
import type { ReportGate } from './reportGates.ts';

export const takeBackIssues: ReportGate = async (runtime, { withdrawnIssues, context }) => {
  await withdrawIssues(runtime, context.session, withdrawnIssues);
  return undefined;
};
