// "I fixed the total" says nothing of the voucher, and "I fixed it" may mean all that was found.
import { z } from 'zod';
import { messageOf } from '../../errors/errorText.ts';
import { haveSameTitle } from '../../issues/sameIssues.ts';
import { askForAnswer, quoteForModel } from '../../llm/askForAnswer.ts';
import { lastFindingsAt } from '../chat/cards.ts';
import type { LeadAgent } from '../lead.ts';

const ANSWER = z.object({
  meant: z.array(z.number()).describe('Numbers of the defects that the words may mean'),
});

const QUESTION = `A user says that something is fixed in an app, or asks whether it is. Which of these known defects, in the order in which the user reads them, may the words mean? Go by what they are about: people seldom repeat a title, and a word in common proves nothing. Words that single out none, such as "I fixed it", mean all of them.`;
const MOST_CHARS = 300;

/** Those of the issues that the user calls fixed, or asks about. Nothing when none of them is named. */
export async function calledFixed<Issue extends { title: string; description?: string }>(
  runtime: LeadAgent,
  issues: readonly Issue[],
): Promise<readonly Issue[] | undefined> {
  const { turn, model } = runtime;
  if (!turn.isAfterFix) return [];
  // What was said before the latest card was looked at for that one.
  const said = turn.asked.filter(({ isFixed, at }) => isFixed && at > lastFindingsAt(turn));
  if (issues.length < 2 || said.length === 0 || said.at(-1)?.isFixed === 'all') return issues;
  const known = issues.map(
    ({ title, description = '' }, place) =>
      `${place + 1}. ${quoteForModel(`${title}. ${description}`, MOST_CHARS)}`,
  );
  const words = said.map(({ text }) => text).join(' / ');
  try {
    const written = await askForAnswer({
      model,
      prompt: [QUESTION, known.join('\n'), `The user's words: ${quoteForModel(words, 2000)}`].join('\n\n'),
      schema: ANSWER,
      timeoutMs: 30_000,
      maxRetries: 1,
      abortSignal: turn.signal,
      meter: runtime.sessionAuxMeter(),
    });
    const numbers = ANSWER.safeParse(written).data?.meant ?? [];
    const meant = numbers.flatMap(number => issues[number - 1] ?? []);
    // Several chats may have met the same defect.
    const all = issues.filter(issue => meant.some(other => haveSameTitle(issue, other)));
    return all.length > 0 ? all : undefined;
  } catch (error) {
    turn.signal.throwIfAborted();
    const details = { error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', 'What the user calls fixed was not found out', details);
    return undefined;
  }
}
