// What the user answers on a card of questions, and how the agent reads it.
import { isFreeReply, type Question, type QuestionOption } from './questions.ts';

export interface QuestionAnswer {
  /** In the order in which they were chosen. */
  optionIds: string[];
  skipped: boolean;
  otherText?: string;
  credentialsSaved?: boolean;
  /** Of the test account that was saved. */
  credentialsName?: string;
}

export const NO_ANSWER: QuestionAnswer = { optionIds: [], skipped: false };
export const SKIPPED: QuestionAnswer = { optionIds: [], skipped: true };

export type Answers = Readonly<Record<string, QuestionAnswer | undefined>>;

export function toggleQuestionOption(
  answer: QuestionAnswer,
  { multiSelect }: Pick<Question, 'multiSelect'>,
  optionId: string,
): QuestionAnswer {
  if (!multiSelect) return { optionIds: [optionId], skipped: false };
  const others = answer.optionIds.filter(id => id !== optionId);
  const optionIds = others.length < answer.optionIds.length ? others : [...others, optionId];
  return { ...answer, optionIds, skipped: false };
}

const chosenOptions = ({ options }: Question, { optionIds }: QuestionAnswer): QuestionOption[] =>
  optionIds.flatMap(id => options.find(option => option.id === id) ?? []);

export function isQuestionAnswered(question: Question, answer: QuestionAnswer): boolean {
  if (answer.skipped) return true;
  const hasText = Boolean(answer.otherText?.trim());
  if (isFreeReply(question)) return hasText;
  const chosen = chosenOptions(question, answer);
  const isMissing = ({ kind }: QuestionOption) =>
    (kind === 'free_text' && !hasText) || (kind === 'credentials_modal' && !answer.credentialsSaved);
  return chosen.length > 0 && !chosen.some(isMissing);
}

/** All answers in one message. */
export function formatQuestionAnswers(questions: readonly Question[], answers: Answers): string {
  const lines = questions.flatMap((question, place) => [
    // In a line of its own, so that no question can pass for an answer.
    `Q${place + 1}. ${question.text.replace(/\s+/g, ' ')}`,
    `  ${describeAnswer(question, answers[question.id])}`,
  ]);
  return ['Answers to your questions:', ...lines].join('\n');
}

function describeAnswer(question: Question, answer = NO_ANSWER): string {
  if (answer.skipped) return '(skipped)';
  const text = answer.otherText?.trim() ?? '';
  const isEmpty = isFreeReply(question) ? !text : answer.optionIds.length === 0;
  if (isEmpty) return '(no answer)';
  if (isFreeReply(question)) return `→ ${text}`;
  const chosen = chosenOptions(question, answer).map(({ id, label, kind }) => {
    if (kind === 'free_text') return `${label || 'Other'}${text && `: ${text}`}`;
    return `${id}. ${label}${kind === 'credentials_modal' ? ' (creds provided)' : ''}`;
  });
  return `→ ${chosen.join(' / ')}`;
}

/** The answer to a single question as the user would say it. */
export function questionAnswerText(question: Question, answer = NO_ANSWER): string {
  const text = answer.otherText?.trim();
  if (text) return text;
  return chosenOptions(question, answer)
    .filter(({ label, kind }) => label && kind !== 'chat_redirect')
    .map(({ label }) => label)
    .join(', ');
}

/** In the languages that agents and people most often use for it. */
const SECRET =
  /pass(?:wor[dt]|code|phrase)|\b(?:pin|secret|token|credentials?|api[ _-]?key|otp|2fa)\b|contrase|senha|mot de passe|парол|密码|パスワード/i;

/** What can be kept on the disk until it is sent. */
export const withoutSecrets = (questions: readonly Question[], answers: Answers): Answers =>
  Object.fromEntries(
    questions.flatMap(({ id, text, options }) => {
      const answer = answers[id];
      const words = [text, answer?.otherText, ...options.flatMap(({ label, hint }) => [label, hint])];
      return answer && !(answer.otherText && SECRET.test(words.join(' '))) ? [[id, answer]] : [];
    }),
  );
