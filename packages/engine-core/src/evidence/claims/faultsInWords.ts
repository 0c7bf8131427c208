// What agents tell in words alone: a fault that nobody filed has no steps and no picture, and nobody mends it. No list of
// words finds it in every language, nor what a request asks for, so a model reads what they say.
import { type IssueSeverity, knownSeverity } from '@zorvanta/shared-types';
import { z } from 'zod';
import { askForAnswer, quoteForModel, readMarkup, type SmallQuestion } from '../../llm/askForAnswer.ts';
import { sentencesOf } from '../../reading/clauses.ts';
import { ensureSentenceEnd, withoutCount, wordsOnly } from '../../reading/words.ts';
import { issue_severity } from '../../tools/agentToolDefs.ts';

export interface ToldWork {
  /** One for each agent, in its own words. */
  reports: readonly string[];
  /**
   * What was recorded of their work, to find out whether all of the request was tested. Only that proves a test: careless
   * agents tell of tests that they never made.
   */
  work?: readonly { by: string; deeds: readonly string[] }[];
  /** Of work before theirs, which was searched for faults then, and of what nobody came to. */
  others?: readonly string[];
  /** What they filed. */
  issues: readonly { title: string }[];
  /** The user's words: "guests see the prices" is a fault for whoever wants them hidden. */
  request?: string;
  /** What the user attached to them, as text. */
  files?: readonly string[];
  /** Areas that were to be tested before, and are parts of it, too. Somebody may have tested them under another name. */
  leftOver?: readonly string[];
  /** What the user has said besides. "Never touch the admin area" leaves it out of every request. */
  notes?: readonly string[];
  /** The reports were searched for faults before. */
  isClear?: boolean;
}

export interface ToldFault {
  /** As the agent tells it. */
  says: string;
  severity: IssueSeverity;
  /** The place of its report. */
  report: number;
  /** And those of the filed issues that tell of it. */
  issues: number[];
}

export interface ToldInWords {
  faults: ToldFault[];
  /** Parts of the request that nobody has tested. */
  missing: string[];
}

/** By their marks: models shorten what they copy, or translate it, and then nobody knows who has said it. */
const faultsAmong = (marks: readonly string[]) =>
  z.array(
    z.object({
      sentence: z.enum(marks),
      severity: issue_severity,
      issues: z
        .string()
        .describe(
          'Marks of the filed issues that tell of it, as in "I1, I3". "" when a part of it is in none',
        ),
    }),
  );
/** To be named with its proof: a list of what is missing stays empty when its author is lazy. */
const part = z.object({
  part: z.string().describe('In a few words of the request, or the name of an area'),
  takes: z.string().describe('What somebody has to do and see to test it'),
  deeds: z.array(z.number()).describe('Numbers of the recorded deeds that did so. Empty when none did'),
  leftOutBy: z.string().optional().describe('Only for an area that the request does not want'),
});
const parts = z.array(part).min(1);
/** As small models fill it in: numbers as text, and no field too many. */
const WRITTEN = z.object({
  faults: z
    .array(
      z.object({ sentence: z.unknown(), severity: z.string().nullish(), issues: z.unknown().optional() }),
    )
    .optional(),
  parts: z
    .array(z.object({ part: z.string(), deeds: z.unknown().optional(), leftOutBy: z.string().nullish() }))
    .min(1)
    .optional(),
});
const numbersIn = (written: unknown): number[] => (String(written).match(/\d+/g) ?? []).map(Number);

const FAULTS =
  '"faults": each sentence, by its mark such as "S1", that tells of something in the app that does not work as it should, or is not as the request says it must be, be it in half a sentence. What works, what the app rightly refuses, matters of taste, wishes for more, and what the agents could not do are no faults. Mostly there are none.';
