import type { PlanStep, StepStatus } from '@zorvanta/shared-types';
import { afterEach, expect, test, vi } from 'vitest';
import type { BlindReader } from '../../contracts/grading.ts';
import type { ToolCall, ToolCallContext } from '../../contracts/loop.ts';
import { recordLook } from '../evidence/observations.ts';
import type { PlanRun } from '../planRun.ts';
import { newRunner } from '../runner.fixture.ts';
import { beginStep } from '../runRecord.ts';
import { recordClick } from '../steps/clicks.ts';
import {
  cart,
  grade,
  insist,
  LAMP,
  look,
  lookedAt,
  type Row,
  row,
  TOTAL,
  verify,
} from './reports.fixture.ts';

afterEach(() => void vi.unstubAllEnvs());

const SHOP = {
  '/': {
    outline: `- heading "Your cart"
- list:
  - listitem: Brass lamp
  - listitem: Fern in a pot
  - listitem: Notebook
- textbox "Country": Germany
- textbox "Day": 2027-01-15
- paragraph: Total €435.00
- textbox "Voucher":
  - /placeholder: Enter a code
- button "Pay" [disabled]
- link "Help":
  - /url: /help`,
  },
};

test.each<[string, string | undefined, object]>([
  ['The total is right', '€435.00', { note: 'The page says €435.00.' }],
  ['The total is right', '€435.00', { note: 'Observed value "435,00 €"' }],
  ['The total is right', '€435.00', { note: 'It is as expected.' }],
  ['There are three products', '3', { note: 'Observed value "3"' }],
  ['Die Lampe kommt aus dem richtigen Land', 'Deutschland', { observed: 'Germany' }],
  ['Sie kommt am richtigen Tag', '15.01.2027', { note: 'Observed value "2027-01-15"' }],
  ['The button is off', 'disabled', { note: 'It is "disabled"' }],
  ['The voucher field says what to do', 'Enter a code', { note: 'It shows "Enter a code"' }],
  ['The address is right', 'https://shop.test/', { note: 'It is "https://shop.test/"' }],
  ['"Help" links to the right place', '/help', { note: 'It leads to "/help"' }],
  ['The plant is listed', 'Fern in a pot', { note: 'There is one', observed: 'Fern' }],
  [
    'The lamp is listed',
    undefined,
    { note: 'The list has “Brass lamp” and "12" other things', observed: 'Yes' },
  ],
  [
    'No error such as "Payment failed" is shown',
    undefined,
    { note: 'There is no "Payment failed" message.' },
  ],
  ['The "Help" button is no longer shown', undefined, { note: 'There is only a link' }],
  ['The "Loading" message disappears', undefined, { note: 'It is gone' }],
  ['The layout is fine', undefined, { note: 'It looks "clean"' }],
  ['"Help" leads to the address /help', undefined, { note: 'It does' }],
  ['The URL does not contain /login', undefined, { note: 'It does not' }],
  ['The voucher field is free', undefined, { observed: '3 products, no voucher' }],
  ['The total has gone down by €50', undefined, { observed: '-€50' }],
  ['The lamp is listed', undefined, { note: 'listitem "Brass lamp [selected]"' }],
  ['"Pay" cannot be clicked', undefined, { note: 'The button is "disabled", as "Click "Buy"" left it' }],
])('who passes "%s" (%s) with %j is believed at once', async (check, expectedValue, said) => {
  const buy: PlanStep = { type: 'action', text: 'Click "Buy" if it is there' };
  const steps = [verify({ check, expectedValue }), buy];
  const report: Row[] = [row(1, grade(1, '', said)), { stepIndex: 2, status: 'skipped' }];
  const { run, answers, rows } = await insist({ steps, pages: SHOP }, report);
  expect(rows[0]).toMatchObject({ status: 'passed' });
  expect(answers).toEqual(['ok']);
  expect(run).toMatchObject({ status: 'passed', terminationReason: 'completed', summary: 'All is well.' });
});

test.each([
  ['€4.35', 'passed'],
  ['€391.50', 'passed'],
  ['€4.00', 'failed'],
])('a discount of 10 %% is shown by the prices alone: %s', async (price, status) => {
  const whole = price === '€391.50' ? '€435.00' : '€43.50';
  const { run } = await insist(
    { steps: [verify({ check: 'The discount is 10 %' })], pages: cart(`${whole}, discounted: ${price}`) },
    [row(1, grade(1, 'It is 10 % less'))],
  );
  expect(run.status).toBe(status);
});

