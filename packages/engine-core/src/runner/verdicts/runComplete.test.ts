/*
 * Sends final reports through `run_complete` and compares two things: what the model is answered
 * on the way, and how the run and its steps end. `insist` prepares a run whose checks have been
 * looked at, lets `during` change its records, and then sends one unchanged report until the run
 * is no longer running, nine times at the utmost. The list of answers therefore shows the
 * objections in their order, and its last entry shows how a finished run was taken. Tests in which
 * the page or the report has to change between two calls build their runner by hand. The judge is
 * replaced through `question`: it compares the pages, contradicts a numbered check, or gives no
 * usable answer.
 */
import type { PlanStep, StepStatus } from '@zorvanta/shared-types';
import { afterEach, expect, test, vi } from 'vitest';
import { observed } from '../../actions/observed.fixture.ts';
import type { ToolCall, ToolCallContext } from '../../contracts/loop.ts';
import type { ISupervisorService } from '../../contracts/services.ts';
import { textOf } from '../../runtime/runtime.fixture.ts';
import { recordLook } from '../evidence/observations.ts';
import type { PlanRun } from '../planRun.ts';
import { callTool, newRunner, type RunnerOptions, say } from '../runner.fixture.ts';
import { beginStep } from '../runRecord.ts';
import { recordClick } from '../steps/clicks.ts';
import {
  answerReview,
  cart,
  grade,
  insist,
  judging,
  LAMP,
  look,
  lookedAt,
  type Row,
  row,
  TOTAL,
  verify,
} from './reports.fixture.ts';

// `vi.stubEnv` lasts beyond the test that called it. Without this, the switches set in the test on
// values of later pages would also govern the tests after it.
afterEach(() => void vi.unstubAllEnvs());

/**
 * One page with a value for each row of the table below: a list to count, fields with a country, a
 * day and a time, a disabled button, a placeholder and a link's target.
 */
const SHOP = {
  '/': {
    outline: `- heading "Your cart"
- list:
  - listitem: Brass lamp
  - listitem: Fern in a pot
  - listitem: Notebook
- textbox "Country": Germany
- textbox "Day": 2027-01-15
- textbox "Time": 14:30
- paragraph: Total €435.00
- textbox "Voucher":
  - /placeholder: Enter a code
- button "Pay" [disabled]
- link "Help":
  - /url: /help`,
  },
};

// The expected value is often not on the page in these letters: "Deutschland" has to meet
// "Germany", "15.01.2027" the field's 2027-01-15, "2:30 PM" its 14:30, and "3" the number of list
// items. The address is not in the outline at all and comes from where the browser is.
test.each([
  ['The total is right', '€435.00'],
  ['The total is right', '435,00 €'],
  ['There are three products', '3'],
  ['Die Lampe kommt aus dem richtigen Land', 'Deutschland'],
  ['Sie kommt am richtigen Tag', '15.01.2027'],
  ['It comes in the afternoon', '2:30 PM'],
  ['The button is off', 'disabled'],
  ['The voucher field says what to do', 'Enter a code'],
  ['The address is right', 'https://shop.test/'],
  ['"Help" links to the right place', '/help'],
  ['The plant is listed', 'Fern in a pot'],
])('a value is found in whatever notation: %s (%s)', async (check, expectedValue) => {
  // The note speaks of a tax and not of the expected value, so the agent's words cannot carry the
  // pass. The value has to be found in what was seen.
  const { run, answers } = await insist({ steps: [verify({ check, expectedValue })], pages: SHOP }, [
    row(1, grade(1, 'Incl. 19 % tax')),
  ]);
  // A single `ok` means that the first report was taken. Had the value been missed, an objection
  // would stand in front of it.
  expect(answers).toEqual(['ok']);
  expect(run).toMatchObject({ status: 'passed', terminationReason: 'completed', summary: 'All is well.' });
});

// The row says `passed` and its only grade says the opposite. The step's status is computed from
// the grades, and one failed step fails the run, although the report calls the run passed as well.
test('who passes a step whose check it has failed fails the step', async () => {
  const gone = row(1, grade(1, 'Gone', { passed: false }));
  const { run, rows } = await insist({ steps: [verify(LAMP)] }, [gone]);
  expect([run.status, rows[0]!.status]).toEqual(['failed', 'failed']);
  expect(run.summary).toMatch(/^Failed: .* Model summary: All is well\.$/);
});

/**
 * A judge that talks instead of calling `return_answer`, so that no verdict comes from it. Tests
 * use it to see what the rules do by themselves.
 */
const SILENT = { question: () => say('I cannot answer now.') };
const UNGRADED = 'ungraded_verify_criteria';
/**
 * `check` is the number by which the answer is matched to a question. An answer given here takes
 * the place of what the comparison of the pages would have said of that number.
 */
const CONTRADICTED = { check: 1, line: 'listitem: "Brass lamp"', verdict: 'contradicted' };

// Each reason to send a report back counts once a run. The third row has two faults, a grade for a
// check 3 that the plan lacks and silence about check 1, so it is sent back twice before the same
// report is taken.
test.each<[string, PlanStep, object[], string[]]>([
  ['one of two', verify({ check: 'A lamp is listed' }, LAMP), [grade(2, 'There')], [UNGRADED]],
  ['all', verify(LAMP), [], [UNGRADED]],
  [
    'all but those that it made up',
    verify(LAMP),
    [grade(3, 'Fine')],
    ['unauthored_criterion_grades', UNGRADED],
  ],
])(
  'who passes a step and keeps silent about its checks leaves them to the judge: %s',
  async (_, step, grades, sentBack) => {
    // The same report meets three judges. One who finds the lamp lets the step pass, one who
    // contradicts fails the run, and one who does not answer leaves it blocked: a check that
    // nobody has graded may not pass by silence.
    const steps = [step];
    const sound = await insist({ steps }, [row(1, ...grades)]);
    expect([...sound.answers, ...sound.statuses]).toEqual([...sentBack, 'ok', 'passed']);
    const broken = await insist({ steps, ...judging([CONTRADICTED]) }, [row(1, ...grades)]);
    expect(broken.run.status).toBe('failed');
    const unjudged = await insist({ steps, ...SILENT }, [row(1, ...grades)]);
    expect(unjudged.run.status).toBe('blocked');
  },
);

