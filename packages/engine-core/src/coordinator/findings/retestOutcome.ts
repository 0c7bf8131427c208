// What agents tell of a defect that they were sent to once more. They seldom file again what is known already.
import type { ChildState } from '../../contracts/coordinator.ts';
import type { ReportedIssue } from '../../contracts/explorer.ts';
import { quoteForModel } from '../../llm/askForAnswer.ts';
import { askForLabel } from '../hearing/label.ts';
import type { LeadAgent } from '../lead.ts';

/** "not_met": by agents that were not sent to look for it. */
export type RetestOutcome = 'there' | 'gone' | 'not_met' | 'unclear';
const OUTCOMES: Record<string, RetestOutcome> = {
  STILL_THERE: 'there',
  GONE: 'gone',
  NOT_MET: 'not_met',
  UNCLEAR: 'unclear',
};

const QUESTION = `Agents have repeated the steps of a known defect of an app. Read what they have done and what they tell, and answer with one token:
STILL_THERE: they have met the defect again.
GONE: they have repeated its steps, the app did what it should, and the user has asked for that: says that it is fixed, or wants the same tested again.
NOT_MET: they have repeated its steps, and the app did what it should, but the user has sent them for something else.
UNCLEAR: they did not get that far, came to the place by another way than the steps, or do not say. So it is when the user has sent them to see the app in another way than before, such as on a phone, in another language or as somebody else: the defect may be there still for all others.`;

const MOST_CHARS = 2000;

const latestWish = ({ turn }: LeadAgent): string => turn.asked.at(-1)?.text ?? turn.goal;

/** Without an answer it is unclear. */
export async function readOutcome(
  runtime: LeadAgent,
  { title, description, repro_steps }: ReportedIssue,
  children: readonly ChildState[],
): Promise<RetestOutcome> {
  const told = children.flatMap(({ result, run }) => {
    const summary = (result ?? run)?.summary;
    const deeds = result?.deeds?.length
      ? `has done (each told once, however often): ${result.deeds.join('; ')}. It `
      : '';
    return summary ? `An agent ${deeds}tells: ${quoteForModel(summary, MOST_CHARS)}` : [];
  });
  const prompt = [
    `The defect: ${quoteForModel(`${title}. ${description}`, MOST_CHARS)}`,
    `Its steps: ${quoteForModel(repro_steps?.join(' / ') || '(none)', MOST_CHARS)}`,
    `The user has sent the agents with these words: ${quoteForModel(latestWish(runtime), MOST_CHARS)}`,
    ...told,
  ].join('\n\n');
  const question = { system: QUESTION, prompt, timeoutMs: 30_000 };
  return (await askForLabel(runtime, 'readRetest', question, OUTCOMES))?.label ?? 'unclear';
}