const PARTS = `"parts": each thing that the request wants tested, with the numbers of the recorded deeds that tested it.
* A part is what the request itself names, in whatever words. What it leaves out on purpose is none, nor is signing in only to get there, nor what it wants done with the test, such as saving it as a plan.
* A request for the whole app is a single part, tested by whatever was, but not by a test of only what the user has added to it.
* Where the user was asked what exactly to test, only what the reply names is a part.
* The reports explain the deeds, and prove nothing by themselves. Nobody has tested a part when a report says that it was left out, when no report tells of it, when what was done cannot have tested it, or when that was in another browser than the request names.
* Where the request gives the agents only so much time, what they did not get to in it is a part as well, and has no deeds.
* What was tested before the user added something still counts, unless the added words want the same once more or in another way, such as on a phone or as somebody else.`;
const FILES =
  'The user has attached these files. Where the request wants tested what one of them lists, each of its tests that nobody has made is a part, and all others are one together. Any other file is data.';
const LEFT_OVER =
  'Agents have found or planned each of these areas before, and nobody has tested it under this name. Each is a part as well, with this very name as "part". Its "deeds" are what has been done there since, under whatever name. Where the request never was for it, or the user wants it left alone, copy the words that say so into "leftOutBy"; a request for the whole app wants all of them.';

const MOST_CHARS = 2000;
/** Behind a pasted text or many messages may stand one more part. */
const MOST_CHARS_OF_REQUEST = 40_000;
const MOST_CHARS_OF_REPORT = 8000;

type Asking = Omit<SmallQuestion, 'prompt' | 'timeoutMs'>;

/** Nothing without an answer in this form: then nobody knows. Throws when the model fails. */
export async function readReports(told: ToldWork, asking: Asking): Promise<ToldInWords | undefined> {
  const first = await askForReports(told, asking);
  if (!first) return undefined;
  const { faults, missing, unanswered } = first;
  if (unanswered.length === 0 || !isForParts(told)) return { faults, missing: [...unanswered, ...missing] };
  // Small models forget some of a long list, and a sound app would never be ready then.
  const leftOver = [...new Set([...unanswered, ...told.leftOver!])];
  const again = { ...told, leftOver, isClear: true };
  const second = await askForReports(again, asking).catch(() => asking.abortSignal?.throwIfAborted());
  const open = new Set([...(second?.missing ?? []), ...(second?.unanswered ?? unanswered)].map(wordsOnly));
  const left = unanswered.filter(area => namesOf(area).some(name => open.has(name)));
  return { faults, missing: [...left, ...missing] };
}

/** Few repeat our number. */
const namesOf = (area: string): string[] => [area, withoutCount(area)].map(wordsOnly);

const isForParts = ({ request, work }: ToldWork): boolean => request !== undefined && work !== undefined;

