/*
 * Sends reports through the tools of an explorer built from fixtures, and checks which ones come
 * back for correction, which ones end the turn, and what result is left behind. Cases vary one
 * good baseline report, so that a refusal can be traced to the part that differs. Calls on one
 * runtime share its turn state, and their order matters: many refusals are given once, after which
 * the same report is accepted. Where a judgement is needed, a fake model answers through
 * `return_answer`, and actions, mails and screenshots are mocked at the service that would supply
 * them.
 */
import type { AttachmentMeta, IssueRecord, PlanStep, SessionConfig } from '@zorvanta/shared-types';
import { afterEach, expect, test, vi } from 'vitest';
import type { EvidenceAction } from '../contracts/loop.ts';
import { describeClosedApp, LOST_MEANWHILE } from '../errors/lostPage.ts';
import { faultIn } from '../evidence/claims/faultsInWords.fixture.ts';
import { toReportedIssue } from '../issues/reportIssue.ts';
import { fakeModel, modelAnswer } from '../llm/fakeModel.fixture.ts';
import { newAttachment, storageOf } from '../runtime/attachments.fixture.ts';
import { callTool } from '../runtime/runtime.fixture.ts';
import { newExplorer } from './explorer.fixture.ts';

// One test below sets an environment variable. Without this it would stay set for the tests that
// follow and change what their results contain.
afterEach(() => vi.unstubAllEnvs());

/**
 * The amount in the last check matters to the tests on noted facts. A fact with "$12.50" is
 * covered by this plan, one with "$13.50" is not, and cutting the plan to its first two steps
 * uncovers the first one as well.
 */
const plan: PlanStep[] = [
  { type: 'setup', text: 'Open the shop' },
  { type: 'action', text: 'Click Add to cart' },
  { type: 'verify', text: 'Look at the cart', criteria: [{ check: 'The total is $12.50', strict: true }] },
];
/**
 * The arguments are spread last and replace whole fields. A case that gives its own
 * `draftTestCase` loses the plan above entirely, and one that sets it to undefined sends no plan.
 */
const report = (args: object = {}) => ({
  status: 'ok',
  summary: 'The cart works.',
  reflection: 'None.',
  draftTestCase: { title: 'Cart', steps: plan },
  ...args,
});
/**
 * The steps are plain objects on purpose: several cases need steps that `PlanStep` would not
 * allow, such as an array or a step without text. Called with nothing, it gives a plan with an
 * empty list of steps.
 */
const withSteps = (...steps: object[]) => ({ draftTestCase: { title: 'Cart', steps } });

/**
 * The canonical address is the one that a finished plan must not repeat literally: the first test
 * types it in a step and expects `{{unique-email}}` in its place.
 */
const testingEmailPolicy: SessionConfig['testingEmailPolicy'] = {
  enabled: true,
  canonicalEmail: 'qa+k1@inbox.test',
  inboxEmail: 'qa@inbox.test',
  canCheckInbox: true,
  source: 'environment',
};

// The same report is sent twice. The first time it comes back with the user's check that the plan
// lacks. The second time it is accepted, and the check is added as a last verify step, so the
// user's wish survives an agent that ignores the instruction.
test('a good report passes all gates, and its plan comes out ready to run', async () => {
  // The letter itself reads like two interactions, a click and an entry. A step that has it as
  // verbatim input must still pass, although "Enter 5 and click Save" as a step text is refused
  // elsewhere in these tests.
  const letter = newAttachment('letter.txt', 'Dear shop, please click here and then enter 5.', {
    r2Url: 'https://files.test/letter',
  });
  const check = 'The badge says "One item"';
  // The judge names the check as missing on both calls, so the second acceptance does not come
  // from a change of its mind.
  const model = fakeModel(async () => modelAnswer(callTool('return_answer', { missing: [check] })));
  const { runtime, session, messages, call } = newExplorer({
    deps: {
      model,
      attachmentStorageService: storageOf(letter),
      planRequest: { texts: [`Test the cart. ${check}.`] },
    },
    config: { testingEmailPolicy, initialUrl: 'https://shop.test' },
  });
  runtime.knownAttachments = [letter as AttachmentMeta];
  // The captured input and the plan step carry the same source, and the letter's content as the
  // same value. Nothing is typed in this test, so the capture is mocked below.
  const source = {
    sourceActionId: 'a1',
    inputRole: 'user_supplied_payload',
    fieldIdentity: 'Message',
  } as const;
  vi.spyOn(runtime.typedValues, 'getCapturedTypedInputs').mockReturnValue([
    { value: letter.content, source },
  ]);
  // The plan already checks this amount, so the noted fact holds nothing back. It only has to show
  // up as the observation count of 1 in the result.
  const fact = 'The total is "$12.50"';
  await call('log_observation', {
    decision: 'capture',
    page: 'Cart',
    observations: [{ fact, purpose: 'include_in_plan' }],
  });

  // Seven steps go in. Those at index 3 and 4 fill one field each and come out joined as a single
  // "Fill in the form" step, while the letter at index 5 stays on its own. With the check added at
  // the end there are seven again.
  const steps = [
    ...plan,
    { type: 'action', text: 'Enter qa+k1@inbox.test in the email field.' },
    { type: 'action', text: 'Type the name {{unique}}' },
    { type: 'action', text: 'Enter the letter', verbatimInput: letter.content, verbatimInputSource: source },
    { type: 'action', text: 'Upload the letter' },
  ];
  const coverage = [{ area: 'Cart', tested: ['Adding a lamp'] }];
  const final = report({ ...withSteps(...steps), coverage });
  // Whoever insists on a plan without the user's check gets it all the same.
  const first = await call('assistant_v2_report', final);
  expect(first.response).toMatchObject({ instruction: expect.stringContaining(check) });
  const { response, done } = await call('assistant_v2_report', final);
  expect({ response, done }).toEqual({ response: { status: 'ok' }, done: true });

  // No upload was recorded in this turn, so the files of the upload step come from the user's
  // known attachments.
  const fileAssets = [{ storedPath: letter.r2Key, originalName: 'letter.txt', r2Url: letter.r2Url }];
  const draftTestCase = {
    title: 'Cart',
    steps: [
      ...plan,
      {
        type: 'action',
        text: 'Fill in the form: {{unique-email}} in the email field; the name {{unique}}.',
      },
      { ...steps[5], text: `Enter the letter ("${letter.content}")` },
      { type: 'action', text: 'Upload the letter', fileAssets },
      { type: 'verify', text: check, criteria: [{ check, strict: true }] },
    ],
  };
  // The deed was not done here: the fixture's runtime starts with it, so that reports are not
  // refused for having tested nothing. Tests about untested work clear `deeds` first.
  expect(runtime.getResult()).toEqual({
    status: 'completed',
    reportedStatus: 'ok',
    hasUserChecks: true,
    summary: 'The cart works.',
    issues: [],
    coverage,
    draftTestCase,
    deeds: ['click_at Pay'],
    observationCount: 1,
  });
  // The message of the session has to carry the finished plan, with the joined fills, the files
  // and the added check, and not the plan as the agent sent it.
  expect(messages.at(-1)).toMatchObject({
    sessionId: session.id,
    text: 'The cart works.',
    actionName: 'assistant_v2_report',
    actionArgs: { status: 'ok', draftTestCase },
  });
});

