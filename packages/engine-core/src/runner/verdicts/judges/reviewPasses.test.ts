import { expect, test } from 'vitest';
import { pause } from '../../../abort.ts';
import type { ISupervisorService } from '../../../contracts/services.ts';
import type { ModelCallOptions } from '../../../llm/modelClient.ts';
import { callTool, newRunner, type RunnerOptions, say } from '../../runner.fixture.ts';
import { beginStep } from '../../runRecord.ts';
import {
  cart,
  grade,
  insist,
  LAMP,
  look,
  lookedAt,
  row,
  verify,
  withoutWaiting,
} from '../reports.fixture.ts';

const ONLY_LAMP = verify({ check: 'Nothing but the lamp is in the cart' }, { check: 'The cart can be paid' });
const REPORT = [row(1, grade(1, 'I am sure'), grade(2, 'There is a button'))];
const SUPERVISED = { supervisorService: {} as ISupervisorService };

interface Doubt {
  check: unknown;
  fact: string;
  verdict?: string;
  reason?: string;
  defence?: string;
}

/** The judge's answers, one for each question. */
async function review(
  answers: (Doubt[] | 'overloaded')[],
  { isPainted = false, ...options }: RunnerOptions & { isPainted?: boolean } = {},
) {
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
  const judged = await insist({ steps: [ONLY_LAMP], pages, deps: SUPERVISED, question, ...options }, REPORT, {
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

test('a judge hears which page was only seen when the agent came back after later steps', async () => {
  const questions: string[] = [];
  const question = ({ prompt }: ModelCallOptions) => {
    questions.push(JSON.stringify(prompt));
    return callTool('return_answer', { doubts: [] });
  };
  const steps = [verify(LAMP), verify({ check: 'The cart can be paid' })];
  const runner = newRunner({ steps, pages: cart('€435.00'), deps: SUPERVISED, question });
  const run = await lookedAt(runner);
  beginStep(run, run.steps[0]!);
  runner.app.pages = cart('€0.00');
  await look(runner);
  const stepResults = [row(1, grade(1, 'Listed')), row(2, grade(1, 'It can'))];
  await runner.call('run_complete', { status: 'passed', summary: '', stepResults });
  const told = questions[0]!.split('seen only after later steps');
  expect(told).toHaveLength(2);
  expect(told[0]).toContain('1. (page 1, then page 2');
});

test.each<[string, Doubt[]]>([
  ['copies a line with its marks escaped', [{ check: 1, fact: 'listitem: "Tea &amp; milk"' }]],
  ['writes another objection badly', [{ check: 'all', fact: '' }, MUG]],
  ['gives no reasons', [{ ...MUG, reason: undefined, defence: undefined }]],
])('a judge who %s is heard', async (_about, doubts) => {
  expect((await review([doubts, doubts])).run.status).toBe('failed');
});

test('a judge who at first answers in another form is asked once more', async () => {
  expect((await review(['overloaded', [MUG], [MUG]])).run.status).toBe('failed');
});

test('a judge who has to think for long is heard', async () => {
  const atMoment = (name: string) => (name === 'question' ? pause(25_000) : undefined);
  const { outcome } = await withoutWaiting(() => review([[MUG], [MUG]], { atMoment }));
  expect(outcome.run.status).toBe('failed');
});

test('what a page paints is judged by its picture', async () => {
  const { run, questions } = await review([[{ ...MUG, fact: 'A mug' }], [MUG]], { isPainted: true });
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
