import { type CardWith, cardNameOf, shownAs } from '@zorvanta/platform';
import type { ChatMessage } from '@zorvanta/shared-types';
import { createContext, useContext } from 'react';
import {
  normalizeAskUser,
  normalizeCheckpointQuestions,
  type Question,
} from '../cards/questions/questions.ts';

/** Everything that the agent has asked and the user has not answered. One card shows it, wherever that stands. */
export interface QuestionsPanelGroup {
  /** The oldest message: it stays the same when the agent asks on. */
  id: string;
  /** The newest one. */
  owner: string;
  messageIds: readonly string[];
  questions: readonly Question[];
  /** Its answer needs no number before it. */
  isSingle: boolean;
}

export function findOpenQuestions(messages: readonly ChatMessage[]): QuestionsPanelGroup | undefined {
  const asking: ChatMessage[] = [];
  for (const message of messages.toReversed()) {
    const kind = shownAs(message);
    if (kind === 'request') break;
    if (kind === undefined || message.role !== 'model') continue;
    if (questionsIn(message).length === 0 || message.actionArgs?.autoApproved) break;
    asking.unshift(message);
  }
  const [oldest] = asking;
  const newest = asking.at(-1);
  if (!oldest || !newest) return undefined;
  const questions = withoutRepetitions(asking.flatMap(questionsIn));
  return {
    id: oldest.id,
    owner: newest.id,
    messageIds: asking.map(({ id }) => id),
    questions,
    isSingle: questions.length === 1 && newest.actionName === 'ask_user',
  };
}

const READERS: Record<CardWith<'answer'>, (args: Record<string, unknown>) => Question[]> = {
  ask_user: args => [normalizeAskUser(args)],
  questions: ({ data }) => normalizeCheckpointQuestions(data),
};

/** Each with an id of its own in the chat: agents number their questions anew each time, if at all. */
export function questionsIn(message: ChatMessage): Question[] {
  const name = cardNameOf(message);
  const questions =
    name && name in READERS ? READERS[name as CardWith<'answer'>](message.actionArgs ?? {}) : [];
  return questions.map((question, place) => ({ ...question, id: `${message.id}/${place}` }));
}

const LONGEST_KEY = 60;
const SHORTEST_ALIKE = 30;

/** Several agents may ask the same in other words; the latest words stay. */
function withoutRepetitions(questions: readonly Question[]): Question[] {
  const keys: string[] = [];
  const kept = questions.toReversed().filter(({ text }) => {
    const key = keyOf(text);
    const isKnown = keys.some(known => {
      const length = Math.min(known.length, key.length);
      return length >= SHORTEST_ALIKE && known.slice(0, length) === key.slice(0, length);
    });
    if (!isKnown) keys.push(key);
    return !isKnown;
  });
  return kept.reverse();
}

const keyOf = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[\w.+-]+@[a-z\d.-]+\.[a-z]{2,}/g, '<email>')
    .replace(/https?:\/\/\S*/g, '<url>')
    .replace(/[^\p{L}\p{N}_<>\s]/gu, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, LONGEST_KEY);

export interface QuestionsPlace {
  open?: QuestionsPanelGroup;
  /** They stand above the message box, not in the transcript. */
  isInPanel: boolean;
  closePanel: () => void;
}

export const QuestionsPlaceContext = createContext<QuestionsPlace>({
  isInPanel: false,
  closePanel: () => {},
});

export const useQuestionsPlace = (): QuestionsPlace => useContext(QuestionsPlaceContext);
