import type { PlanStep } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import type { ToolCallContext } from '../../../contracts/loop.ts';
import type { ISupervisorService } from '../../../contracts/services.ts';
import { pause } from '../../../ground/abort.ts';
import type { ModelCallOptions } from '../../../llm/modelClient.ts';
import { recordLook } from '../../evidence/observations.ts';
import { callTool, newRunner, type RunnerOptions, say } from '../../runner.fixture.ts';
import { beginStep } from '../../runRecord.ts';
import { recordClick } from '../../steps/clicks.ts';
import {
  cart,
  grade,
  insist,
  LAMP,
  look,
  lookedAt,
  row,
  TOTAL,
  verify,
  withoutWaiting,
} from '../reports.fixture.ts';
import { recordServerErrors } from '../serverErrors.ts';
import { type Pass, pagesOf } from './passQuestion.ts';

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
  expect(rows[0]!.note).toContain('The page shows "Stoneware mug": A mug is there, too');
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

test('a judge reads what has changed on a page only where the whole of it does not say the same', async () => {
  const runner = newRunner({ steps: [verify(LAMP)], pages: cart('€435.00') });
  const run = await lookedAt(runner);
  const [whole] = run.steps[0]!.looks;
  const part = (outline: string) => ({ ...whole!, outline, outlineKind: 'incremental' as const });
  const shown = part('- paragraph: "Total €435.00"\n- [2 unchanged]\nnavigated to https://shop.test/');
  const gone = part('- paragraph: "Payment refused"');
  const looks = [shown, gone, whole!];
  const pages = pagesOf(run, { looks, grade: { criterion: LAMP } } as unknown as Pass);
  expect(pages.map(({ outline }) => outline)).toEqual([gone.outline, whole!.outline]);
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
])('a judge who %s fails nothing', async (_about, doubts, expected) => {
  const { run, answers } = await review(doubts);
  expect([run.status, ...answers]).toEqual(['passed', ...expected]);
});

test('a judge who is free again in the end is heard', async () => {
  const { run, answers } = await review(['overloaded', 'overloaded', [MUG], [MUG]]);
  expect([run.status, ...answers]).toEqual(['failed', 'pages_say_otherwise', 'ok']);
});

const SILENCES: Record<string, RunnerOptions['question']> = {
  'says something else': () => say('All of this looks really nice.'),
  'answers in no known form': () => callTool('return_answer', { doubts: ['The cart is wrong'] }),
  'is out of reach': () => {
    throw new Error('The model is overloaded.');
  },
};

test.each(Object.entries(SILENCES))(
  'when the judge %s, only what the page proves stays green',
  async (_about, question) => {
    const state = { check: 'The box "Gift wrap" is ticked' };
    const text = { check: 'The page says "Total €435.00"' };
    const pages = cart('€435.00');
    pages['/']!.outline += '\n- checkbox "Gift wrap" [checked]';
    const { run, rows, answers } = await insist(
      { steps: [verify(TOTAL, state, text), verify(LAMP), verify(TOTAL)], pages, deps: SUPERVISED, question },
      [
        row(1, grade(1, 'Observed value "€435.00"'), grade(2), grade(3)),
        row(2, grade(1, 'It is')),
        row(3, grade(1)),
      ],
    );
    expect([run.status, ...answers]).toEqual(['passed', 'ok']);
    expect(rows.map(({ status }) => status)).toEqual(['passed', 'warning', 'passed']);
    expect(rows[1]!.note).toContain(': The lamp is listed.');
    expect(run.summary).toMatch(/^The checks of step\(s\) 2 were not compared with the pages/);
  },
);

test('a pass of what nobody could read is none, though the judge has nothing against it', async () => {
  const question = () => callTool('return_answer', { doubts: [] });
  const { run, rows } = await insist(
    { steps: [verify(LAMP)], deps: SUPERVISED, question, config: { snapshotOnly: true } },
    [row(1, grade(1, 'It is'))],
    {
      during: ({ steps }) => {
        for (const seen of steps[0]!.looks) Object.assign(seen, { outline: '', canvasDominant: true });
      },
    },
  );
  expect(rows[0]!.status).toBe('warning');
  expect(run.summary).toContain('because no page could be read');
});

test.each([
  ['The lamp is green', 'warning'],
  ['The brass lamp is listed', 'passed'],
  ['The lamp has the colour "Brass"', 'passed'],
])('without pictures nobody can tell what only they show: %s', async (check, expected) => {
  const question = () => callTool('return_answer', { doubts: [] });
  const pages = cart('€435.00');
  pages['/']!.outline += '\n- paragraph: "Colour: Brass"';
  const { rows } = await insist(
    { steps: [verify({ check })], pages, deps: SUPERVISED, question, config: { snapshotOnly: true } },
    [row(1, grade(1, 'It is'))],
  );
  expect(rows[0]!.status).toBe(expected);
});

