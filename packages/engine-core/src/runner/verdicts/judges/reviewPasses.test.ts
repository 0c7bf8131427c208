import { expect, test } from 'vitest';
import type { ISupervisorService } from '../../../contracts/guards.ts';
import type { ModelCallOptions } from '../../../llm/modelClient.ts';
import { callTool, say } from '../../runner.fixture.ts';
import { cart, grade, insist, row, verify } from '../reports.fixture.ts';

const ONLY_LAMP = verify({ check: 'Nothing but the lamp is in the cart' }, { check: 'The cart can be paid' });
const REPORT = [row(1, grade(1, 'I am sure'), grade(2, 'There is a button'))];
const SUPERVISED = { supervisorService: {} as ISupervisorService };

interface Doubt {
  check: unknown;
  fact: string;
  verdict?: string;
}

/** The judge's answers, one for each question. */
async function review(answers: (Doubt[] | 'overloaded')[], isPainted = false) {
  const questions: string[] = [];
  const question = ({ prompt }: ModelCallOptions) => {
    const doubts = answers[questions.length] ?? [];
    questions.push(JSON.stringify(prompt));
    if (doubts === 'overloaded') return say('I cannot answer now.');
    const why = { defence: 'None', reason: 'A mug is there, too.', verdict: 'contradicted' };
    return callTool('return_answer', { doubts: doubts.map(doubt => ({ ...why, ...doubt })) });
  };
  const pages = cart('€435.00');
  pages['/']!.outline += '\n- listitem: "Stoneware mug"\n- listitem: "Tea & milk"';
  const judged = await insist({ steps: [ONLY_LAMP], pages, deps: SUPERVISED, question }, REPORT, {
    during: ({ steps }) => {
      for (const look of steps[0]!.looks) look.canvasDominant = isPainted;
    },
  });
  return { ...judged, questions };
}

const MUG = { check: 1, fact: 'listitem: "Stoneware mug"' };

test('a run whose checks hold costs one question, which tells the pages and nothing of what the agent says', async () => {
  const { run, answers, questions } = await review([[]]);
  expect([run.status, ...answers]).toEqual(['passed', 'ok']);
  expect(questions).toHaveLength(1);
  expect(questions[0]).toContain('Stoneware mug');
  expect(questions[0]).toContain('Nothing but the lamp');
  expect(questions[0]).not.toContain('I am sure');
});

test('who insists on a pass that the pages contradict fails', async () => {
  const { run, rows, answers, questions } = await review([[MUG], [MUG]]);
  expect(answers).toEqual(['pages_say_otherwise', 'ok']);
  expect(run.status).toBe('failed');
  expect(rows[0]!.criteriaResults!.map(({ passed }) => passed)).toEqual([false, true]);
  expect(rows[0]!.note).toContain('the page says listitem: "Stoneware mug": A mug is there, too');
  // Only what is in doubt is asked again, now with the agent's answer.
  expect(questions[1]).toContain('I am sure');
  expect(questions[1]).not.toContain('can be paid');
});

test.each<[string, Doubt[]]>([
  ['copies a line with its marks escaped', [{ check: 1, fact: 'listitem: "Tea &amp; milk"' }]],
  ['writes another objection badly', [{ check: 'all', fact: '' }, MUG]],
])('a judge who %s is heard', async (_about, doubts) => {
  expect((await review([doubts, doubts])).run.status).toBe('failed');
});

test('what a page paints is judged by its picture', async () => {
  const { run, questions } = await review([[{ ...MUG, fact: 'A mug' }], [MUG]], true);
  expect(run.status).toBe('failed');
  expect(questions[0]).toContain('Shown by picture 1');
  expect(questions[0]).toContain('image');
});

test.each<[string, Parameters<typeof review>[0], string[]]>([
  ['is convinced by the answer', [[MUG], []], ['pages_say_otherwise', 'ok']],
  ['takes it back while thinking', [[{ ...MUG, verdict: 'holds' }]], ['ok']],
  ['names a line that no page has', [[{ ...MUG, fact: 'listitem: "Fern"' }]], ['ok']],
  ['speaks of a check that nobody has graded', [[{ ...MUG, check: 7 }]], ['ok']],
  ['does not answer', ['overloaded'], ['ok']],
])('a judge who %s fails nothing', async (_about, doubts, expected) => {
  const { run, answers } = await review(doubts);
  expect([run.status, ...answers]).toEqual(['passed', ...expected]);
});