test.each<[string, PlanStep, object[], string[]]>([
  [
    'a value that no page showed',
    verify(TOTAL),
    [grade(1, 'Observed value "€435.00"')],
    ['value_not_on_page'],
  ],
  [
    'a quoted text that no page showed',
    verify({ check: 'The heading says "Checkout"' }),
    [grade(1, 'Seen: "Checkout"')],
    ['value_not_on_page'],
  ],
  [
    'an amount without a word on it',
    verify({ check: 'The total is €435.00' }),
    [grade(1)],
    ['value_not_on_page'],
  ],
  [
    'an address where the browser is not',
    verify({ check: 'The address is right', expectedValue: '/pay' }),
    [grade(1, 'It is "/pay"')],
    ['value_not_on_page'],
  ],
  [
    'a path that the address does not have',
    verify({ check: 'The URL contains /thank-you' }),
    [grade(1, 'It does')],
    ['value_not_on_page'],
  ],
  [
    'an exact value that it has made up',
    verify({ check: 'The mail address is shown' }),
    [grade(1, '', { observed: 'quinn@example.com' })],
    ['value_not_on_page'],
  ],
  [
    'a text that only an earlier step has shown',
    verify({ check: 'The list shows "Quinn"' }),
    [grade(1, 'The list shows "Quinn"')],
    ['value_not_on_page'],
  ],
  [
    'a text of the plan without a word on it',
    verify({ check: 'It says "Thank you"' }),
    [grade(1)],
    ['value_not_on_page'],
  ],
  ['another value than the pinned one', verify(TOTAL), [grade(1, '', { observed: '€540.00' })], []],
  ['a step whose check it has failed', verify(LAMP), [grade(1, 'Gone', { passed: false })], []],
  [
    'a day on which it is not',
    verify({ check: 'The lamp arrives on Friday 14 March' }),
    [grade(1, 'It does')],
    ['value_not_on_page'],
  ],
  [
    'one check of two',
    verify(LAMP, { check: 'A total is shown' }),
    [grade(1, 'There')],
    ['ungraded_verify_criteria'],
  ],
  ['no check at all', verify(LAMP), [], ['ungraded_verify_criteria']],
  [
    'checks that it made up',
    verify(LAMP),
    [grade(3, 'Fine')],
    ['unauthored_criterion_grades', 'ungraded_verify_criteria'],
  ],
  [
    'an address on another host',
    verify({ check: 'The page is https://pay.test/cart' }),
    [grade(1, 'It is https://pay.test/cart')],
    ['value_not_on_page'],
  ],
  [
    'another country than it observed',
    verify({ check: 'The billing country is Germany' }),
    [grade(1, '', { observed: 'France' })],
    [],
  ],
])('who passes %s fails the step', async (_, step, grades, sentBack) => {
  const during = (run: PlanRun) => void run.looks.push({ ...run.looks[0]!, outline: '- textbox: Quinn' });
  const { run, rows, answers } = await insist(
    { steps: [step], pages: cart('€540.00') },
    [row(1, ...grades)],
    { during },
  );
  expect(answers).toEqual([...sentBack, 'ok']);
  expect(rows).toMatchObject([{ status: 'failed' }]);
  expect(rows[0]!.note).toBeTruthy();
  expect(run.status).toBe('failed');
  expect(run.summary).toMatch(/^Failed: .* Model summary: All is well\.$/);
});

test.each([
  ['what the page still shows', '"Pay" is no longer shown', 'It is gone'],
  ['what its own note denies', 'The lamp is listed', 'The lamp is not listed'],
  ['what it only assumes', 'The lamp is listed', 'Could not be verified, assuming it is there'],
])('words alone fail nothing: who passes %s gets a warning', async (_, check, note) => {
  const { run, statuses, answers } = await insist({ steps: [verify({ check })] }, [row(1, grade(1, note))]);
  expect(answers).toEqual(['value_not_on_page', 'ok']);
  expect([run.status, ...statuses]).toEqual(['passed', 'warning']);
});

test('"no longer shown" does not mean the notice, the search box or the heading that still names it', async () => {
  const outline =
    '- heading "Milk and bread"\n- searchbox "Search": Milk\n- status: Milk was deleted\n- listitem: Bread';
  const steps = [verify({ check: '"Milk" is no longer shown' })];
  const { run, answers } = await insist({ steps, pages: { '/': { outline } } }, [
    row(1, grade(1, 'It is gone')),
  ]);
  expect([run.status, ...answers]).toEqual(['passed', 'ok']);
});

