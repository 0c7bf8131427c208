/*
 * Sets stub judges on the passes an agent reports and checks which of them survive. One judge
 * compares what was seen with values learned in earlier runs, one reads pictures without knowing
 * what is expected, one grades checks that were left out, and one turns a check into a formula
 * over the page. Mostly `insist` hands in the report and gives back the resulting rows. A judge
 * who fails, stays silent or answers too little leaves a pass as it is, and a judge under a flag
 * acts only while its variable is set.
 */
import type {
  CriterionGrounding,
  PlanStep,
  StepStatus,
  TestPlanRecord,
  TestPlanV2Run,
} from '@zorvanta/shared-types';
import { afterEach, expect, test, vi } from 'vitest';
import type {
  BlindReader,
  DriftItem,
  DriftJudge,
  DriftVerdict,
  GradingJudges,
  PredicateForm,
} from '../../../contracts/grading.ts';
import { keepingTime } from '../../../llm/asides.ts';
import type { PlanRun } from '../../planRun.ts';
import {
  callTool,
  HONEST_RUN,
  LAMP_STEPS,
  newPlan,
  newRunner,
  type RunnerOptions,
} from '../../runner.fixture.ts';
import { answerReview, grade, insist, LAMP, row, TOTAL, verify, withoutWaiting } from '../reports.fixture.ts';

// The flags are set through the environment of the process, so without this a flag from one test
// would still be on in the next.
afterEach(() => vi.unstubAllEnvs());

/**
 * By default a value that counts: confirmed, and learned on the host the tests use. Rows override
 * one field to take that force away, such as `envKey` or `status`.
 */
const learned = (value: string, more: Partial<CriterionGrounding> = {}): CriterionGrounding => ({
  value,
  evidence: '',
  envKey: 'shop.test',
  status: 'confirmed',
  observedAt: '2026-01-01T00:00:00.000Z',
  runId: 'earlier',
  greens: 3,
  ...more,
});
const PRODUCT = (grounding: CriterionGrounding) => verify({ ...LAMP, grounding });

/**
 * Gives one verdict for each item in the order of the items, so the number of answers fits the
 * number of questions.
 */
const says = (relation: DriftVerdict['relation']) => async (items: readonly DriftItem[]) =>
  items.map(() => ({ relation, reason: 'So it is.' }));
/**
 * "no answer" carries the relation "critical" all the same, so a pass that survives it shows that
 * `isUnanswered` outweighs the relation. "too few answers" returns an empty list for whatever was
 * asked.
 */
const JUDGES = {
  none: undefined,
  cosmetic: says('cosmetic'),
  critical: says('critical'),
  'no answer': async items => items.map(() => ({ relation: 'critical', reason: '', isUnanswered: true })),
  'too few answers': async () => [],
  failing: async () => {
    throw new Error('overloaded');
  },
} satisfies Record<string, DriftJudge | undefined>;

const page = (status: string) => ({
  '/': { outline: `- heading "Your order"\n- listitem: "Brass lamp"\n- paragraph: "${status}"` },
});

