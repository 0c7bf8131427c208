// The user dismisses what is meant to be so, and what does not matter today: "there are no vouchers this month". Agents keep
// quiet about it from then on, until the user wants to know whether that very thing works.
import type { ChatSession, IssueRecord } from '@zorvanta/shared-types';
import { isCalledRight, isOfDefect } from '../../issues/oneDefect.ts';
import { toReportedIssue } from '../../issues/reportIssue.ts';
import { quoteForModel } from '../../llm/askForAnswer.ts';
import { askForLabel } from '../hearing/label.ts';
import type { LeadAgent } from '../lead.ts';
import type { OwnWords } from './ownWords.ts';

const QUESTION = `A user has dismissed a defect of an app: it was meant to be so, or did not matter at that time. Agents have met it again, while they worked on what the user has written since. Is it an answer to that? Answer with one token:
YES: the user asks whether the very thing works that fails here, has just that tested, or says that it is mended or has to work by now.
NO: all else. It is a detail of what the user wants tested, or one thing among others, or the thing works, and only in the way that the user has dismissed.`;
const MOST_CHARS = 2000;

/** Those of the `met` ones that are open again. They count like any other that was met. */
export async function reopenWanted(
  runtime: LeadAgent,
  { projectId }: ChatSession,
  met: OwnWords['dismissed'],
): Promise<OwnWords['faults']> {
  const { issuesRepo } = runtime.baseDeps;
  const reopened = await Promise.all(
    met.map(async ({ issue, ...fault }) => {
      if (!(await isWanted(runtime, issue))) return [];
      const known = toReportedIssue(issue);
      const stored = await issuesRepo.list(projectId);
      for (const { id } of stored.filter(each => isCalledRight(each) && isOfDefect(known, each))) {
        await issuesRepo.change(id, each => ({ ...each, status: 'pending', updatedAt: Date.now() }));
      }
      return { ...fault, known };
    }),
  );
  return reopened.flat();
}

async function isWanted(runtime: LeadAgent, issue: IssueRecord): Promise<boolean> {
  const { title, description, dismissedAt = issue.updatedAt } = issue;
  const since = runtime.turn.asked.filter(({ at }) => at > dismissedAt).map(({ text }) => text);
  if (since.length === 0) return false;
  const prompt = [
    `The dismissed defect: ${quoteForModel(`${title}. ${description}`, MOST_CHARS)}`,
    `The user has written since: ${quoteForModel(since.join(' / '), MOST_CHARS)}`,
  ].join('\n\n');
  const question = { system: QUESTION, prompt, timeoutMs: 10_000 };
  return (await askForLabel(runtime, 'readDismissed', question, { YES: true, NO: false }))?.label ?? false;
}
