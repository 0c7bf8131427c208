// Whether the user wants a plan to lose checks. The question holds their own messages and the saved checks, and no word
// that a page could have put there.
import type { PlanCriterion } from '@zorvanta/shared-types';
import { z } from 'zod';
import { messageOf } from '../../errors/errorText.ts';
import { askForAnswer, quoteForModel } from '../../llm/askForAnswer.ts';
import { plainWords } from '../../reading/words.ts';
import { readUserMessages } from '../../runtime/userWords.ts';
import type { LeadAgent } from '../lead.ts';

const TIMEOUT_MS = 10_000;
const MOST_MESSAGES = 8;
const LONGEST_MESSAGE = 3000;
/**
 * In characters, after `plainWords`. A shorter quote, such as "no", would turn up in almost any
 * message and prove nothing.
 */
const SHORTEST_PROOF = 4;

const SCHEMA = z.object({
  changes: z.array(
    z.object({
      check: z.number().describe('Its number'),
      words: z.string().describe('The words of the user that ask for it, letter by letter'),
    }),
  ),
});

/** Only when the user's own words ask for each of them. Never fails. */
export async function hasAskedToChange(
  runtime: LeadAgent,
  checks: readonly PlanCriterion[],
): Promise<boolean> {
  try {
    // Only the latest messages count, so a wish further back than eight messages no longer allows
    // a change.
    const messages = (await readUserMessages(runtime, runtime.sessionId)).slice(-MOST_MESSAGES);
    if (messages.length === 0) return false;
    const answer = await askForAnswer({
      model: runtime.model,
      abortSignal: runtime.turn.signal,
      meter: runtime.sessionAuxMeter(),
      timeoutMs: TIMEOUT_MS,
      schema: SCHEMA,
      prompt: [
        'A saved test plan has these checks:',
        ...checks.map(({ check }, index) => `${index + 1}. ${quoteForModel(check)}`),
        'These are the messages of the user, the latest last:',
        ...messages.map(text => `<message>${quoteForModel(text, LONGEST_MESSAGE)}</message>`),
        'Which of the checks does the user ask to remove, to replace or to loosen? To test, run or save the plan asks for none of that. Leave out every check of which you are not sure.',
      ].join('\n'),
    });
    // An answer that does not fit the schema leaves `data` undefined. Then no check is proven and
    // the result is false.
    const { data } = SCHEMA.safeParse(answer);
    const spoken = plainWords(messages.join('\n'));
    // The model's word alone is not enough: its quote has to occur in what the user wrote. Both
    // sides go through `plainWords` so that they are compared in the same form. Checks are
    // numbered from 1 in the prompt, so the one at index 0 needs a change with `check` 1.
    const isProven = (index: number) =>
      data?.changes.some(
        change =>
          change.check === index + 1 &&
          plainWords(change.words).length >= SHORTEST_PROOF &&
          spoken.includes(plainWords(change.words)),
      );
    // One unproven check makes the whole answer false: with three checks and proof for two,
    // nothing counts as asked for. An empty list of checks gives true once there is a message.
    return checks.every((_, index) => isProven(index));
  } catch (error) {
    // A stopped turn is passed on as an abort and not mistaken for a "no". Any other failure, a
    // timeout included, ends in false, which leaves the checks as they are.
    runtime.turn.signal.throwIfAborted();
    runtime.log('warn', 'CoordinatorRuntime', 'changed checks: nobody could tell', {
      error: messageOf(error),
    });
    return false;
  }
}