test('nor does it become one while the agent answers an objection to another check', async () => {
  let asked = 0;
  const objection = { check: 1, fact: 'Brass lamp', reason: 'It is sold out', verdict: 'contradicted' };
  const question = () => callTool('return_answer', { doubts: asked++ === 0 ? [objection] : [] });
  const { answers, statuses } = await insist(
    { steps: [ONLY_LAMP, verify(LAMP)], deps: SUPERVISED, question, config: { snapshotOnly: true } },
    [...REPORT, row(2, grade(1, 'It is'))],
    {
      during: ({ steps }) => {
        const [seen] = steps[1]!.looks;
        steps[1]!.looks.splice(0, 9, { ...seen!, outline: '', canvasDominant: true });
      },
    },
  );
  expect(answers).toEqual(['pages_say_otherwise', 'ok']);
  expect(statuses).toEqual(['passed', 'warning']);
});

test('a doubt that the judge has uttered outlives his silence', async () => {
  const { run, rows } = await review([[MUG], 'overloaded', 'overloaded', 'overloaded', 'overloaded']);
  expect([run.status, rows[0]!.status]).toEqual(['passed', 'warning']);
  expect(rows[0]!.note).toContain('Stoneware mug');
});

test('what an action step wants to see is compared with the page that it has left', async () => {
  const text = 'Click "Pay" and make sure that "Thank you" appears';
  const pages = cart('€435.00');
  pages['/']!.outline += '\n- paragraph: "Your card was declined"';
  const objection = {
    check: 1,
    fact: 'Your card was declined',
    reason: 'It failed',
    verdict: 'contradicted',
  };
  const { run, rows, answers } = await insist(
    {
      steps: [{ type: 'action', text }],
      pages,
      deps: SUPERVISED,
      question: ({ prompt }) =>
        callTool('return_answer', { doubts: JSON.stringify(prompt).includes('declined') ? [objection] : [] }),
    },
    [row(1)],
    {
      during: judged => {
        const click = { name: 'click_at', args: { label: 'Pay' } };
        recordClick(judged, click, {} as ToolCallContext, { response: { status: 'ok' } });
      },
    },
  );
  expect([run.status, ...answers]).toEqual(['failed', 'pages_say_otherwise', 'ok']);
  expect(rows[0]!.note).toContain('Your card was declined');
});

test.each([
  ['The lamp is green', true],
  ['The lamp is listed', false],
])('"%s" is judged by its picture too: %s', async (check, isPictured) => {
  const questions: ModelCallOptions['prompt'][] = [];
  const question = ({ prompt }: ModelCallOptions) => {
    questions.push(prompt);
    return callTool('return_answer', { doubts: [] });
  };
  await insist({ steps: [verify({ check })], deps: SUPERVISED, question }, [row(1, grade(1, 'It is'))]);
  expect(JSON.stringify(questions[0]).includes('Shown by picture 1')).toBe(isPictured);
  expect(JSON.stringify(questions[0])).toContain('Brass lamp');
});

test('a judge hears what was done before and what the server has refused, and the agent is asked to load the page anew', async () => {
  const questions: string[] = [];
  const question = ({ prompt }: ModelCallOptions) => {
    questions.push(JSON.stringify(prompt));
    const doubt = { check: 1, fact: '', reason: 'It was not saved', verdict: 'contradicted' };
    return callTool('return_answer', {
      doubts: questions.at(-1)!.includes('with status 422') ? [doubt] : [],
    });
  };
  const steps: PlanStep[] = [{ type: 'action', text: 'Save it' }, verify({ check: 'The cart is saved' })];
  const runner = newRunner({ steps, pages: cart('€435.00'), deps: SUPERVISED, question });
  const run = runner.beginRun();
  const act = async (name: string, step: number, events?: object) => {
    beginStep(run, run.steps[step - 1]!);
    const call = { name, args: { label: 'Save' } };
    const response = {
      status: 'ok',
      url: 'https://shop.test/',
      pageSnapshot: runner.app.page.outline,
      events,
    };
    for (const record of [recordLook, recordClick, recordServerErrors]) {
      record(run, call, runner.context(), { response, groundingSnapshotKind: 'full' });
    }
  };
  const recentWrites = [{ method: 'PUT', url: 'https://shop.test/cart', status: 422, durationMs: 9 }];
  await act('click_at', 1, { recentWrites });
  await act('snapshot', 2);
  const report = { status: 'passed', summary: '', stepResults: [row(1), row(2, grade(1, 'It is there'))] };
  const { response } = await runner.call('run_complete', report);
  expect(response.instruction).toContain('load the page anew');
  expect(questions[0]).toContain('action before it: Save it');
  await act('navigate', 2);
  await act('snapshot', 2);
  expect((await runner.call('run_complete', report)).response.status).toBe('ok');
  expect(run.record.status).toBe('passed');
});
