/*
 * Plays whole runs against the fixtures to pin down what becomes of a passing grade when a text
 * was waited for in vain. Most tests plant the failed wait with waitedFor while the run is going
 * on, then hand in a report and compare the replies to it, the status of each step and the end of
 * the run. A reply other than ok means that the report was sent back, and the order of replies is
 * part of what is tested. Later tests also check which issues land in the store and how the
 * feature flags shift a verdict between failed and warning.
 */
import type { PlanStep, StepStatus } from '@zorvanta/shared-types';
import { afterEach, expect, test, vi } from 'vitest';
import type { ISupervisorService } from '../../../contracts/services.ts';
import { waitNotFoundError } from '../../../errors/waitToolCoaching.ts';
import type { ModelCallOptions } from '../../../llm/modelClient.ts';
import type { PlanRun } from '../../planRun.ts';
import { callTool, newRunner, say } from '../../runner.fixture.ts';
import { cart, grade, insist, LAMP, look, lookedAt, row, TOTAL, verify } from '../reports.fixture.ts';

// The flags are read from the environment, so a stub left behind would change the verdicts of
// later tests.
afterEach(() => vi.unstubAllEnvs());

/**
 * Makes a callback that marks every verify step as having waited 20 seconds in vain. The steps
 * share one openCheck object, so a test that wants to free one step replaces its openCheck and
 * does not alter the object.
 */
const waitedFor = (awaited: string) => (run: PlanRun) => {
  const openCheck = { awaited, error: waitNotFoundError(awaited, 20), at: Date.now() };
  for (const step of run.steps.filter(({ isVerify }) => isVerify)) step.openCheck = openCheck;
};
const ASKED = ['verification_conflict'];
/**
 * The quotation stands in the step's text and not in its check. So the check can pass while the
 * step still lacks a text that the plan demands word for word.
 */
const THANKS: PlanStep = {
  ...verify({ check: 'The order is placed' }),
  text: 'Check that "Thank you" is shown',
};
/**
 * Here the quoted text is meant to be absent, so a vain wait for it supports the check.
 */
const DIALOG = verify({ check: 'The dialog "Remove the lamp?" is gone' });

// Each row gives the awaited text, the step, what the grade says, the replies before the final ok,
// and the status. In the first, "Lamps: 1" is a guess, but the note quotes "Brass lamp", which the
// page shows, so the step passes unasked. With "It is there" nothing is cited: the report comes
// back once and ends as a warning. "lamp is listed" is close to the plan's own words, so it is
// asked about despite a good citation, and passes the second time.
test.each<[string, string, PlanStep, object, string[], StepStatus]>([
  ['a guess, and quotes the page', 'Lamps: 1', verify(LAMP), { note: 'It lists "Brass lamp"' }, [], 'passed'],
  ['a guess, and the pinned value is there', 'Sum: 435', verify(TOTAL), { note: '€435.00' }, [], 'passed'],
  ['another notation of the value', '435,00 EUR', verify(TOTAL), { note: '€435.00' }, [], 'passed'],
  ['a guess, and quotes nothing', 'Lamps: 1', verify(LAMP), { note: 'It is there' }, ASKED, 'warning'],
  ['a guess, and quotes a number', 'Lamps: 1', verify(LAMP), { observed: '435' }, ASKED, 'warning'],
  ["the plan's words", 'lamp is listed', verify(LAMP), { observed: 'Brass lamp' }, ASKED, 'passed'],
  ['what the plan quotes', 'Thank you', THANKS, { observed: 'Your cart' }, ASKED, 'failed'],
  ['more than the plan quotes', 'Thank you, Anna', THANKS, { observed: 'Your cart' }, ASKED, 'failed'],
  ['what only warns', 'Lamps: 1', verify({ ...LAMP, strict: false }), { note: 'There' }, ASKED, 'warning'],
  ['what is meant to be gone', 'Remove the lamp?', DIALOG, { note: 'It is gone' }, [], 'passed'],
  [
    'a figure of the plan',
    '540 EUR',
    verify({ check: 'The total is now 540 EUR' }),
    { note: 'It says "Total €435.00"' },
    ['value_not_on_page'],
    'failed',
  ],
  [
    'what is meant to be gone, and still there',
    'Brass lamp',
    verify({ check: 'The brass lamp has gone' }),
    { note: 'It has' },
    ASKED,
    'failed',
  ],
])('a pass by who has waited in vain for %s: %s', async (_, awaited, step, said, sentBack, expected) => {
  const { run, answers, rows } = await insist({ steps: [step] }, [row(1, grade(1, '', said))], {
    during: waitedFor(awaited),
  });
  expect(answers).toEqual([...sentBack, 'ok']);
  expect(rows[0]).toMatchObject({ status: expected });
  // A warning does not fail the run; only a failed step does.
  expect(run.status).toBe(expected === 'failed' ? 'failed' : 'passed');
});

