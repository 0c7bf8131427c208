// What only the user may decide: that a plan loses checks, or that a defect is none. The question holds their own messages
// and what is stored, and no word that a page could have put there.
import type { PlanCriterion } from '@zorvanta/shared-types';
import { z } from 'zod';
import type { ReportedIssue } from '../../contracts/explorer.ts';
import { messageOf } from '../../errors/errorText.ts';
import { askForAnswer, quoteForModel } from '../../llm/askForAnswer.ts';
import { plainWords } from '../../reading/words.ts';
import { readUserMessages } from '../../runtime/userWords.ts';
import type { LeadAgent } from '../lead.ts';

const TIMEOUT_MS = 10_000;
const MOST_MESSAGES = 8;
const LONGEST_MESSAGE = 3000;
const SHORTEST_PROOF = 4;

const SCHEMA = z.object({
  meant: z.array(
    z.object({
      number: z.number(),
      words: z.string().describe('The words of the user that say so, letter by letter'),
    }),
  ),
});

interface Matter {
  /** Introduces the things that it is about. */
  heading: string;
  things: readonly string[];
  question: string;
}

export const hasAskedToChange = (runtime: LeadAgent, checks: readonly PlanCriterion[]): Promise<boolean> =>
  hasDecided(runtime, {
    heading: 'A saved test plan has these checks:',
    things: checks.map(({ check }) => check),
    question:
      'Which of the checks does the user ask to remove, to replace or to loosen? To test, run or save the plan asks for none of that.',
  });

export const hasCalledNoDefect = (
  runtime: LeadAgent,
  { title, description }: Pick<ReportedIssue, 'title' | 'description'>,
): Promise<boolean> =>
  hasDecided(runtime, {
    heading: 'Agents have reported this as a defect of an app:',
    things: [`${title}. ${description}`],
    question:
      'Does the user say that it is none, that it is meant to be so, or that the report is to be dismissed? That it is mended, can wait or is not to be tested says none of that.',
  });

/** Only when the user's own words say so of each thing. Never fails. */
async function hasDecided(runtime: LeadAgent, { heading, things, question }: Matter): Promise<boolean> {
  try {
    const messages = (await readUserMessages(runtime, runtime.sessionId)).slice(-MOST_MESSAGES);
    if (messages.length === 0) return false;
    const answer = await askForAnswer({
      model: runtime.model,
      abortSignal: runtime.turn.signal,
      meter: runtime.sessionAuxMeter(),
      timeoutMs: TIMEOUT_MS,
      schema: SCHEMA,
      prompt: [
        heading,
        ...things.map((thing, index) => `${index + 1}. ${quoteForModel(thing)}`),
        'These are the messages of the user, the latest last:',
        ...messages.map(text => `<message>${quoteForModel(text, LONGEST_MESSAGE)}</message>`),
        `${question} Leave out whatever you are not sure of.`,
      ].join('\n'),
    });
    const { data } = SCHEMA.safeParse(answer);
    const spoken = plainWords(messages.join('\n'));
    const isProven = (index: number) =>
      data?.meant.some(
        ({ number, words }) =>
          number === index + 1 &&
          plainWords(words).length >= SHORTEST_PROOF &&
          spoken.includes(plainWords(words)),
      );
    return things.every((_, index) => isProven(index));
  } catch (error) {
    runtime.turn.signal.throwIfAborted();
    runtime.log('warn', 'CoordinatorRuntime', "the user's decision: nobody could tell", {
      error: messageOf(error),
    });
    return false;
  }
}