// The page says €540.00 and the browser is not at /pay. The first report is sent back. The second
// one is the same, but its reason is used up, so the step is capped at `warning` instead of being
// asked about for ever.
test.each([
  ['a value that no page showed', '€435.00'],
  ['an address where the browser is not', '/pay'],
])('who passes %s has to look again, and gets a warning when no judge finds it either', async (_, value) => {
  const step = verify({ check: 'It is right', expectedValue: value });
  const report = [row(1, grade(1, `Observed value "${value}"`))];
  const { statuses, answers } = await insist({ steps: [step], pages: cart('€540.00') }, report);
  expect([...answers, ...statuses]).toEqual(['pages_say_otherwise', 'ok', 'warning']);
});

// These checks have no `expectedValue`, so there are only quoted words, an address, or a note that
// denies or merely assumes. With a silent judge the doubt ends as a `warning` for the step, and
// the run still passes, since only a failed step fails it.
test.each([
  ['The heading says "Checkout"', 'It does', 'no page of this step shows "Checkout"'],
  ['The page is https://pay.test/cart', 'It is', 'no page of this step shows "https://pay.test/cart"'],
  ['The lamp is listed', 'The lamp is not listed', 'own note is "The lamp is not listed"'],
  ['The lamp is listed', 'I assume that it is there', 'own note is "I assume that it is there"'],
])('words fail nothing, they raise a doubt that a warning tells: %s, "%s"', async (check, note, doubt) => {
  const { run, rows } = await insist({ steps: [verify({ check })], ...SILENT }, [row(1, grade(1, note))]);
  expect([run.status, rows[0]!.status]).toEqual(['passed', 'warning']);
  expect(rows[0]!.note).toContain(doubt);
});

// The counterpart to the doubts above. A quoted text that is missing must not count against a
// check that wants it gone, and curly quotation marks in the note must match plain ones in the
// plan. The pattern admits no parentheses between a colon and the end of the step's note.
test.each([
  ['"Pay" is no longer shown', 'It is gone'],
  ['No error such as "Payment failed" is shown', 'The page is fine'],
  ['"Brass lamp" is listed', 'The list has “Brass lamp”'],
])('a check that holds is in no doubt: %s', async (check, note) => {
  const { rows } = await insist({ steps: [verify({ check })], ...SILENT }, [row(1, grade(1, note))]);
  expect(rows[0]!.note).toMatch(/: [^()]*\.$/);
});

/**
 * The last answer to a report that ends the run without a verdict. Where a test also looks at the
 * run's status, it is `blocked`.
 */
const OPEN = 'awaiting_user_guidance';

// Leaving a check out and calling it skipped come to the same. The model is asked once, and when
// it repeats itself the run ends open, because step 1 alone cannot speak for step 2.
test.each<[string, Row[]]>([
  ['is left out', [row(1, grade(1, 'Listed'))]],
  ['is called skipped', [row(1, grade(1, 'Listed')), { stepIndex: 2, status: 'skipped' }]],
])('a run whose check %s neither passes nor fails', async (_, stepResults) => {
  const { run, answers } = await insist({ steps: [verify(LAMP), verify(LAMP)] }, stepResults);
  expect(answers).toEqual(['incomplete_step_results', OPEN]);
  expect(run.status).toBe('blocked');
  expect(run.summary).toMatch(/No verdict was returned for step\(s\) 2 .* run the plan again\./);
});

// The report names step 1 alone. Step 2 was looked at and then left out, steps 3 and 4 were never
// begun, and the summary may count only the latter two as never executed.
test('steps that the run never came to are told apart from those that the report left out', async () => {
  const steps: PlanStep[] = [
    verify(LAMP),
    verify(LAMP),
    { type: 'action', text: 'Click "Pay"' },
    verify(LAMP),
  ];
  // `lookedAt` has begun every step, so the marks of that have to be taken off steps 3 and 4 again
  // to make them look as if the run had ended before them.
  const during = (run: PlanRun) => {
    for (const step of run.steps.slice(2)) Object.assign(step, { startedAt: undefined, actions: 0 });
  };
  const lost = { ...row(1, grade(1, 'Gone', { passed: false })), status: 'failed' as const };
  const { run, statuses } = await insist({ steps }, [lost], { during });
  expect([run.status, ...statuses]).toEqual(['failed', 'failed', 'warning', 'skipped', 'warning']);
  expect(run.summary).toContain('2 of 4 plan steps were never executed and carry no verdict (step 3, 4)');
});

// The quotes are nested: the whole list is a string, and so is the list of grades within it, with
// `'true'` and `'1'` inside. The cast is needed because `insist` takes rows and not text.
test('a report whose lists, numbers and truth values stand in quotes is read all the same', async () => {
  const grades = JSON.stringify([grade(1, 'It says "€435.00"', { passed: 'true', criterionIndex: '1' })]);
  const entries = JSON.stringify([{ stepIndex: '1', status: 'passed', criteriaResults: grades }]);
  const { run, answers } = await insist({ steps: [verify(TOTAL)] }, entries as never);
  expect([run.status, ...answers]).toEqual(['passed', 'ok']);
});

// The entries are handed over with the failed one first. If simply the last entry won, the step
// would pass. Both grades must also survive, since each entry has graded another check of the
// step.
test('the worse one of two entries for a step counts', async () => {
  const steps = [verify(LAMP, { check: 'A total is shown' })];
  const entries = [
    row(1, grade(1, 'Listed')),
    { ...row(1, grade(2, 'Gone', { passed: false })), status: 'failed' as const },
  ];
  const { rows } = await insist({ steps }, entries.toReversed());
  expect(rows).toMatchObject([{ stepIndex: 1, status: 'failed', criteriaResults: [{}, {}] }]);
});