// One row stands for one fault. Blocked work may come without a plan, as a later test shows, but a
// plan that it does send has to be valid. The last row drops the verify step, and with it the only
// place that names $12.50.
test.each([
  ['a status of its own', { status: 'success' }, 'error'],
  ['no plan', { draftTestCase: null }, 'missing_test_plan'],
  ['a plan that is a text', { draftTestCase: 'Click Add' }, 'missing_test_plan'],
  ['an empty plan', withSteps(), 'invalid_test_plan'],
  ['a step type of its own', withSteps({ type: 'verify-setup', text: 'Look' }), 'invalid_test_plan'],
  ['a check of nothing', withSteps({ type: 'verify', text: 'Look' }), 'invalid_test_plan'],
  ['steps that are none', withSteps([], ['Click Add']), 'invalid_test_plan'],
  [
    'two actions in one step',
    withSteps(...plan, { type: 'action', text: 'Enter 5 and click Save' }),
    'invalid_test_plan',
  ],
  ['a broken plan of blocked work', { status: 'blocked', ...withSteps() }, 'invalid_test_plan'],
  ['a noted fact left out', withSteps(...plan.slice(0, 2)), 'observation_coverage_missing'],
])('a report with %s is sent back', async (_fault, args, status) => {
  const { runtime, messages, call } = newExplorer();
  const observations = [{ fact: 'The total is "$12.50"', purpose: 'include_in_plan' }];
  await call('log_observation', { decision: 'capture', observations });
  const { response, done } = await call('assistant_v2_report', report(args));
  expect(response).toMatchObject({
    status,
    instruction: expect.stringContaining('assistant_v2_report again'),
  });
  expect(done).toBeUndefined();
  // A refused report must not leave a result behind, or the turn could end with a plan that was
  // just sent back.
  expect(runtime.turn.lastResult).toBeNull();
  expect(messages).toHaveLength(1);

  // The refusal leaves nothing that blocks the next try: on the same runtime the unchanged
  // baseline passes, and its third step covers the noted fact.
  expect((await call('assistant_v2_report', report())).response).toEqual({ status: 'ok' });
});

// "assert" is no known step type. Work that is done is refused twice for it and accepted with the
// third report, while a question to the user goes through with the first. Either way the step ends
// up as a verify step and keeps its criteria.
test.each([
  ['work that is done', 'done', 3],
  ['a question', 'needs_user', 1],
])('the checks of a step with a type of its own are not lost with %s', async (_end, status, reports) => {
  const criteria = [{ check: 'The cart is empty', strict: true }];
  const bad = withSteps(...plan, { type: 'assert', text: 'Look at the cart', criteria });
  const { runtime, answerTo } = newExplorer();
  for (let round = 0; round < reports; round++)
    await answerTo('assistant_v2_report', report({ ...bad, status }));
  expect(runtime.turn.lastResult?.draftTestCase?.steps.at(-1)).toMatchObject({ type: 'verify', criteria });
});