test.each<[string, Row[], StepStatus[]]>([
  ['is left out', [row(1, grade(1, 'Listed'))], ['passed', 'warning']],
  [
    'is called skipped',
    [row(1, grade(1, 'Listed')), { stepIndex: 2, status: 'skipped' }],
    ['passed', 'warning'],
  ],
])('a run whose check %s does not pass', async (_, stepResults, expected) => {
  const { run, statuses, answers } = await insist({ steps: [verify(LAMP), verify(LAMP)] }, stepResults);
  expect(answers).toEqual(['incomplete_step_results', 'ok']);
  expect(statuses).toEqual(expected);
  expect(run.status).toBe('failed');
  expect(run.summary).toMatch(/^Failed closed: no verdict was returned for step\(s\) 2 /);
});

test('steps that the run never came to are told apart from those that the report left out', async () => {
  const steps: PlanStep[] = [
    verify(LAMP),
    verify(LAMP),
    { type: 'action', text: 'Click "Pay"' },
    verify(LAMP),
  ];
  const during = (run: PlanRun) => {
    for (const step of run.steps.slice(2)) Object.assign(step, { startedAt: undefined, actions: 0 });
  };
  const { run, statuses } = await insist({ steps }, [row(1, grade(1, 'Listed'))], { during });
  expect([run.status, ...statuses]).toEqual(['failed', 'passed', 'warning', 'skipped', 'warning']);
  expect(run.summary).toContain('2 of 4 plan steps were never executed and carry no verdict (step 3, 4)');
});

test('a report whose lists, numbers and truth values stand in quotes is read all the same', async () => {
  const grades = JSON.stringify([grade(1, 'It says "€435.00"', { passed: 'true', criterionIndex: '1' })]);
  const entries = JSON.stringify([{ stepIndex: '1', status: 'passed', criteriaResults: grades }]);
  const { run, answers } = await insist({ steps: [verify(TOTAL)] }, entries as never);
  expect([run.status, ...answers]).toEqual(['passed', 'ok']);
});

test('the worse one of two entries for a step counts', async () => {
  const steps = [verify(LAMP, { check: 'A total is shown' })];
  const entries = [
    row(1, grade(1, 'Listed')),
    { ...row(1, grade(2, 'Gone', { passed: false })), status: 'failed' as const },
  ];
  const { rows } = await insist({ steps }, entries.toReversed());
  expect(rows).toMatchObject([{ stepIndex: 1, status: 'failed', criteriaResults: [{}, {}] }]);
});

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

test('entries that are counted from 0 are asked about', async () => {
  const steps = [
    verify({ check: 'Order total includes shipping' }),
    verify({ check: 'Lamp price has dropped' }),
  ];
  const late = row(1, grade(1, 'It has', { check: 'Lamp price dropped' }));
  const { answers } = await insist({ steps }, [{ ...row(0), status: 'passed' }, late]);
  expect(answers).toEqual(['unauthored_criterion_grades', 'incomplete_step_results', 'ok']);
});

test('people read a check as the plan says it, whatever the model calls it', async () => {
  const { rows } = await insist({ steps: [verify(LAMP)] }, [
    row(1, grade(1, 'Gone', { check: 'lamp', passed: false })),
  ]);
  expect(rows[0]!.criteriaResults![0]!.check).toBe(LAMP.check);
});

test('a check that only warns does not fail the run', async () => {
  const steps = [verify({ ...LAMP, strict: false })];
  const { run, statuses } = await insist({ steps }, [row(1, grade(1, 'Gone', { passed: false }))]);
  expect([run.status, ...statuses]).toEqual(['passed', 'warning']);
});

test('a value that came late counts when the model has looked at the step again', async () => {
  const runner = newRunner({ steps: [verify(TOTAL), verify(LAMP)], pages: cart('is being worked out') });
  const run = await lookedAt(runner);
  const stepResults = [row(1, grade(1, 'Total "€435.00"')), row(2, grade(1, 'Listed'))];
  const report = async () => {
    const { response } = await runner.call('run_complete', { status: 'passed', summary: '', stepResults });
    return response.status;
  };
  expect(await report()).toBe('value_not_on_page');
  runner.app.pages = cart('€435.00');
  await look(runner);
  expect(await report()).toBe('ok');
  expect(run.record.status).toBe('passed');
});

const BODY = { httpResponse: { status: 200, body: '["Brass lantern"]' } };
const TITLE = { runJsResult: { value: '"Brass lantern"' } };

