// What agents tell in words alone: a fault that stands in a summary has no steps and no picture, and nobody mends it. No
// list of words finds it in every language, so a model reads what they say.
import { z } from 'zod';
import { askForAnswer, quoteForModel, readMarkup, type SmallQuestion } from '../../llm/askForAnswer.ts';
import { wordsOnly } from '../../reading/words.ts';

export interface ToldWork {
  summaries: readonly string[];
  /** What they filed. */
  issues: readonly { title: string }[];
  /** What they left out, and the user's words, by which it counts. */
  untested?: { request: string; left: readonly string[] };
}

export interface ToldInWords {
  /** As the agents tell them. */
  faults: string[];
  /** Places in the list of what was left out: the user has asked for these. */
  askedFor: number[];
}

const faults = z.array(z.string()).describe('Sentences, copied letter by letter');
const faults_schema = z.object({ faults });
const words_schema = z.object({
  asked_for: z.array(z.number()).describe('Numbers of the untested things that the request asks for'),
  faults,
});

const FAULTS =
  '"faults": each sentence that tells of something in the app that does not work as it should, and that no filed issue is about. What works, what the app rightly refuses, and what the agents could not do are no faults. Mostly there are none.';
const ASKED_FOR =
  '"asked_for": the numbers of those untested things that the request asks for itself, by name or in other words. What goes beyond the request is none, and neither is what the request leaves out on purpose. Mostly there are none.';

const MOST_CHARS = 2000;

/** Nothing without an answer in this form. Throws when the model fails. */
export async function readSummaries(
  { summaries, issues, untested }: ToldWork,
  asking: Omit<SmallQuestion, 'prompt' | 'timeoutMs'>,
): Promise<ToldInWords | undefined> {
  const answer = await askForAnswer({
    ...asking,
    prompt: [
      'Agents tested an app for its user. Below are their summaries and what they filed and left out.',
      FAULTS,
      ...(untested ? [ASKED_FOR, `Request: ${quoteForModel(untested.request, MOST_CHARS)}`] : []),
      `Summaries:\n${list(summaries)}`,
      `Filed issues:\n${list(issues.map(({ title }) => title))}`,
      ...(untested
        ? [`Not tested:\n${list(untested.left.map((area, index) => `${index + 1}. ${area}`))}`]
        : []),
    ].join('\n\n'),
    schema: untested ? words_schema : faults_schema,
    timeoutMs: 8000,
  });
  const { data } = words_schema.partial().safeParse(answer);
  if (!data) return undefined;
  const said = summaries.map(wordsOnly);
  // Only what agents have really said.
  const isSaid = (fault: string) => fault !== '' && said.some(summary => summary.includes(fault));
  return {
    faults: (data.faults ?? []).filter(fault => isSaid(wordsOnly(readMarkup(fault)))),
    askedFor: (data.asked_for ?? []).map(number => number - 1),
  };
}

const list = (texts: readonly string[]): string =>
  texts.map(text => quoteForModel(text, MOST_CHARS)).join('\n') || '(none)';