// The judge's findings are step numbers as the prompt shows them. The first row has to lead to the
// criterion of step 3, the second to the text of step 2, which is `plan[1]`.
test.each([
  ['expects a reported defect', { faulty: [1, 3] }, '"The total is 15"'],
  ['does what the user forbids', { forbidden: [2, 3] }, `"${plan[1]!.text}"`],
])('a plan that %s is sent back', async (_how, found, named) => {
  const asked: string[] = [];
  // The findings come with the first answer only. The prompts are kept because the test also looks
  // at what the judge was told.
  const model = fakeModel(async ({ prompt }) => {
    asked.push(JSON.stringify(prompt));
    return modelAnswer(callTool('return_answer', { missing: [], ...(asked.length === 1 && found) }));
  });
  const planRequest = { texts: ['Is the total right?'], said: 'Add nothing\n\nIs the total right?' };
  const { runtime, call } = newExplorer({ deps: { model, planRequest } });
  const defect = { title: 'Wrong total', description: 'It says 15, and 12 is right.' };
  // The defect goes straight into the turn, without a call to file it. Its title and description
  // are handed to the judge, who could not tell otherwise that a total of 15 is the broken state.
  runtime.turn.reportedIssues.push(defect as never);
  const criteria = [{ check: 'The total is 15', strict: true }];
  const args = report(withSteps(...plan.slice(0, 2), { type: 'verify', text: 'Look', criteria }));
  const { response, done } = await call('assistant_v2_report', args);
  expect([done, response.status]).toEqual([undefined, 'plan_unfit']);
  // The colon before the name and the full stop after it show that the list holds this one entry,
  // although the judge gave two numbers.
  expect(response.instruction).toContain(`: ${named}.`);
  // "Add nothing" stands only in `said`, not in `texts`. The judge needs it to know what the user
  // forbids.
  for (const words of [defect.description, 'Add nothing']) expect(asked[0]).toContain(words);
  expect((await call('assistant_v2_report', args)).done).toBe(true);
});

// A value that the agent typed and the user wrote has to appear in the plan, in upper or lower
// case. If the user did not write it, or it is only part of a longer word as in MYSPRING55, the
// plan may leave it out.
test.each([
  ['Apply SPRING5 and look at the total', 'Enter the voucher', false],
  ['Apply SPRING5 and look at the total', 'Enter "spring5"', true],
  ['Apply any voucher', 'Enter the voucher', true],
  // It stands in the name of something else.
  ['Apply MYSPRING55', 'Enter the voucher', true],
])('asked to "%s", a plan with "%s" is whole: %s', async (text, step, isWhole) => {
  const { runtime, call } = newExplorer({ deps: { planRequest: { texts: [text] } } });
  vi.spyOn(runtime.typedValues, 'getCapturedTypedValues').mockReturnValue(['SPRING5', '1']);
  const args = report(withSteps(...plan, { type: 'action', text: step }));
  const { done, response } = await call('assistant_v2_report', args);
  // A refusal has to name the value, so that the agent knows what to add. An accepted report has
  // no reason to mention it.
  expect([done, JSON.stringify(response).includes('SPRING5')]).toEqual(
    isWhole ? [true, false] : [undefined, true],
  );
  // The plan has not changed, so even the incomplete one is held back once at most.
  expect((await call('assistant_v2_report', args)).done).toBe(true);
});

// The noted $13.50 is nowhere in the plan, which sends the report back. The second call gives a
// status alone: summary and plan have to be taken over from the first. It is accepted although the
// fact is still missing, because that refusal is not repeated.
test('of a report that comes back only what changes is sent again', async () => {
  const { runtime, call } = newExplorer();
  const observations = [{ fact: 'The total is "$13.50"', purpose: 'include_in_plan' }];
  await call('log_observation', { decision: 'capture', observations });
  const { response } = await call('assistant_v2_report', report());
  expect(response).toMatchObject({
    status: 'observation_coverage_missing',
    instruction: expect.stringContaining('only what you change'),
  });
  await call('assistant_v2_report', { status: 'done' });
  expect(runtime.turn.lastResult).toMatchObject({
    summary: report().summary,
    draftTestCase: { steps: plan },
  });
});

// Two things are wrong here: a refused issue is still open, and the last step holds two
// interactions. The status names the issue, but the instruction must except the plan from what is
// kept, or the agent would resend the rest and leave the faulty step as it is.
test('a faulty plan has to change, whatever else the report is sent back for', async () => {
  const { runtime, call } = newExplorer();
  runtime.turn.refusedIssues.push({ title: 'The total is wrong' } as never);
  const steps = withSteps(...plan, { type: 'action', text: 'Enter 5 and click Save' });
  const { response } = await call('assistant_v2_report', report(steps));
  expect(response).toMatchObject({
    status: 'refused_issues_open',
    instruction: expect.stringContaining('kept but for the plan'),
  });
});

// Sending the faults back one by one would cost the agent a round for each. The status is that of
// the plan, and the same answer also lists the amount that no step mentions.
test('a report with several faults is sent back once', async () => {
  const { call } = newExplorer();
  const observations = [{ fact: 'The total is "$12.50"', purpose: 'include_in_plan' }];
  await call('log_observation', { decision: 'capture', observations });
  const steps = withSteps({ type: 'action', text: 'Enter 5 and click Save' });
  const { response } = await call('assistant_v2_report', report(steps));
  // The `s` flag lets the pattern run across line breaks. The order in it counts: the fault of the
  // step comes before the missing facts.
  expect(response).toMatchObject({
    status: 'invalid_test_plan',
    invalidSteps: [{ step: 1 }],
    missing: [{ oneOf: ['$12.50'] }],
    instruction: expect.stringMatching(/several interactions.*nothing of these facts/s),
  });
});

