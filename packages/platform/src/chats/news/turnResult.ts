import {
  type FindingsMessageArgs,
  type FindingsVerdict,
  type ReportedIssue,
  shownVerdict,
} from '@zorvanta/engine-core';
import type { ChatMessage } from '@zorvanta/shared-types';

/** What the findings of a turn come to, in a few words. */
export const VERDICT_TITLES: Readonly<Record<FindingsVerdict['recommendation'], string>> = {
  ship: 'No blockers found',
  ship_with_known_risks: 'Needs attention',
  conditional_ship: 'Needs attention',
  inconclusive: 'Not fully validated',
  do_not_ship: 'Blockers found',
};

/** Nothing for a turn that has judged nothing, such as an answer in words. */
export function turnResult(messages: readonly ChatMessage[]): string | undefined {
  const turn = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1);
  const card = turn.findLast(({ actionName, actionArgs }) =>
    actionName === 'present_checkpoint' ? actionArgs?.type === 'findings' : actionName === 'task_result',
  );
  const {
    data,
    issueDecisions = {},
    reported_issues: issues,
  } = (card?.actionArgs ?? {}) as Partial<FindingsMessageArgs> & {
    reported_issues?: ReportedIssue[];
  };
  if (data) {
    const { recommendation } = shownVerdict(data, ({ id }) => issueDecisions[id] === 'dismissed');
    return VERDICT_TITLES[recommendation] ?? VERDICT_TITLES.do_not_ship;
  }
  return issues?.length ? 'Possible issues' : undefined;
}