// The columns are the difference, the judge, the step, the status line of the page, what the agent
// says, and the expected status. Only the second row loses its pass: "Fern" is confirmed for this
// host, the agent saw "Brass lamp", and the judge calls that critical. The later rows change one
// of these conditions each, and the pass stands.
test.each<[string, keyof typeof JUDGES, PlanStep, string, object, StepStatus]>([
  ['other words for it', 'critical', PRODUCT(learned('Brass lamp')), 'Open', { observed: 'Open' }, 'passed'],
  ['another value', 'critical', PRODUCT(learned('Fern')), 'Open', { observed: 'Brass lamp' }, 'warning'],
  [
    'the same in another form',
    'cosmetic',
    PRODUCT(learned('Lamp, brass')),
    'Open',
    { observed: 'Brass lamp' },
    'passed',
  ],
  ['another value', 'none', PRODUCT(learned('Fern')), 'Open', { observed: 'Brass lamp' }, 'passed'],
  ['another value', 'no answer', PRODUCT(learned('Fern')), 'Open', { observed: 'Brass lamp' }, 'passed'],
  [
    'another value',
    'too few answers',
    PRODUCT(learned('Fern')),
    'Open',
    { observed: 'Brass lamp' },
    'passed',
  ],
  ['another value', 'failing', PRODUCT(learned('Fern')), 'Open', { observed: 'Brass lamp' }, 'passed'],
  ['a sentence', 'critical', PRODUCT(learned('Fern')), 'Open', { note: 'It is as it should be.' }, 'passed'],
  [
    'another host',
    'critical',
    PRODUCT(learned('Fern', { envKey: 'other.test' })),
    'Open',
    { observed: 'Brass lamp' },
    'passed',
  ],
  [
    'a first guess',
    'critical',
    PRODUCT(learned('Fern', { status: 'candidate' })),
    'Open',
    { observed: 'Brass lamp' },
    'passed',
  ],
])('who passes a check by %s, with a judge that says: %s', async (_, judge, step, status, said, expected) => {
  const deps = { driftJudge: JUDGES[judge] };
  const { statuses } = await insist({ steps: [step], pages: page(status), deps }, [
    row(1, grade(1, '', said)),
  ]);
  expect(statuses).toEqual([expected]);
});

test('a count that has grown since earlier runs fails nothing by itself, also where the check names the old one', async () => {
  // The check and the learned value both say 2, while the page and the agent say 3. Even a judge
  // who finds this critical brings a warning and no failure, and the note has to name both
  // numbers.
  const step = verify({ check: 'There are 2 comments now', grounding: learned('2') });
  const deps = { driftJudge: says('critical') };
  const { rows } = await insist({ steps: [step], pages: page('Comments (3)'), deps }, [
    row(1, grade(1, 'One more than before', { observed: '3' })),
  ]);
  expect(rows[0]).toMatchObject({
    status: 'warning',
    note: expect.stringContaining('"2", and this one "3"'),
  });
});

test('all differences are put to the judge at once, and a report that comes again asks nothing twice', async () => {
  const driftJudge = vi.fn(says('cosmetic'));
  const steps = [PRODUCT(learned('Lamp, brass')), PRODUCT(learned('Lamp of brass')), verify(LAMP)];
  // There are three steps but only two rows, so the report is first turned down as incomplete and
  // accepted when it comes again. The single call to the judge thus covers two differing steps and
  // two reports.
  const rows = [1, 2].map(index => row(index, grade(1, '', { observed: 'Brass lamp' })));
  const options = { steps, pages: page('Open'), deps: { driftJudge } };
  const { answers, run } = await insist(options, rows, { status: 'failed' });
  expect(answers).toEqual(['incomplete_step_results', 'ok']);
  expect(driftJudge).toHaveBeenCalledOnce();
  const [first] = run.stepResults![0]!.criteriaResults!;
  expect(first).toMatchObject({
    healed: true,
    healProposal: { fromValue: 'Lamp, brass', toValue: 'Brass lamp', envKey: 'shop.test' },
  });
  // A check that proposes a new value in place of the old one does not also report that value as
  // an observation.
  expect(first!.groundingObservation).toBeUndefined();
});

// The limits are seconds, set a little above the two waits in `askOnce`: 15 for a usual judge,
// under 20, and 15 * 60 = 900 where the model keeps the time itself, under 1000.
test.each([
  ['for long', 20, () => {}],
  ['for ever, also with a model that keeps the time itself', 1000, keepingTime],
])('a judge who never answers holds nobody up %s', async (_, limit, prepare) => {
  const driftJudge = () => new Promise<never>(() => {});
  const steps = [PRODUCT(learned('Fern'))];
  const report = [row(1, grade(1, '', { observed: 'Brass lamp' }))];
  const { outcome, seconds } = await withoutWaiting(() =>
    insist({ steps, pages: page('Open'), deps: { driftJudge } }, report, {
      during: ({ runtime }) => void prepare(runtime.model),
    }),
  );
  expect(outcome.statuses).toEqual(['passed']);
  expect(seconds).toBeLessThan(limit);
});