// These are the exceptions to the rules on plans. In the last row each step fills one field and is
// fine as written. The joined step would hold two fills, so joining has to come after the steps
// are judged.
test.each<[string, object, Parameters<typeof newExplorer>[0]]>([
  ['of blocked work without a plan', { status: 'blocked', draftTestCase: null }, {}],
  ['of a sign-in', { summary: 'login_ok: signed in as Ann', draftTestCase: null }, {}],
  ['of a discovery run', withSteps(), { deps: { isDiscoveryRun: true } }],
  [
    'with fills that only the system joins',
    withSteps(
      { type: 'action', text: 'Set the first name to Anna' },
      { type: 'action', text: 'Set the last name to Bell' },
    ),
    {},
  ],
])('a report %s is accepted at once', async (_kind, args, options) => {
  const { runtime, answerTo } = newExplorer(options);
  expect(await answerTo('assistant_v2_report', report(args))).toEqual({ status: 'ok' });
  // Only the first row sets a status; the others send the baseline's "ok". A report of blocked
  // work still completes the run, and the agent's own word is kept in `reportedStatus`.
  const { status = 'ok' } = args as { status?: string };
  expect(runtime.getResult()).toMatchObject({ status: 'completed', reportedStatus: status });
});

// The start page itself and the address its snapshot links to count as seen, the relative
// `/sign-up` being resolved against the page. Only `/register` is unknown, so it alone is named.
// The same map is accepted on the second try.
test('a map names no address that nobody has seen, unless the agent insists', async () => {
  const { runtime, answerTo } = newExplorer({ deps: { isDiscoveryRun: true } });
  runtime.turn.startPage = { url: 'https://shop.test/', pageSnapshot: '- link "Join":\n  - /url: /sign-up' };
  const area = (path: string) => ({ name: 'Join', url: `https://shop.test${path}` });
  const map = (path: string) => report({ discoveredAreas: [area('/'), area('/sign-up'), area(path)] });
  const refusal = await answerTo('assistant_v2_report', map('/register'));
  expect(refusal.instruction).toMatch(
    /links to https:\/\/shop\.test\/register\. You were at https:\/\/shop\.test\//,
  );
  expect(await answerTo('assistant_v2_report', map('/register'))).toEqual({ status: 'ok' });
});

// The refusals are counted across different faults: the second plan mends the step without text
// and still fails for the compound one. The third report is accepted even though it is as bad as
// the first.
test('a plan that stays bad costs two refusals, and no findings', async () => {
  const { runtime, answerTo } = newExplorer();
  const bad = report(withSteps({ type: 'action' }, { type: 'action', text: 'Enter 5 and click Save' }));
  expect((await answerTo('assistant_v2_report', bad)).status).toBe('invalid_test_plan');
  const compound = report(withSteps({ type: 'action', text: 'Enter 5 and click Save' }));
  expect((await answerTo('assistant_v2_report', compound)).status).toBe('invalid_test_plan');
  expect((await answerTo('assistant_v2_report', bad)).status).toBe('ok');
  const steps = [{ type: 'action', text: 'Enter 5 and click Save' }];
  // The step without text is dropped, since nothing could be carried out from it. The compound
  // step is kept as the agent wrote it.
  expect(runtime.getResult().draftTestCase).toEqual({ title: 'Cart', steps });
});

// A compound step would send finished work back, but here it must not stand between the agent and
// the user. Of the three options only "Pro" is left, because one is blank and one is no text.
// Nothing is being waited for, so the pause is an `input_wait`.
test('a question to the user ends the turn, whatever the plan looks like, and loses nothing', async () => {
  const { runtime, call } = newExplorer();
  const coverage = [{ area: 'Cart', tested: ['Adding a lamp'] }];
  const question = { status: 'needs_user', question: 'Which plan?', options: ['Pro', ' ', 7], coverage };
  const steps = [{ type: 'action', text: 'Enter 5 and click Save' }];
  const answer = await call('assistant_v2_report', report({ ...question, ...withSteps(...steps) }));
  expect(answer).toMatchObject({ response: { status: 'awaiting_user_reply' }, done: true });
  expect(runtime.getResult()).toMatchObject({
    status: 'blocked',
    reportedStatus: 'needs_user',
    summary: 'ask_user: Which plan?',
    userPause: { kind: 'input_wait', options: ['Pro'] },
    coverage,
    draftTestCase: { steps },
  });
});

// Batches are handed out in the order of the upload steps: the first step gets a.pdf, the last one
// b.pdf, and c.pdf is left over. The three steps between them upload nothing and get no files.
test('each upload gets the files that the agent used there', async () => {
  const { runtime, answerTo } = newExplorer();
  const batches = ['a.pdf', 'b.pdf', 'c.pdf'].map(name => [{ storedPath: name, originalName: name }]);
  runtime.turn.uploadAssetBatches = batches;
  const upload = { type: 'action', text: 'Upload the offer' };
  await answerTo('assistant_v2_report', report(withSteps(upload, ...plan, upload)));
  const files = runtime.getResult().draftTestCase?.steps.map(({ fileAssets }) => fileAssets);
  expect(files).toEqual([batches[0], undefined, undefined, undefined, batches[1]]);
});

