/*
 * Follows questions from the raw form that agents write, through the normalizing functions, to the
 * answers and the text the agent reads back. The questions built at the top are shared by the
 * tests, which only read them and put each answer together from NO_ANSWER or SKIPPED. The last
 * test covers which answers withoutSecrets leaves out.
 */
import { expect, test } from 'vitest';
import {
  type Answers,
  formatQuestionAnswers,
  isQuestionAnswered,
  NO_ANSWER,
  type QuestionAnswer,
  SKIPPED,
  toggleQuestionOption,
  withoutSecrets,
} from './answers.ts';
import { normalizeAskUser, normalizeCheckpointQuestions, type Question } from './questions.ts';

const reply = normalizeAskUser({ question: 'Which code came?', context: 'Six digits' });
/**
 * The names are bound by position, so the first three entries must come out in this order. The
 * entries after them have no text, no option with a label, or are no object at all.
 */
const [payment, account, countries] = normalizeCheckpointQuestions({
  questions: [
    {
      id: 'pay',
      text: 'How?',
      options: [
        { label: 'By card' },
        {},
        { label: 'Else', kind: 'free_text' },
        { label: '?', kind: 'other_text' },
      ],
    },
    {
      text: 'Who?',
      options: [
        { label: 'Me', kind: 'credentials_modal' },
        { label: 'Nobody', kind: 'new kind' },
      ],
    },
    { text: 'Where?', multiSelect: true, options: [{ label: 'Here' }, { label: 'There' }] },
    { text: '', options: [{ label: 'Nobody sees this' }] },
    { text: 'Nobody can answer this', options: [{ hint: 'No label' }] },
    'no question',
  ],
}) as [Question, Question, Question];

test('what agents write becomes questions that can be answered, and the rest is left out', () => {
  expect(reply.options).toEqual([
    { id: 'reply', label: 'Your reply', hint: 'Six digits', kind: 'free_text' },
  ]);
  // Letters follow the place in the raw list: the empty second option is dropped, yet the third
  // keeps C. The kind other_text turns into chat_redirect with a label of its own.
  expect(payment.options.map(({ id, label, kind }) => `${id} ${label} ${kind}`)).toEqual([
    'A By card choice',
    'C Else free_text',
    'D Chat about it chat_redirect',
  ]);
  // The second question came without an id and gets one from its index, 1. A kind that is not
  // known falls back to a plain choice.
  expect([account.id, account.options[1]?.kind, countries.multiSelect]).toEqual(['q_1', 'choice', true]);
  // Here the blank entry takes no letter, so "No" becomes B, and the way into the chat is added at
  // the end.
  const yesOrNo = normalizeAskUser({ question: 'Go on?', options: [' Yes ', '', 'No'] });
  expect(yesOrNo.options.map(({ id, label }) => `${id} ${label}`)).toEqual([
    'A Yes',
    'B No',
    'C Chat about it',
  ]);
});

// Each row gives a name, the question, what differs from NO_ANSWER, whether that counts as
// answered, and the line for the agent. The last two are independent: "Else" without words is
// printed because it was chosen, but it is not answered, since a free_text option also needs text.
test.each<[string, Question, Partial<QuestionAnswer>, boolean, string]>([
  ['nothing', payment, {}, false, '(no answer)'],
  ['a choice', payment, { optionIds: ['A'] }, true, '→ A. By card'],
  ['another way without words', payment, { optionIds: ['C'], otherText: ' ' }, false, '→ Else'],
  ['another way', payment, { optionIds: ['C'], otherText: ' Cash ' }, true, '→ Else: Cash'],
  ['an account that is not stored', account, { optionIds: ['A'] }, false, '→ A. Me (creds provided)'],
  ['an account', account, { optionIds: ['A'], credentialsSaved: true }, true, '→ A. Me (creds provided)'],
  ['several', countries, { optionIds: ['B', 'A'] }, true, '→ B. There / A. Here'],
  ['words', reply, { optionIds: ['reply'], otherText: ' 123456 ' }, true, '→ 123456'],
  ['words that were deleted', reply, { optionIds: ['reply'], otherText: ' ' }, false, '(no answer)'],
  ['a skip', reply, SKIPPED, true, '(skipped)'],
])('an answer with %s', (_case, question, given, isAnswered, line) => {
  const answer = { ...NO_ANSWER, ...given };
  expect(isQuestionAnswered(question, answer)).toBe(isAnswered);
  expect(formatQuestionAnswers([question], { [question.id]: answer })).toBe(
    `Answers to your questions:\nQ1. ${question.text}\n  ${line}`,
  );
});

test('several answers are kept in the order in which they were chosen, a single one replaces the last', () => {
  // The list goes from [] to [B], then [B, A], and the second B removes the first, which leaves
  // [A].
  const chosen = ['B', 'A', 'B'].reduce(
    (answer, id) => toggleQuestionOption(answer, countries, id),
    NO_ANSWER,
  );
  expect(chosen.optionIds).toEqual(['A']);
  // A single choice starts a new answer, so the typed "Cash" goes away together with option C.
  const typed = { ...NO_ANSWER, optionIds: ['C'], otherText: 'Cash' };
  expect(toggleQuestionOption(typed, payment, 'A')).toEqual({ optionIds: ['A'], skipped: false });
});

test('no secret is kept on the disk', () => {
  // Both questions share the same option, so it is the word in this question's text that makes its
  // answer drop out. "Which code came?" doesn't match, as "code" alone is not among the words
  // looked for.
  const password = { ...reply, id: 'p', text: 'What is the password of the test account?' };
  const typed = (otherText: string): QuestionAnswer => ({ ...NO_ANSWER, optionIds: ['reply'], otherText });
  const answers: Answers = { [reply.id]: typed('123456'), p: typed('hunter2') };
  expect(withoutSecrets([reply, password], answers)).toEqual({ [reply.id]: typed('123456') });
  // The question is harmless here, but the typed text names a PIN, and that is searched too.
  expect(withoutSecrets([reply], { [reply.id]: typed('The PIN is 1234') })).toEqual({});
  const [login] = normalizeCheckpointQuestions({
    questions: [{ text: 'How do I get in?', options: [{ label: 'With this password', kind: 'free_text' }] }],
  }) as [Question];
  // This time the word stands only in the label of an option. That typed() sets an option id which
  // this question lacks makes no difference, since withoutSecrets doesn't look at optionIds.
  expect(withoutSecrets([login], { [login.id]: typed('hunter2') })).toEqual({});
});