// The number 1 leads to "Green banner", while the words fit the second check. Taking the number at
// its word would put the failure on a check that is not strict, so the model has to say which one
// it means.
test('a grade whose number leads to another check than its words is asked about', async () => {
  const steps = [
    verify({ check: 'Green banner', strict: false }, { check: 'Order total includes shipping costs' }),
  ];
  // Counted from 0, the failure would only have been a warning.
  const grades = [
    grade(0),
    grade(1, 'No shipping', { check: 'Shipping costs in order total', passed: false }),
  ];
  const { answers } = await insist({ steps }, [row(1, ...grades)]);
  expect(answers[0]).toBe('unauthored_criterion_grades');
});

// Entry 0 belongs to no step, and the words under entry 1 fit the check of step 2. The same report
// runs through both objections and then ends the run open. It is never silently shifted by one.
test('entries that are counted from 0 are asked about', async () => {
  const steps = [
    verify({ check: 'Order total includes shipping' }),
    verify({ check: 'Lamp price has dropped' }),
  ];
  const late = row(1, grade(1, 'It has', { check: 'Lamp price dropped' }));
  const { answers } = await insist({ steps }, [{ ...row(0), status: 'passed' }, late]);
  expect(answers).toEqual(['unauthored_criterion_grades', 'incomplete_step_results', OPEN]);
});

// The model's "lamp" serves to find the check. What is stored is the wording of the plan, so that
// results can be read beside it.
test('people read a check as the plan says it, whatever the model calls it', async () => {
  const { rows } = await insist({ steps: [verify(LAMP)] }, [
    row(1, grade(1, 'Gone', { check: 'lamp', passed: false })),
  ]);
  expect(rows[0]!.criteriaResults![0]!.check).toBe(LAMP.check);
});

// With `strict: false` a failed grade makes the step a `warning`, which is not enough to fail the
// run.
test('a check that only warns does not fail the run', async () => {
  const steps = [verify({ ...LAMP, strict: false })];
  const { run, statuses } = await insist({ steps }, [row(1, grade(1, 'Gone', { passed: false }))]);
  expect([run.status, ...statuses]).toEqual(['passed', 'warning']);
});

// The page changes between two reports, so the runner is built by hand. The last step that
// `lookedAt` began is step 2, and no step is begun before the second look. That look must count
// for step 1 all the same, or its total would still be missing.
test('a value that came late counts when the model has looked at the step again', async () => {
  const runner = newRunner({ steps: [verify(TOTAL), verify(LAMP)], pages: cart('is being worked out') });
  const run = await lookedAt(runner);
  const stepResults = [row(1, grade(1, 'Total "€435.00"')), row(2, grade(1, 'Listed'))];
  // Both calls send the very same rows. If the second one gets another answer, the new look has
  // brought it about and not a better report.
  const report = async () => {
    const { response } = await runner.call('run_complete', { status: 'passed', summary: '', stepResults });
    return response.status;
  };
  expect(await report()).toBe('pages_say_otherwise');
  runner.app.pages = cart('€435.00');
  await look(runner);
  expect(await report()).toBe('ok');
  expect(run.record.status).toBe('passed');
});

/**
 * What the browser tells beside the page: the body of an answer to a request, and the value that a
 * script returned. The cart lists a "Brass lamp", so "Brass lantern" can be found only here.
 */
const BODY = { httpResponse: { status: 200, body: '["Brass lantern"]' } };
const TITLE = { jsResult: { value: '"Brass lantern"' } };

// The last two rows return the same value. `document.title` reads it from the page, while the
// other script has the value written in its own code, so what it returns proves nothing and the
// step ends as a `warning`.
test.each<[string, string | undefined, ToolCall['args'], object, string]>([
  ['A file is downloaded', 'lantern.csv', {}, { downloadFilename: 'lantern.csv' }, 'passed'],
  ['"lantern.csv" is downloaded', undefined, {}, { downloadFilename: 'lantern.csv' }, 'passed'],
  ['The service has it', 'Brass lantern', {}, BODY, 'passed'],
  ['The service has it', undefined, {}, BODY, 'passed'],
  ['The title is right', 'Brass lantern', { code: 'document.title' }, TITLE, 'passed'],
  // The agent may write into a script whatever it wants to read.
  ['The title is right', 'Brass lantern', { code: '"Brass lantern"' }, TITLE, 'warning'],
])(
  'what no page can show, the browser has told: %s (%s), asked %j',
  async (check, pin, args, told, status) => {
    // The look is recorded after `lookedAt` has taken its snapshot, so it comes on top of the
    // page. Its context is empty and all that it adds is in the metadata.
    const during = (run: PlanRun) => {
      const result = { response: { status: 'ok' }, ...observed({ metadata: told }) };
      recordLook(run, { name: 'run_js', args }, {} as ToolCallContext, result);
    };
    const note = `It is "${pin ?? (check.includes('csv') ? 'lantern.csv' : 'Brass lantern')}"`;
    const steps = [verify({ check, expectedValue: pin })];
    const { statuses, answers } = await insist({ steps }, [row(1, grade(1, note))], { during });
    expect(statuses).toEqual([status]);
    expect(answers).toEqual(status === 'passed' ? ['ok'] : ['pages_say_otherwise', 'ok']);
  },
);

// Neither the plan nor the report names the second address. It stands in the recorded `tabUrls`,
// and the sentence in the judge's first question shows that it gets there from the record.
test('a judge hears that a link has opened a tab of its own', async () => {
  const questions: string[] = [];
  const question: RunnerOptions['question'] = ({ prompt }) => {
    questions.push(JSON.stringify(prompt));
    return answerReview(prompt);
  };
  const tabUrls = ['https://shop.test/', 'https://shop.test/terms'];
  const during = (run: PlanRun) => {
    const result = { response: { status: 'ok' }, ...observed({ metadata: { tabUrls } }) };
    recordLook(run, { name: 'click_at', args: {} }, {} as ToolCallContext, result);
    const click = { toolName: 'click_at', label: 'Terms', timestamp: Date.now() + 1, changes: [] };
    run.runtime.loopEvidence.actionsOfRun.push(click);
  };
  const steps = [verify({ check: 'It opens in a new tab' })];
  await insist({ steps, question }, [row(1, grade(1, 'It does'))], { during });
  expect(questions[0]).toContain('a second tab was open, at https://shop.test/terms');
});

