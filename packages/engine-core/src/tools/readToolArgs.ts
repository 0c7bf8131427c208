import type { z } from 'zod';
import type { DefinedTool } from './defineTool.ts';

export type ToolArgs<Schema extends z.ZodObject> =
  { args: z.output<Schema>; refusal?: undefined } | { args?: undefined; refusal: string };

/** Far more than any tool needs, and little enough to keep a conversation alive that repeats it at every call. */
const LONGEST_ARGUMENTS = 200_000;
const MOST_PROBLEMS = 10;

/**
 * Arguments that do not fit a tool still reach its handler, as the model wrote them. This gives a handler typed
 * arguments, or what to answer so that the model can correct its call. `spared` stands for what a call may lack.
 */
export function readToolArgs<Schema extends z.ZodObject>(
  { name, inputSchema }: DefinedTool<Schema>,
  written: Record<string, unknown>,
  spared: Partial<z.input<Schema>> = {},
): ToolArgs<Schema> {
  const tooLong = refuseLongArgs(name, written);
  if (tooLong) return { refusal: tooLong };
  // Many models write null for what they leave out.
  const given = Object.fromEntries(Object.entries(written).filter(([, value]) => value !== null));
  const result = inputSchema.safeParse(
    { ...spared, ...given },
    {
      error: issue => (issue.input === undefined ? 'is missing' : undefined),
    },
  );
  if (result.success) return { args: result.data };
  const problems = result.error.issues.flatMap(issue => explain(issue)).slice(0, MOST_PROBLEMS);
  return {
    refusal: `Nothing was done: the arguments of ${name} are not complete or not valid. Correct them and call it again.\n${problems.join('\n')}`,
  };
}

/** What to answer when a call is out of all proportion. */
export function refuseLongArgs(name: string, written: Record<string, unknown>): string | undefined {
  const { length } = JSON.stringify(written);
  return length > LONGEST_ARGUMENTS
    ? `Nothing was done: the arguments of ${name} have ${length} characters, and ${LONGEST_ARGUMENTS} are allowed. Call it again with what matters only.`
    : undefined;
}

function explain(issue: z.core.$ZodIssue, parents: PropertyKey[] = []): string[] {
  const path = [...parents, ...issue.path];
  if (issue.code !== 'invalid_union' || issue.errors.length === 0)
    return [`- ${path.map(String).join('.')}: ${issue.message.trim()}`];
  // The model meant the form that it came closest to.
  const [closest] = issue.errors.toSorted((one, other) => one.length - other.length);
  return closest!.flatMap(inner => explain(inner, path));
}
