// What the user has said to the questions of earlier runs.
import { section } from '../section.ts';

export interface PrintedAnswer {
  question: string;
  text: string;
  /** Milliseconds. */
  timestamp: number;
  /** Absolute paths. */
  files: readonly string[];
}

/**
 * The language is fixed, but no time zone is passed, so the hour is that of the machine that
 * builds the prompt.
 */
const inEnglish = (timestamp: number): string => new Date(timestamp).toLocaleString('en-US');

/**
 * Neighbouring answers to one question share a single "Asked" line, which is printed only where
 * the question differs from that of the entry before. For questions A, A, B the second entry
 * yields false there, and just its answer follows. Only direct neighbours are compared, so A, B, A
 * prints A twice: the grouping rests on the order of the list. The first entry is compared with
 * undefined and so gets its line.
 */
export const buildAnswersSection = (answers: readonly PrintedAnswer[]): string =>
  section(
    'ANSWERS OF THE USER',
    'Earlier runs of this plan stopped to ask, and the user has answered:',
    ...answers.flatMap(({ question, text, timestamp, files }, place) => [
      question !== answers[place - 1]?.question && `- Asked: "${question}"`,
      `  Answered on ${inEnglish(timestamp)}: "${text}"`,
      ...files.map(path => `  [file] ${path}`),
    ]),
    'Go by them and do not ask the same again. Where they disagree, the plan counts first, then the newest answer. Only if what the plan names is used up and an answer names another, put that into the plan with `propose_update`. A value among them may be entered as if its step spelled it out, but only where the app asks for exactly that. A code may have been good for one time: if the app no longer takes it, that is no defect, and you ask for a new one.',
  );

/** For the talk between two runs. */
export const buildOpenQuestionSection = (question: string): string =>
  section(
    'OPEN QUESTION',
    `The last run stopped with: "${question}"`,
    'What the user writes here is given to the next run word for word. If it answers the question, say in one sentence that the next run will know it and that a click on Run starts it. That needs no look at the app, and no change of the plan unless the user asks for one, or wants something else than a step or a check names, such as another order: there only the plan counts.',
  );