test('a stop ends the wait for a judge, and what is judged by half is no verdict', async () => {
  const config = { initialUrl: 'https://shop.test/' };
  const earlier = newRunner({ config });
  earlier.script(HONEST_RUN);
  // A first run without any learned value shows under which `envKey` this check is filed. The
  // value planted below needs that same key, since one from another host is not held against a
  // pass.
  const { groundingObservation: seen } = (await earlier.run()).stepResults![3]!.criteriaResults![1]!;
  const steps = structuredClone(LAMP_STEPS);
  steps[3]!.criteria![1]!.grounding = learned('Fern', { envKey: seen!.envKey });
  // The judge stops the run and then never settles, so nothing but the stop can end the wait.
  // `runner` is declared further down, which works because this function is first called during
  // the run.
  const driftJudge = vi.fn(() => {
    void runner.runtime.stop();
    return new Promise<never>(() => {});
  });
  const runner = newRunner({ steps, config, deps: { driftJudge } });
  runner.script(HONEST_RUN);
  expect(await runner.run()).toMatchObject({ status: 'cancelled' });
  expect(driftJudge).toHaveBeenCalledOnce();
});

/** What the screens make of the last runs: a value that three of them have seen is expected from then on. */
function learnFrom(plan: TestPlanRecord, runs: readonly TestPlanV2Run[]): void {
  // Steps, checks and results are matched by position alone, so the plan must keep its order
  // between runs.
  plan.steps.forEach(({ criteria = [] }, position) => {
    criteria.forEach((criterion, index) => {
      const seen = runs
        .slice(-3)
        .map(run => run.stepResults![position]?.criteriaResults?.[index]?.groundingObservation);
      // Three runs without an observation also give a set of one, namely `undefined`. That is why
      // the next line asks for `seen[0]` as well.
      const isSettled = seen.length === 3 && new Set(seen.map(each => each?.value)).size === 1;
      // What is learned first stays: `??=` leaves an existing value alone, even if later runs
      // agree on another one.
      if (seen[0] && isSettled) criterion.grounding ??= { ...seen[0], status: 'confirmed', greens: 3 };
    });
  });
}

const WORDINGS = [
  'The cart lists "Brass lamp"',
  'There is one "Brass lamp" in it',
  'The lamp is listed',
  'Seen',
];

test.each(['one runtime', 'new ones'])(
  'ten runs on %s end alike, whatever they have learned',
  async where => {
    // A judge who finds everything critical would spoil the verdicts as soon as he was asked, so
    // the runs can only end alike if the changed wording never reaches him.
    const driftJudge = vi.fn(says('critical'));
    const config = { initialUrl: 'https://shop.test/' };
    const plan = newPlan(structuredClone(LAMP_STEPS));
    let runner = newRunner({ plan, config, deps: { driftJudge } });
    const runs: TestPlanV2Run[] = [];
    for (let count = 0; count < 10; count += 1) {
      // With one runtime, whatever it keeps between runs stays in play. With new ones, only the
      // plan carries over what was learned.
      if (where !== 'one runtime') runner = newRunner({ plan, config, deps: { driftJudge } });
      // The fourth run is the first that expects something, and says it in other words.
      const note = WORDINGS[Math.max(0, count - 2) % WORDINGS.length];
      // Counts 0 to 2 all use the first wording, which gives the three equal observations that
      // settle a value. Count 3 takes the second, count 5 the fourth, and count 6 starts over, as
      // 4 % 4 is 0.
      const total = grade(1, 'It says €435.00');
      const stepResults = [row(1), row(2, total), row(3), row(4, total, grade(2, note))];
      const report = { status: 'passed', summary: '', reflection: '', stepResults };
      // The last call of the honest run gives way to a report with the wording of this round.
      runner.script([...HONEST_RUN.slice(0, -1), callTool('run_complete', report)]);
      runs.push(await runner.run());
      learnFrom(plan, runs);
    }
    const verdicts = runs.map(({ status, stepResults }) =>
      [status, ...stepResults!.map(step => step.status)].join(),
    );
    // One entry for the run and one for each of its four steps. A set with a single member means
    // that all ten runs agree.
    expect(new Set(verdicts)).toEqual(new Set(['passed,passed,passed,passed,passed']));
    expect(plan.steps[3]!.criteria![1]!.grounding?.value).toBe('Brass lamp');
    expect(driftJudge).not.toHaveBeenCalled();
  },
);