test.each<[string, string | undefined, ToolCall['args'], object, string]>([
  ['A file is downloaded', 'lantern.csv', {}, { downloadFilename: 'lantern.csv' }, 'passed'],
  ['"lantern.csv" is downloaded', undefined, {}, { downloadFilename: 'lantern.csv' }, 'passed'],
  ['The service has it', 'Brass lantern', {}, BODY, 'passed'],
  ['The service has it', undefined, {}, BODY, 'passed'],
  ['The title is right', 'Brass lantern', { code: 'document.title' }, TITLE, 'passed'],
  // The agent may write into a script whatever it wants to read.
  ['The title is right', 'Brass lantern', { code: '"Brass lantern"' }, TITLE, 'failed'],
])(
  'what no page can show, the browser has told: %s (%s), asked %j',
  async (check, pin, args, told, status) => {
    const during = (run: PlanRun) => {
      const response = { status: 'ok', ...told };
      recordLook(run, { name: 'run_js', args }, {} as ToolCallContext, { response });
    };
    const note = `It is "${pin ?? (check.includes('csv') ? 'lantern.csv' : 'Brass lantern')}"`;
    const steps = [verify({ check, expectedValue: pin })];
    const { run, answers } = await insist({ steps }, [row(1, grade(1, note))], { during });
    expect(run.status).toBe(status);
    expect(answers).toEqual(status === 'passed' ? ['ok'] : ['value_not_on_page', 'ok']);
  },
);

test.each([
  ['The mail names the price', 'passed'],
  ['The page names the price', 'failed'],
])('a value that only a mail has shown: %s', async (check, status) => {
  const during = ({ runtime }: PlanRun) =>
    void runtime.emailState._fetchedEmailTexts.push('Hello Quinn, your lamp costs €540.00.');
  const steps = [verify({ check, expectedValue: '€540.00' })];
  const { run } = await insist({ steps }, [row(1, grade(1, 'It is €540.00'))], { during });
  expect(run.status).toBe(status);
});

test('somebody who reads the text off the picture saves the pass, and is asked once', async () => {
  const questions: string[] = [];
  const blindReader: BlindReader = async ({ question }) => {
    questions.push(question);
    return { kind: 'observed', observed: 'SALE' };
  };
  const steps = [verify({ check: 'The banner says "SALE"' }), verify(LAMP)];
  const first = row(1, grade(1, 'The picture says "SALE"'));
  const { run, answers } = await insist({ steps, deps: { blindReader } }, [first]);
  expect(answers).toEqual(['value_not_on_page', 'incomplete_step_results', 'ok']);
  expect(run.stepResults![0]!.status).toBe('passed');
  expect(questions).toHaveLength(1);
  expect(questions[0]).not.toContain('SALE');
});

test('a run does not end when the user writes while a judge thinks', async () => {
  let judged: PlanRun | undefined;
  const blindReader: BlindReader = async () => {
    judged?.userMessages.push([{ text: 'Mind the price' }]);
    return { kind: 'observed', observed: 'SALE' };
  };
  const during = (run: PlanRun) => {
    judged = run;
  };
  const steps = [verify({ check: 'The banner says "SALE"' })];
  const report = [row(1, grade(1, 'The picture says "SALE"'))];
  const { run, answers } = await insist({ steps, deps: { blindReader } }, report, { during });
  expect(answers.slice(0, 2)).toEqual(['value_not_on_page', 'user_has_written']);
  expect(run.status).toBe('running');
});

test('a picture that was taken when the model came back to the step does not hide the one before', async () => {
  const blindReader: BlindReader = async ({ images }) =>
    images[0] === 'later'
      ? { kind: 'abstain', reason: 'reader_none' }
      : { kind: 'observed', observed: 'SALE' };
  const during = ({ steps: [step], looks }: PlanRun) => {
    const later = { ...looks[0]!, epoch: 1, picture: 'later' };
    step!.wasReopened = true;
    for (const seen of [looks, step!.looks]) seen.push(later);
  };
  const steps = [verify({ check: 'The banner says "SALE"' })];
  const report = [row(1, grade(1, 'The picture says "SALE"'))];
  const { run } = await insist({ steps, deps: { blindReader } }, report, { during });
  expect(run.status).toBe('passed');
});