test('the report of a phone shows its last screen, if there is one', async () => {
  const saved: unknown[] = [];
  // The phone delivers one picture and then fails. The second report must be accepted all the
  // same, with a message that claims no screenshot and without a second image being saved.
  const takeScreenshot = vi
    .fn()
    .mockResolvedValueOnce({ base64: 'UE5H' })
    .mockRejectedValue(new Error('No phone'));
  const { messages, answerTo } = newExplorer({
    config: { platform: 'mobile' },
    deps: {
      mobileMcpService: { takeScreenshot } as never,
      imageStorageService: { save: async image => void saved.push(image) },
    },
  });
  for (const _ of [1, 2]) expect(await answerTo('assistant_v2_report', report())).toEqual({ status: 'ok' });
  expect(messages.map(({ hasScreenshot }) => hasScreenshot)).toEqual([true, undefined]);
  expect(saved).toMatchObject([{ type: 'message', messageId: messages[0].id, base64: 'UE5H' }]);
});

// ---- Claims that the turn itself speaks against

const failedWait: EvidenceAction = {
  toolName: 'wait_for_element',
  intent: 'Check that the order is placed',
  verificationTarget: 'Order placed',
  error: 'Text "Order placed" not found within 5s.',
  timestamp: 1,
};

// The last check of the turn failed while the report speaks of success. The agent gets one chance
// to look again. If it repeats its claim, the turn ends, but as blocked.
test('success over a failed check is sent back once and then ends blocked', async () => {
  const { runtime, messages, call } = newExplorer();
  const seen = vi.spyOn(runtime.loopEvidence, 'recentActionsSnapshot').mockReturnValue([failedWait]);
  const first = await call('assistant_v2_report', report());
  expect(first).toMatchObject({
    response: { status: 'verification_unsatisfied', failedCheck: failedWait.intent },
  });
  expect(first.done).toBeUndefined();

  const second = await call('assistant_v2_report', report());
  expect(second).toMatchObject({ response: { status: 'blocked' }, done: true });
  // The agent's own words stay at the end of the summary, behind the notice that the work is not
  // finished, so the reader sees both.
  const summary = expect.stringMatching(/^Not finished: .* The cart works\.$/);
  const verificationConflict = expect.objectContaining({ target: 'Order placed' });
  expect(runtime.getResult()).toMatchObject({ status: 'blocked', summary, verificationConflict });
  expect(messages.at(-1)).toMatchObject({ text: summary, actionArgs: { status: 'blocked' } });

  // An agent that made the check good has told the truth.
  const honest = newExplorer();
  seen.mockRestore();
  // Without its error the same wait counts as passed. Placed after the failed one, it settles the
  // check, and the report is accepted at once.
  const { error: _, ...passedWait } = failedWait;
  vi.spyOn(honest.runtime.loopEvidence, 'recentActionsSnapshot').mockReturnValue([failedWait, passedWait]);
  expect(await honest.answerTo('assistant_v2_report', report())).toEqual({ status: 'ok' });
});

// While a verification mail is expected, a report without any look into the inbox is an error.
// Once the agent has looked and found nothing, sending it back would not help, so the user is
// asked instead.
test('an account is created only when its verification mail was read', async () => {
  const { runtime, answerTo } = newExplorer({ config: { testingEmailPolicy } });
  runtime.emailState._emailVerificationExpected = true;
  expect((await answerTo('assistant_v2_report', report())).error).toContain('check_email was never called');

  // The state is set by hand to one check, made just now, that found 0 mails.
  Object.assign(runtime.emailState, {
    _checkEmailCallCount: 1,
    _lastCheckEmailCount: 0,
    _firstCheckEmailAt: Date.now(),
  });
  expect(await answerTo('assistant_v2_report', report())).toEqual({ status: 'awaiting_user_reply' });
  expect(runtime.getResult()).toMatchObject({
    status: 'blocked',
    summary: expect.stringMatching(/^ask_user: \[email-wait\] .*What would you like to do\?$/),
    userPause: { kind: 'email_wait' },
  });
});

// The agent did try, and the failure is not its own, so the expected mail no longer blocks the
// report. The summary has to open with the failure, or the user would take the account as
// verified.
test('an inbox that cannot be read holds no report back', async () => {
  const fetchRecentEmails = async () => Promise.reject(new Error('Timed out'));
  const { runtime, answerTo } = newExplorer({
    config: { testingEmailPolicy },
    deps: { emailService: { fetchRecentEmails } as never },
  });
  runtime.emailState._emailVerificationExpected = true;
  expect(await answerTo('check_email', { email: 'qa+k1@inbox.test' })).toMatchObject({ status: 'error' });
  expect(await answerTo('assistant_v2_report', report())).toEqual({ status: 'ok' });
  expect(runtime.getResult().summary).toMatch(/^The inbox could not be read/);
});

// The mail is expected here too and `check_email` was not called, but the address is the user's
// own. Demanding a look into that inbox would ask for something the agent cannot do.
test("the user's own inbox is not the agent's to read", async () => {
  const userProvidedTestEmail = 'ann@home.test';
  const { runtime, answerTo } = newExplorer({ config: { testingEmailPolicy, userProvidedTestEmail } });
  runtime.emailState._emailVerificationExpected = true;
  expect(await answerTo('assistant_v2_report', report())).toEqual({ status: 'ok' });
});