// The mail says €540.00 and the cart €435.00. A mail may be searched for values too, but a check
// of the page must not be met by it, so the pass is capped and the note says that no page has
// shown the value.
test('a value that only a mail has shown is none of the page', async () => {
  const during = ({ runtime }: PlanRun) =>
    void runtime.emailState._fetchedEmailTexts.push('Hello Quinn, your lamp costs €540.00.');
  const steps = [verify({ check: 'The right price is named', expectedValue: '€540.00' })];
  const { rows } = await insist({ steps, ...SILENT }, [row(1, grade(1, 'It is €540.00'))], { during });
  expect(rows[0]).toMatchObject({
    status: 'warning',
    note: expect.stringContaining('no page of this step shows "€540.00"'),
  });
});

// The message arrives in the middle of `run_complete`, after the report was sent. Ending the run
// then would leave it unread. The judge writes again whenever it is asked, so the run stays open
// and only the limit in `insist` ends the loop.
test('a run does not end when the user writes while a judge thinks', async () => {
  let judged: PlanRun | undefined;
  // `judged` is set by `during`, which comes after the looks and before the first report. The
  // optional call covers the time before that.
  const question: RunnerOptions['question'] = ({ prompt }) => {
    judged?.userMessages.push([{ text: 'Mind the price' }]);
    return answerReview(prompt);
  };
  const during = (run: PlanRun) => {
    judged = run;
  };
  const report = [row(1, grade(1, 'Listed'))];
  const { run, answers } = await insist({ steps: [verify(LAMP)], question }, report, { during });
  expect([run.status, answers[0]]).toEqual(['running', 'user_has_written']);
});

// A step that wants a deed needs some recorded action, or the report is sent back once and the run
// then ends `blocked`. "Wait for the total" wants none. For "Remove the lamp" a click on "×" is
// enough: the rule does not demand that the label resemble the step's text.
test.each<[string, string, string | undefined, string[], string]>([
  ['has not been touched', 'Click "Pay"', undefined, ['step_not_done', OPEN], 'blocked'],
  [
    'quotes nothing, and has not been touched',
    'Put the lamp aside',
    undefined,
    ['step_not_done', OPEN],
    'blocked',
  ],
  ['wants nothing to be done', 'Wait for the total', undefined, ['ok'], 'passed'],
  // Whether it was the right thing, the judge of passes tells.
  ['was done', 'Remove the lamp', '×', ['ok'], 'passed'],
])('an action step that %s: %s, clicked: %s', async (_, text, control, answers, expected) => {
  // The click goes straight into the records, without the app. An undefined `control` records
  // nothing, which is what the rows of untouched steps need.
  const during = (run: PlanRun) => {
    const click = { name: 'click_at', args: { label: control } };
    if (control) recordClick(run, click, {} as ToolCallContext, { response: { status: 'ok' } });
  };
  const steps: PlanStep[] = [{ type: 'action', text }, verify(LAMP)];
  const { run, answers: told } = await insist({ steps }, [row(1), row(2, grade(1, 'Listed'))], { during });
  expect([run.status, ...told]).toEqual([expected, ...answers]);
});

// The step's text is Turkish for waiting ten seconds, so a rule that looked for English words
// would call it undone. The `wait` call itself has to count as the deed, and the judge is told
// that nothing more than waiting and looking was done.
test('who waits has done a step that wants it, in whatever language, and the judge hears of it', async () => {
  const questions: string[] = [];
  const question: RunnerOptions['question'] = ({ prompt }) => {
    questions.push(textOf(prompt));
    return answerReview(prompt);
  };
  // Here the whole loop runs from a script, with the markers of the steps sent as calls, because
  // `wait` has to be recorded under step 1 as in a real run. `insist` is not used, so the
  // supervisor service has to be handed over here.
  const runner = newRunner({
    steps: [{ type: 'action', text: '10 saniye bekle' }, verify(LAMP)],
    pages: cart('€435.00'),
    question,
    deps: { supervisorService: {} as ISupervisorService },
  });
  runner.script([
    callTool('signal_step', { stepIndex: 1 }),
    callTool('wait', { seconds: 10, intent: 'Wait' }),
    callTool('signal_step', { stepIndex: 2 }),
    callTool('snapshot', { intent: 'Look' }),
    callTool('run_complete', {
      status: 'passed',
      summary: '',
      reflection: '',
      stepResults: [row(1), row(2, grade(1, 'Listed'))],
    }),
  ]);
  expect(await runner.run()).toMatchObject({ status: 'passed' });
  expect(questions[0]).toContain('the tester has only looked or waited');
});

// The field still reads "All" after "High" was chosen, and the response carries `valueMismatch`.
// That speaks of the page's state and not of whether the step was carried out, so the report is
// not sent back.
test('a list that still shows its old choice while the page loads was used all the same', async () => {
  const steps: PlanStep[] = [{ type: 'action', text: 'Choose High in the priority filter' }, verify(LAMP)];
  const during = (run: PlanRun) => {
    const choice = { name: 'type_text_at', args: { label: 'Priority', text: 'High' } };
    const response = { status: 'ok', typedIntoField: 'Priority', valueMismatch: true, valueAfter: 'All' };
    recordClick(run, choice, {} as ToolCallContext, { response });
  };
  const { answers } = await insist({ steps }, [row(1), row(2, grade(1, 'Listed'))], { during });
  expect(answers).toEqual(['ok']);
});