// ---- Judges who only act under a flag

const painted = (run: PlanRun) => {
  for (const { looks } of run.steps) looks[0]!.canvasDominant = true;
};
/**
 * The kind has to be "observed", since `readAgain` drops any other answer and leaves the pass
 * alone.
 */
const reader =
  (observed: string): BlindReader =>
  async () => ({ kind: 'observed', observed });

// The agent claims €435.00. A reader who sees €540.00 does not bear that out and the pass is
// refused, but with the flag at 0 he is not asked and the same reading changes nothing.
test.each([
  ['€435.00', '1', 'passed'],
  ['€540.00', '1', 'failed'],
  ['€540.00', '0', 'passed'],
])('a second reader sees %s on a painted page, the flag is %s', async (observed, flag, expected) => {
  vi.stubEnv('ZORVANTA_BLIND_DOUBLE_READ', flag);
  // The outline leaves the total out on purpose: where `showsPin` finds the value on the page, no
  // second reader is asked.
  const pages = { '/': { outline: '- heading "Your cart"\n- text: "Some more words to make it long"' } };
  const blindReader = reader(observed);
  const { statuses } = await insist(
    { steps: [verify(TOTAL)], pages, deps: { blindReader } },
    [row(1, grade(1, 'It says "€435.00"'))],
    { during: painted },
  );
  expect(statuses).toEqual([expected]);
});

test.each([TOTAL, { check: 'The cart is full' }])(
  'a judge who says nothing of what only a picture can show has not seen it: %o',
  async criterion => {
    // The judge does answer, but with an empty list. The outline holds only the heading, so the
    // agent's word is all there is, which makes a warning and not a failure.
    const blind = { question: () => callTool('return_answer', { answers: [], error: '' }) };
    const pages = { '/': { outline: '- heading "Your cart"' } };
    const report = [row(1, grade(1, 'It says "€435.00"'))];
    const steps = [verify(criterion)];
    const { statuses } = await insist({ steps, pages, ...blind }, report, { during: painted });
    expect(statuses).toEqual(['warning']);
  },
);

test('a second reader of a painted page sees how it was before', async () => {
  vi.stubEnv('ZORVANTA_BLIND_DOUBLE_READ', '1');
  const blindReader = vi.fn(reader('€435.00'));
  const pages = { '/': { outline: '- heading "Your cart"\n- text: "Some more words to make it long"' } };
  await insist(
    { steps: [verify(LAMP), verify(TOTAL)], pages, deps: { blindReader } },
    [row(1, grade(1, 'It lists "Brass lamp"')), row(2, grade(1, 'It says "€435.00"'))],
    {
      during: ({ looks }) => {
        // Each look gets a picture named after its place, so that the images handed to the reader
        // can be told apart below.
        for (const [place, seen] of looks.entries()) {
          Object.assign(seen, { canvasDominant: true, picture: `picture ${place}` });
        }
      },
    },
  );
  const asked = blindReader.mock.calls.map(([question]) => question);
  // For step 2 the last look is "picture 1", which is not the first of the run, so both are sent,
  // the earlier one in front. Other questions may be among the calls, hence the search for one
  // that fits.
  expect(asked).toContainEqual(
    expect.objectContaining({ images: ['picture 0', 'picture 1'], canvasDelta: true }),
  );
});