test('in a run that has failed elsewhere, nobody is asked, and only a mere guess leaves the pass alone', async () => {
  // One row for each outcome: the first fails by its own grade, the second quotes something that
  // the page shows and keeps its pass, the third cites nothing and drops to a warning.
  const rows = [
    { ...row(1, grade(1, 'Gone', { passed: false })), status: 'failed' as const },
    row(2, grade(1, 'It lists "Brass lamp"')),
    row(3, grade(1, 'It is there')),
  ];
  const steps = [verify(LAMP), verify(LAMP), verify(LAMP)];
  const during = waitedFor('Lamps: 1');
  const { answers, statuses } = await insist({ steps }, rows, { status: 'failed', during });
  expect(answers).toEqual(['ok']);
  expect(statuses).toEqual(['failed', 'passed', 'warning']);
});

// The middle value is the judge's answer: an empty list means no doubts and keeps the pass, a
// contradiction fails the step, and undefined makes the judge reply in prose without calling the
// tool, which leaves a warning.
test.each([
  ['holds', [], 'passed'],
  ['does not hold', [{ check: 1, fact: '', reason: 'No lamp is there', verdict: 'contradicted' }], 'failed'],
  ['', undefined, 'warning'],
])(
  'who has waited for a guess and passes the check all the same, with a judge who says that it %s',
  async (_, doubts, expected) => {
    const questions: string[] = [];
    const question = ({ prompt }: ModelCallOptions) => {
      questions.push(JSON.stringify(prompt));
      return doubts ? callTool('return_answer', { doubts }) : say('I cannot tell.');
    };
    const deps = { supervisorService: {} as ISupervisorService };
    const { statuses, runner } = await insist(
      { steps: [verify(LAMP)], deps, question },
      [row(1, grade(1, 'There'))],
      {
        during: waitedFor('Lamps: 1'),
      },
    );
    expect(statuses).toEqual([expected]);
    expect(questions[0]).toContain('was waited for and never came');
    // Holds for the contradicted case, too: a failure that comes from the judge is not a conflict
    // over a missing text, so it files no issue.
    expect(runner.store.issues.size).toBe(0);
  },
);

test('a broken page does not prove that something was removed', async () => {
  // The lamp is put into an earlier look and the last page turned into an error page. Comparing
  // the two would suggest a removal, yet the error page would lack the lamp in any case.
  const during = (run: PlanRun) => {
    const [page] = run.steps[0]!.looks;
    page!.outline = '- heading "Something went wrong"\n- paragraph: "Please try again later."';
    run.looks.unshift({ ...page!, outline: '- listitem: "Brass lamp"' });
    waitedFor('Brass lamp')(run);
  };
  const steps = [verify({ check: 'The brass lamp has gone' })];
  const { statuses } = await insist({ steps }, [row(1, grade(1, 'It has gone'))], { during });
  expect(statuses).toEqual(['failed']);
});

test('what nobody can read or call missing is left open', async () => {
  const during = (run: PlanRun) => {
    waitedFor('Lamps: 1')(run);
    // Swaps up to nine looks for a single incremental one. The copy of the first look is made
    // before splice removes anything, so looks[0] is still there to be read.
    for (const { looks } of run.steps) looks.splice(0, 9, { ...looks[0]!, outlineKind: 'incremental' });
    // The second step takes another road to the same result: no failed wait, but a text that has
    // vanished.
    run.steps[1]!.openCheck = undefined;
    run.steps[1]!.vanished = { text: 'Saved' };
  };
  const rows = [row(1, grade(1, 'There')), row(2, grade(1, 'There'))];
  const { run, statuses } = await insist({ steps: [verify(LAMP), verify(LAMP)] }, rows, { during });
  expect([run.status, ...statuses]).toEqual(['passed', 'warning', 'warning']);
  expect(run.stepResults![1]!.note).toMatch(/^NOT GRADED: /);
});

test('a missing text that fails a run is filed as one issue, when nothing can mend it any more', async () => {
  // The second step is left out, so the report comes back once more after the dispute.
  const steps = [THANKS, THANKS];
  // Only the first step has a row, which explains the second reply, incomplete_step_results. The
  // issue must wait until after it, or one might be filed for each attempt.
  const { run, answers, runner } = await insist({ steps }, [row(1, grade(1, 'There'))], {
    during: waitedFor('Thank you'),
  });
  expect(answers).toEqual(['verification_conflict', 'incomplete_step_results', 'ok']);
  expect(run).toMatchObject({ status: 'failed', terminationReason: 'blocked_by_issue' });
  expect(run.summary).toContain('did not pass — the expected content never appeared on the page');
  // The expected array has one entry and so also fixes the number of issues. The singular title
  // without a count shows that only the first step is in it.
  const issues = [...runner.store.issues.values()];
  expect(issues).toMatchObject([
    { title: 'Verification not confirmed', severity: 'medium', relatedStepIndex: 1, detectedInRunId: run.id },
  ]);
  // The issue quotes the wait's finding but drops its advice to the agent, which would mean
  // nothing to a reader of the issue.
  expect(issues[0]!.description).toContain('Text "Thank you" not found within 20s.');
  expect(issues[0]!.description).not.toContain('wait again');
});