// Step 2 is active when "Pay" is clicked, yet the click is credited to step 1. Steps 1 and 4 have
// the same text, but one click serves one of them: the summary names step 4 alone as not carried
// out.
test('a step may have been done under the marker of the next one', async () => {
  const during = (run: PlanRun) => {
    beginStep(run, run.steps[1]!);
    const click = { name: 'click_at', args: { label: 'Pay' } };
    recordClick(run, click, {} as ToolCallContext, { response: { status: 'ok' } });
  };
  const pay: PlanStep = { type: 'action', text: 'Click "Pay"' };
  const rows = [row(1), row(2, grade(1, 'Listed')), row(3, grade(1, 'Listed')), row(4)];
  const { run } = await insist({ steps: [pay, verify(LAMP), verify(LAMP), pay] }, rows, { during });
  expect(run.summary).toMatch(/No action of this run carried out step 4\. That speaks/);
});

// Calling the sign-in `passed` claims a deed that no record shows, so it is sent back and ends
// open. Calling it `skipped` claims nothing, and the run may pass on its check.
test.each([
  ['passed', ['step_not_done', OPEN], 'blocked'],
  ['skipped', ['ok'], 'passed'],
] as const)(
  'a sign-in that nobody carried out and the report calls %s',
  async (status, sentBack, expected) => {
    const steps: PlanStep[] = [{ type: 'setup', text: 'Sign in', authRole: 'login' }, verify(LAMP)];
    const { run, answers } = await insist({ steps }, [{ stepIndex: 1, status }, row(2, grade(1, 'Listed'))]);
    expect([answers, run.status]).toEqual([sentBack, expected]);
  },
);

// The same rows are judged twice. An objection to number 1 hits the skipped step and makes it a
// `warning`, while step 2 stays passed. Without the objection the step simply stays `skipped`.
test('an action step that the report calls skipped is no plain pass where the judge finds that it was needed', async () => {
  const steps: PlanStep[] = [{ type: 'action', text: 'Click "Pay"' }, verify(LAMP)];
  const rows: Row[] = [{ stepIndex: 1, status: 'skipped' }, row(2, grade(1, 'Listed'))];
  const objection = { check: 1, line: 'Brass lamp', reason: 'It is not paid', verdict: 'contradicted' };
  const needed = await insist({ steps, ...judging([objection]) }, rows);
  expect([needed.run.status, ...needed.statuses]).toEqual(['passed', 'warning', 'passed']);
  expect((await insist({ steps }, rows)).statuses).toEqual(['skipped', 'passed']);
});

// Order matters here: the total was seen before "Pay" was clicked. Once the missing click is made,
// the old look no longer proves step 2, and the next report is refused until somebody looks again.
// That look shows €0.00 instead of €435.00, so step 2 ends as a `warning`.
test('who does a step at last has to check again what depends on it', async () => {
  const page = cart('€435.00')['/']!;
  const runner = newRunner({
    steps: [{ type: 'action', text: 'Click "Pay"' }, verify(TOTAL)],
    pages: { '/': page },
  });
  const run = await lookedAt(runner);
  const stepResults = [row(1), row(2, grade(1, 'It says "€435.00"'))];
  const report = async () =>
    (await runner.call('run_complete', { status: 'passed', summary: '', stepResults })).response;
  expect((await report()).status).toBe('step_not_done');
  // Paying takes away what had to stay.
  runner.app.pages['/']!.clicks = {
    // The page is changed in place, and `cart` brings nothing but an outline. The page therefore
    // keeps its `clicks` while its total becomes €0.00.
    Pay: () => void Object.assign(runner.app.pages['/']!, cart('€0.00')['/']),
  };
  await runner.call('click_at', { label: 'Pay' });
  expect((await report()).error).toMatch(/^Step 2 is a VERIFY step/);
  await look(runner);
  while (!run.isDecided) await report();
  expect(run.record.stepResults!.map(({ status }) => status)).toEqual(['passed', 'warning']);
});

// Silence about a step must not be cheaper than a false `passed`. The answers are the same as for
// an untouched step that was reported as done.
test('it is not enough to leave a step that nobody did out of the report', async () => {
  const steps: PlanStep[] = [{ type: 'action', text: 'Click "Pay"' }, verify(LAMP)];
  const { run, answers } = await insist({ steps }, [row(2, grade(1, 'Listed'))]);
  expect([run.status, ...answers]).toEqual(['blocked', 'step_not_done', OPEN]);
});

// Calling step 3 a `warning` instead of `passed` does not help: without a look there is no finding
// at all, so the run ends `blocked` and not as passed with a warning.
test('a run does not pass with a warning for a step that nobody looked at', async () => {
  // `lookedAt` has looked at each check, so the mark has to be taken back for step 3.
  const during = ({ steps }: PlanRun) => {
    steps[2]!.isObserved = false;
  };
  const steps: PlanStep[] = [verify(LAMP), { type: 'action', text: 'Click "Pay"' }, verify(LAMP)];
  const rows: Row[] = [
    row(1, grade(1, 'Listed')),
    { stepIndex: 2, status: 'skipped' },
    { ...row(3, grade(1, 'Listed')), status: 'warning' },
  ];
  const { run } = await insist({ steps }, rows, { during });
  expect(run.status).toBe('blocked');
  expect(run.summary).toContain('Nobody looked at the app for step 3.');
});

// Step 1 has already decided the run, so the missing look at step 3 costs that step alone its
// pass. Step 4, which was looked at, keeps its own.
test('in a failed run, a step that nobody looked at is not confirmed', async () => {
  const during = ({ steps }: PlanRun) => {
    steps[2]!.isObserved = false;
  };
  const rows = [
    { ...row(1), status: 'failed' as const },
    { ...row(2), status: 'skipped' as const },
    ...[3, 4].map(index => row(index, grade(1, 'Listed'))),
  ];
  const pay: PlanStep = { type: 'action', text: 'Click "Pay"' };
  const steps = [verify(LAMP), pay, verify(LAMP), verify(LAMP)];
  const { statuses } = await insist({ steps }, rows, { status: 'failed', during });
  expect(statuses).toEqual(['failed', 'skipped', 'warning', 'passed']);
});

