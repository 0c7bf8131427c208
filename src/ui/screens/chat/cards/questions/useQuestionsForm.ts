/*
 * Keeps the answers, attached files and current question of a card in one draft object, and hands
 * the card the functions that change it. Each change goes through `setEntered` with a function of
 * the newest draft, so an upload that ends late adds its files without undoing what was typed
 * meanwhile. Which question is shown and whether the user may go on are worked out anew on each
 * render.
 */
import { trackEvent } from '@zorvanta/platform';
import type { AttachmentMeta } from '@zorvanta/shared-types';
import { attachFiles } from '../../../../parts/composer/attachFiles.ts';
import { useDraftFiles } from '../../../../parts/composer/draftFiles.ts';
import { useCardChat } from '../../../../parts/transcript/cardChat.ts';
import { useCardDraft } from '../useCardDraft.ts';
import {
  type Answers,
  isQuestionAnswered,
  NO_ANSWER,
  type QuestionAnswer,
  toggleQuestionOption,
  withoutSecrets,
} from './answers.ts';
import type { Question } from './questions.ts';

interface Entered {
  answers: Answers;
  attachments: AttachmentMeta[];
  /** Of the question that is worked on. */
  place: number;
}

const NOTHING: Entered = { answers: {}, attachments: [], place: 0 };

export type QuestionsForm = ReturnType<typeof useQuestionsForm>;

/** What the user has entered for a list of questions, kept under `draftId` until it is sent. */
export function useQuestionsForm(draftId: string, questions: readonly Question[]) {
  const { sessionId } = useCardChat();
  // Attachments and place pass through unchanged; the answers alone are stripped of secrets.
  const [entered, setEntered] = useCardDraft(draftId, NOTHING, ({ answers, ...rest }) => ({
    ...rest,
    answers: withoutSecrets(questions, answers),
  }));
  const { answers, attachments } = entered;
  // Keeps the place inside the list: a stored place of 3 with two questions becomes 1. The list
  // must hold at least one question, or `question` is undefined.
  const place = Math.min(entered.place, questions.length - 1);
  const question = questions[place]!;
  const isLast = place === questions.length - 1;

  const answerOf = ({ id }: Question) => answers[id] ?? NO_ANSWER;
  const change = ({ id }: Question, next: (answer: QuestionAnswer) => QuestionAnswer) =>
    setEntered(now => ({ ...now, answers: { ...now.answers, [id]: next(now.answers[id] ?? NO_ANSWER) } }));

  // Files that were attached are kept even when others fail; the result is true only if none
  // failed.
  const { pendingNames, attach } = useDraftFiles(`${sessionId}/${draftId}`, async files => {
    const { attachments: added, failedNames } = await attachFiles(sessionId, files);
    setEntered(now => ({ ...now, attachments: [...now.attachments, ...added] }));
    if (added.length > 0) trackEvent('questions_attach', sessionId, { count: added.length });
    return failedNames.length === 0;
  });
  // On the last question an attached file can stand in for an answer, if that question expects
  // one.
  const isFileThere = isLast && question.expectsFile && attachments.length > 0;

  return {
    questions,
    answers,
    attachments,
    pendingNames,
    place,
    question,
    isLast,
    answerOf,
    change,
    attach,
    /** Something is missing before the user can go on. */
    isBlocked: pendingNames.length > 0 || !(isFileThere || isQuestionAnswered(question, answerOf(question))),
    goTo: (next: number) => setEntered(now => ({ ...now, place: next })),
    detach: (id: string) =>
      setEntered(now => ({ ...now, attachments: now.attachments.filter(file => file.id !== id) })),
    choose(asked: Question, optionId: string) {
      // Picking the chosen option again does nothing on a single choice, while with `multiSelect`
      // it goes on to the toggle.
      const isChosen = answerOf(asked).optionIds.includes(optionId);
      if (asked.multiSelect || !isChosen)
        change(asked, answer => toggleQuestionOption(answer, asked, optionId));
    },
    type: (asked: Question, otherText: string) =>
      change(asked, answer => {
        // Needs a question with a `free_text` option, since the result of `find` is taken apart
        // unchecked.
        const { id } = asked.options.find(({ kind }) => kind === 'free_text')!;
        // Typing selects the text field. If it was not selected yet, it replaces the other
        // choices; otherwise they stay.
        const optionIds = answer.optionIds.includes(id) ? answer.optionIds : [id];
        return { ...answer, optionIds, otherText, skipped: false };
      }),
  };
}