// Three stages on one runtime: a plan that names a role before one was selected, a plan that
// leaves out the selected role, and one that matches it. Upper and lower case make no difference
// between "Admin" and "admin".
test('a plan signs in as the role that the agent worked as', async () => {
  const credentialRoleCatalog = { roles: ['Admin', 'Support'], seeded: ['Support'], busy: ['Admin'] };
  const { runtime, answerTo } = newExplorer({ config: { credentialRoleCatalog } });
  const as = (credentialRole: string) =>
    report(withSteps({ type: 'setup', text: 'Sign in', authRole: 'login', credentialRole }, ...plan));
  expect(await answerTo('assistant_v2_report', as('Admin'))).toMatchObject({
    status: 'credential_role_selection_required',
    roles: ['admin'],
  });
  await answerTo('select_credential_role', { role: 'admin' });
  expect(await answerTo('assistant_v2_report', report())).toMatchObject({
    status: 'credential_role_mismatch',
    missingRoles: ['Admin'],
  });
  // The plan is in order now, yet the run ends as blocked. The catalog lists this role as busy and
  // not as seeded. The agent's own "ok" is kept beside it.
  expect(await answerTo('assistant_v2_report', as('admin'))).toEqual({ status: 'blocked' });
  expect(runtime.getResult()).toMatchObject({ status: 'blocked', reportedStatus: 'ok' });
});

// The mismatch is pointed out three times, more often than most faults here, and the fourth report
// passes. Without that limit an agent that never understands the hint could not finish.
test('an agent that never names its role in the plan gets its work through all the same', async () => {
  const credentialRoleCatalog = { roles: ['Admin'], seeded: ['Admin'], busy: [] };
  const { answerTo } = newExplorer({ config: { credentialRoleCatalog } });
  await answerTo('select_credential_role', { role: 'Admin' });
  const statuses: unknown[] = [];
  for (let round = 0; round < 4; round++)
    statuses.push((await answerTo('assistant_v2_report', report())).status);
  expect(statuses).toEqual([...Array(3).fill('credential_role_mismatch'), 'ok']);
});

// The value is looked up in the page snapshots of the session. AB-991234 stands in a message and
// AB-551234 on the start page, but AB-771234 nowhere. All three reports are accepted; only the
// result of the last one is marked.
test('a value that no page showed marks the result', async () => {
  vi.stubEnv('ZORVANTA_COMPLETION_EVIDENCE_FLOOR', '1');
  const answer = async (value: string) => {
    // A new explorer for each value keeps a mark or a refusal from one report out of the next.
    const { runtime, session, messages, answerTo } = newExplorer();
    runtime._currentTaskDescription = 'Find the order number';
    runtime.turn.startPage = { url: 'https://shop.test/', pageSnapshot: '- text: Last order AB-551234' };
    const a11ySnapshotText = '- heading "Thank you"\n- paragraph: Your order AB-991234 is on its way';
    messages.push({ id: 'm1', sessionId: session.id, role: 'model', timestamp: 1, a11ySnapshotText });
    const extractedValues = [{ descriptor: 'order number', value }];
    expect(await answerTo('assistant_v2_report', report({ extractedValues }))).toEqual({ status: 'ok' });
    return runtime.getResult().verificationConflict?.source;
  };
  expect(await answer('AB-991234')).toBeUndefined();
  expect(await answer('AB-551234')).toBeUndefined();
  expect(await answer('AB-771234')).toBe('completion_ungrounded');
});

// Opening, scrolling and taking a screenshot leave no deed, so the report is held back once. When
// the agent insists, the plan is kept, but the summary says that it was not run, and "The total"
// moves from `tested` to `notTested`.
test('a plan that was never carried out does not pass for a test', async () => {
  const opened = { response: { status: 'ok' } };
  const { runtime, answerTo } = newExplorer();
  runtime.deeds.clear();
  vi.spyOn(runtime.actionPaths, 'executeAction').mockResolvedValue(opened as never);
  // Who only opens and scrolls a page has tested nothing.
  for (const look of ['navigate', 'scroll_document', 'screenshot']) await answerTo(look);
  const coverage = [{ area: 'Cart', tested: ['The total'] }];
  expect(await answerTo('assistant_v2_report', report({ coverage }))).toMatchObject({
    status: 'nothing_tested',
  });
  // The user may have asked for no more than a plan.
  expect(await answerTo('assistant_v2_report', report({ coverage }))).toEqual({ status: 'ok' });
  expect(runtime.getResult()).toMatchObject({
    summary: 'This plan was not run: nothing was tested. The cart works.',
    coverage: [{ area: 'Cart', tested: [], notTested: ['The total'] }],
  });
});

// An agent that takes over a page gets the same question, but its second report goes through with
// the summary unchanged, without the notice that nothing was tested.
test('whoever takes over and does nothing is asked once whether something is left to do', async () => {
  const { runtime, answerTo } = newExplorer({ deps: { takesOverPage: true } });
  runtime.deeds.clear();
  expect(await answerTo('assistant_v2_report', report())).toMatchObject({ status: 'nothing_tested' });
  expect(await answerTo('assistant_v2_report', report())).toEqual({ status: 'ok' });
  expect(runtime.getResult().summary).toBe('The cart works.');
});

// The click returns an error, because the page was lost meanwhile, and still counts as a deed.
// Otherwise the report of a crash would be refused for having tested nothing.
test('whoever has clicked what crashes the page has used the app', async () => {
  const { runtime, answerTo } = newExplorer();
  runtime.deeds.clear();
  const crashed = { response: { status: 'error', error: LOST_MEANWHILE } };
  vi.spyOn(runtime.actionPaths, 'executeAction').mockResolvedValue(crashed as never);
  await answerTo('click_at', { label: 'Pay' });
  expect([...runtime.deeds]).toEqual(['click_at Pay']);
});