// The list of mail texts holds `undefined` where a string belongs, so the comparison cannot be
// carried through. The page says €435.00 and the plan €540.00. The outcome is capped at `warning`,
// for a comparison that did not take place confirms nothing.
test('a pass that could not be compared with what was seen is not confirmed', async () => {
  const during = ({ runtime }: PlanRun) => {
    Object.assign(runtime.emailState, { _fetchedEmailTexts: [undefined] });
  };
  const steps = [verify({ ...TOTAL, expectedValue: '€540.00' })];
  const { statuses } = await insist({ steps }, [row(1, grade(1, 'It is'))], { during });
  expect(statuses).toEqual(['warning']);
});

// `isConcluding` makes `maySendBack` answer no for whatever reason, so grade 7, which the plan
// does not have, brings no question and the first report is taken. Step 3 was the last one begun.
// It loses its pass, while step 2, finished before it, keeps its own.
test('in the concluding turn nothing is sent back, and the step at which the run was stopped is not confirmed', async () => {
  const during = (run: PlanRun) => {
    run.isConcluding = true;
  };
  const rows = [
    { ...row(1), status: 'failed' as const },
    row(2, grade(1, 'Listed')),
    row(3, grade(1), grade(7)),
  ];
  const steps = [verify(LAMP), verify(LAMP), verify(LAMP)];
  const { run, statuses, answers } = await insist({ steps }, rows, { status: 'failed', during });
  expect(answers).toEqual(['ok']);
  expect(statuses).toEqual(['failed', 'passed', 'warning']);
  expect(run.terminationReason).toBe('control_unresponsive');
});

// The grade for the total stands under step 1 with the numbers 9 and 9, which lead nowhere. Its
// words lead to the second check of the last step, which that step's own row leaves ungraded.
test('a value that was cited under an earlier step counts, unless something was done in between', async () => {
  const other = { check: 'The heading is there' };
  const cited = { ...grade(9, 'Total €435.00', { check: TOTAL.check }), stepIndex: 9 };
  const rows = (last: number) => [row(1, grade(1, 'There'), cited), row(last, grade(1, 'There'))];
  // Nothing lies between the two steps, so the page that was cited is still the one that the last
  // step judges.
  const near = await insist({ steps: [verify(other), verify(other, TOTAL)] }, rows(2));
  expect([near.run.status, ...near.statuses]).toEqual(['passed', 'passed', 'passed']);
  // With an action in between, the page may have changed since it was cited, and the last step
  // gets a `warning`. Step 2 is `skipped` because the rows leave it out.
  const steps: PlanStep[] = [verify(other), { type: 'action', text: 'Wait' }, verify(other, TOTAL)];
  const far = await insist({ steps }, rows(3));
  expect([far.run.status, ...far.statuses]).toEqual(['passed', 'passed', 'skipped', 'warning']);
});

// Both steps were looked at, and only the second page shows €435.00 when `total` is €0.00. Each
// call plays one such run and returns what was logged of the mismatch and how step 1 ended.
test('a value that only the page of a later step shows does not count for an earlier one', async () => {
  const lookAt = async (total: string) => {
    const events: unknown[] = [];
    const steps = [verify(TOTAL), verify(LAMP)];
    const { rows } = await insist({ steps }, [row(1, grade(1, 'It is €435.00')), row(2, grade(1))], {
      // The early page has to replace the first look in the run's list and in the step's own. If
      // one of them kept the former page, €435.00 would still be found for step 1.
      during: ({ runtime, steps: [first], looks }) => {
        // The second page, with the total, came after the first step.
        const early = { ...looks[0]!, outline: cart(total)['/']!.outline! };
        looks[0] = early;
        first!.looks.splice(0, first!.looks.length, early);
        vi.spyOn(runtime, 'log').mockImplementation((_level, _source, event, details) => {
          if (event === 'narration_fidelity:would_flag') events.push(details);
        });
      },
    });
    return { events, status: rows[0]!.status, note: rows[0]!.note };
  };
  // The value is traced to where it really stood: the log names step 2 as its source. With €435.00
  // on the early page too, nothing is logged and the step passes.
  const late = await lookAt('€0.00');
  expect(late.events).toMatchObject([{ stepIndex: 1, stepEpoch: 0, epochDriftRefs: ['step:2'] }]);
  expect(late.note).toContain('no page of this step shows "€435.00"');
  expect(await lookAt('€435.00')).toMatchObject({ events: [], status: 'passed' });
  // Where pages are not searched for values, only a switch takes such a pass back.
  vi.stubEnv('ZORVANTA_PIN_PAGE_GROUNDING', '0');
  // The stubs add up within this test. With page grounding at '0' alone the late value passes.
  // With the fidelity switch at '1' on top of it the pass is taken back, though not where the
  // early page has the value too.
  expect(await lookAt('€0.00')).toMatchObject({ status: 'passed' });
  vi.stubEnv('ZORVANTA_GROUNDING_EPOCH_FIDELITY', '1');
  expect(await lookAt('€0.00')).toMatchObject({ status: 'warning' });
  expect(await lookAt('€435.00')).toMatchObject({ status: 'passed' });
});

// `stepIndex` 2 is the place in the plan, and the skipped sign-in before it must not shift it. The
// cap therefore falls on step 2, while step 3 stays passed and step 1 `skipped`.
test('an issue caps the step on which it was filed, also beside a skipped sign-in', async () => {
  const during = (run: PlanRun) => {
    run.steps[0]!.isSkipped = true;
    run.reportedIssues.push({
      title: 'Wrong tax',
      severity: 'high',
      category: 'logical',
      stepIndex: 2,
    } as never);
  };
  const steps: PlanStep[] = [{ type: 'setup', text: 'Sign in' }, verify(LAMP), verify(LAMP)];
  const rows = [row(1), row(2, grade(1, 'Listed')), row(3, grade(1, 'Listed'))];
  const { run, statuses } = await insist({ steps }, rows, { during });
  expect([run.status, ...statuses]).toEqual(['passed', 'skipped', 'warning', 'passed']);
});