test('who looks again and finds the text passes, and no issue is filed', async () => {
  const runner = newRunner({ steps: [verify(LAMP), verify(LAMP)], pages: cart('is being worked out') });
  const run = await lookedAt(runner);
  waitedFor('Total €435.00')(run);
  // Leaves the first step as the only one in dispute, so that the next look has to settle just
  // that one.
  run.steps[1]!.openCheck = undefined;
  const stepResults = [row(1, grade(1, 'There')), row(2, grade(1, 'There'))];
  const report = async () =>
    (await runner.call('run_complete', { status: 'passed', summary: '', stepResults })).response.status;
  expect(await report()).toBe('verification_conflict');
  // Sending the report back also returns the run to the disputed step, so the new look counts for
  // it.
  expect(run.currentStep).toBe(run.steps[0]);
  runner.app.pages = cart('€435.00');
  await look(runner);
  expect(await report()).toBe('ok');
  expect(run.record.status).toBe('passed');
  expect(runner.store.issues.size).toBe(0);
});

test.each([
  ['1', 'passed'],
  ['0', 'failed'],
])('a text that came late: the Runner looks for itself when the flag is %s', async (flag, expected) => {
  vi.stubEnv('ZORVANTA_VERIFY_CONFLICT_RECONCILE_SNAPSHOT', flag);
  const step = { ...verify(LAMP), text: 'Check that "Total €435.00" is shown' };
  const runner = newRunner({ steps: [step], pages: cart('is being worked out') });
  const run = await lookedAt(runner);
  waitedFor('Total €435.00')(run);
  // The total appears only after the agent's last look, and the agent does not look again. Only a
  // look by the Runner itself can find it, which the flag allows or forbids.
  runner.app.pages = cart('€435.00');
  const args = { status: 'passed', summary: '', stepResults: [row(1, grade(1, 'There'))] };
  // Handed in twice, because the first report may come back over the conflict.
  await runner.call('run_complete', args);
  await runner.call('run_complete', args);
  expect(run.record.status).toBe(expected);
});

test('an issue that cannot be filed changes no verdict', async () => {
  // Fails just the write of the issue; the rest of the store goes on working.
  const atMoment = (name: string) => {
    if (name === 'issues.upsert') throw new Error('The disk is full');
  };
  const { run } = await insist({ steps: [THANKS], atMoment }, [row(1, grade(1, 'There'))], {
    during: waitedFor('Thank you'),
  });
  // The reason for the end is still the issue, though none was stored, because the report is
  // marked as blocked before the write is tried.
  expect(run).toMatchObject({ status: 'failed', terminationReason: 'blocked_by_issue' });
});

// Each row sets one switch and leaves the others at their defaults. The first shows the effect:
// "Lamps: 1" with a note that cites nothing is a warning in the table further up, and fails here
// once abstaining is off. The rows with "All is well" as the step's text have no criteria, which
// is what the action-shaped switch looks at. For "Thank you", degrading needs a note that quotes
// the page, such as "Your cart", while withholding gives a warning even for a bare "There".
test.each<[flag: string, value: string, awaited: string, step: PlanStep, note: string, StepStatus]>([
  ['VERIFY_AGENT_LITERAL_ABSTAIN', '0', 'Lamps: 1', verify(LAMP), 'There', 'failed'],
  [
    'VERIFY_AGENT_LITERAL_ABSTAIN_ACTION_SHAPED',
    '0',
    'Lamps: 1',
    { type: 'verify', text: 'All is well' },
    'So it is',
    'failed',
  ],
  [
    'VERIFY_AGENT_LITERAL_ABSTAIN_ACTION_SHAPED',
    '1',
    'Lamps: 1',
    { type: 'verify', text: 'All is well' },
    'So it is',
    'warning',
  ],
  [
    'VERIFY_LITERAL_PROVENANCE_STEP_SCOPED',
    '0',
    'Buy a lamp',
    verify({ check: 'All is well' }),
    'So it is',
    'failed',
  ],
  [
    'VERIFY_LITERAL_PROVENANCE_STEP_SCOPED',
    '1',
    'Buy a lamp',
    verify({ check: 'All is well' }),
    'So it is',
    'warning',
  ],
  ['VERIFY_PLAN_LITERAL_CRITERIA_DEGRADE', '1', 'Thank you', THANKS, 'It says "Your cart"', 'warning'],
  ['VERIFY_CONFLICT_WITHHOLD', '1', 'Thank you', THANKS, 'There', 'warning'],
])('with %s=%s, who waits in vain for "%s"', async (flag, value, awaited, step, note, expected) => {
  vi.stubEnv(`ZORVANTA_${flag}`, value);
  const { statuses } = await insist({ steps: [step] }, [row(1, grade(1, note))], {
    during: waitedFor(awaited),
  });
  expect(statuses).toEqual([expected]);
});
