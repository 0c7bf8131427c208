// What agents tell in words alone: a fault that nobody filed has no steps and no picture, and nobody mends it. No list of
// words finds it in every language, nor what a request asks for, so a model reads what they say.
import { z } from 'zod';
import { askForAnswer, quoteForModel, readMarkup, type SmallQuestion } from '../../llm/askForAnswer.ts';
import { wordsOnly } from '../../reading/words.ts';

export interface ToldWork {
  /** One for each agent, in its own words. */
  reports: readonly string[];
  /** What they filed. */
  issues: readonly { title: string }[];
  /** The user's words, to find out whether all of it was tested. */
  request?: string;
  /** Areas that were to be tested before, and are parts of it, too. Somebody may have tested them under another name. */
  leftOver?: readonly string[];
  /** The reports were searched for faults before. */
  isClear?: boolean;
}

export interface ToldInWords {
  /** As the agents tell them. */
  faults: string[];
  /** Parts of the request that nobody has tested. */
  missing: string[];
}

const faults = z.array(z.string()).describe('Sentences, copied letter by letter');
const part = z.object({
  part: z.string().describe('In a few words of the request, or the name of an area'),
  testedBy: z.string().describe('Copied from the reports. Empty when nobody has tested it'),
});
/** To be named with its proof: a list of what is missing stays empty when its author is lazy. */
const parts = z.array(part).min(1);
const FORMS = {
  faults: z.object({ faults }),
  parts: z.object({ parts }),
  both: z.object({ faults, parts }),
};

const FAULTS =
  '"faults": each sentence that tells of something in the app that does not work as it should, and that no filed issue is about. What works, what the app rightly refuses, and what the agents could not do are no faults. Mostly there are none.';
const PARTS =
  '"parts": each thing that the request wants tested, with what the agents have done or seen that tested it. Go by that, and not by what they call tested: nobody has tested a part when a report says that it was left out, when no report tells of it, or when what was done cannot have tested it. What the request does not name itself, in whatever words, or leaves out on purpose is no part. A request for the whole app is a single one, tested by whatever was, but not by a test of only what the user has added to it. What was tested before the user added something still counts, unless the added words want the same once more or in another way, such as on a phone or as somebody else.';
const LEFT_OVER =
  'Agents were to test each of these areas before, and did not. Each is a part as well, with this very name as "part". Its "testedBy" is what has been done there since, under whatever name. Where the request never was for it, or leaves it out by now, the words that say so take that place; a request for the whole app wants all of them.';

const MOST_CHARS = 2000;
/** Behind a pasted text or many messages may stand one more part. */
const MOST_CHARS_OF_REQUEST = 40_000;
const MOST_CHARS_OF_REPORT = 8000;

/** Nothing without an answer in this form: then nobody knows. Throws when the model fails. */
export async function readReports(
  { reports, issues, request, leftOver = [], isClear = false }: ToldWork,
  asking: Omit<SmallQuestion, 'prompt' | 'timeoutMs'>,
): Promise<ToldInWords | undefined> {
  const form = !request ? FORMS.faults : isClear ? FORMS.parts : FORMS.both;
  const answer = await askForAnswer({
    ...asking,
    prompt: [
      'Agents tested an app for its user. Below are their reports and what they filed.',
      ...(isClear ? [] : [FAULTS]),
      ...(request ? [PARTS, `Request: ${quoteForModel(request, MOST_CHARS_OF_REQUEST)}`] : []),
      ...(leftOver.length > 0 ? [`${LEFT_OVER}\n${list(leftOver, MOST_CHARS)}`] : []),
      `Reports:\n${list(reports, MOST_CHARS_OF_REPORT)}`,
      `Filed issues:\n${list(
        issues.map(({ title }) => title),
        MOST_CHARS,
      )}`,
    ].join('\n\n'),
    schema: form,
    // Each area makes the answer longer.
    timeoutMs: 8000 + 300 * leftOver.length,
  });
  const { data } = form.safeParse(answer);
  if (!data) return undefined;
  const told = { faults: [], parts: [], ...data };
  const said = reports.map(wordsOnly);
  // Only what agents have really said.
  const isSaid = (fault: string) => fault !== '' && said.some(report => report.includes(fault));
  const answered = new Set(told.parts.map(({ part }) => wordsOnly(readMarkup(part))));
  return {
    faults: told.faults.filter(fault => isSaid(wordsOnly(readMarkup(fault)))),
    missing: [
      ...leftOver.filter(area => !answered.has(wordsOnly(area))),
      ...told.parts.flatMap(({ part, testedBy }) => (testedBy.trim() ? [] : readMarkup(part).trim() || [])),
    ],
  };
}

const list = (texts: readonly string[], mostChars: number): string =>
  texts.map(text => `- ${quoteForModel(text, mostChars)}`).join('\n') || '(none)';