test.each<[string, string, string | undefined, string[], StepStatus]>([
  ['names its control', 'Click "Pay"', undefined, ['step_not_done'], 'failed'],
  ['names what to enter', 'Enter "Quinn" into "Name"', undefined, ['step_not_done'], 'failed'],
  ['names none', 'Put the lamp aside', undefined, ['step_not_done'], 'failed'],
  ['may have gone under another name', 'Remove the lamp', '×', ['step_not_done'], 'warning'],
  ['may tell a state', 'La pagina "Carrello" è aperta', undefined, ['step_not_done'], 'warning'],
  ['was done', 'Click "Pay"', 'Pay', [], 'passed'],
])('an action step that %s: %s, clicked: %s', async (_, text, control, sentBack, expected) => {
  const during = (run: PlanRun) => {
    const click = { name: 'click_at', args: { label: control } };
    if (control) recordClick(run, click, {} as ToolCallContext, { response: { status: 'ok' } });
  };
  const steps: PlanStep[] = [{ type: 'action', text }, verify(LAMP)];
  const { run, statuses, answers } = await insist({ steps }, [row(1), row(2, grade(1, 'Listed'))], {
    during,
  });
  expect(answers).toEqual([...sentBack, 'ok']);
  expect([run.status, ...statuses]).toEqual([
    expected === 'failed' ? 'failed' : 'passed',
    expected,
    'passed',
  ]);
});

const ACCEPTED = 'The page showed a confirm dialog: "Delete it?". It was accepted.';
const CANCELLED = ACCEPTED.replace('accepted', 'cancelled');
test.each<[string, string, StepStatus]>([
  ['Confirm the deletion', ACCEPTED, 'passed'],
  ['Click "OK" in the confirmation dialog', ACCEPTED, 'passed'],
  ['Cancel the deletion', CANCELLED, 'passed'],
  ['Cancel the deletion', ACCEPTED, 'failed'],
  ['Cancel the deletion', 'The page showed an alert dialog: "Locked". It was accepted.', 'failed'],
  ['Dismiss the alert', 'The page showed an alert dialog: "Locked". It was accepted.', 'passed'],
  ['Confirm the deletion', CANCELLED, 'failed'],
  ['Confirm the deletion', 'The page showed an error', 'failed'],
  ['Confirm the deletion and click "Save"', ACCEPTED, 'failed'],
  ['Confirm the name "Plan B"', 'The page showed a prompt dialog: "Name?". It was accepted.', 'failed'],
])('%s, after a click that told: %s', async (text, note, expected) => {
  const during = (run: PlanRun) => {
    beginStep(run, run.steps[0]!);
    const click = { name: 'click_at', args: { label: 'Flute lesson' } };
    recordClick(run, click, {} as ToolCallContext, {
      response: { status: 'ok', note },
      effectObserved: true,
    });
    beginStep(run, run.steps[1]!);
  };
  const steps: PlanStep[] = [
    { type: 'action', text: 'Click "Flute lesson"' },
    { type: 'action', text },
    verify(LAMP),
  ];
  const { statuses, answers } = await insist({ steps }, [row(1), row(2), row(3, grade(1, 'Listed'))], {
    during,
  });
  expect(statuses).toEqual(['passed', expected, 'passed']);
  expect(answers).toEqual(expected === 'passed' ? ['ok'] : ['step_not_done', 'ok']);
});

test('one dialog is the answer of one step', async () => {
  const during = (run: PlanRun) => {
    beginStep(run, run.steps[0]!);
    const click = { name: 'click_at', args: { label: 'Delete' } };
    recordClick(run, click, {} as ToolCallContext, { response: { status: 'ok', note: ACCEPTED } });
  };
  const texts = ['Click "Delete"', 'Confirm the deletion', 'Confirm the loss of its notes'];
  const steps: PlanStep[] = [...texts.map(text => ({ type: 'action' as const, text })), verify(LAMP)];
  const rows = [row(1), row(2), row(3), row(4, grade(1, 'Listed'))];
  expect((await insist({ steps }, rows, { during })).statuses).toEqual([
    'passed',
    'passed',
    'failed',
    'passed',
  ]);
});

test.each([
  [1, 'failed'],
  [2, 'passed'],
])('two steps that click the same need two clicks, also without any marker: %s', async (times, expected) => {
  const during = (run: PlanRun) => {
    run.currentStep = undefined;
    const click = { name: 'click_at', args: { label: 'Send' } };
    for (let time = 0; time < times; time += 1) {
      recordClick(run, click, {} as ToolCallContext, { response: { status: 'ok' } });
    }
  };
  const send: PlanStep = { type: 'action', text: 'Click "Send"' };
  const rows = [row(1), row(2, grade(1, 'Listed')), row(3)];
  const { statuses } = await insist({ steps: [send, verify(LAMP), send] }, rows, { during });
  expect(statuses).toEqual(['passed', 'passed', expected]);
});

