// What agents lay before the user. A new kind of card begins here. Its view goes into the table of the chat's screen,
// which does not compile without it.
import { type CheckpointMessageArgs, cardsOf, findingsAsShown, textOf } from '@zorvanta/engine-core';
import { AGENT_SUMMARY, type ChatMessage, isRecord, type JudgedRun, runTitle } from '@zorvanta/shared-types';

/**
 * What the agent wants with a card. An "approval" is a reply that begins with "Approved"; it stays open while the user asks
 * about the card. Without "help" the agent cannot go on. A "decision" can be made at any time. A "notice" only tells something.
 */
type CardWish = 'approval' | 'answer' | 'help' | 'decision' | 'notice';

interface CardRules {
  wish: CardWish;
  /** Lists in its data whose entries say what it is about, after its text and the most important first. */
  says: readonly string[];
  /** What is lost with it when the user changes an earlier message and sends it again. */
  holds: readonly CardResult[];
}

export type CardResult = 'finding' | 'drafted plan' | 'mapped area';

/** By the action of its message; a checkpoint by its type. */
const CARDS = {
  ask_user: { wish: 'answer', says: [], holds: [] },
  assistant_v2_report: { wish: 'decision', says: [], holds: ['drafted plan'] },
  context_summarized: { wish: 'notice', says: [], holds: [] },
  exploration_blocked: { wish: 'help', says: [], holds: [] },
  findings: {
    wish: 'decision',
    says: ['reported_issues', 'tested_areas'],
    holds: ['finding', 'drafted plan'],
  },
  localhost_blocked: { wish: 'notice', says: [], holds: [] },
  plan: { wish: 'approval', says: ['plans'], holds: [] },
  propose_update: { wish: 'decision', says: [], holds: [] },
  questions: { wish: 'answer', says: ['questions'], holds: [] },
  report_issue: { wish: 'decision', says: [], holds: ['finding'] },
  run_complete: { wish: 'decision', says: [], holds: [] },
  scope: { wish: 'approval', says: ['areas'], holds: ['mapped area'] },
  task_result: { wish: 'decision', says: [], holds: ['finding', 'drafted plan'] },
  web_llm_connection_issue: { wish: 'notice', says: [], holds: [] },
} as const satisfies Record<CheckpointMessageArgs['type'], CardRules> & Record<string, CardRules>;

export type CardName = keyof typeof CARDS;

export type CardWith<Wish extends CardWish> = {
  [Name in CardName]: (typeof CARDS)[Name]['wish'] extends Wish ? Name : never;
}[CardName];

/** Nothing for a message that only tells something. */
export function cardNameOf({ actionName, actionArgs }: ChatMessage): CardName | undefined {
  const name = actionName === 'present_checkpoint' ? textOf(actionArgs?.type) : actionName;
  // Most reports have no plan.
  if (name === 'assistant_v2_report' && !isRecord(actionArgs?.draftTestCase)) return undefined;
  return name !== undefined && Object.hasOwn(CARDS, name) ? (name as CardName) : undefined;
}

const rulesOf = (message: ChatMessage): CardRules | undefined => {
  const name = cardNameOf(message);
  return name && CARDS[name];
};

/** Nothing for a message without a card. */
export const wishOf = (message: ChatMessage): CardWish | undefined => rulesOf(message)?.wish;

export const holds = (message: ChatMessage, result: CardResult): boolean =>
  rulesOf(message)?.holds.includes(result) ?? false;

/** What a card says, the most important first. Its view may be far from the screen, and its code not even loaded. */
export function wordsOfCard(message: ChatMessage): string[] {
  const { text = '', actionName, actionArgs } = message;
  if (actionName === 'run_complete' && actionArgs?.status) {
    // The message names the status alone, which knows of no warnings.
    return [
      runTitle(actionArgs as unknown as JudgedRun),
      text.replace(/^Test \w+\. /, '').split(AGENT_SUMMARY)[0]!,
    ];
  }
  const [findings] = cardsOf([message], 'findings');
  const shown: unknown = findings?.issueDecisions ? findingsAsShown(findings) : actionArgs?.data;
  const { verdict, ...data } = isRecord(shown) ? shown : {};
  const lists = rulesOf(message)?.says ?? [];
  const parts = [verdict, ...lists.flatMap(list => data[list] ?? [])].filter(isRecord);
  return [text, ...parts.map(part => WORDS.map(word => textOf(part[word])).find(Boolean) ?? '')];
}

const WORDS = ['rationale', 'title', 'name', 'area', 'text'];
