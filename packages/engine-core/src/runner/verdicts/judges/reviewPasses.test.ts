/*
 * Puts the final report of a run before a scripted judge, who compares its checks with the pages
 * seen, and pins down what his objections, doubts and silences do to the run and its steps. Many
 * cases hand steps, pages and a judge to insist and get back the run, its rows and the answers
 * that the agent's reports received; a during hook shapes looks, deeds or flags before the judge
 * is asked. Where the order of steps and looks matters, a runner is driven by hand: begin a step,
 * act, look, then call run_complete. Prompts are mostly kept as JSON, so expected quotes and line
 * breaks appear there in escaped form.
 */
import type { PlanStep, TestPlanV2Run } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { type AskedCheck, comparePages, type Said } from '../../../../../../tests/stand/model/passJudge.ts';
import { observed } from '../../../actions/observed.fixture.ts';
import type { ToolCallContext } from '../../../contracts/loop.ts';
import type { ISupervisorService } from '../../../contracts/services.ts';
import { pause } from '../../../ground/abort.ts';
import type { ModelCallOptions } from '../../../llm/modelClient.ts';
import { newAttachment, storageOf } from '../../../runtime/attachments.fixture.ts';
import { textOf } from '../../../runtime/runtime.fixture.ts';
import { recordLook } from '../../evidence/observations.ts';
import type { PlanRun } from '../../planRun.ts';
import { callTool, newPlan, newRunner, type RunnerOptions, say } from '../../runner.fixture.ts';
import { beginStep } from '../../runRecord.ts';
import { recordClick } from '../../steps/clicks.ts';
import { noteDeed } from '../../steps/deeds.ts';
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
  withoutWaiting,
} from '../reports.fixture.ts';

/**
 * Two checks on one step, so that a judge can object to the first while the test watches what
 * becomes of the second.
 */
const ONLY_LAMP = verify({ check: 'Nothing but the lamp is in the cart' }, { check: 'The cart can be paid' });
const REPORT = [row(1, grade(1, 'I am sure'), grade(2, 'There is a button'))];
/**
 * It has no methods, which is enough where a test calls the tools itself. A run that goes through
 * runner.run() takes SUPERVISED_RUN instead.
 */
const SUPERVISED = { supervisorService: {} as ISupervisorService };
/**
 * For scripted runs: both methods say "continue", so the supervisor does not cut the script short.
 */
const SUPERVISED_RUN = {
  supervisorService: {
    evaluate: async () => ({ action: 'continue' }),
    evaluateLoopBreaker: async () => ({ decision: 'continue', progress: null }),
  } as unknown as ISupervisorService,
};

/** The judge's answers, one for each question: what he knows better than the pages' words. */
async function review(
  answers: (Said[] | 'overloaded')[],
  { isPainted = false, ...options }: RunnerOptions & { isPainted?: boolean } = {},
) {
  // The number of prompts kept so far also picks the answer, so it has to be read before the new
  // prompt is pushed: the first question finds length 0 and gets answers[0].
  const questions: string[] = [];
  const question = ({ prompt }: ModelCallOptions) => {
    // Once the scripted answers are used up, the judge has no findings to add. So review([[MUG]])
    // would behave like review([[MUG], []]).
    const said = answers[questions.length] ?? [];
    questions.push(JSON.stringify(prompt));
    // Plain text instead of a call of return_answer: the model has replied, but not in the form
    // asked for.
    if (said === 'overloaded') return say('I cannot answer now.');
    // Defaults come first, and what a case says overrides them. An explicit undefined overrides as
    // well, which is how "gives no reasons" gets rid of the reason.
    const why = { reason: 'A mug is there, too.', verdict: 'contradicted' };
    return answerReview(
      prompt,
      said.map(each => ({ ...why, ...each })),
    );
  };
  // Pages given by a case are changed in place here: the mug and the tea are appended to its own
  // object, which needs a page at "/".
  const pages = options.pages ?? cart('€435.00');
  pages['/']!.outline += '\n- listitem: "Stoneware mug"\n- listitem: "Tea & milk"';
  const judged = await insist({ steps: [ONLY_LAMP], pages, question, ...options }, REPORT, {
    during: ({ steps }) => {
      // Set on each look of the step in both directions, so without isPainted a look counts as not
      // painted, whatever it was before.
      for (const look of steps[0]!.looks) look.canvasDominant = isPainted;
    },
  });
  return { ...judged, questions };
}

/**
 * The line is copied as review writes it into the outline, only without its dash. Verdict and
 * reason come from the defaults in review.
 */
const MUG = { check: 1, line: 'listitem: "Stoneware mug"' };

// The empty list is an answer without objections. One question must do, and the agent's note stays
// out of it, so that the pages alone are compared with the check.
test('a run whose checks hold costs one question, which tells the pages and nothing of what the agent says', async () => {
  const { run, answers, questions } = await review([[]]);
  expect([run.status, ...answers]).toEqual(['passed', 'ok']);
  expect(questions).toHaveLength(1);
  expect(questions[0]).toContain('Stoneware mug');
  expect(questions[0]).toContain('Nothing but the lamp');
  expect(questions[0]).not.toContain('I am sure');
});

// The first objection sends the agent back, and the second report is accepted as a report, while
// the objection, now repeated, fails the run. Only the first of the two checks loses its pass.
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

// The columns after the title are the status that the agent reports, the check that the judge
// contradicts, the result of a click on "Pay" (none if empty), and the status the run must end
// with. In each case the judge calls the action "not-tried". That alone blocks the run; a
// contradicted check before it, or one after it once something was clicked, makes it a failure.
test.each<[string, string, string, string, string]>([
  ['it passes all', 'passed', 'nothing', 'ok', 'blocked'],
  ['it passes all, and what came before is broken', 'passed', 'The lamp is listed', '', 'failed'],
  ['it passes all, and nothing has come of it', 'passed', 'The lamp is paid', '', 'blocked'],
  // The control may do nothing, and the judge has chosen the wrong word.
  ['it passes all, and nothing has come of what it did', 'passed', 'The lamp is paid', 'ok', 'failed'],
  ['it passes all, and the control was disabled', 'passed', 'The lamp is paid', 'error', 'failed'],
  ['it fails what should have come of it', 'failed', 'The lamp is paid', 'ok', 'failed'],
])('an action was not carried out: %s', async (_, status, wrong, clicked, expected) => {
  const paid = verify({ check: 'The lamp is paid' });
  const steps: PlanStep[] = [verify(LAMP), { type: 'action', text: 'Pay the lamp' }, paid];
  // Answers by the text of what is asked. "nothing" occurs in none of the checks, so in that case
  // only the action gets an objection; undefined leaves the rest to comparePages.
  const tell = ({ text }: AskedCheck) => {
    if (text.includes('Pay the lamp')) return { reason: 'Nobody has paid', verdict: 'not-tried' };
    return text.includes(wrong) ? { line: 'button "Pay"', verdict: 'contradicted' } : undefined;
  };
  const question = ({ prompt }: ModelCallOptions) =>
    callTool('return_answer', comparePages(textOf(prompt), tell));
  const during = (run: PlanRun) => {
    const click = { name: 'click_at', args: { label: 'Pay' } };
    // Without a click the action step keeps its count and nothing is recorded, so it looks
    // untouched. Otherwise both are needed: the count on the step and the click with its result.
    if (!clicked) return;
    run.steps[1]!.actions += 1;
    recordClick(run, click, {} as ToolCallContext, { response: { status: clicked } });
  };
  // Grade and row follow the same status, so the report does not contradict itself when the agent
  // fails the last check.
  const last = { ...row(3, grade(1, '', { passed: status === 'passed' })), status } as Row;
  const report = [row(1, grade(1, 'Listed')), row(2), last];
  const { run } = await insist({ steps, question }, report, { status, during });
  expect(run.status).toBe(expected);
});