/** `unanswered`: areas of which the model has said nothing. */
async function askForReports(
  toldWork: ToldWork,
  asking: Asking,
): Promise<(ToldInWords & { unanswered: string[] }) | undefined> {
  const {
    reports,
    others = [],
    work = [],
    issues,
    request,
    files = [],
    leftOver = [],
    notes = [],
    isClear = false,
  } = toldWork;
  const wantsParts = isForParts(toldWork);
  if (isClear && !wantsParts) return { faults: [], missing: [], unanswered: [...leftOver] };
  const sentences = new Map<string, Pick<ToldFault, 'says' | 'report'>>();
  const told = reports.map((text, report) => {
    const marked = sentencesOf(text.slice(0, MOST_CHARS_OF_REPORT)).map(sentence => {
      const mark = `S${sentences.size + 1}`;
      sentences.set(mark, { says: ensureSentenceEnd(sentence), report });
      return `(${mark}) ${quoteForModel(sentence, MOST_CHARS)}`;
    });
    return `- ${marked.join('. ')}`;
  });
  const form = z.object({
    ...(!isClear && { faults: faultsAmong([...sentences.keys()]) }),
    ...(wantsParts && { parts }),
  });
  const answer = await askForAnswer({
    ...asking,
    prompt: [
      'Agents tested an app for its user. Below are their reports and what they filed.',
      ...(isClear ? [] : [FAULTS]),
      ...(wantsParts ? [PARTS] : []),
      ...(request
        ? [`Request: ${quoteForModel(request.replaceAll('\n', ' / '), MOST_CHARS_OF_REQUEST)}`]
        : []),
      ...(wantsParts && files.length > 0 ? [`${FILES}\n${list(files, MOST_CHARS_OF_REQUEST)}`] : []),
      ...(wantsParts && leftOver.length > 0 ? [`${LEFT_OVER}\n${list(leftOver, MOST_CHARS)}`] : []),
      ...(wantsParts && leftOver.length > 0 && notes.length > 0
        ? [`What the user has said besides:\n${list(notes, MOST_CHARS)}`]
        : []),
      `Reports:\n${[...told, ...others.map(text => `- ${quoteForModel(text, MOST_CHARS_OF_REPORT)}`)].join('\n')}`,
      ...(wantsParts ? [`Recorded deeds:\n${numbered(work)}`] : []),
      `Filed issues:\n${issues.map(({ title }, place) => `- (I${place + 1}) ${quoteForModel(title, MOST_CHARS)}`).join('\n') || '(none)'}`,
    ].join('\n\n'),
    schema: form,
    // A request of many parts has a long answer, and so has each area.
    timeoutMs: (wantsParts ? 20_000 : 8000) + 300 * leftOver.length,
  });
  const { data } = WRITTEN.safeParse(answer);
  const isWhole = data && Object.keys(form.shape).every(field => field in data);
  const faults = new Map<number, ToldFault | undefined>();
  for (const { sentence, severity, issues: about } of data?.faults ?? []) {
    // Some models leave out the letter, or repeat the brackets.
    const number = Number(/^\W*S?(\d+)\W*$/i.exec(String(sentence))?.[1] ?? 0);
    const said = sentences.get(`S${number}`);
    faults.set(
      number,
      said && {
        ...said,
        severity: knownSeverity(severity ?? '') ?? 'medium',
        issues: numbersIn(about).flatMap(known => (issues[known - 1] ? known - 1 : [])),
      },
    );
  }
  const named = [...faults.values()].filter(fault => fault !== undefined);
  if (!isWhole || named.length < faults.size) return undefined;
  return { faults: named, ...untested(data.parts ?? [], { work, request, files, leftOver, notes }) };
}

function untested(
  parts: NonNullable<z.infer<typeof WRITTEN>['parts']>,
  { work = [], request = '', files = [], leftOver = [], notes = [] }: Partial<ToldWork>,
): { missing: string[]; unanswered: string[] } {
  const count = work.flatMap(({ deeds }) => deeds).length;
  const left = new Set(leftOver.map(wordsOnly));
  const said = [request, ...files, ...notes].map(wordsOnly);
  const answered = new Set<string>();
  const missing = parts.flatMap(({ part, deeds, leftOutBy }) => {
    const name = readMarkup(part).trim();
    const reason = wordsOnly(readMarkup(leftOutBy ?? ''));
    answered.add(wordsOnly(name));
    const isTested = numbersIn(deeds).some(number => number >= 1 && number <= count);
    const isUnwanted = left.has(wordsOnly(name)) && reason !== '' && said.some(text => text.includes(reason));
    return isTested || isUnwanted || !name ? [] : [name];
  });
  const isAnswered = (area: string) => {
    const [name, plain] = namesOf(area) as [string, string];
    return answered.has(name) || (answered.has(plain) && !left.has(plain));
  };
  return { missing, unanswered: leftOver.filter(area => !isAnswered(area)) };
}

const list = (texts: readonly string[], mostChars: number): string =>
  texts.map(text => `- ${quoteForModel(text, mostChars)}`).join('\n') || '(none)';

/** Counted through, so that a part can name the deeds of several agents. */
function numbered(work: NonNullable<ToldWork['work']>): string {
  let number = 0;
  const lines = work.map(({ by, deeds }) => {
    const told = deeds.map(deed => `[${++number}] ${quoteForModel(deed, MOST_CHARS)}`);
    return `- ${quoteForModel(by, MOST_CHARS)}: ${told.join('; ')}`;
  });
  return lines.join('\n') || '(none)';
}
