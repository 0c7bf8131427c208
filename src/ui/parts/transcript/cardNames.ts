import { textOf } from '@zorvanta/engine-core';
import { type ChatMessage, isRecord, type JudgedRun, runTitle } from '@zorvanta/shared-types';

/** What the user can decide on in the chat, by the action of its message; a checkpoint by its type. */
const CARD_NAMES = [
  'ask_user',
  'assistant_v2_report',
  'context_summarized',
  'exploration_blocked',
  'findings',
  'localhost_blocked',
  'plan',
  'propose_update',
  'questions',
  'report_issue',
  'run_complete',
  'scope',
  'task_result',
  'web_llm_connection_issue',
] as const;

export type CardName = (typeof CARD_NAMES)[number];

/** Nothing for a message that only tells something. */
export function cardNameOf({ actionName, actionArgs }: ChatMessage): CardName | undefined {
  const name = actionName === 'present_checkpoint' ? textOf(actionArgs?.type) : actionName;
  // Most reports have no plan.
  if (name === 'assistant_v2_report' && !isRecord(actionArgs?.draftTestCase)) return undefined;
  return CARD_NAMES.find(known => known === name);
}

const NOTICES: readonly (CardName | undefined)[] = [
  'context_summarized',
  'localhost_blocked',
  'web_llm_connection_issue',
];

/** A card that only tells something. What waited for the user before it still does. */
export const isNotice = (message: ChatMessage): boolean => NOTICES.includes(cardNameOf(message));

/** What a card says, the most important first. Its view may be far from the screen, and its code not even loaded. */
export function wordsOfCard({ text = '', actionName, actionArgs }: ChatMessage): string[] {
  if (actionName === 'run_complete' && actionArgs?.status) {
    // The message names the status alone, which knows of no warnings.
    return [runTitle(actionArgs as unknown as JudgedRun), text.replace(/^Test \w+\. /, '')];
  }
  const { verdict, ...data } = isRecord(actionArgs?.data) ? actionArgs.data : {};
  const parts = [verdict, ...LISTS.flatMap(list => data[list] ?? [])].filter(isRecord);
  return [text, ...parts.map(part => WORDS.map(word => textOf(part[word])).find(Boolean) ?? '')];
}

const LISTS = ['reported_issues', 'tested_areas', 'areas', 'plans', 'questions'];
const WORDS = ['rationale', 'title', 'name', 'area', 'text'];