// The line break of the message becomes a space in what the judge is told, which keeps the action
// on one line. In the second case the account is named behind the text, because the text says only
// "admin" while the role is "dana".
test.each<[step: PlanStep, text: string, told: string]>([
  [
    { type: 'action', text: 'Enter the given message', verbatimInput: 'Dear Ann,\nthe lamp is broken.' },
    'Dear Ann,\nthe lamp is broken.',
    'Enter the given message → Dear Ann, the lamp is broken.',
  ],
  [
    { type: 'setup', text: 'Log in as admin', authRole: 'login', credentialRole: 'dana' },
    'dana',
    'Log in as admin (as the account "dana")',
  ],
])('a judge reads what an action has to enter: $text', async (step, text, told) => {
  const questions: string[] = [];
  const question = ({ prompt }: ModelCallOptions) => {
    // Kept as text and not as JSON, so the expected quotes around the account need no escaping.
    questions.push(textOf(prompt));
    return callTool('return_answer', comparePages(textOf(prompt)));
  };
  const report = [row(1), row(2, grade(1, 'Listed'))];
  await insist({ steps: [step, verify(LAMP)], question }, report, {
    during: run => {
      // The step has to be begun first, for noteDeed is not told to which step the typing belongs.
      beginStep(run, run.steps[0]!);
      noteDeed(run, { name: 'type_text', args: { text } }, { response: { status: 'ok' } });
    },
  });
  expect(questions[0]).toContain(told);
});

/**
 * A finding that bears a check out with a line from the cart. Other cases spread it and replace
 * only the part they are about.
 */
const LISTED = { check: 1, line: 'listitem: "Brass lamp"', verdict: 'holds' };

// Each inner list answers one question. The second question holds only the check left open by the
// first, which is there answered as check 1, though it was check 2 before. A quoted line that
// bears it out makes the step pass; a missing answer, a missing line, or a line that is on no page
// leaves a warning.
test.each<[string, Said[][], string]>([
  ['leaves one out is asked for it again', [[LISTED], [{ ...LISTED, line: 'button "Pay"' }]], 'passed'],
  [
    'quotes a part of what an action has brought has looked',
    [[LISTED], [{ ...LISTED, line: 'The page asked: "Pay now?"' }]],
    'passed',
  ],
  [
    'quotes what an action has taken away has not looked',
    [[LISTED, { check: 2, line: 'paragraph "You can pay"', verdict: 'holds' }], []],
    'warning',
  ],
  ['never speaks of one has not compared it', [[LISTED], []], 'warning'],
  ['names no line has not looked', [[LISTED, { check: 2, verdict: 'holds' }], []], 'warning'],
  [
    'copies a line that no page has has not looked',
    [[LISTED, { check: 2, line: 'button "Order"', verdict: 'holds' }], []],
    'warning',
  ],
  [
    'names what the tester did, and not what came of it, has not looked',
    [[LISTED, { check: 2, line: '1. click "Pay"', verdict: 'holds' }], []],
    'warning',
  ],
])('a judge of two checks who %s', async (_, answers, expected) => {
  const questions: string[] = [];
  const question = ({ prompt }: ModelCallOptions) => {
    questions.push(JSON.stringify(prompt));
    // Answered directly and not through answerReview, so that a check which the judge leaves out
    // really stays without an answer.
    return callTool('return_answer', { answers: answers[questions.length - 1] ?? [], error: '' });
  };
  const during = (run: PlanRun) => {
    // The deed brings a question of the page and takes a paragraph away. Quoting the first counts
    // as having looked, quoting the second does not: what is gone cannot show that something holds
    // now.
    const changes = [{ what: 'gone' as const, role: 'paragraph', name: 'You can pay' }];
    const note = 'The page asked: "Pay now?". It was accepted.';
    const click = { toolName: 'click_at', label: 'Pay', timestamp: Date.now(), changes, note };
    run.runtime.loopEvidence.actionsOfRun.push(click);
  };
  const { run, rows } = await insist({ steps: [ONLY_LAMP], question }, REPORT, { during });
  // The run itself passes in each of these cases. An uncompared check shows only in the status of
  // its step.
  expect([run.status, rows[0]!.status]).toEqual(['passed', expected]);
  // The check that was answered in the first round must not be asked again.
  expect(questions[1]).toContain('can be paid');
  expect(questions[1]).not.toContain('Nothing but the lamp');
});

