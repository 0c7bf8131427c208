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
}

export interface ToldInWords {
  /** As the agents tell them. */
  faults: string[];
  /** Parts of the request that nobody has tested. */
  missing: string[];
}

const faults = z.array(z.string()).describe('Sentences, copied letter by letter');
const missing = z.array(z.string()).describe('Each in a few words of the request');
const FORMS = { faults: z.object({ faults }), both: z.object({ faults, missing }) };

const FAULTS =
  '"faults": each sentence that tells of something in the app that does not work as it should, and that no filed issue is about. What works, what the app rightly refuses, and what the agents could not do are no faults. Mostly there are none.';
const MISSING =
  '"missing": each part of the request that nobody has tested. Go by what the agents have done and seen, not by what they call it: a part is missing when a report says that it was left out, when no report tells of it, or when what was done cannot have tested it. Nothing is missing that the request does not name itself, in whatever words, or leaves out on purpose; a request for the whole app names no part of it. Mostly nothing is.';

const MOST_CHARS = 2000;
const MOST_CHARS_OF_REPORT = 8000;

/** Nothing without an answer in this form: then nobody knows. Throws when the model fails. */
export async function readReports(
  { reports, issues, request }: ToldWork,
  asking: Omit<SmallQuestion, 'prompt' | 'timeoutMs'>,
): Promise<ToldInWords | undefined> {
  const form = request ? FORMS.both : FORMS.faults;
  const answer = await askForAnswer({
    ...asking,
    prompt: [
      'Agents tested an app for its user. Below are their reports and what they filed.',
      FAULTS,
      ...(request ? [MISSING, `Request: ${quoteForModel(request, MOST_CHARS)}`] : []),
      `Reports:\n${list(reports, MOST_CHARS_OF_REPORT)}`,
      `Filed issues:\n${list(
        issues.map(({ title }) => title),
        MOST_CHARS,
      )}`,
    ].join('\n\n'),
    schema: form,
    timeoutMs: 8000,
  });
  const { data } = form.safeParse(answer);
  if (!data) return undefined;
  const said = reports.map(wordsOnly);
  // Only what agents have really said.
  const isSaid = (fault: string) => fault !== '' && said.some(report => report.includes(fault));
  return {
    faults: data.faults.filter(fault => isSaid(wordsOnly(readMarkup(fault)))),
    missing: ('missing' in data ? (data.missing as string[]) : []).filter(part => part.trim()),
  };
}

const list = (texts: readonly string[], mostChars: number): string =>
  texts.map(text => `- ${quoteForModel(text, mostChars)}`).join('\n') || '(none)';
