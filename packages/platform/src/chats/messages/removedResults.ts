// What goes with a message that the user changes and sends again: all that the chat holds from there on. Confirmed issues
// and saved plans have places of their own, and stay.
import { type ChatMessage, type IssueRecord, isRecord } from '@zorvanta/shared-types';
import { type CardResult, holds } from './cards.ts';
import { shownAs } from './messageKinds.ts';

/** In words for the user. Nothing when there is only the answer that is to be replaced. */
export function removedResults(
  messages: readonly ChatMessage[],
  editedId: string,
  listedIssues: readonly Pick<IssueRecord, 'id'>[] = [],
): string | undefined {
  const edited = messages.find(({ id }) => id === editedId);
  const removed = messages.filter(
    ({ timestamp, id }) => edited && timestamp >= edited.timestamp && id !== editedId,
  );
  const cards = removed.filter(message => shownAs(message) === 'card');
  const listed = new Set(listedIssues.map(({ id }) => id));
  const holding = (result: CardResult) => cards.filter(card => holds(card, result));
  const findings = holding('finding').flatMap(undecidedIssues);
  const counts: Record<CardResult | 'later message', number> = {
    finding: new Set(findings.filter(id => !listed.has(id))).size,
    'drafted plan': holding('drafted plan').reduce((sum, card) => sum + countDrafts(card), 0),
    'mapped area': holding('mapped area').flatMap(card => listIn(fieldsOf(card).areas)).length,
    'later message': removed.filter(message => shownAs(message) === 'request').length,
  };
  const parts = Object.entries(counts).flatMap(([name, count]) =>
    count > 0 ? `${count} ${name}${count > 1 ? 's' : ''}` : [],
  );
  if (parts.length === 0) return undefined;
  return `Removes ${new Intl.ListFormat('en-GB').format(parts)}`;
}

const listIn = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter(isRecord) : [];

/** The card's own fields lie in `data` where it is a checkpoint. */
function fieldsOf({ actionArgs = {} }: ChatMessage): Record<string, unknown> {
  return isRecord(actionArgs.data) ? { ...actionArgs, ...actionArgs.data } : actionArgs;
}

function undecidedIssues(card: ChatMessage): string[] {
  const { issueId, reported_issues, issueDecisions } = fieldsOf(card);
  const decisions = isRecord(issueDecisions) ? issueDecisions : {};
  // Found before, and only listed again.
  const found = listIn(reported_issues).filter(({ carriedForward }) => !carriedForward);
  const ids = [issueId, ...found.map(({ id }) => id)];
  return ids.filter(id => typeof id === 'string' && id !== '' && !decisions[id]) as string[];
}

function countDrafts(card: ChatMessage): number {
  const { tested_areas, tested_area, draftTestCase, ...decided } = fieldsOf(card);
  if (decided.savedTestPlanId || decided.testPlanDismissed) return 0;
  if (draftTestCase) return 1;
  const saved = isRecord(decided.savedPlanIdsByIndex) ? decided.savedPlanIdsByIndex : {};
  const areas = tested_area ? [tested_area] : tested_areas;
  return listIn(areas).filter(({ draft_steps }, place) => listIn(draft_steps).length > 0 && !saved[place])
    .length;
}
