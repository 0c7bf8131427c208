// People write checks into lists under any heading, in any language, between what is to be done and what is not.
import { z } from 'zod';
import { askForAnswer, type SmallQuestion } from '../llm/askForAnswer.ts';
import { bulletContent } from './userChecks.ts';

export type Asker = Pick<SmallQuestion, 'model' | 'meter' | 'abortSignal'>;

/** Longer ones are attached data. */
const MOST_LINES = 100;
const MOST_CHARS = 12_000;

const SCHEMA = z.object({ checks: z.array(z.number().int()) });

const TASK = `The user of an agent that tests apps has written the messages below. Some lines of their lists have a number in front. Which of them are checks: do they say what has to be true of the app, so that it can be found wanting?
None are what the tester has to do, to use or to leave alone, what is only named as something to test, faults that somebody has met, and data. Of lines that say the same, take only one.
Return the numbers of the checks in "checks", and an empty list if there are none.`;

/** Word for word, as far as they stand in lists. Nothing where only the known headings can tell. Throws without an answer. */
export async function readListedChecks(
  asker: Asker,
  userTexts: readonly string[],
): Promise<ReadonlySet<string> | undefined> {
  const lines: string[] = [];
  const number = (line: string) => {
    const content = bulletContent(line);
    return content ? `[${lines.push(content)}] ${content}` : line;
  };
  const messages = [...new Set(userTexts)].map(text =>
    text
      .split(/\r\n|\r|\n/)
      .map(number)
      .join('\n'),
  );
  const told = messages.map(text => `<message>\n${text}\n</message>`).join('\n');
  if (lines.length === 0 || lines.length > MOST_LINES || told.length > MOST_CHARS) return undefined;
  const prompt = `${TASK}\n\n${told}`;
  const answer = await askForAnswer({ ...asker, prompt, schema: SCHEMA, timeoutMs: 15_000 });
  const { data } = SCHEMA.safeParse(answer);
  return data && new Set(data.checks.flatMap(index => lines[index - 1] ?? []));
}