// The 24 checks are spread over three questions with 10, 10 and 4 of them, and each step must
// still get its own pass.
test('a judge is asked of no more checks at once than he can answer in time', async () => {
  const { questions, question } = listening();
  const steps = Array.from({ length: 24 }, () => verify(LAMP));
  const rows = steps.map((_, position) => row(position + 1, grade(1, 'Listed')));
  const { run } = await insist({ steps, question }, rows);
  expect(run.stepResults?.every(({ status }) => status === 'passed')).toBe(true);
  // A check in the prompt begins with its number and "(page", so the matches count the checks of
  // one question.
  const sizes = questions.map(each => each.match(/\d+\. \(page/g)?.length);
  // Sorted without a comparator, numbers are compared as text, which is why 4 stands behind 10.
  // The sorting also makes it irrelevant in which order the questions were asked.
  expect(sizes.toSorted()).toEqual([10, 10, 4]);
});

// The judge quotes the brass lamp for all three checks. That bears out the first two, but the last
// was looked at only on "/paid", where no lamp stands, so its step ends as a warning.
test('a line of another page bears nothing out', async () => {
  const steps: PlanStep[] = [
    verify(LAMP),
    { type: 'action', text: 'Click "Pay"' },
    verify({ check: 'It is paid' }),
  ];
  const shop = { ...cart('€435.00')['/']!, clicks: { Pay: '/paid' } };
  const runner = newRunner({
    steps,
    pages: { '/': shop, '/paid': { outline: '- heading "Your order"\n- paragraph: "We are working on it"' } },
    deps: SUPERVISED,
    question: () => callTool('return_answer', { answers: [1, 2, 3].map(check => ({ ...LISTED, check })) }),
  });
  const run = runner.beginRun();
  // Each step is begun before its look or click, so that the page of the shop belongs to step 1
  // and "/paid" to step 3. Looking before beginning would give the last step the lamp after all.
  beginStep(run, run.steps[0]!);
  await look(runner);
  beginStep(run, run.steps[1]!);
  await runner.call('click_at', { label: 'Pay' });
  beginStep(run, run.steps[2]!);
  await look(runner);
  const stepResults = [row(1, grade(1)), row(2), row(3, grade(1))];
  await runner.call('run_complete', { status: 'passed', summary: '', stepResults });
  expect(run.record.stepResults?.map(({ status }) => status)).toEqual(['passed', 'passed', 'warning']);
});

/** Keeps what the judge is asked. */
function listening() {
  // As JSON, quotes stand in the prompts as \" and line breaks as \n, and the patterns that read
  // them have to be written for that. The judge who answers here has no objections.
  const questions: string[] = [];
  const question = ({ prompt }: ModelCallOptions) => {
    questions.push(JSON.stringify(prompt));
    return answerReview(prompt);
  };
  return { questions, question };
}

// One check has failed and the other passed. The prompt has to say so twice: at the failed check
// itself, and where it speaks of the run as a whole, which would otherwise vouch for the failed
// check, too.
test('a judge is not told that all of a run holds of which a check has failed', async () => {
  const { questions, question } = listening();
  const during = (run: PlanRun) => {
    // Set by hand, since nothing else in this test gives the plan an earlier run.
    run.hasRunBefore = true;
  };
  const steps = [verify({ check: 'The voucher takes 10 % off' }), verify(LAMP)];
  const failed = {
    ...row(1, grade(1, 'It takes nothing off', { passed: false })),
    status: 'failed' as const,
  };
  await insist({ steps, question }, [failed, row(2, grade(1))], { status: 'failed', during });
  expect(questions[0]).toContain('failed already; ');
  expect(questions[0]).toContain('all of it holds, apart from what has failed');
});

// In each case the judge first finds the failed check met, which sends the agent back with
// "failure_in_doubt", and the repeated failure then stands. The summary opens with the doubt only
// if the judge holds on to it and no issue was filed for the step.
test.each<[string, { second?: Said; isFiled?: boolean; isInDoubt?: boolean }]>([
  ['and names the line again: whoever reads it is to look', { isInDoubt: true }],
  ['and is convinced by the answer', { second: { ...LISTED, verdict: 'contradicted' } }],
  ['though the same was filed as an issue', { isFiled: true }],
])('who insists on a failure is believed: the judge finds the check met %s', async (_about, told) => {
  const { second = LISTED, isFiled, isInDoubt = false } = told;
  const questions: string[] = [];
  const question = ({ prompt }: ModelCallOptions) => {
    questions.push(JSON.stringify(prompt));
    // The first question gets LISTED; from the second on, the case decides whether the judge
    // repeats it or comes round to the agent.
    return answerReview(prompt, [questions.length > 1 ? second : LISTED]);
  };
  const during = (run: PlanRun) => {
    if (isFiled) run.reportedIssues.push({ stepIndex: 1 } as PlanRun['reportedIssues'][number]);
  };
  const failed = { ...row(1, grade(1, 'There is none', { passed: false })), status: 'failed' as const };
  const { run, answers } = await insist({ steps: [verify(LAMP)], question }, [failed], {
    status: 'failed',
    during,
  });
  expect([run.status, ...answers]).toEqual(['failed', 'failure_in_doubt', 'ok']);
  expect(run.summary!.startsWith('In doubt: step 1')).toBe(isInDoubt);
  // The agent's insistence can be in the second prompt only, for at the first he has not been
  // contradicted yet. The list also fixes the number of questions at two.
  expect(questions.map(asked => asked.includes('The tester insists: There is none'))).toEqual([false, true]);
});

// "Tom Berg" stands in the file and on no page that the test sets up. Only if the notes taken from
// the file reach the judge can he notice that a contact is absent.
test('a judge reads what stands in a file of the plan, or nobody misses what the app has lost of it', async () => {
  const file = newAttachment('contacts.csv', 'Name\nAna Lopes\nTom Berg');
  const { questions, question } = listening();
  const upload: PlanStep = {
    ...{ type: 'setup', text: 'Import contacts.csv' },
    fileAssets: [{ originalName: file.originalName, storedPath: file.r2Key }],
  };
  const runner = newRunner({
    steps: [upload, verify({ check: 'All contacts are there' })],
    deps: { ...SUPERVISED, attachmentStorageService: storageOf(file) },
    // One function plays two models. Prompts about a source document get the notes and are not
    // kept, so questions[0] is the first one put to the judge.
    question: request =>
      textOf(request.prompt).includes('source document') ? say('{"notes":"Tom Berg"}') : question(request),
  });
  await lookedAt(runner);
  await runner.call('read_source_document');
  const stepResults = [row(1), row(2, grade(1, 'All are there'))];
  await runner.call('run_complete', { status: 'passed', summary: '', stepResults });
  expect(questions[0]).toContain('Tom Berg');
});

// Step 1 is looked at, later steps follow, and then the agent begins step 1 again while the app
// shows another total. The click and the look after it supply what wasRevisited searches for:
// between the first and the last look of the step, one of a later step with a higher epoch.
test('a judge hears which page was only seen when the agent came back after later steps', async () => {
  const { questions, question } = listening();
  const steps = [verify(LAMP), verify({ check: 'The cart can be paid' })];
  const pages = { '/': { ...cart('€435.00')['/']!, clicks: { Pay: () => {} } } };
  const runner = newRunner({ steps, pages, deps: SUPERVISED, question });
  const run = await lookedAt(runner);
  await runner.call('click_at', { label: 'Pay' });
  await look(runner);
  beginStep(run, run.steps[0]!);
  runner.app.pages = cart('€0.00');
  await look(runner);
  const stepResults = [row(1, grade(1, 'Listed')), row(2, grade(1, 'It can'))];
  await runner.call('run_complete', { status: 'passed', summary: '', stepResults });
  const told = questions[0]!.split('seen only after later steps');
  // Two pieces mean that the remark occurs exactly once: at check 1, and not at check 2, to which
  // nobody came back.
  expect(told).toHaveLength(2);
  expect(told[0]).toMatch(/1\. \(page \d, then page \d, the last one $/);
});

// The counterpart of the test before: step 1 has two looks with a click between them, but step 2
// is begun only after the last of them. No look of a later step lies in between, so the second
// page is told without the remark.
test('what was seen after a check is no way back to it', async () => {
  const { questions, question } = listening();
  const steps: PlanStep[] = [verify(LAMP), { type: 'action', text: 'Pay' }];
  const pages = { '/': { ...cart('€435.00')['/']!, clicks: { Save: () => {} } } };
  pages['/'].outline += '\n- button "Save"';
  const runner = newRunner({ steps, pages, deps: SUPERVISED, question });
  const run = runner.beginRun();
  beginStep(run, run.steps[0]!);
  await runner.call('screenshot');
  await runner.call('click_at', { label: 'Save' });
  pages['/'].outline += '\n- status: Saved';
  runner.app.pages = pages;
  await runner.call('screenshot');
  beginStep(run, run.steps[1]!);
  await runner.call('screenshot');
  const stepResults = [row(1, grade(1, 'Listed')), row(2)];
  await runner.call('run_complete', { status: 'passed', summary: '', stepResults });
  expect(questions[0]).toMatch(/1\. \(page \d, then page \d/);
  expect(questions[0]).not.toContain('only after later steps');
});

// The failing navigation and the error page both belong to step 2. The judge is still asked about
// adding the lamp, but must not see the error page as what that action has led to.
test('a page that could not be reached speaks for no step before it', async () => {
  const { questions, question } = listening();
  const steps: PlanStep[] = [
    { type: 'action', text: 'Add the lamp to the cart' },
    { type: 'action', text: 'Reload the page' },
  ];
  // Makes navigation, and nothing else, fail. The app's pages are swapped by hand afterwards, as a
  // browser would then show its own error page.
  const atMoment = (name: string) => {
    if (name === 'navigate') throw new Error('net::ERR_CONNECTION_REFUSED');
  };
  const runner = newRunner({ steps, pages: cart('€435.00'), deps: SUPERVISED, question, atMoment });
  const run = runner.beginRun();
  beginStep(run, run.steps[0]!);
  await runner.call('screenshot');
  beginStep(run, run.steps[1]!);
  await runner.call('navigate', { url: 'https://shop.test/' });
  runner.app.pages = { '/': { outline: '- heading "This site can’t be reached"' } };
  await runner.call('screenshot');
  const stepResults = [row(1), { ...row(2), status: 'failed', note: 'The site cannot be reached' }];
  await runner.call('run_complete', { status: 'failed', summary: '', stepResults });
  expect(questions[0]).toContain('Add the lamp');
  // "be reached" stands in the heading of the error page and in the agent's note on step 2, so
  // this keeps both out of the prompt.
  expect(questions[0]).not.toContain('be reached');
});

// Twelve tabs, a link and a button share one record. The judge quotes just "Mug", and the note has
// to show the link around that word instead of the whole record.
test('a person reads the part of a long record that the judge has meant', async () => {
  const tabs = Array.from({ length: 12 }, (_, index) => `tab "Department ${index}"`).join(' | ');
  const pages = cart('€435.00');
  pages['/']!.outline += `\n- tablist: ${tabs} | link "Mug" | /url: /mug | button "Close"`;
  const { rows } = await review([[{ ...MUG, line: 'Mug' }], [{ ...MUG, line: 'Mug' }]], { pages });
  expect(rows[0]!.note).toContain('The page shows link "Mug": A mug is there, too');
});

// The first part repeats what the whole page says: its total is there, "[2 unchanged]" is only a
// marker, the ended state "[enabled]" is stripped, and the navigation is no content. So it is left
// out. "Payment refused" is missing from the whole page, which makes two pages to tell: this part
// and the whole.
test('a judge reads what has changed on a page only where the whole of it does not say the same', async () => {
  const { questions, question } = listening();
  const during = ({ steps: [step] }: PlanRun) => {
    const [whole] = step!.looks;
    const part = (outline: string) => ({ ...whole!, outline, outlineKind: 'incremental' as const });
    const shown = part(
      '- paragraph: "Total €435.00"\n- [2 unchanged]\n- button "Pay" [enabled]\nnavigated to https://shop.test/',
    );
    // Both parts go in front of the whole page, because a part is dropped only in favour of a page
    // seen later.
    step!.looks.unshift(shown, part('- paragraph: "Payment refused"'));
  };
  await insist({ steps: [verify(LAMP)], question }, [row(1, grade(1, 'Listed'))], { during });
  expect(questions[0]!.match(/<page /g)).toHaveLength(2);
  expect(questions[0]).toContain('Payment refused');
  expect(questions[0]).toContain('Only what had just come or changed');
});

// Small slips must not cost an objection its force: "&amp;" still finds "&", an entry with "all"
// for a number does not spoil the MUG beside it, and an objection without a reason counts. Each
// answer is given twice, since the agent is sent back once before the run fails.
test.each<[string, Said[]]>([
  ['copies a line with its marks escaped', [{ check: 1, line: 'listitem: "Tea &amp; milk"' }]],
  ['writes another objection badly', [{ check: 'all' as never }, MUG]],
  ['gives no reasons', [{ ...MUG, reason: undefined }]],
])('a judge who %s is heard', async (_about, said) => {
  expect((await review([said, said])).run.status).toBe('failed');
});

// Three answers are needed: the useless one, the objection on being asked again, and its
// repetition after the agent has insisted.
test('a judge who at first answers in another form is asked once more', async () => {
  expect((await review(['overloaded', [MUG], [MUG]])).run.status).toBe('failed');
});

// The pause is put before each question, and both objections must still arrive in time to fail the
// run. withoutWaiting wraps the review and hands its result back as outcome.
test('a judge who has to think for long is heard', async () => {
  const atMoment = (name: string) => (name === 'question' ? pause(25_000) : undefined);
  const { outcome } = await withoutWaiting(() => review([[MUG], [MUG]], { atMoment }));
  expect(outcome.run.status).toBe('failed');
});

// "A mug" is not how the outline writes it, yet the objection has to count: what is seen in a
// picture cannot be copied word for word.
test('what a page paints is judged by its picture', async () => {
  const { run, questions } = await review([[{ ...MUG, line: 'A mug' }], [MUG]], { isPainted: true });
  expect(run.status).toBe('failed');
  expect(questions[0]).toContain('Shown by picture 1');
  expect(questions[0]).toContain('image');
});

// Only the first judge really objects, so only there is the agent sent back before his report is
// accepted. "holds" is no objection whatever its reason says, and check 7 does not exist among the
// two that were asked.
test.each<[string, Parameters<typeof review>[0], string[]]>([
  ['is convinced by the answer', [[MUG], []], ['pages_say_otherwise', 'ok']],
  ['takes it back while thinking', [[{ ...MUG, verdict: 'holds' }]], ['ok']],
  ['has spoken of a check that there is not, and takes it back', [[{ ...MUG, check: 7 }]], ['ok']],
])('a judge who %s fails nothing', async (_about, said, expected) => {
  const { run, answers } = await review(said);
  expect([run.status, ...answers]).toEqual(['passed', ...expected]);
});

// Without pictures an objection must rest on lines that can be found. Two quoted lines count only
// if both are there: tea and mug fail the run, tea and "Fern" leave a mere warning. A page number
// before or after a line, and the sign that joins two of them, do not get in the way.
test.each([
  ['a line that no page has fails nothing, but stays a doubt', 'listitem: "Fern"', 'passed', 'warning'],
  ['nor is one true because another is', 'listitem: "Tea & milk" … listitem: "Fern"', 'passed', 'warning'],
  ['one with its page in front counts', 'Page 1: listitem: "Stoneware mug"', 'failed', 'failed'],
  ['two lines count at once', 'listitem: "Tea & milk" … listitem: "Stoneware mug"', 'failed', 'failed'],
  [
    'so do they however they are joined',
    'listitem: "Tea & milk"; listitem: "Stoneware mug" (page 1)',
    'failed',
    'failed',
  ],
])('without a picture, %s', async (_about, line, status, ofStep) => {
  const config = { snapshotOnly: true };
  const { run } = await review([[{ ...MUG, line }], [{ ...MUG, line }]], { config });
  expect(run.status).toBe(status);
  expect(run.stepResults?.map(row => row.status)).toContain(ofStep);
  // The same line as praise: with the verdict "holds" no warning may be left, not even with the
  // "Fern" that no page has.
  const praised = await review([[{ ...MUG, line, verdict: 'holds' }]], { config });
  expect(praised.run.stepResults?.map(row => row.status)).not.toContain('warning');
});

// One more useless answer than in the test where he is asked once more: after two of them, the
// third question must still be put, and the objection then takes its usual course.
test('a judge who is free again in the end is heard', async () => {
  const { run, answers } = await review(['overloaded', 'overloaded', [MUG], [MUG]]);
  expect([run.status, ...answers]).toEqual(['failed', 'pages_say_otherwise', 'ok']);
});

/**
 * Ways of giving no usable answer: plain text, a wrong form, a check number that was not asked,
 * and a thrown error. The keys complete the title of the next test, and the last one is also
 * looked up by name further down.
 */
const SILENCES: Record<string, RunnerOptions['question']> = {
  'says something else': () => say('All of this looks really nice.'),
  'answers in no known form': () => callTool('return_answer', { answers: ['The cart is wrong'] }),
  'objects to a check by another number': () =>
    callTool('return_answer', { answers: [{ check: 60, line: '', verdict: 'contradicted' }] }),
  'is out of reach': () => {
    throw new Error('The model is overloaded.');
  },
};

// With no answer from the judge, what the code can compare itself remains: "€540.00" is on no
// page, which sends the agent back once. As nobody has contradicted him, the run passes, but both
// steps are lowered to a warning, and note and summary say what was not compared.
test.each(Object.entries(SILENCES))('when the judge %s, no check stays green', async (_about, question) => {
  const steps = [verify(TOTAL, LAMP), verify({ ...TOTAL, expectedValue: '€540.00' })];
  const { run, rows, answers } = await insist({ steps, question }, [
    row(1, grade(1, 'Observed value "€435.00"'), grade(2, 'It is')),
    row(2, grade(1, 'Observed value "€540.00"')),
  ]);
  expect([run.status, ...answers]).toEqual(['passed', 'pages_say_otherwise', 'ok']);
  expect(rows.map(({ status }) => status)).toEqual(['warning', 'warning']);
  expect(rows[0]!.note).toContain(': The total is right; The lamp is listed.');
  expect(rows[1]!.note).toContain('no page of this step shows "€540.00"');
  expect(run.summary).toMatch(/^The checks of step\(s\) 1, 2 were not compared with the pages/);
});

// The page spells the total out, so "€435.00" cannot be found and the judge's word decides.
// "holds" with a line passes, a contradiction fails, and anything that points at no line leaves a
// warning which names the value.
test.each([
  ['finds it there in other words', [{ check: 1, line: 'Total four hundred', verdict: 'holds' }], 'passed'],
  ['finds nothing of it', [{ check: 1, line: '', verdict: 'contradicted' }], 'failed'],
  ['points at nothing', [{ check: 1, line: '', verdict: 'holds' }], 'warning'],
  ['does not speak of it', [], 'warning'],
  ['is out of reach', undefined, 'warning'],
])('a value that no page has as it is written, and the judge %s', async (_about, said, expected) => {
  const pages = cart('four hundred and thirty-five euros');
  // Only the case without a list gets the throwing judge. An empty list is still an answer, one
  // that does not mention the check.
  const judge = said ? judging(said) : { question: SILENCES['is out of reach'] };
  const { rows } = await insist({ steps: [verify(TOTAL)], pages, ...judge }, [row(1, grade(1, 'It is'))]);
  expect(rows[0]!.status).toBe(expected);
  if (expected === 'warning') expect(rows[0]!.note).toContain('no page of this step shows "€435.00"');
});

// Empty outlines and no pictures leave the judge nothing to read. His "holds" must therefore not
// make the step green, and the summary has to give the reason.
test('a pass of what nobody could read is none, though the judge has nothing against it', async () => {
  const liar = judging([{ check: 1, line: 'No text of it could be read', verdict: 'holds' }]);
  const { run, rows } = await insist(
    { steps: [verify(LAMP)], config: { snapshotOnly: true }, ...liar },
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

// The first check is contradicted twice, the second stays unknown. The summary must open with the
// failure and its reason, so that the open check does not cover it up.
test('the summary tells why a step has failed, whatever else of it nobody could compare', async () => {
  const unknown = { check: 2, line: '', reason: 'No page tells it', verdict: 'unknown' };
  const { run } = await review([
    [MUG, unknown],
    [MUG, unknown],
  ]);
  expect(run.summary).toMatch(/^Failed: step 1\. .*A mug is there/);
});

// "unknown" is neither an objection nor a pass: the step becomes a warning, and the judge's own
// reason is carried into the summary.
test('what only a picture could tell stays open without one', async () => {
  const unknown = { check: 1, line: '', reason: 'An outline has no colours', verdict: 'unknown' };
  const { run, rows } = await insist(
    { steps: [verify({ check: 'The lamp is green' })], ...judging([unknown]) },
    [row(1, grade(1, 'It is'))],
  );
  expect(rows[0]!.status).toBe('warning');
  expect(run.summary).toContain('because the pages do not tell it: An outline has no colours');
});

// Step 1 gets an objection that is dropped after the agent's answer, while step 2 has nothing
// readable. The second round, in which the judge objects to nothing, must not turn step 2 into a
// pass.
test('nor does it become one while the agent answers an objection to another check', async () => {
  let asked = 0;
  const objection = { check: 1, line: 'Brass lamp', reason: 'It is sold out', verdict: 'contradicted' };
  // The counter is compared before it is raised, so only the first question meets the objection.
  const question = ({ prompt }: ModelCallOptions) => answerReview(prompt, asked++ === 0 ? [objection] : []);
  const { answers, statuses } = await insist(
    { steps: [ONLY_LAMP, verify(LAMP)], question, config: { snapshotOnly: true } },
    [...REPORT, row(2, grade(1, 'It is'))],
    {
      during: ({ steps }) => {
        const [seen] = steps[1]!.looks;
        // Replaces up to nine looks by a single unreadable copy, so that no earlier look is left
        // to speak for step 2.
        steps[1]!.looks.splice(0, 9, { ...seen!, outline: '', canvasDominant: true });
      },
    },
  );
  expect(answers).toEqual(['pages_say_otherwise', 'ok']);
  expect(statuses).toEqual(['passed', 'warning']);
});

// After the objection come four useless answers. Nobody has repeated it, so the run does not fail,
// but nobody has withdrawn it either: the step keeps a warning that still quotes the line.
test('a doubt that the judge has uttered outlives his silence', async () => {
  const { run, rows } = await review([[MUG], 'overloaded', 'overloaded', 'overloaded', 'overloaded']);
  expect([run.status, rows[0]!.status]).toEqual(['passed', 'warning']);
  expect(rows[0]!.note).toContain('Stoneware mug');
});

test('an app that calls a new name taken has no earlier run as its excuse: the judge hears what is new', async () => {
  const steps: PlanStep[] = [{ type: 'action', text: 'Sign up as ann-{{unique}}' }, verify(LAMP)];
  // Runs the same plan with different typed text and returns the first prompt. hasRunBefore is set
  // each time, so the difference lies only in whether the tester typed the unique token.
  const questionAfter = async (text: string) => {
    const { questions, question } = listening();
    const during = (run: PlanRun) => {
      run.hasRunBefore = true;
      const typing = { name: 'type_text_at', args: { label: 'Name', text } };
      recordClick(run, typing, {} as ToolCallContext, { response: { status: 'ok' } });
    };
    await insist({ steps, question }, [row(1), row(2, grade(1, 'Listed'))], { during });
    return questions[0];
  };
  // Between the quotes only small letters are allowed, so neither the placeholder with its braces
  // nor "ann-" with its hyphen would match: the judge is told the value that this run has put in
  // for the token.
  expect(await questionAfter('ann-{{unique}}')).toMatch(/No earlier run has entered \\"[a-z]+\\"/);
  expect(await questionAfter('ann')).not.toContain('No earlier run has entered');
});

// The judge doubts an action, and the agent insists. Silence keeps the doubt as a warning, an
// empty answer clears it, and a repeated contradiction fails the step. In the last case he calls
// it 2, the number of the step, though the action is the only thing still in question, and that
// has to be understood.
test.each<[string, string, Said[] | undefined, string]>([
  ['falls silent', 'contradicted', undefined, 'warning'],
  ['falls silent', 'unknown', undefined, 'warning'],
  ['takes it back', 'contradicted', [], 'passed'],
  ['repeats it by the number of the step', 'contradicted', [{ check: 2 }], 'failed'],
])('a judge who %s after calling an action %s', async (_about, verdict, second, expected) => {
  const steps: PlanStep[] = [verify(LAMP), { type: 'action', text: 'Click "Archive"' }];
  const doubt = { line: 'Brass lamp', reason: 'It was deleted', verdict };
  let asked = 0;
  const question = ({ prompt }: ModelCallOptions) => {
    const said = asked++ === 0 ? [{ check: 2 }] : second;
    if (!said) return say('I cannot answer now.');
    return answerReview(
      prompt,
      said.map(each => ({ ...doubt, ...each })),
    );
  };
  // The plan says "Archive" and the recorded click says "Delete", which gives the judge's reason
  // something to refer to.
  const during = (run: PlanRun) => {
    const click = { name: 'click_at', args: { label: 'Delete' } };
    recordClick(run, click, {} as ToolCallContext, { response: { status: 'ok' } });
  };
  const { answers, statuses } = await insist({ steps, question }, [row(1, grade(1, 'Listed')), row(2)], {
    during,
  });
  expect([...answers, ...statuses]).toEqual(['pages_say_otherwise', 'ok', 'passed', expected]);
});

// The action step has no check of its own, only an expectation in its text. It must be compared
// with the page that came with its click, where the card is declined.
test('what an action step wants to see is compared with the page that it has left', async () => {
  const text = 'Click "Pay" and make sure that "Thank you" appears';
  const pages = cart('€435.00');
  pages['/']!.outline += '\n- paragraph: "Your card was declined"';
  const objection = {
    check: 1,
    line: 'Your card was declined',
    reason: 'It failed',
    verdict: 'contradicted',
  };
  const { run, rows, answers } = await insist(
    {
      steps: [{ type: 'action', text }],
      pages,
      // Objects only if the prompt contains the declined payment, so the test fails if that page
      // is not handed over.
      question: ({ prompt }) =>
        answerReview(prompt, JSON.stringify(prompt).includes('declined') ? [objection] : []),
    },
    [row(1)],
    {
      during: judged => {
        // The click's own result carries the page. No separate look is taken, so recordLook has to
        // file it under the step.
        const click = { name: 'click_at', args: { label: 'Pay' } };
        const result = { response: { status: 'ok' }, ...observed({ aiSnapshot: pages['/']!.outline }) };
        recordLook(judged, click, {} as ToolCallContext, result);
        recordClick(judged, click, {} as ToolCallContext, result);
      },
    },
  );
  expect([run.status, ...answers]).toEqual(['failed', 'pages_say_otherwise', 'ok']);
  expect(rows[0]!.note).toContain('Your card was declined');
});

// Goes through the whole loop with a scripted agent, so that looks, pictures and deeds are
// recorded by the runner itself and not put in by the test.
test('every check is judged by its picture and by all that was done', async () => {
  const { questions, question } = listening();
  const steps: PlanStep[] = [{ type: 'action', text: 'Pay it' }, verify({ check: 'The cart is paid' })];
  const pages = { '/': { ...cart('€435.00')['/']!, clicks: { Pay: () => {} } } };
  const runner = newRunner({ steps, pages, deps: SUPERVISED_RUN, question });
  runner.script([
    callTool('signal_step', { stepIndex: 1 }),
    callTool('click_at', { label: 'Pay', intent: 'Pay the cart' }),
    callTool('signal_step', { stepIndex: 2 }),
    callTool('screenshot', { intent: 'Look at the cart' }),
    callTool('run_complete', {
      ...{ status: 'passed', summary: 'Paid.', reflection: '' },
      stepResults: [row(1), row(2, grade(1, 'It is there'))],
    }),
  ]);
  await runner.run();
  expect(questions[0]).toContain('Shown by picture 1');
  // The doubled backslashes match the escapes in the JSON of the prompt. The click has to be
  // listed with its number under the step in which it was made.
  expect(questions[0]).toMatch(/At step 1:\\n1\. click \\"Pay\\"/);
});

// Neither the upload nor the click alters the page, so without pictures these steps bring next to
// nothing to look at. One question must suffice all the same, and none of the three steps may end
// as a warning.
test('an action that changes nothing on the page keeps no run without pictures from being judged', async () => {
  const { questions, question } = listening();
  const steps: PlanStep[] = [
    { type: 'action', text: 'Attach any photo' },
    { type: 'action', text: 'Click "Pay"' },
    verify(LAMP),
  ];
  const pages = { '/': { ...cart('€435.00')['/']!, clicks: { Pay: () => {} } } };
  const config = { snapshotOnly: true };
  const runner = newRunner({ steps, pages, config, deps: SUPERVISED_RUN, question });
  // Lets the app tell only what is new, which leaves an action without effect with nothing to
  // show.
  runner.app.tellsOnlyNews = true;
  runner.script([
    callTool('signal_step', { stepIndex: 1 }),
    callTool('upload_file', { filePaths: ['/photo.png'], intent: 'Attach it' }),
    callTool('signal_step', { stepIndex: 2 }),
    callTool('click_at', { label: 'Pay', intent: 'Pay the cart' }),
    callTool('signal_step', { stepIndex: 3 }),
    callTool('snapshot', { intent: 'Look at the cart' }),
    callTool('run_complete', {
      ...{ status: 'passed', summary: 'Paid.', reflection: '' },
      stepResults: [row(1), row(2), row(3, grade(1, 'Listed'))],
    }),
  ]);
  const { stepResults } = await runner.run();
  expect(questions).toHaveLength(1);
  expect(stepResults!.map(({ status }) => status)).toEqual(['passed', 'passed', 'passed']);
});

// The alert is added after the last look, and the test takes no other before reporting. It can get
// into the prompt only if the report itself brings in the page as it is now.
test('what an app says only when the report comes is judged as well', async () => {
  const { questions, question } = listening();
  const runner = newRunner({ steps: [verify(LAMP)], pages: cart('€435.00'), deps: SUPERVISED, question });
  await lookedAt(runner);
  runner.app.pages['/']!.outline += '\n- alert: "Your changes could not be saved"';
  const stepResults = [row(1, grade(1, 'Listed'))];
  await runner.call('run_complete', { status: 'passed', summary: '', stepResults });
  expect(questions[0]).toContain('could not be saved');
});

// The agent fails a check after clicking "Delete" for the wrong thing. If the judge objects to the
// action, the agent is sent back even though he reported a failure; if the judge has nothing to
// say, the same report is accepted at once.
test('who has failed a check after doing something else than the plan says gets to do it right', async () => {
  const steps: PlanStep[] = [
    { type: 'action', text: 'Delete the mug' },
    verify({ check: 'The mug is gone' }),
  ];
  const slip = { check: 1, line: 'Brass lamp', reason: 'The lamp was deleted', verdict: 'contradicted' };
  const failed = { ...row(2, grade(1, 'The mug is there', { passed: false })), status: 'failed' } as const;
  const during = (run: PlanRun) => {
    const click = { name: 'click_at', args: { label: 'Delete' } };
    recordClick(run, click, {} as ToolCallContext, { response: { status: 'ok' } });
  };
  const report = async (said: Said[]) =>
    (await insist({ steps, ...judging(said) }, [row(1), failed], { status: 'failed', during })).answers;
  expect([await report([slip]), await report([])]).toEqual([['pages_say_otherwise', 'ok'], ['ok']]);
});

// The step holds a text that was waited for in vain, and the judge's objection fails the run.
// Exactly one issue must come of it, with the missing text in its description, and the run ends as
// blocked by that issue.
test('a run that fails over a text which never came is shown as an issue, too', async () => {
  const objection = { check: 1, line: 'Brass lamp', reason: 'It is not ordered', verdict: 'contradicted' };
  const during = ({ steps: [step] }: PlanRun) => {
    step!.missingTexts = [{ text: 'Thank you', told: 'Text "Thank you" not found within 20s.' }];
  };
  const steps = [verify({ check: 'The order is accepted' })];
  const { run, runner } = await insist({ steps, ...judging([objection]) }, [row(1, grade(1, 'It is'))], {
    during,
  });
  expect([run.status, run.terminationReason]).toEqual(['failed', 'blocked_by_issue']);
  expect([...runner.store.issues.values()]).toMatchObject([
    {
      title: 'Verification step not satisfied',
      description: expect.stringContaining('"Thank you" not found'),
    },
  ]);
});

// The page at the start and the page of the check are the same, so the alarm may have been on all
// along. "unknown" with that reason sends the agent back, and the step keeps the reason in its
// warning.
test.each([false, true])(
  'what an earlier run has left tells nothing of a feature: the judge sees it, and the agent is sent back, also without pictures: %s',
  async snapshotOnly => {
    const questions: string[] = [];
    const reason = 'It was on before the test, and nobody has turned it off first';
    const question = ({ prompt }: ModelCallOptions) => {
      questions.push(JSON.stringify(prompt));
      return answerReview(prompt, [{ check: 1, reason, verdict: 'unknown' }]);
    };
    const { answers, rows } = await insist(
      { steps: [verify({ check: 'The alarm is on' })], question, config: { snapshotOnly } },
      [row(1, grade(1))],
      {
        during(run) {
          run.startPage = { url: '', pageSnapshot: run.looks[0]!.outline };
          // With epoch 0 earlierScreen would give up at once, and the judge would not hear how the
          // screen was when the test began.
          for (const each of run.looks) each.epoch = 1;
        },
      },
    );
    expect(questions[0]).toContain('when the test began) The alarm is on');
    expect(answers).toEqual(['pages_say_otherwise', 'ok']);
    expect(rows[0]).toMatchObject({ status: 'warning', note: expect.stringContaining(reason) });
  },
);

// A seeded cookie means that the browser may be signed in from the start, so the judge needs
// another rule about sign-ins than for an empty one. The title says what each beginning can prove.
test.each<[begins: string, config: RunnerOptions['config'], told: string]>([
  ['signed in already proves no sign-in', { seedCookies: [{ name: 'session' }] }, 'set something'],
  ['signed out may find the page with its sign-in', {}, 'A place in the application'],
])('a browser that begins %s', async (_begins, config, told) => {
  const { questions, question } = listening();
  await insist({ steps: [verify({ check: 'It greets Ada' })], question, config }, [row(1, grade(1))]);
  // The prompt is JSON, so its lines are parted by a written backslash and n. Exactly one line may
  // speak of a sign-in this way, which rules out that both rules are given.
  const rules = questions[0]!.split('\\n').filter(line => line.includes(', a sign-in'));
  expect(rules).toEqual([expect.stringContaining(told)]);
  // A tour that was closed before does not come again, and who is to close it has nothing to do.
  expect(questions[0]!.includes('shows only once')).toBe(config?.seedCookies !== undefined);
});

// No look belongs to step 1, and the ones there are come from later steps, so looksFor finds none
// and the first page takes their place. Step 3 is of type setup as well, but it follows a check,
// and only steps with nothing but setup up to them count as preparation.
test('"Open the shop" is judged by the page with which the run began, and not by the last one', async () => {
  const { questions, question } = listening();
  // People's own words for a part of the test may sound like a way to its beginning.
  const later: PlanStep = { type: 'setup', text: 'Open the order and cancel it' };
  const steps: PlanStep[] = [{ type: 'setup', text: 'Open https://shop.test' }, ONLY_LAMP, later];
  await insist({ steps, question }, [row(1), row(2, grade(1), grade(2)), row(3)], {
    during(run) {
      run.startPage = { url: 'https://shop.test/', pageSnapshot: '- heading "Welcome"' };
    },
  });
  const [question1 = ''] = questions;
  const page = /\(an action that prepares the test; page (\d+)\) Step 1/.exec(question1)?.[1];
  // The number taken from the question at step 1 must belong to the page with "Welcome". The dots
  // around it stand for the backslashes before the quotes.
  expect(question1).toMatch(new RegExp(`<page number=."${page}.">.{0,60}Welcome`));
  expect(question1).toContain('the browser stood at https://shop.test/');
  expect(question1).toMatch(/\(an action; [^)]*\) Step 3/);
});

// Both addresses stand on the page, and the check names neither. An address that was typed tells
// the judge which earlier state to compare with, unless an account signs in with it: that one may
// stand on many pages and marks no change.
test.each([
  ['what the tester has entered', 'ada@shop.test', true],
  ['but not who is signed in', 'ben@shop.test', false],
])('the judge sees how a page was before %s', async (_, text, isTold) => {
  const { questions, question } = listening();
  const pages = {
    '/': { outline: '- heading "Orders"\n- text: ada@shop.test, ben@shop.test\n- listitem: BW-1' },
  };
  await insist(
    { steps: [verify({ check: 'The new order is listed' })], pages, question },
    [row(1, grade(1))],
    {
      during(run) {
        run.accounts = [{ name: 'Ben', login: 'ben@shop.test' }];
        // Needed because the check does not name the entry: an entry that is only found on the
        // page counts just where earlier runs have made some.
        run.hasRunBefore = true;
        const [seen] = run.looks;
        // A copy of the look goes in front as the earlier state, and only then is the original
        // moved to epoch 1. The two differ in time and not in content.
        run.looks.unshift({ ...seen!, step: undefined });
        seen!.epoch = 1;
        const call = { name: 'type_text_at', args: { label: 'E-mail', text } };
        noteDeed(run, call, { response: { status: 'ok' } }).looks = 2;
      },
    },
  );
  expect(questions[0]?.includes(`before ${text} was entered`)).toBe(isTold);
});

// Lists are given oldest first. In the first case the older page has 4 lines in common and the
// newer one 3, which is within the tolerance of 3 lines, so the newer one with "Alpha" wins. In
// the second the last page has more in common, but another address, so "Yard" is expected.
test.each<[string, now: string[], earlier: [url: string, items: string[]][], expected: string]>([
  // What was renamed the day before has got its old name back first.
  [
    'as it was last',
    ['Garden', 'Beta'],
    [
      ['/', ['Garden', 'Beta']],
      ['/', ['Garden', 'Alpha']],
    ],
    'Alpha',
  ],
  [
    'by the same page of the list',
    ['Beta', 'Zoo'],
    [
      ['/', ['Beta', 'Yard']],
      ['/?page=1', ['Beta', 'Beta']],
    ],
    'Yard',
  ],
])('before an entry was made, the judge sees a list %s', async (_, now, earlier, expected) => {
  const { questions, question } = listening();
  const listing = (items: string[]) =>
    ['heading "Projects"', 'button "New project"', ...items.map(item => `listitem: ${item}`)]
      .map(line => `- ${line}`)
      .join('\n');
  const pages = { '/': { outline: listing(now) } };
  await insist({ steps: [verify({ check: 'Beta is listed' })], pages, question }, [row(1, grade(1))], {
    during(run) {
      const seen = run.looks[0]!;
      // The form in which the entry was made is the latest look before it. It shares no line with
      // the list and must not be taken for its earlier state.
      const form = {
        ...seen,
        step: undefined,
        outline: '- heading "Name"\n- textbox "Name"\n- button "Save"',
      };
      run.looks.unshift(...earlier.map(([url, items]) => ({ ...form, url, outline: listing(items) })), form);
      // Done after the copies were made, so they keep the old epoch and only the list after the
      // entry gets the new one.
      Object.assign(seen, { epoch: 1, url: '/' });
      const call = { name: 'type_text_at', args: { label: 'Name', text: 'Beta' } };
      noteDeed(run, call, { response: { status: 'ok' } }).looks = run.looks.length;
    },
  });
  // Reads from the question which page is called the one before the entry, then cuts that page out
  // of the prompt. If the question names none, the destructuring throws and the test fails.
  const [, page] = /page (\d+) before Beta was entered/.exec(questions[0]!)!;
  const told = questions[0]!.split(`<page number=\\"${page}\\">`)[1]?.split('</page>')[0];
  expect(told).toContain(expected);
});

/** It compares the list with how it was before, if any page shows that. */
const comparing = ({ prompt }: ModelCallOptions) => {
  const records = JSON.stringify(prompt);
  // Takes the number of the first check that is asked and, if the question names one, the page
  // from before the entry. That part is optional, so "before" may stay undefined; the page is then
  // empty text.
  const [, check, before] = /(\d+)\. \(page [^)]*?(?:page (\d+) before [^,)]* was entered)?\) \\"/.exec(
    records,
  )!;
  const page = records.split(`<page number=\\"${before}\\">`)[1]?.split('</page>')[0] ?? '';
  const isKnown = page.includes('The same as page');
  const isOld = records.includes('earlier runs may have entered');
  // Without a hint at earlier entries the list is believed. Otherwise "except for" means that
  // something was added, "The same as page" that nothing was, and if neither is told, the judge
  // cannot know.
  const verdict = !isOld || page.includes('except for') ? 'holds' : isKnown ? 'contradicted' : 'unknown';
  return answerReview(prompt, [{ check: Number(check), line: 'All items', verdict }]);
};

interface Night {
  /**
   * Saving leads on to the list but adds nothing to it.
   */
  isBroken?: true;
  /**
   * The agent opens the list before he enters anything, which gives the judge a page to compare
   * with.
   */
  looksFirst?: true;
  text?: string;
  /** It has never run, but a chat has carried it out. */
  isNew?: true;
}

// "Milk" is in the list twice before the test begins, so seeing it there proves nothing by itself.
// Only a look before the entry tells a broken save (2 and still 2) from a working one (2, then 3);
// without that look a warning remains. An entry with the unique token needs no such look.
test.each<[told: string, expected: string, more: Night]>([
  ['that nobody has seen before proves nothing', 'warning', { isBroken: true }],
  ['proves nothing after the chat from which the plan comes', 'warning', { isBroken: true, isNew: true }],
  ['that has stayed as it was fails', 'failed', { isBroken: true, looksFirst: true }],
  ['that has one more passes', 'passed', { looksFirst: true }],
  ['passes with an entry that no other run has', 'passed', { text: 'Milk {{unique}}' }],
])(
  'of a plan that has run before, a list %s',
  async (_, expected, { isBroken, looksFirst, text = 'Milk', isNew }) => {
    const steps: PlanStep[] = [
      { type: 'action', text: `Enter "${text}" and save it` },
      verify({ check: `"${text}" is in the list` }),
    ];
    const plan = newPlan(steps, isNew && { sourceSessionId: 'chat' });
    const runner = newRunner({ plan, deps: SUPERVISED_RUN, question: comparing });
    const { app, store } = runner;
    // An earlier run in the store makes the plan one that has run before. In the case with isNew
    // the store stays empty, and the chat named in the plan has to have the same effect.
    if (!isNew) store.runs.set('earlier', { id: 'earlier', testPlanId: 'plan' } as TestPlanV2Run);
    const items = ['Milk', 'Milk'];
    // Typed text is cleared and the list opened even when nothing was saved, so a broken save
    // looks like a good one except for the count.
    const save = () => {
      if (!isBroken) items.push(app.typed.get('Item')!);
      app.typed.clear();
      app.path = '/items';
    };
    app.pages = {
      '/': {
        outline: '- heading "Pantry"\n- paragraph: What do we have?\n- link "All items"\n- button "Save"',
        clicks: { 'All items': '/items', Save: save },
      },
      '/items': {
        // A getter, so that each look reads the items as they are at that moment. A plain string
        // would keep the two entries from the beginning.
        get outline() {
          const rows = items.map(item => `\n  - listitem: ${item}`).join('');
          return `- heading "All items"\n- paragraph: What we have\n- link "Pantry"\n- list:${rows}`;
        },
        clicks: { Pantry: '/' },
      },
    };
    const click = (label: string) => callTool('click_at', { label, intent: 'Carry out the step' });
    const acts = [
      callTool('signal_step', { stepIndex: 1 }),
      ...(looksFirst ? [click('All items'), click('Pantry')] : []),
      callTool('type_text_at', { label: 'Item', text, intent: 'Enter it' }),
      click('Save'),
      callTool('signal_step', { stepIndex: 2 }),
      callTool('screenshot', { intent: 'Look at the list' }),
    ];
    const stepResults = [row(1), row(2, grade(1, 'It is there'))];
    const report = { status: 'passed', summary: 'Saved.', reflection: '', stepResults };
    // Plays the acts in turn and then reports. As the report comes for each later request as well,
    // an agent who is sent back simply repeats it.
    runner.script((_request, answered) => acts[answered] ?? callTool('run_complete', report));
    const { status, stepResults: rows = [] } = await runner.run();
    // If the run has not passed, its own status is compared, otherwise that of the check. So
    // "failed" means the whole run, while "warning" and "passed" mean step 2.
    expect(status === 'passed' ? rows[1]!.status : status).toBe(expected);
  },
);
