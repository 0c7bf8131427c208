import { type ChatMessage, isRecord, newId } from '@zorvanta/shared-types';
import type {
  CheckpointMessageArgs,
  FindingsIssue,
  FindingsMessageArgs,
} from '../../contracts/checkpoints.ts';
import { addMessage } from '../../ground/postMessage.ts';
import type { LeadAgent } from '../lead.ts';
import type { CoordinatorTurn } from '../turn.ts';

type CardType = CheckpointMessageArgs['type'];

/** What a card is read for; one without it was broken off or comes from elsewhere. */
const MAIN_LISTS = { scope: 'areas', plan: 'plans', findings: 'tested_areas' } as const satisfies Record<
  CardType,
  string
>;

/** A chat's cards of one type, oldest first, with what the user has decided on them. */
export function cardsOf<Type extends CardType>(
  messages: readonly ChatMessage[],
  type: Type,
): Extract<CheckpointMessageArgs, { type: Type }>[] {
  return messages
    .filter(({ actionName, actionArgs }) => {
      const isMeant = actionName === 'present_checkpoint' && actionArgs?.type === type;
      return isMeant && isRecord(actionArgs.data) && Array.isArray(actionArgs.data[MAIN_LISTS[type]]);
    })
    .map(({ actionArgs }) => actionArgs as unknown as Extract<CheckpointMessageArgs, { type: Type }>);
}

/** When the user last read what came of a test. */
export const lastFindingsAt = ({ messages }: Pick<CoordinatorTurn, 'messages'>): number =>
  messages.findLast(message => cardsOf([message], 'findings')[0])?.timestamp ?? 0;

/** Each as often as a card shows it. */
export const issuesOnCards = ({
  messages,
}: Pick<CoordinatorTurn, 'messages'>): { issue: FindingsIssue; shownAt: number }[] =>
  messages.flatMap(message =>
    cardsOf([message], 'findings').flatMap(({ data }) =>
      (data.reported_issues ?? []).map(issue => ({ issue, shownAt: message.timestamp })),
    ),
  );

type Decisions = NonNullable<FindingsMessageArgs['issueDecisions']>;

/** What the user said of each issue last. */
export const decisionsOn = (cards: readonly FindingsMessageArgs[]): Decisions =>
  Object.assign({}, ...cards.map(({ issueDecisions }) => issueDecisions));

/** Always as a new message: on the earlier ones stands what the user has decided. After a stop nobody wants to see it. */
export async function postCard(runtime: LeadAgent, card: CheckpointMessageArgs): Promise<ChatMessage> {
  runtime.turn.signal.throwIfAborted();
  const message: ChatMessage = {
    id: newId('msg'),
    sessionId: runtime.sessionId,
    role: 'model',
    timestamp: Date.now(),
    text: card.title || `${card.type} checkpoint`,
    actionName: 'present_checkpoint',
    actionArgs: { ...card },
  };
  await addMessage(runtime, message);
  return message;
}