test.each([
  ['passed', ['step_not_done', 'ok'], 'warning'],
  ['skipped', ['ok'], 'skipped'],
] as const)(
  'a set-up step whose click nobody made and the report calls %s',
  async (status, sentBack, expected) => {
    const steps: PlanStep[] = [{ type: 'setup', text: 'Click "Empty cart"' }, verify(LAMP)];
    const { answers, statuses } = await insist({ steps }, [
      { stepIndex: 1, status },
      row(2, grade(1, 'Listed')),
    ]);
    expect([answers, statuses]).toEqual([sentBack, [expected, 'passed']]);
  },
);

test.each([
  ['passed', ['step_not_done', 'ok'], 'failed'],
  ['skipped', ['ok'], 'passed'],
] as const)(
  'a sign-in that nobody carried out and the report calls %s',
  async (status, sentBack, expected) => {
    const steps: PlanStep[] = [{ type: 'setup', text: 'Sign in', authRole: 'login' }, verify(LAMP)];
    const { run, answers } = await insist({ steps }, [{ stepIndex: 1, status }, row(2, grade(1, 'Listed'))]);
    expect([answers, run.status]).toEqual([sentBack, expected]);
  },
);

test.each<[string, text: string, target: object | undefined, StepStatus]>([
  ['left out', 'Click "Pay"', undefined, 'warning'],
  [
    'left out, where only a condition asks for it',
    'If there is a "Pay" button, click it',
    undefined,
    'skipped',
  ],
  ['tried, without any effect', 'Click "Pay"', { effectObserved: false }, 'warning'],
  ['done all the same', 'Click "Pay"', { effectObserved: true }, 'skipped'],
])('an action step that the report calls skipped, and that was %s', async (_, text, target, expected) => {
  const during = (run: PlanRun) => {
    beginStep(run, run.steps[0]!);
    const click = { name: 'click_at', args: { label: 'Pay' } };
    if (target) recordClick(run, click, {} as ToolCallContext, { response: { status: 'ok' }, ...target });
  };
  const steps: PlanStep[] = [{ type: 'action', text }, verify(LAMP)];
  const rows: Row[] = [{ stepIndex: 1, status: 'skipped' }, row(2, grade(1, 'Listed'))];
  const { run, statuses, answers } = await insist({ steps }, rows, { during });
  expect([run.status, ...answers, ...statuses]).toEqual(['passed', 'ok', expected, 'passed']);
  expect(run.summary!.startsWith('Step 1 ("Click "Pay"") was not carried out.')).toBe(expected === 'warning');
});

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
    Pay: () => void Object.assign(runner.app.pages['/']!, cart('€0.00')['/']),
  };
  await runner.call('click_at', { label: 'Pay' });
  expect((await report()).error).toMatch(/^Step 2 is a VERIFY step/);
  await look(runner);
  while (!run.isDecided) await report();
  expect(run.record.status).toBe('failed');
});

test.each<[string, worksAtLast: boolean, isClickedAgain: boolean, StepStatus]>([
  ['is not clicked again', false, false, 'failed'],
  ['does nothing again', false, true, 'warning'],
  ['works at last', true, true, 'passed'],
])('a step whose control did nothing, so that the run went on by address: it %s', async (...given) => {
  const [, worksAtLast, isClickedAgain, expected] = given;
  const page = { ...cart('€435.00')['/']! };
  const runner = newRunner({
    steps: [{ type: 'action', text: 'Click "Pay"' }, verify(LAMP)],
    pages: { '/': page, '/paid': page },
  });
  const run = await lookedAt(runner);
  await runner.call('signal_step', { stepIndex: 1 });
  await runner.call('click_at', { label: 'Pay' });
  await runner.call('navigate', { url: 'https://shop.test/paid' });
  await runner.call('signal_step', { stepIndex: 2 });
  await look(runner);
  const stepResults = [row(1), row(2, grade(1, 'Listed'))];
  const report = async () =>
    (await runner.call('run_complete', { status: 'passed', summary: '', stepResults })).response;
  expect((await report()).instruction).toContain('"Pay" did nothing and you went on in another way');
  if (worksAtLast) runner.app.pages['/paid']!.clicks = { Pay: () => {} };
  if (isClickedAgain) await runner.call('click_at', { label: 'Pay' });
  await runner.call('signal_step', { stepIndex: 2 });
  await look(runner);
  while (!run.isDecided) await report();
  expect(run.record.stepResults!.map(({ status }) => status)).toEqual([expected, 'passed']);
});