// The step with the issue ends `skipped` and cannot show a cap. The warning moves to step 2, or a
// serious issue would vanish from an otherwise plain pass.
test('an issue that was filed on a step that was then left out caps the run all the same', async () => {
  const during = (run: PlanRun) => {
    const issue = { title: 'No vouchers', severity: 'high', category: 'logical', stepIndex: 1 };
    run.reportedIssues.push(issue as never);
  };
  const steps: PlanStep[] = [{ type: 'action', text: 'Use a voucher if you have one' }, verify(LAMP)];
  const rows: Row[] = [{ stepIndex: 1, status: 'skipped' }, row(2, grade(1, 'Listed'))];
  const { statuses } = await insist({ steps }, rows, { during });
  expect(statuses).toEqual(['skipped', 'warning']);
});

// The judge finds that the check holds and reports an error beside it. Both have to get through:
// the run passes, but its step is capped and the summary quotes the error.
test('an error on the last page that no step wants is told', async () => {
  const question = () =>
    callTool('return_answer', {
      answers: [{ check: 1, line: 'Brass lamp', verdict: 'holds' }],
      error: 'Error 500',
    });
  const options = { steps: [verify(LAMP)], question };
  const rows = [row(1, grade(1, 'Listed'))];
  const { run, statuses } = await insist({ ...options, pages: cart('€435.00 Error 500') }, rows);
  expect([run.status, ...statuses]).toEqual(['passed', 'warning']);
  expect(run.summary).toContain('Terminal error surfaced: "Error 500".');
});

// The stop comes while `run_complete` waits for the judge. The call has to reject once the judge
// is back. If it went on to book the result, a stopped run would be recorded as passed.
test('a stop while somebody judges books no pass', async () => {
  const question = () => {
    void runner.runtime.stop();
    return say('');
  };
  const deps = { supervisorService: {} as ISupervisorService };
  const runner = newRunner({ steps: [verify(LAMP)], pages: cart('€435.00'), deps, question });
  const run = await lookedAt(runner);
  const args = { status: 'passed', summary: '', stepResults: [row(1, grade(1, 'Listed'))] };
  await expect(runner.call('run_complete', args)).rejects.toThrow();
  expect(run.record.status).toBe('running');
});

// The failed step has no note of its own, so its headline is made from the grade: `Failed: step 1.
// "The lamp is listed" was graded as failed. The list is empty`. Only then may "All is well."
// follow.
test('the summary of a failed run names every failed step before the model praises it', async () => {
  const lost = { ...row(1, grade(1, 'The list is empty', { passed: false })), status: 'failed' as const };
  const { run } = await insist({ steps: [verify(LAMP), verify(LAMP)] }, [lost, row(2, grade(1, 'Listed'))], {
    status: 'failed',
  });
  expect(run.summary).toMatch(/^Failed: step 1\..*The list is empty.* Model summary: All is well\.$/);
});

// Step 1 is reported in the same words both times, and only the outcome of step 2 differs. The
// value €435.00 is kept for later runs when the whole run has passed, even though step 1 itself
// passes in both.
test('a plan learns nothing from a run that has failed', async () => {
  const learnedWhen = async (passed: boolean) => {
    const status = passed ? 'passed' : 'failed';
    const pay = row(2, grade(1, 'There', { passed }));
    const rows = [row(1, grade(1, 'It says "€435.00"')), { ...pay, status } as const];
    const steps = [verify(TOTAL), verify({ check: 'It can be paid' })];
    const judged = await insist({ steps }, rows, { status });
    return judged.rows[0]!.criteriaResults![0]!.groundingObservation?.value;
  };
  expect([await learnedWhen(true), await learnedWhen(false)]).toEqual(['€435.00', undefined]);
});

// The model is asked once which step is broken. If it insists, the run stays failed, since it
// never ends better than the model said, and the summary says that the verdict is the agent's.
test('who fails a run without failing any of its steps is asked what is broken', async () => {
  const report = [row(1, grade(1, 'Listed'))];
  const { run, answers } = await insist({ steps: [verify(LAMP)] }, report, { status: 'failed' });
  expect([run.status, ...answers]).toEqual(['failed', 'failed_without_step', 'ok']);
  expect(run.summary).toMatch(/^The agent calls the run failed/);
});

// The click is recorded so that the step counts as done and cannot be the cause of the warning.
// What is left is that no step of the plan checks anything.
test('a run without any check is no plain pass', async () => {
  const during = (run: PlanRun) => {
    const click = { name: 'click_at', args: { label: 'Pay' } };
    recordClick(run, click, {} as ToolCallContext, { response: { status: 'ok' } });
  };
  const steps: PlanStep[] = [{ type: 'action', text: 'Click "Pay"' }];
  const { run, statuses } = await insist({ steps }, [row(1)], { during });
  expect([run.status, ...statuses]).toEqual(['passed', 'warning']);
  expect(run.summary).toMatch(/^Nothing was checked/);
});

// A script that writes the total makes the page worthless as proof, until a navigation or a link
// brings a new document. Reading the title leaves the page as it was. The PUT request gives a
// `warning` at once, with no question before it.
test.each<[string, [name: string, args: object][], string[], StepStatus]>([
  ['only read by a script', [['run_js', { code: 'document.title' }]], [], 'passed'],
  [
    'changed by a script',
    [['run_js', { code: 'total.textContent = "€435.00"' }]],
    ['changed_by_agent'],
    'warning',
  ],
  [
    'loaded anew after that',
    [
      ['run_js', { code: 'total.textContent = "€435.00"' }],
      ['navigate', { url: 'https://shop.test/' }],
      ['snapshot', {}],
    ],
    [],
    'passed',
  ],
  [
    'reached by a link after that',
    [
      ['run_js', { code: 'localStorage.clear()' }],
      ['click_at', { label: 'Cart' }],
      ['snapshot', {}],
    ],
    [],
    'passed',
  ],
  ['behind a request of the agent', [['http_request', { method: 'PUT', url: '/total' }]], [], 'warning'],
])('who passes what stands on a page that was %s', async (_, deeds, sentBack, expected) => {
  // Every deed is recorded with the same outline, which shows €435.00. The rows can therefore
  // differ only by what the agent did and by which document was seen after it.
  const during = (run: PlanRun) => {
    let documentId = 'first';
    for (const [name, args] of deeds) {
      // Only these two calls bring a new document. After a script the identity stays the same, so
      // the look still belongs to the page that the script has changed.
      if (name === 'navigate' || name === 'click_at') documentId = name;
      recordLook(run, { name, args } as ToolCall, {} as ToolCallContext, {
        response: { status: 'ok' },
        ...observed({ aiSnapshot: cart('€435.00')['/']!.outline, snapshotKind: 'full', documentId }),
      });
    }
  };
  const report = [row(1, grade(1, 'Observed value "€435.00"'))];
  const { run, statuses, answers } = await insist({ steps: [verify(TOTAL)] }, report, { during });
  expect([run.status, ...statuses]).toEqual(['passed', expected]);
  expect(answers).toEqual([...sentBack, 'ok']);
});

