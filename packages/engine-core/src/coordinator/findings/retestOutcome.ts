// What agents tell of a defect that they were sent to once more. They seldom file again what is known already.
import type { ChildState } from '../../contracts/coordinator.ts';
import type { ReportedIssue } from '../../contracts/explorer.ts';
import { tellAccount } from '../../issues/seenAs.ts';
import { quoteForModel } from '../../llm/askForAnswer.ts';
import { lastFindingsAt } from '../chat/cards.ts';
import { tell } from '../chat/said.ts';
import { askForLabel } from '../hearing/label.ts';
import type { LeadAgent } from '../lead.ts';
import type { Said } from '../turn.ts';

/** "not_met": by agents that were not sent to look for it. */
type ToldOutcome = 'there' | 'gone' | 'not_met' | 'unclear';
/** "not_tried": the records show nobody doing what it takes to see the defect, whatever agents say. */
export type RetestOutcome = ToldOutcome | 'not_tried';
const OUTCOMES: Record<string, ToldOutcome> = {
  STILL_THERE: 'there',
  GONE: 'gone',
  NOT_MET: 'not_met',
  UNCLEAR: 'unclear',
};

const QUESTION = `An app has a known defect, and agents have been at its place again. Is it still there? Judge by what they have done and what they tell, and answer with one token:
STILL_THERE: they have met the defect again.
GONE: they have repeated its steps, and the app did what it should. The user had sent them for that: says that it is fixed, or wants the same tested again.
NOT_MET: they have repeated its steps, and the app did what it should, but the user had sent them for something else.
UNCLEAR: all else. They did other things there, did not get that far, or do not say what came of it. So it is, too, when they saw the app in another way than whoever had found the defect, such as on a phone, in another language, as a guest or as somebody else, and the defect may depend on that.`;

const MOST_CHARS = 2000;

/**
 * Since the defect was seen and told: behind "Test it again" may stand "and the search", or the answer to an agent. Each with
 * its question, which stands at the end of what was said: "yes, please" says nothing by itself.
 */
function wishesSince({ turn }: LeadAgent, seenAt = 0): string {
  const since = Math.max(lastFindingsAt(turn), seenAt);
  const asked: readonly Said[] = turn.asked.filter(({ at }) => at > since);
  const latest: Said = turn.asked.at(-1) ?? { text: turn.goal };
  return (asked.length > 0 ? asked : [latest])
    .map(({ text, repliesTo = '' }) =>
      tell({ text, repliesTo: repliesTo.slice(-MOST_CHARS / 4) }).slice(0, MOST_CHARS),
    )
    .join(' / ')
    .slice(-MOST_CHARS);
}

/** What it takes to see the defect was done: by the control that had shown it, or in another way. */
export type Repetition = 'as_before' | 'otherwise';

/** Without an answer it is unclear. */
export async function readOutcome(
  runtime: LeadAgent,
  issue: ReportedIssue,
  children: readonly ChildState[],
  repetition?: Repetition,
): Promise<ToldOutcome> {
  const described = await describe(runtime, issue, children);
  const prompt = repetition === 'otherwise' ? `${described}\n\n${SAME_IN_EFFECT}` : described;
  const question = { system: QUESTION, prompt, timeoutMs: 30_000 };
  return (await askForLabel(runtime, 'readRetest', question, OUTCOMES))?.label ?? 'unclear';
}

const SAME_IN_EFFECT =
  'Their deeds were compared with the steps: they used another control, but would have met the defect all the same. So the steps count as repeated.';

const SAME_USE = `An app had a defect, and agents have been at its place again. It was found after a certain control had been used, and the records tell of no control by that name. If the defect were still there, would what these agents have done show it all the same? Judge by what they have done, not by what they say of the result, and answer with one token:
ENOUGH: they did the same in another way, such as with the keyboard, by a link, or with the same control under a new name or in another language. Or the defect is one of text, layout or looks, which shows before anything is used.
NOT_ENOUGH: all else.`;

/** Whether agents who have not used the control by its name would have seen the defect. Without an answer they would not. */
export async function wouldHaveMet(
  runtime: LeadAgent,
  issue: ReportedIssue,
  control: string,
  children: readonly ChildState[],
): Promise<boolean> {
  const described = await describe(runtime, issue, children);
  const prompt = `The control: "${quoteForModel(control)}"\n\n${described}`;
  const question = { system: SAME_USE, prompt, timeoutMs: 30_000 };
  const labels = { ENOUGH: true, NOT_ENOUGH: false };
  return (await askForLabel(runtime, 'readSameUse', question, labels))?.label === true;
}

async function describe(
  runtime: LeadAgent,
  { title, description, repro_steps, url, evidence }: ReportedIssue,
  children: readonly ChildState[],
): Promise<string> {
  const steps = await Promise.all(children.map(child => stepsOfRun(runtime, child)));
  const told = children.flatMap(({ label, result, run }, place) => {
    const summary = (result ?? run)?.summary;
    const deeds = result?.deeds?.length
      ? `has done (each told once, however often): ${result.deeds.join('; ')}. It `
      : run
        ? `has carried out a saved plan, "${quoteForModel(label)}"${steps[place]}. It `
        : '';
    const filed = result?.issues.map(({ title }) => `"${quoteForModel(title)}"`).join(', ');
    const found = filed ? ` It has reported these defects: ${filed}.` : '';
    const as = tellAccount(result?.account);
    return summary
      ? `An agent ${as && `(${as}) `}${deeds}tells: ${quoteForModel(summary, MOST_CHARS)}${found}`
      : [];
  });
  const foundAs = tellAccount(evidence?.account);
  return [
    `The defect: ${quoteForModel(`${title}. ${description}`, MOST_CHARS)}`,
    ...(foundAs ? [`It was found ${foundAs}.`] : []),
    ...(url ? [`Its page: ${quoteForModel(url)}`] : []),
    `Its steps: ${quoteForModel(repro_steps?.join(' / ') || '(none)', MOST_CHARS)}`,
    `The user has sent the agents with these words: ${quoteForModel(wishesSince(runtime, evidence?.capturedAt), MOST_CHARS)}`,
    ...told,
  ].join('\n\n');
}

/** "All steps passed" does not tell whether any of them would have met the defect. */
async function stepsOfRun({ baseDeps }: LeadAgent, { run }: ChildState): Promise<string> {
  const record = run && (await baseDeps.testPlanV2RunRepo?.get?.(run.id).catch(() => undefined));
  const steps = record?.stepResults?.flatMap(({ step, note }) =>
    step ? `${step.text}${note ? ` (${note})` : ''}` : [],
  );
  return steps?.length
    ? `, and has done and checked no more than this: ${quoteForModel(steps.join('; '), MOST_CHARS)}`
    : '';
}