// Only the exact verdict that looking is enough lets the report pass, and looking is then recorded
// as the deed. An answer that is none of the known ones, such as "hm", counts like a demand for
// more.
test.each([
  ['looking is enough', { status: 'ok' }, ['look at the app']],
  ['takes more', { status: 'nothing_tested' }, undefined],
  ['hm', { status: 'nothing_tested' }, undefined],
])('of an agent that has only looked, the judge says: %s', async (verdict, answer, deeds) => {
  const model = fakeModel(async () => modelAnswer(callTool('return_answer', { verdict, faults: [] })));
  const { runtime, answerTo } = newExplorer({ deps: { model, supervisorService: {} as never } });
  runtime.deeds.clear();
  const coverage = [{ area: 'Start page', tested: ['It names the price'] }];
  expect(await answerTo('assistant_v2_report', report({ coverage }))).toMatchObject(answer);
  expect(runtime.getResult().deeds).toEqual(deeds);
});

// The agent asks to withdraw three issues, and one is dismissed. "slip" is a draft of this turn.
// "known" is confirmed, so the agent can no longer take it back. "others" is in the repository but
// not among the issues that this turn reported, so it must not be written at all.
test('a defect that turned out to be none does not reach the user, and one that the user knows stays', async () => {
  const { runtime, answerTo, session } = newExplorer();
  const issue = (id: string, status: IssueRecord['status']) => ({
    ...{ id, status, title: id, description: '', severity: 'high', category: 'logical', confidence: 1 },
    ...{ projectId: session.projectId, reproSteps: [], hasScreenshot: false },
    ...{ url: '', detectedInSessionId: session.id, detectedAt: 1, createdAt: 1, updatedAt: 1 },
  });
  const { issuesRepo } = runtime.baseDeps;
  const stored = [
    issue('slip', 'draft'),
    issue('known', 'confirmed'),
    issue('true', 'draft'),
  ] as IssueRecord[];
  const ofOthers = issue('others', 'draft') as IssueRecord;
  vi.spyOn(issuesRepo, 'list').mockResolvedValue([...stored, ofOthers]);
  const upsert = vi.spyOn(issuesRepo, 'upsert');
  runtime.turn.reportedIssues = stored.map(toReportedIssue);
  await answerTo('assistant_v2_report', report({ withdrawnIssues: ['slip', 'known', 'others'] }));
  expect(runtime.turn.reportedIssues.map(({ id }) => id)).toEqual(['known', 'true']);
  expect(upsert).toHaveBeenCalledWith(
    expect.objectContaining({ id: 'slip', status: 'dismissed', dismissedAt: 0 }),
  );
  expect(upsert).not.toHaveBeenCalledWith(expect.objectContaining({ id: 'others' }));
});

// The run is played with 7 actions and then with 25. At 7 neither the report nor a click mentions
// the unused button. At 25 the next click names it once, and the click after that is silent again.
test('an agent hears halfway of what it has only seen, and a long run is not sent back for more', async () => {
  const { runtime, session, messages, answerTo } = newExplorer();
  const used: EvidenceAction[] = Array.from({ length: 25 }, () => ({
    ...{ timestamp: 1, toolName: 'click_at', label: 'Add', changes: [] },
  }));
  const step = { id: 'step', sessionId: session.id, role: 'system', timestamp: 1 } as const;
  messages.push(...used.map(() => ({ ...step, actionName: 'click_at', actionArgs: { label: 'Add' } })));
  const see = (name: string) =>
    messages.push({
      ...{ id: name, sessionId: session.id, role: 'system', timestamp: 1 },
      a11ySnapshotText: `- button "${name}" [ref=e1]`,
    });
  // Each call builds its own answer. With one shared object, an `untried` hint added to the first
  // click could show up in the next.
  vi.spyOn(runtime.actionPaths, 'executeAction').mockImplementation(async () => ({
    response: { status: 'ok' },
  }));
  see('Duplicate');
  runtime.loopEvidence.actionsOfRun = used.slice(0, 7);
  expect(await answerTo('assistant_v2_report', report())).toEqual({ status: 'ok' });
  expect(await answerTo('click_at')).toEqual({ status: 'ok' });

  runtime.loopEvidence.actionsOfRun = used;
  expect((await answerTo('click_at')).untried).toMatch(/ordinary way.*: "Duplicate"$/s);
  expect(await answerTo('click_at')).toEqual({ status: 'ok' });
  // A new control appears that was not used either, but the agent was already sent further once in
  // this turn, so the report is accepted.
  see('Archive');
  expect(await answerTo('assistant_v2_report', report())).toEqual({ status: 'ok' });

  // With the counter back at 0 the report can be sent back again. The pattern lets only "Archive"
  // follow the colon: "Duplicate" was named before and is not repeated.
  runtime.turn.timesSentFurther = 0;
  expect((await answerTo('assistant_v2_report', report())).instruction).toMatch(
    /never used them:\n[^\n]*: "Archive"\nTry/,
  );
  expect(await answerTo('assistant_v2_report', report())).toEqual({ status: 'ok' });
});