// Only the first row fills the gap. "The right one" passes but does not name the value, the third
// names it but does not pass, and in the last the flag is off, so the check stays without an
// observation.
test.each([
  ['1', '€435.00', true, '€435.00'],
  ['1', 'The right one', true, undefined],
  ['1', '€435.00', false, undefined],
  ['0', '€435.00', true, undefined],
])('a check that was left out, flag %s, is graded by "%s" (%s)', async (flag, observed, passed, expected) => {
  vi.stubEnv('ZORVANTA_NEVER_GRADED_RETRY', flag);
  const criterionRegrader = vi.fn(async () => ({ kind: 'graded' as const, passed, observed, note: '' }));
  const { rows } = await insist({ steps: [verify(LAMP, TOTAL)], deps: { criterionRegrader } }, [
    row(1, grade(1, 'It lists "Brass lamp"')),
  ]);
  expect(rows[0]!.criteriaResults![1]!.observed).toBe(expected);
  // The flag doubles as the expected count: with 1 the judge is asked exactly once, also where his
  // grade is then dropped.
  expect(criterionRegrader).toHaveBeenCalledTimes(Number(flag));
});

// ---- Formulas over the page

const text = (value: string) => ({ kind: 'literal-string', value }) as const;
const valueAt = (ref: string) => ({ kind: 'value-at', ref, when: 'after' }) as const;
/**
 * Asks for €540.00 where the outline below says €435.00, so the formula is false on this page.
 */
const TOTAL_IS: PredicateForm = {
  op: 'comparison',
  cmp: '==',
  left: valueAt('total'),
  right: text('€540.00'),
  tolerance: 'typed',
  matchType: 'number',
};
/**
 * Also false on this page, which has two list items and not three. Unlike the total, a bare count
 * points to no place, so it may add a remark but not take the pass away.
 */
const THREE: PredicateForm = {
  op: 'comparison',
  cmp: '==',
  left: { kind: 'count-of', kindTokens: ['listitem'], when: 'after' },
  right: { kind: 'literal-number', value: 3 },
};

test.each<[string, string, PredicateForm | Error, StepStatus, RegExp]>([
  ['a value that the page contradicts', 'The total is shown', TOTAL_IS, 'failed', /grounded contradiction/],
  [
    'a count, of which nobody knows the place',
    'Exactly 3 listitems are shown',
    THREE,
    'passed',
    /advisory only/,
  ],
  ['what cannot be put as a formula', 'The total is shown', new Error('overloaded'), 'passed', /^$/],
])('%s', async (_, check, form, expected, note) => {
  const predicateBasisCompiler = vi.fn<NonNullable<GradingJudges['predicateBasisCompiler']>>(async () => {
    if (form instanceof Error) throw form;
    return { predicate: form };
  });
  const outline =
    '- heading "Your cart"\n- list:\n  - listitem: Lamp\n  - listitem: Fern\n- paragraph: "Total €435.00 shown"';
  // The report comes back once for the second step.
  const objections = [{ check: 2, line: 'Fern', reason: 'It is a fern', verdict: 'contradicted' }];
  // `splice(0)` empties the list as it hands it over. The first review gets the objection and
  // sends the report back, while later ones find nothing to object to.
  const question: RunnerOptions['question'] = ({ prompt }) => answerReview(prompt, objections.splice(0));
  const { rows } = await insist(
    {
      steps: [verify({ check }), verify(LAMP)],
      pages: { '/': { outline } },
      deps: { predicateBasisCompiler },
      question,
    },
    [row(1, grade(1, 'It is')), row(2, grade(1, 'Listed'))],
  );
  expect(rows[0]!.status).toBe(expected);
  // A missing note is read as an empty one, and the last row demands exactly that: a check that
  // could not be compiled leaves no trace in the row.
  expect(rows[0]!.note ?? '').toMatch(note);
  // An answer is kept when the report comes again, a failure is not.
  const calls = predicateBasisCompiler.mock.calls.filter(([assertion]) => assertion === check);
  // Calls for the second step's check are filtered out, as they would blur the count. With two
  // reports, a compiler that throws is asked 2 times, and one that answers only once.
  expect(calls).toHaveLength(form instanceof Error ? 2 : 1);
});
