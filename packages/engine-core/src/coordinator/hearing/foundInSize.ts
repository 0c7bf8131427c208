import { type LayoutPreset, layoutAt, type SessionConfig } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { type ReportedIssue, VIEWED_AT } from '../../contracts/explorer.ts';
import { cardsOf } from '../chat/cards.ts';
import type { CoordinatorTurn } from '../turn.ts';

type Chat = Pick<SessionConfig, 'screenWidth'>;

/** Nothing for the chat's own. */
const otherLayout = (layout: LayoutPreset | undefined, { screenWidth }: Chat): LayoutPreset | undefined =>
  layout === layoutAt(screenWidth) ? undefined : layout;

/** What shows on a phone alone is not there in a large window, whether it was mended or not. */
export const layoutToSee = (
  { evidence }: Pick<ReportedIssue, 'evidence'>,
  chat: Chat,
): LayoutPreset | undefined => otherLayout(evidence?.layout, chat);

/** All in which an agent has seen the app, beginning with its first. */
export function layoutsOf(
  { intent, result }: Pick<ChildState, 'intent' | 'result'>,
  chat: Chat,
): (LayoutPreset | undefined)[] {
  const changes = result?.moves?.filter(move => move.startsWith(VIEWED_AT)) ?? [];
  const later = changes.map(move => layoutAt(Number.parseInt(move.slice(VIEWED_AT.length), 10)));
  return [intent?.area.layout, ...later].map(layout => otherLayout(layout, chat));
}

type Found = Pick<CoordinatorTurn, 'messages' | 'childStates'>;

/** In which the chat has seen what it found last, unless that was in several. */
export function foundInSize(turn: Found, chat: Chat): LayoutPreset | undefined {
  const layouts = new Set(foundLast(turn).map(issue => layoutToSee(issue, chat)));
  return layouts.size === 1 ? [...layouts][0] : undefined;
}

/** For whoever sends agents to look at all of it again. */
export function describeSizes(turn: Found, chat: Chat): string {
  const others = foundLast(turn).flatMap(issue => {
    const layout = layoutToSee(issue, chat);
    return layout ? `"${issue.title}" in "${layout}"` : [];
  });
  return others.length > 0
    ? `[Some defects were seen in another size of the view, and nobody can tell elsewhere whether they are gone: ${others.join(', ')}. Send an agent of its own there, with that \`layout\`.]`
    : '';
}

function foundLast({ messages, childStates }: Found): ReportedIssue[] {
  // Of a test that broke off no card tells.
  const alone = [...childStates.values()].flatMap(({ result }) => result?.issues ?? []);
  const cards = cardsOf(messages, 'findings').map(({ data }) => data.reported_issues ?? []);
  // What other chats have left open is on each card as well.
  const own = new Set(cards.flat().flatMap(({ id, carriedForward }) => (carriedForward ? [] : id)));
  const onCards = cards
    .map(issues => issues.filter(({ id }) => own.has(id)))
    .findLast(issues => issues.length > 0);
  return alone.length > 0 ? alone : (onCards ?? []);
}