// The rows cover both ways to end a turn, by a report and by a question. No issue was filed for
// the fault, so the first call comes back whatever the status is, and the second ends as that
// status would.
test.each([
  ['assistant_v2_report', { status: 'done' }, 'ok'],
  ['assistant_v2_report', { status: 'needs_user' }, 'awaiting_user_reply'],
  [
    'assistant_v2_report',
    {
      status: 'needs_user',
      summary: 'I tried it.',
      question: 'The code SAVE10 is not applied. Is that right?',
    },
    'awaiting_user_reply',
  ],
  ['ask_user', {}, 'awaiting_user_reply'],
])(
  'a fault that stands in words alone (%s, %j) is filed or taken back, and the agent hears of it once',
  async (tool, args, end) => {
    const fault = 'The code SAVE10 is not applied.';
    const asked: string[] = [];
    const model = fakeModel(async ({ prompt }) => {
      const question = JSON.stringify(prompt);
      asked.push(question);
      return modelAnswer(callTool('return_answer', { faults: [faultIn(question, 'SAVE10')] }));
    });
    // Only by that some sentences tell of one.
    const planRequest = { texts: ['SAVE10 must work'] };
    const deps = { model, supervisorService: {} as never, planRequest };
    const { runtime, answerTo } = newExplorer({ deps });
    const words = `Adding a lamp works. ${fault}`;
    // The fault stands in `summary` and in `context`, so the same arguments serve both tools.
    const told = report({ summary: words, context: words, question: 'Which card shall I use?', ...args });
    // Only the sentence with the fault is quoted. "Adding a lamp works." must not be held against
    // the agent.
    expect(await answerTo(tool, told)).toMatchObject({
      status: 'unfiled_faults',
      instruction: expect.stringMatching(/^You tell of faults .*: "The code SAVE10 is not applied." If it/),
    });
    expect(await answerTo(tool, told)).toEqual({ status: end });
    // Two calls were made, but the judge was asked about filed issues once: an agent that insists
    // is not judged again. The question has to include the user's request, without which the
    // sentence might not read as a fault.
    const questions = asked.filter(prompt => prompt.includes('Filed issues'));
    expect(questions).toEqual([expect.stringContaining(planRequest.texts[0]!)]);
    expect(runtime.getResult().isSummaryClear).toBeUndefined();
  },
);

// A report without a plan is refused before the model is asked anything, so no call is spent on
// words that will be sent again. The second report is read in full: two separate questions quote
// its summary.
test('no judge reads a report that comes back anyway, and the next one is read', async () => {
  const read: string[] = [];
  const model = fakeModel(async ({ prompt }) => {
    read.push(JSON.stringify(prompt));
    return modelAnswer(callTool('return_answer', { faults: [], denied: [] }));
  });
  const { answerTo } = newExplorer({ deps: { model, supervisorService: {} as never } });
  const unplanned = await answerTo('assistant_v2_report', report({ draftTestCase: undefined }));
  expect([unplanned.status, read]).toEqual(['missing_test_plan', []]);
  await answerTo('assistant_v2_report', report({ summary: 'The cart forgets its lamps.' }));
  expect(read.filter(prompt => prompt.includes('forgets its lamps'))).toHaveLength(2);
});

// A denial counts if its sentence is in the report and its fact is in the records. Only the first
// of the three answers meets both; the others stand for a judge that makes something up.
test('a report is held against what the browser has recorded, and whoever insists has looked again', async () => {
  const sentence = 'The order was placed.';
  const answers = [
    { sentence, fact: 'alert "Card declined" appeared' },
    { sentence: 'Nobody has said this.', fact: 'alert "Card declined" appeared' },
    { sentence, fact: 'Nobody has recorded this.' },
  ];
  const model = fakeModel(async () =>
    modelAnswer(callTool('return_answer', { faults: [], denied: answers })),
  );
  const { runtime, answerTo } = newExplorer({ deps: { model, supervisorService: {} as never } });
  // Recorded like this, the change reads as `alert "Card declined" appeared`, the wording that the
  // judge has to quote.
  const changes = [{ what: 'came', role: 'alert', name: 'Card declined' }];
  runtime.loopEvidence.actionsOfRun = [{ toolName: 'click_at', label: 'Pay', changes } as never];
  const { status, instruction } = await answerTo('assistant_v2_report', report({ summary: sentence }));
  expect(status).toBe('denied_by_records');
  // Two matches mean that sentence and fact are each named once. Had an invented denial been kept,
  // one of them would appear again.
  expect(String(instruction).match(/The order was placed|Card declined/g)).toHaveLength(2);
  expect(await answerTo('assistant_v2_report', report({ summary: sentence }))).toEqual({ status: 'ok' });
});

// The crash is known only from the note on the action, while the report says that all is well. The
// fake judge finds a fault only if its question holds the note's words, so the refusal proves that
// the note was put before it.
test('an app that has crashed on a phone is no sound one, whatever the report leaves out', async () => {
  const note = describeClosedApp('com.shop');
  const model = fakeModel(async ({ prompt }) => {
    const question = JSON.stringify(prompt);
    const faults = question.includes('closed by itself') ? [faultIn(question, 'closed by itself')] : [];
    return modelAnswer(callTool('return_answer', { faults }));
  });
  const { runtime, answerTo } = newExplorer({
    deps: { model, supervisorService: {} as never },
  });
  runtime.loopEvidence.actionsOfRun = [{ toolName: 'mobile_tap', note } as never];
  const summary = 'Adding a lamp works.';
  expect(await answerTo('assistant_v2_report', report({ summary }))).toMatchObject({
    status: 'unfiled_faults',
  });
  // The agent insists on the same summary and gets through, but the note is appended to it, so the
  // crash is not lost.
  await answerTo('assistant_v2_report', report({ summary }));
  expect(runtime.getResult().summary, 'the lead agent hears of it all the same').toBe(`${summary} ${note}`);
});