/**
 * The counterpart of a passing row: both the grade and the step say failed, so the rules have no
 * contradiction between them to settle.
 */
const FAILED = { ...row(1, grade(1, 'It is missing', { passed: false })), status: 'failed' as const };

// A failure is doubted when the page shows just what the check wants. For a check that something
// is not shown, the same €435.00 speaks for the failure, so nothing is asked. A repeated report
// ends the run as failed.
test.each<[string, PlanStep, string, string[]]>([
  ['shows the value', verify(TOTAL), '€435.00', ['failure_in_doubt']],
  ['shows another value', verify(TOTAL), '€540.00', []],
  ['should not show it', verify({ check: 'It is not shown', expectedValue: '€435.00' }), '€435.00', []],
])(
  'a failed check is questioned once where the page %s, and who insists is believed',
  async (_, step, total, sentBack) => {
    const { run, answers } = await insist({ steps: [step], pages: cart(total) }, [FAILED], {
      status: 'failed',
    });
    expect([run.status, ...answers]).toEqual(['failed', ...sentBack, 'ok']);
  },
);

const USED_UP = { check: 1, line: '', reason: 'The voucher was redeemed yesterday', verdict: 'used-up' };

// `filedAt` is the step of an issue. Filed on step 1 it tells of the used-up voucher and changes
// nothing. Filed on step 2, or with step 2 failed as well, there is a failure of another kind, and
// the run ends `failed`.
test.each<[told: string, status: string, rows: Row[], expected: string, filedAt?: number]>([
  ['passes', 'passed', [row(1, grade(1)), row(2, grade(1))], 'blocked'],
  ['fails', 'failed', [FAILED, row(2, grade(1))], 'blocked'],
  ['fails and files', 'failed', [FAILED, row(2, grade(1))], 'blocked', 1],
  ['fails, and files something else than', 'failed', [FAILED, row(2, grade(1))], 'failed', 2],
  ['fails together with something else', 'failed', [FAILED, { ...FAILED, stepIndex: 2 }], 'failed'],
])(
  'what an earlier run has used up neither passes nor fails: its tester %s it',
  async (_, status, rows, expected, stepIndex) => {
    // `hasRunBefore` gives the run a past in which the voucher can have been redeemed. Without
    // `filedAt` no issue is filed.
    const during = (run: PlanRun) => {
      run.hasRunBefore = true;
      const issue = { title: 'Nothing is taken off', severity: 'high', category: 'logical', stepIndex };
      if (stepIndex) run.reportedIssues.push(issue as PlanRun['reportedIssues'][number]);
    };
    const steps = [verify({ check: 'The voucher takes 10 % off' }), verify(LAMP)];
    const { run, answers } = await insist({ steps, ...judging([USED_UP]) }, rows, { status, during });
    expect(run.status).toBe(expected);
    expect(answers[0]).toBe('used_up');
    if (expected === 'blocked') expect(run.summary).toContain('The voucher was redeemed yesterday');
  },
);

// The page shows €435.00, which alone would bring `failure_in_doubt`. The issue names that value
// itself and says what is wrong beside it, so the agent has evidently seen it and is not asked.
test('a failed check is not questioned for a value that its own issue tells of', async () => {
  const during = (run: PlanRun) => {
    const description = 'The lamp costs €435.00, but the total says €0.00.';
    run.reportedIssues.push({ ...({} as PlanRun['reportedIssues'][number]), description, stepIndex: 1 });
  };
  const { answers } = await insist({ steps: [verify(TOTAL)] }, [FAILED], { status: 'failed', during });
  expect(answers).toEqual(['ok']);
});

// €540.00 on a whole page leaves a failure unquestioned, as shown above. With `goesOn` the
// screenshot covers only part of the page, and the missing €435.00 may stand below it, so the
// agent is asked once.
test('a failed check is questioned where a screen goes on further down', async () => {
  const pages = cart('€540.00');
  const page = observed({ aiSnapshot: pages['/']!.outline, snapshotKind: 'full', goesOn: true });
  const during = (run: PlanRun) =>
    recordLook(run, { name: 'screenshot', args: {} }, {} as ToolCallContext, {
      response: { status: 'ok' },
      ...page,
    });
  const { answers } = await insist({ steps: [verify(TOTAL)], pages }, [FAILED], { status: 'failed', during });
  expect(answers).toEqual(['failure_in_doubt', 'ok']);
});

// The app changes after the look and before the report, so the failure rests on an old page. The
// answer brings the new page along, and the model can judge again from what it shows now.
test.each([
  ['a whole page', cart('is being worked out')],
  ['little but that it loads', { '/': { outline: '- text: Loading…' } }],
])('a failed check is questioned where the page has changed since the look at %s', async (_, pages) => {
  const runner = newRunner({ steps: [verify(LAMP)], pages });
  await lookedAt(runner);
  runner.app.pages = cart('€435.00 with the lamp');
  const { response } = await runner.call('run_complete', {
    status: 'failed',
    summary: '',
    stepResults: [FAILED],
  });
  expect(response.instruction).toContain('the page has changed since you looked at it');
  expect(response.pageSnapshot).toContain('€435.00 with the lamp');
});