test('nor is it enough to leave such a step out of the report', async () => {
  const steps: PlanStep[] = [{ type: 'action', text: 'Click "Pay"' }, verify(LAMP)];
  const { run, statuses, answers } = await insist({ steps }, [row(2, grade(1, 'Listed'))]);
  expect(answers).toEqual(['step_not_done', 'ok']);
  expect([run.status, ...statuses]).toEqual(['failed', 'failed', 'passed']);
});

test('a run does not pass with a warning for a step that nobody looked at', async () => {
  const during = ({ steps }: PlanRun) => {
    steps[2]!.isObserved = false;
  };
  const steps: PlanStep[] = [verify(LAMP), { type: 'action', text: 'Click "Pay"' }, verify(LAMP)];
  const rows: Row[] = [
    row(1, grade(1, 'Listed')),
    { stepIndex: 2, status: 'skipped' },
    { ...row(3, grade(1, 'Listed')), status: 'warning' },
  ];
  const { run, statuses } = await insist({ steps }, rows, { during });
  expect([run.status, ...statuses]).toEqual(['failed', 'passed', 'skipped', 'warning']);
  expect(run.summary).toMatch(/^Failed: nobody looked at the app for step 3\./);
});

test('in a failed run, a step that nobody looked at or whose wait failed is not confirmed', async () => {
  const during = ({ steps }: PlanRun) => {
    steps[2]!.isObserved = false;
    steps[3]!.openCheck = { awaited: 'Thank you', error: '', at: 0 };
  };
  const rows = [
    { ...row(1), status: 'failed' as const },
    { ...row(2), status: 'skipped' as const },
    ...[3, 4, 5].map(index => row(index, grade(1, 'Listed'))),
  ];
  const pay: PlanStep = { type: 'action', text: 'Click "Pay"' };
  const steps = [verify(LAMP), pay, verify(LAMP), verify(LAMP), verify(LAMP)];
  const { statuses } = await insist({ steps }, rows, { status: 'failed', during });
  expect(statuses).toEqual(['failed', 'skipped', 'warning', 'warning', 'passed']);
});

test('a pass that could not be compared with what was seen is not confirmed', async () => {
  const during = ({ runtime }: PlanRun) => {
    Object.assign(runtime.emailState, { _fetchedEmailTexts: [undefined] });
  };
  const check = { check: 'The link leads to https://shop.test/cart' };
  const { statuses } = await insist({ steps: [verify(check)] }, [row(1, grade(1, 'It does'))], { during });
  expect(statuses).toEqual(['warning']);
});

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

test('a value that was cited under an earlier step counts, unless something was done in between', async () => {
  const other = { check: 'The heading is there' };
  const cited = { ...grade(9, 'Total €435.00', { check: TOTAL.check }), stepIndex: 9 };
  const rows = (last: number) => [row(1, grade(1, 'There'), cited), row(last, grade(1, 'There'))];
  const near = await insist({ steps: [verify(other), verify(other, TOTAL)] }, rows(2));
  expect([near.run.status, ...near.statuses]).toEqual(['passed', 'passed', 'passed']);
  const steps: PlanStep[] = [verify(other), { type: 'action', text: 'Wait' }, verify(other, TOTAL)];
  const far = await insist({ steps }, rows(3));
  expect([far.run.status, ...far.statuses]).toEqual(['passed', 'passed', 'skipped', 'warning']);
});

