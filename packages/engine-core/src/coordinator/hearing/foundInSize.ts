import type { LayoutPreset } from '@zorvanta/shared-types';
import { cardsOf } from '../chat/cards.ts';
import type { CoordinatorTurn } from '../turn.ts';

/**
 * What shows on a phone alone is not there in a large window, whether it was mended or not. The size in which the chat has
 * found the issue, or else what it has found last; nothing where that was the usual size, or where there were several.
 */
export function foundInSize(
  { messages, childStates }: Pick<CoordinatorTurn, 'messages' | 'childStates'>,
  issueId?: string,
): LayoutPreset | undefined {
  // Of a test that broke off no card tells.
  const finders = [...childStates.values()].filter(({ result }) =>
    result?.issues.some(({ id }) => !issueId || id === issueId),
  );
  const card = cardsOf(messages, 'findings').findLast(({ data }) =>
    data.reported_issues?.some(({ id, carriedForward }) => !carriedForward && (!issueId || id === issueId)),
  );
  const faulty = card?.data.tested_areas.filter(({ status }) => status === 'issues_found') ?? [];
  const sizes = new Set(
    finders.length > 0
      ? finders.map(({ intent }) => intent?.area.layout)
      : faulty.map(({ layout }) => layout),
  );
  return sizes.size === 1 ? [...sizes][0] : undefined;
}
