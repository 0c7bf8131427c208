import type { IssueRecord } from '@zorvanta/shared-types';
import type { FindingsIssue } from '../../contracts/checkpoints.ts';
import type { LeadAgent } from '../lead.ts';
import { cardsOf, decisionsOn } from './cards.ts';

/**
 * Ids of all that the user has deleted. A list of records without them proves nothing: it is empty as well when the store
 * cannot be read.
 */
export async function deletedIssues(
  { turn, baseDeps }: LeadAgent,
  shown: readonly { issue: FindingsIssue }[],
  stored: readonly IssueRecord[],
): Promise<ReadonlySet<string>> {
  const decisions = decisionsOn(cardsOf(turn.messages, 'findings'));
  const missing = shown
    .map(({ issue }) => issue)
    // What no agent has filed is stored once the user confirms it.
    .filter(({ id, source }) => !source || decisions[id] === 'confirmed')
    .filter(({ id }) => !stored.some(issue => issue.id === id));
  const ids = [...new Set(missing.map(({ id }) => id))];
  const records = await Promise.all(
    ids.map(id => baseDeps.issuesRepo.change(id, issue => issue).catch(() => undefined)),
  );
  return new Set(ids.filter((_, place) => records[place] === null));
}