test('a value that only the page of a later step shows does not count for an earlier one', async () => {
  const lookAt = async (total: string) => {
    const events: unknown[] = [];
    const steps = [verify(TOTAL), verify(LAMP)];
    const { rows } = await insist({ steps }, [row(1, grade(1, 'It is €435.00')), row(2, grade(1))], {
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
  const late = await lookAt('€0.00');
  expect(late.events).toMatchObject([{ stepIndex: 1, stepEpoch: 0, epochDriftRefs: ['step:2'] }]);
  expect(late.note).toContain('The page of this step has not shown "€435.00".');
  expect(await lookAt('€435.00')).toMatchObject({ events: [], status: 'passed' });
  // Where pages are not searched for values, only a switch takes such a pass back.
  vi.stubEnv('ZORVANTA_PIN_PAGE_GROUNDING', '0');
  expect(await lookAt('€0.00')).toMatchObject({ status: 'passed' });
  vi.stubEnv('ZORVANTA_GROUNDING_EPOCH_FIDELITY', '1');
  expect(await lookAt('€0.00')).toMatchObject({ status: 'warning' });
  expect(await lookAt('€435.00')).toMatchObject({ status: 'passed' });
});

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

test('an error on the last screen is told, and costs no question when the page tells of none', async () => {
  const blindReader: BlindReader = async () => ({ kind: 'observed', observed: 'Error 500' });
  const options = { steps: [verify(LAMP)], deps: { blindReader } };
  const rows = [row(1, grade(1, 'Listed'))];
  expect((await insist(options, rows)).statuses).toEqual(['passed']);
  const { run, statuses } = await insist({ ...options, pages: cart('€435.00 Error 500') }, rows);
  expect([run.status, ...statuses]).toEqual(['passed', 'warning']);
  expect(run.summary).toContain('Terminal error surfaced: "Error 500".');

  const during = ({ looks }: PlanRun) =>
    void looks.push({ ...looks[0]!, outline: '- alert: Error 500', outlineKind: 'incremental' });
  expect((await insist(options, rows, { during })).statuses).toEqual(['warning']);
});

test('a stop while somebody judges books no pass', async () => {
  const blindReader: BlindReader = async () => {
    void runner.runtime.stop();
    return { kind: 'abstain', reason: 'reader_none' };
  };
  const runner = newRunner({ steps: [verify(LAMP)], pages: cart('€435.00 Error'), deps: { blindReader } });
  const run = await lookedAt(runner);
  const args = { status: 'passed', summary: '', stepResults: [row(1, grade(1, 'Listed'))] };
  await expect(runner.call('run_complete', args)).rejects.toThrow();
  expect(run.record.status).toBe('running');
});

test('the summary of a failed run names every failed step before the model praises it', async () => {
  const lost = { ...row(1, grade(1, 'The list is empty', { passed: false })), status: 'failed' as const };
  const { run } = await insist({ steps: [verify(LAMP), verify(LAMP)] }, [lost, row(2, grade(1, 'Listed'))], {
    status: 'failed',
  });
  expect(run.summary).toMatch(/^Failed: step 1\..*The list is empty.* Model summary: All is well\.$/);
});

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

test('who fails a run without failing any of its steps is asked what is broken', async () => {
  const report = [row(1, grade(1, 'Listed'))];
  const { run, answers } = await insist({ steps: [verify(LAMP)] }, report, { status: 'failed' });
  expect([run.status, ...answers]).toEqual(['failed', 'failed_without_step', 'ok']);
  expect(run.summary).toMatch(/^The agent calls the run failed/);
});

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

test.each<[string, [name: string, args: object][], string[], StepStatus]>([
  ['only read by a script', [['run_js', { code: 'document.title' }]], [], 'passed'],
  [
    'changed by a script',
    [['run_js', { code: 'total.textContent = "€435.00"' }]],
    ['value_not_on_page'],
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
  const during = (run: PlanRun) => {
    let documentId = 'first';
    for (const [name, args] of deeds) {
      const response = { status: 'ok', pageSnapshot: cart('€435.00')['/']!.outline };
      if (name === 'navigate' || name === 'click_at') documentId = name;
      recordLook(run, { name, args } as ToolCall, {} as ToolCallContext, {
        response,
        groundingSnapshotKind: 'full',
        documentId,
      });
    }
  };
  const report = [row(1, grade(1, 'Observed value "€435.00"'))];
  const { run, statuses, answers } = await insist({ steps: [verify(TOTAL)] }, report, { during });
  expect([run.status, ...statuses]).toEqual(['passed', expected]);
  expect(answers).toEqual([...sentBack, 'ok']);
});

test('a value that has gone while the agent waited does not count', async () => {
  const during = (run: PlanRun) => {
    const response = { status: 'ok', pageSnapshot: cart('€0.00')['/']!.outline };
    const call = { name: 'wait', args: { seconds: 3 } };
    recordLook(run, call, {} as ToolCallContext, { response, groundingSnapshotKind: 'full' });
  };
  const report = [row(1, grade(1, 'Observed value "€435.00"'))];
  const { run, answers } = await insist({ steps: [verify(TOTAL)] }, report, { during });
  expect([run.status, ...answers]).toEqual(['failed', 'value_not_on_page', 'ok']);
});

const FAILED = { ...row(1, grade(1, 'It is missing', { passed: false })), status: 'failed' as const };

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

test('a failed check is questioned where the page has changed since the look', async () => {
  const runner = newRunner({ steps: [verify(LAMP)], pages: cart('is being worked out') });
  await lookedAt(runner);
  runner.app.pages = cart('€435.00 with the lamp');
  const { response } = await runner.call('run_complete', {
    status: 'failed',
    summary: '',
    stepResults: [FAILED],
  });
  expect(response.instruction).toContain('the page has changed since you looked at it');
});
