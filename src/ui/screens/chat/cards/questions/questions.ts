// What agents ask the user, in the one form that the card of questions draws.
// Our own agents ask one question at a time. Several on one card, and options with a kind, come from engines elsewhere and
// stand in older chats.
import { textOf } from '@zorvanta/engine-core';
import { isRecord } from '@zorvanta/shared-types';

export interface Question {
  id: string;
  text: string;
  multiSelect: boolean;
  expectsFile: boolean;
  options: QuestionOption[];
}

export interface QuestionOption {
  /** Stands on the option's badge. */
  id: string;
  label: string;
  hint?: string;
  /** "credentials_modal" is answered with a test account, "chat_redirect" leads to the message box. */
  kind: 'choice' | 'free_text' | 'credentials_modal' | 'chat_redirect';
}

/** Has a text field in place of options. */
export const isFreeReply = ({ options }: Question): boolean =>
  options.every(({ kind }) => kind === 'free_text');

const letter = (place: number): string => String.fromCharCode(65 + place);

const chatAboutIt = (id: string, hint?: string): QuestionOption => ({
  id,
  label: 'Chat about it',
  hint,
  kind: 'chat_redirect',
});

const listOf = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.map(item => (isRecord(item) ? item : {})) : [];

/** From the arguments of an "ask_user" message. */
export function normalizeAskUser(args: Record<string, unknown>): Question {
  const hint = textOf(args.context) || undefined;
  const labels = (Array.isArray(args.options) ? args.options : []).map(textOf).map(label => label.trim());
  const choices = labels
    .filter(Boolean)
    .map((label, place): QuestionOption => ({ id: letter(place), label, kind: 'choice' }));
  return {
    id: 'agent_ask_user',
    text: textOf(args.question),
    multiSelect: false,
    expectsFile: args.expectsFile === true,
    options:
      choices.length > 0
        ? [...choices, chatAboutIt(letter(choices.length), hint)]
        : [{ id: 'reply', label: 'Your reply', hint, kind: 'free_text' }],
  };
}

/** From the data of a checkpoint with questions. What cannot be shown or answered is left out. */
export function normalizeCheckpointQuestions(data: unknown): Question[] {
  return listOf(isRecord(data) ? data.questions : undefined)
    .map((question, place) => ({
      id: textOf(question.id) || `q_${place}`,
      text: textOf(question.text),
      multiSelect: question.multiSelect === true,
      expectsFile: question.expectsFile === true,
      options: listOf(question.options)
        .map(readOption)
        .filter(({ label, kind }) => label || kind === 'free_text'),
    }))
    .filter(({ text, options }) => text && options.length > 0);
}

function readOption({ id, label, hint, kind }: Record<string, unknown>, place: number): QuestionOption {
  const known = { id: textOf(id) || letter(place), hint: textOf(hint) || undefined };
  if (kind === 'other_text') return chatAboutIt(known.id, known.hint);
  const isSpecial = kind === 'credentials_modal' || kind === 'free_text';
  return { ...known, label: textOf(label), kind: isSpecial ? kind : 'choice' };
}
