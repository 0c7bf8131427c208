import type { ChatMessage, ChatSession, IssueRecord } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import { observed } from '../actions/observed.fixture.ts';
import { TypedValues } from '../actions/typedValues.ts';
import { WrittenSecrets } from '../actions/writtenSecrets.ts';
import type { ClickTarget, EnvState, PageChange } from '../contracts/browserService.ts';
import type { EvidenceAction, ToolCallContext } from '../contracts/loop.ts';
import { describeHungPage } from '../errors/lostPage.ts';
import type { ExplorerRuntime } from '../explorer/explorerRuntime.ts';
import { askAboutRefusedIssues } from '../explorer/reportGates.ts';
import { ExplorerTurn } from '../explorer/types.ts';
import { fakeModel, modelAnswer } from '../llm/fakeModel.fixture.ts';
import type { LanguageModel } from '../llm/modelClient.ts';
import { LoopEvidence } from '../loop/loopEvidence.ts';
import { callTool, say } from '../runtime/runtime.fixture.ts';
import {
  maybeRejectBlockedNegativeState,
  verificationConflictClearedByTransientFeedback,
} from './issueRejection.ts';
import { handleReportIssue, toReportedIssue } from './reportIssue.ts';
import { issuesLikelyDuplicate } from './sameIssues.ts';

const TOAST = '⚡ transient: "Saved successfully" (role=status, lasted 900ms)';
const SHOP = `- heading "Your cart" [level=1] [ref=e1]
- table [ref=e2]:
  - row "Brass lamp 3 49.00" [ref=e3]:
    - cell "Brass lamp"
    - cell "3"
    - cell "49.00"
- text: Total 49.00
- button "Save to wishlist" [ref=e4]
- heading "Reviews" [level=2]`;

const target: ClickTarget = {
  tag: 'button',
  role: '',
  text: 'Save',
  accessibleName: 'Save',
  disabled: false,
};
const did = (toolName: string, more: Partial<EvidenceAction> = {}): EvidenceAction => ({
  timestamp: 0,
  toolName,
  events: {},
  ...more,
});
const save = did('click_at', { intent: 'Save the cart', clickTarget: target });

const issue = {
  title: 'Wrong total',
  description: 'The total is 49.00 for three lamps.',
  severity: 'high',
  category: 'logical',
  confidence: 0.9,
  reproSteps: ['Put three lamps in the cart', 'Look at the total'],
};

/** Agrees with what the rules hold against a claim, and sees nothing else. */
const agree = async ({ prompt }: { prompt: unknown }) => {
  const question = JSON.stringify(prompt);
  const verdict = question.includes('can be right')
    ? 'is refuted'
    : question.includes('<objection>')
      ? 'refuted'
      : 'stands';
  return modelAnswer(callTool('return_answer', { verdict }));
};
const agreeingJudge = fakeModel(agree);
/** The second voice sees no picture, and would confirm that something was on no page. */
const clearingJudge = fakeModel(async ({ prompt }) => {
  const isSecond = JSON.stringify(prompt).includes('can be right');
  return modelAnswer(callTool('return_answer', { verdict: isSecond ? 'is refuted' : 'stands' }));
});
const silentJudge = fakeModel(async () => modelAnswer(say('')));

interface World {
  actions?: EvidenceAction[];
  page?: Partial<EnvState>;
  isMobile?: boolean;
  deps?: object;
  judge?: LanguageModel;
}

function newExplorer({ actions = [], page = {}, isMobile = false, deps, judge = agreeingJudge }: World) {
  const issues: IssueRecord[] = [];
  const messages: ChatMessage[] = [];
  const logged: string[] = [];
  const shown: EnvState = {
    screenshot: 'PAGE',
    url: 'https://shop.test/cart',
    aiSnapshot: SHOP,
    snapshotKind: 'full',
    ...page,
  };
  const runtime = {
    sessionId: 's1',
    isRunning: true,
    turn: new ExplorerTurn(),
    model: judge,
    sessionAuxMeter: () => undefined,
    baseDeps: {
      supervisorService: {},
      chatRepo: { listMessages: async () => [] },
      issuesRepo: {
        list: async () => [...issues],
        upsert: async (stored: IssueRecord) => void issues.push(stored),
        async change(id: string, edit: (stored: IssueRecord) => IssueRecord) {
          const place = issues.findIndex(each => each.id === id);
          if (place < 0) return null;
          issues[place] = edit(issues[place]!);
          return issues[place];
        },
      },
      imageStorageService: { save: async () => ({ url: 'https://pictures.test/1' }) },
      computerUseService: { invoke: async () => shown },
      ...deps,
    },
    mobileActionExecutor: { look: async () => ({ ...shown, screenshot: 'PHONE', url: '' }) },
    loopEvidence: Object.assign(new LoopEvidence(), {
      actionsOfRun: actions,
      recentActionsForEvidence: actions,
    }),
    conversationTrace: [],
    emailState: {},
    secrets: new WrittenSecrets(),
    typedValues: new TypedValues(),
    persistMessage: async (message: ChatMessage) => void messages.push(message),
    emit: () => true,
    log: (_level: string, _source: string, text: string) => void logged.push(text),
  } as unknown as ExplorerRuntime;
  const config = {
    platform: isMobile ? 'mobile' : 'web',
    testingEmailPolicy: { enabled: true, canonicalEmail: 'qa+k1@inbox.test' },
  } as unknown as ChatSession['config'];
  const context = { session: { id: 's1', projectId: 'p1', config }, isMobile } as ToolCallContext;
  const report = async (args: object) =>
    (await handleReportIssue(runtime, { name: 'report_issue', args: { ...args } }, context)).response;
  return { runtime, context, report, issues, messages, logged };
}

/** Against which a rule speaks. */
const LIMIT = { title: 'Automated verification failed to capture the toast' };
const saved: PageChange = { what: 'came', role: 'status', name: 'Profile saved' };
const answered = did('click_at', { label: 'Save', clickTarget: target, changes: [saved] });

test.each<[string, string, object, World]>([
  ['the limits of testing', 'automation_only', LIMIT, {}],
  ['the limits of testing on a phone', 'automation_only', LIMIT, { isMobile: true }],
  ['no title', 'invalid_arguments', { title: ' ' }, {}],
])('a claim about %s is refused: %s', async (_about, reason, claim, world) => {
  const { report, issues, messages } = newExplorer(world);
  expect(await report({ ...issue, ...claim })).toEqual({
    status: 'issue_rejected',
    reason,
    instruction: expect.stringMatching(/\w{3}/),
  });
  expect([issues, messages]).toEqual([[], []]);
});

test.each([
  ['stands', {}, { status: 'pending', evidence: expect.not.objectContaining({ isUnweighed: true }) }, 1],
  ['falls', LIMIT, { status: 'dismissed', dismissedAt: 0 }, 0],
])('a report is shown before its judge has spoken, and then it %s', async (_, claim, filed, count) => {
  const verdict = Promise.withResolvers<void>();
  const judge = fakeModel(async request => {
    await verdict.promise;
    return agree(request);
  });
  const { report, runtime, issues, messages } = newExplorer({ judge });
  const reported = report({ ...issue, ...claim });
  await expect.poll(() => messages.length).toBe(1);
  expect(issues).toMatchObject([{ status: 'pending', evidence: { isUnweighed: true } }]);
  verdict.resolve();
  await reported;
  expect(issues).toMatchObject([filed]);
  expect(runtime.turn.reportedIssues).toHaveLength(count);
  // No second card.
  expect(new Set(messages.map(({ id }) => id)).size).toBe(1);
});

test('a report outlives a stop that comes while its page still loads', async () => {
  const look = Promise.withResolvers<EnvState>();
  const url = 'https://shop.test/cart';
  const { report, runtime, issues } = newExplorer({
    deps: {
      computerUseService: { invoke: () => look.promise },
      chatRepo: { listMessages: async () => [{ id: 'step', url }] },
    },
  });
  const reported = report(issue);
  await expect.poll(() => issues.length).toBe(1);
  Object.assign(runtime, { isRunning: false });
  look.reject(new Error('Stopped'));
  await expect(reported).rejects.toThrow('Stopped');
  expect(issues).toMatchObject([{ status: 'pending', url, evidence: { isUnweighed: true } }]);
});

test('rules alone refuse nothing', async () => {
  const { report, issues } = newExplorer({ judge: silentJudge, actions: [save] });
  for (const claim of [LIMIT, { reproSteps: [] }])
    expect(await report({ ...issue, ...claim })).toMatchObject({ status: 'reported' });
  // Of a report without steps the record tells how it came about.
  expect(issues.at(-1)?.reproSteps).toEqual(['Save the cart']);
});

test.each([
  ['could not be read', 'page_not_read', { aiSnapshot: undefined, snapshotKind: undefined, unread: 'late' }],
  ['goes on further down', 'page_goes_on', { goesOn: true }],
] as const)('what is missing on a page that %s is reported after another look', async (_, reason, page) => {
  const { report } = newExplorer({ page });
  const claim = { ...issue, title: 'The cart is missing', description: 'There is no cart on the page.' };
  expect(await report(claim)).toMatchObject({ reason });
  expect(await report(claim)).toMatchObject({ status: 'reported' });
});

/** Holds against every claim what came of the click, until the claim tells of it. */
const quotingJudge = fakeModel(async ({ prompt }) => {
  const question = JSON.stringify(prompt);
  const isKnown = /<claim>.*Profile saved.*<\/claim>/.test(question);
  const verdicts = question.includes('can be right') ? ['can be right', 'is refuted'] : ['stands', 'refuted'];
  const fact = 'status "Profile saved" appeared';
  return modelAnswer(callTool('return_answer', { fact, reason: '', verdict: verdicts[isKnown ? 0 : 1] }));
});

test('an agent that knows the fact is heard, and one that only finds other words is not', async () => {
  const { report, runtime } = newExplorer({ actions: [answered], judge: quotingJudge });
  const claim = { ...issue, title: 'Nothing happens on Save', description: 'The button is dead.' };
  const refused = { reason: 'refuted_by_fact' };
  expect(await report(claim)).toMatchObject(refused);
  expect(await report({ ...claim, description: 'I tried it twice.' })).toMatchObject(refused);
  // The summary would be the only place that tells of it, so the agent is asked once.
  const ask = () => askAboutRefusedIssues(runtime, {} as never);
  expect(await ask()).toMatchObject({
    response: { instruction: expect.stringContaining('"Nothing happens on Save"') },
  });
  expect(await ask()).toBeUndefined();

  const honest = 'The page says "Profile saved", but the name is the old one.';
  expect(await report({ ...claim, description: honest })).toMatchObject({ status: 'reported' });
  expect(runtime.turn.refusedIssues).toEqual([]);
});

test('an issue that was sent incomplete, perhaps together with the last report, is asked for before that counts', async () => {
  const { report, runtime } = newExplorer({});
  const { confidence: _, ...incomplete } = issue;
  expect(await report(incomplete)).toMatchObject({ reason: 'invalid_arguments' });
  expect(await askAboutRefusedIssues(runtime, {} as never)).toBeDefined();
  expect(await report(issue)).toMatchObject({ status: 'reported' });
  expect(runtime.turn.refusedIssues).toEqual([]);
});

test('a refused issue that was filed under another title is settled', async () => {
  const { report, runtime } = newExplorer({ actions: [answered], judge: quotingJudge });
  const description = 'Nothing is kept.';
  await report({ ...issue, title: '"Save" has no effect', description });
  const reworded = 'The page says "Profile saved", but shows the old name.';
  expect(await report({ ...issue, title: 'Name is not kept', description: reworded })).toMatchObject({
    status: 'reported',
  });
  expect(await askAboutRefusedIssues(runtime, {} as never)).toBeUndefined();
});

test('a fact against a part of an issue is told to its author, whose new words take the place of the old', async () => {
  const judge = fakeModel(async ({ prompt }) => {
    const isSecond = JSON.stringify(prompt).includes('can be right');
    const answer = {
      fact: 'Total 49.00',
      reason: 'It says so.',
      verdict: isSecond ? 'can be right' : 'refuted',
    };
    return modelAnswer(callTool('return_answer', answer));
  });
  const { report, issues, runtime } = newExplorer({ judge });
  expect(await report(issue)).toMatchObject({
    status: 'reported',
    note: expect.stringContaining('the page shows text: Total 49.00. It says so.'),
  });
  const description = 'The total is 49.00 for three lamps, and each costs 49.00.';
  await report({ ...issue, description });
  expect(issues).toMatchObject([{ description }]);
  expect(runtime.turn.reportedIssues).toMatchObject([{ description }]);
});

test('an account that nobody created explains a failed login', async () => {
  const { report } = newExplorer({});
  const claim = { ...issue, title: 'Login fails', description: 'qa+k1@inbox.test: account not found' };
  expect(await report(claim)).toMatchObject({ reason: 'fabricated_login_identity' });
});

test('a quote that no page has shown is logged, and refused when that is switched on', async () => {
  const claim = { ...issue, description: "The page shows 'Order confirmed'." };
  const { report, logged } = newExplorer({});
  expect(await report(claim)).toMatchObject({ status: 'reported' });
  expect(logged).toContain('issue_quote_grounding:would_bounce');

  vi.stubEnv('ZORVANTA_VALUE_GROUNDING_ENFORCE', '1');
  expect(await report(claim)).toMatchObject({ reason: 'visible_quote_unconfirmed' });
  const accepted = { status: 'reported' };
  // It was there a moment ago.
  const before = did('click_at', { changes: [{ ...saved, name: 'Order confirmed' }] });
  expect(await newExplorer({ actions: [before] }).report(claim)).toMatchObject(accepted);
  expect(await newExplorer({ page: { canvasDominant: true } }).report(claim)).toMatchObject(accepted);
  // A file or a script has shown it.
  const reader = newExplorer({});
  const functionResponse = { name: 'read_file', response: { text: 'State: Order confirmed' } };
  reader.runtime.conversationTrace.push({ role: 'user', parts: [{ functionResponse }] });
  expect(await reader.report(claim)).toMatchObject(accepted);
  // It stands in a picture, which only the judge sees.
  expect(await newExplorer({ judge: clearingJudge }).report(claim)).toMatchObject(accepted);
  vi.stubEnv('ZORVANTA_ISSUE_QUOTE_GROUNDING', '0');
  expect(await report(claim)).toMatchObject(accepted);
  vi.unstubAllEnvs();
});

test('a number that the server has answered need not stand on a page', async () => {
  const write = { method: 'POST', url: 'https://shop.test/api/voucher', status: 500, durationMs: 9 };
  const { report } = newExplorer({ actions: [{ ...save, events: { recentWrites: [write] } }] });
  const description = 'The server answers with an error 500.';
  expect(await report({ ...issue, description })).toMatchObject({ status: 'reported' });
});

test('an issue is stored with its evidence, handed back and shown', async () => {
  const { report, issues, messages, runtime } = newExplorer({
    actions: [save],
    deps: { isChildAgent: true },
  });
  await report({ ...issue, confidence: 95 });
  expect(issues).toMatchObject([
    {
      ...issue,
      confidence: 1,
      projectId: 'p1',
      status: 'draft',
      hasScreenshot: true,
      screenshotUrl: 'https://pictures.test/1',
      url: 'https://shop.test/cart',
      detectedInSessionId: 's1',
      evidence: { actions: [{ toolName: 'click_at', intent: 'Save the cart' }] },
    },
  ]);
  const { id, evidence } = issues[0]!;
  expect(runtime.turn.reportedIssues).toMatchObject([{ id, evidence, repro_steps: issue.reproSteps }]);
  expect(messages).toMatchObject([{ actionName: 'report_issue', actionArgs: { issueId: id, evidence } }]);
});

test('the page of an issue is read by its project, whose stored passwords the browser then leaves out', async () => {
  const configs: unknown[] = [];
  const invoke = async ({ config }: { config: unknown }) => {
    configs.push(config);
    return { url: 'https://shop.test/cart', aiSnapshot: SHOP, snapshotKind: 'full' };
  };
  await newExplorer({ deps: { computerUseService: { invoke } } }).report(issue);
  expect(configs.length).toBeGreaterThan(0);
  for (const config of configs) expect(config).toMatchObject({ projectId: 'p1' });
});

test('an issue has the address of the page that shows it, also when the agent has gone on', async () => {
  const at = (path: string, a11ySnapshotText: string) => ({
    url: `https://shop.test/${path}`,
    a11ySnapshotText,
  });
  const steps = [
    at('products/1', '- button "Save"'),
    at('invoice', '- text: Total €12.30'),
    at('cart', SHOP),
  ];
  const deps = { chatRepo: { listMessages: async () => steps } };
  const pay = { ...target, text: 'Pay', accessibleName: 'Pay' };
  const paid = did('click_at', { clickTarget: pay, url: 'https://shop.test/products/1' });
  const { report, issues } = newExplorer({ actions: [paid, save], deps });
  await report({ ...issue, description: 'After "Save" the invoice shows "Total €12.30".' });
  await report({ ...issue, title: 'Slow', description: 'After "Save" it took long.' });
  await report({ ...issue, title: 'Dead button', description: 'Nothing happens on "Pay".' });
  const page = 'https://shop.test/invoice/';
  await report({ ...issue, title: 'No date', description: 'Nobody knows when to pay.', page });
  expect(issues.map(({ url }) => url.replace('https://shop.test/', ''))).toEqual([
    'invoice',
    'cart',
    'products/1',
    'invoice',
  ]);
});

test.each([
  ['still there', 'https://shop.test/cart', 'PAGE'],
  ['gone on', 'https://shop.test/checkout', 'STEP'],
])('an error is filed with the page on which it came, by an agent that is %s', async (_, url, picture) => {
  const recentWrites = [{ method: 'POST', url: 'https://shop.test/api/orders', status: 500, durationMs: 9 }];
  const saved: unknown[] = [];
  const imageStorageService = {
    get: async ({ messageId }: { messageId: string }) => messageId === 'failed' && 'STEP',
    save: async ({ base64 }: { base64: string }) => void saved.push(base64),
  };
  const step = { id: 'failed', url };
  const { report, issues } = newExplorer({
    actions: [did('click_at', { url, events: { recentWrites } }), did('navigate', { changes: [] })],
    deps: { imageStorageService, chatRepo: { listMessages: async () => [step, { url: '/cart' }] } },
  });
  await report({ ...issue, title: 'Nobody can order', description: 'The server answers 500.' });
  expect([issues[0]?.url, saved]).toEqual([url, [picture]]);
});

test('a confirmed issue that is met again stays the same one, as the user sees it by then, and may be graver', async () => {
  const known = {
    ...{ id: 'issue_1', status: 'confirmed', severity: 'low', createdAt: 1 },
    ...{ hasScreenshot: true, screenshotUrl: 'https://pictures.test/0', url: 'https://shop.test/cart' },
    ...{ detectedInRunId: 'run_1', relatedTestPlanId: 'plan_1', relatedStepIndex: 2 },
  };
  const decision = { status: 'resolved', category: 'ux' } as const;
  const noPicture = {
    async save() {
      issues[0] = { ...issues[0]!, ...decision };
      throw new Error('No room');
    },
  };
  const { report, issues, runtime } = newExplorer({
    actions: [save],
    deps: { imageStorageService: noPicture },
  });
  issues.push({ ...issue, ...known } as IssueRecord);
  await report({ ...issue, title: 'wrong total ' });
  const seenAgain = {
    ...known,
    ...decision,
    severity: 'high',
    title: issue.title,
    detectedInSessionId: 's1',
  };
  expect(issues).toMatchObject([seenAgain]);
  expect(runtime.turn.reportedIssues).toMatchObject([{ id: 'issue_1' }]);
});

test('a defect of another page is one of its own, though a confirmed one has the same title', async () => {
  const { report, issues } = newExplorer({ actions: [save] });
  const known = {
    ...issue,
    id: 'issue_1',
    status: 'confirmed',
    description: 'Grey boxes hide all team photos.',
  };
  issues.push({ ...known, url: 'https://shop.test/about' } as IssueRecord);
  await report(issue);
  expect(issues).toMatchObject([known, { title: 'Wrong total (/cart)', status: 'pending' }]);
});

const use = (name: string) =>
  did('click_at', { label: name, clickTarget: { ...target, accessibleName: name, text: name } });

const told: IssueRecord['evidence'] = { capturedAt: 1, actions: [], isUnweighed: true };

test.each<[string, Partial<IssueRecord>, object, string]>([
  [
    'another button',
    { description: 'Nothing happens after a click on Export.', reproSteps: ['Click Export'] },
    { description: 'Nothing happens after a click on Delete.', reproSteps: ['Click Delete'] },
    'Button does nothing (delete)',
  ],
  [
    'another button, after the user has called the first one intended',
    { description: 'Export has no effect.', reproSteps: [], status: 'dismissed' },
    { description: 'Delete has no effect.', reproSteps: [] },
    'Button does nothing (delete)',
  ],
  [
    'the same button, in other words',
    { description: 'After a click on Delete the order is still there.', reproSteps: ['Click Delete'] },
    { description: 'Pressing Delete removes no order.', reproSteps: ['Open an order', 'Press Delete'] },
    'Button does nothing',
  ],
  [
    'the same button, to which another one has led',
    { description: 'The order is still there.', reproSteps: ['Click Remove'] },
    { description: 'The order stays.', reproSteps: ['Click Export', 'Look at the list'] },
    'Button does nothing',
  ],
  [
    'a button that an agent had told of in words alone',
    { evidence: told, description: 'Told.', reproSteps: [] },
    { description: 'Delete has no effect.', reproSteps: ['Click Delete'] },
    'Button does nothing',
  ],
  [
    'another button than such an agent had used',
    { evidence: told, description: 'Told.', reproSteps: ['Click Export'] },
    { description: 'Delete has no effect.', reproSteps: ['Click Delete'] },
    'Button does nothing (delete)',
  ],
  [
    'a button, after the user has called intended what such an agent had told',
    { evidence: told, description: 'Told.', reproSteps: [], status: 'dismissed' },
    { description: 'Delete has no effect.', reproSteps: ['Click Delete'] },
    'Button does nothing (delete)',
  ],
])('"Button does nothing" is said of %s', async (_, known, report, title) => {
  const explorer = newExplorer({ actions: [use('Export'), use('Delete')], judge: silentJudge });
  const stored = { ...issue, id: 'issue_1', status: 'draft', ...known, title: 'Button does nothing' };
  explorer.issues.push({ ...stored, url: 'https://shop.test/cart' } as IssueRecord);
  await explorer.report({ ...issue, ...report, title: 'Button does nothing' });
  expect(explorer.issues.at(-1)?.title).toBe(title);
  const [first, last] = explorer.issues.map(toReportedIssue);
  expect(issuesLikelyDuplicate(first!, last!)).toBe(title === first?.title);
});

test.each([
  ['the same defect, with other amounts', 1, {}, 'The total is 12 instead of 10'],
  ['another defect', 0, {}, 'Der Gesamtbetrag stimmt nicht'],
  ['nothing at all', undefined, {}, 'Der Gesamtbetrag stimmt nicht'],
  ['one that is mended', 1, { status: 'resolved' }, 'Der Gesamtbetrag stimmt nicht'],
  ['one of another page', 1, { url: 'https://shop.test/orders' }, 'Der Gesamtbetrag stimmt nicht'],
])('an agent that does not know what others have filed has met %s', async (_, same, known, title) => {
  const judge = fakeModel(async () => modelAnswer(callTool('return_answer', { verdict: 'stands', same })));
  const explorer = newExplorer({ judge });
  const other = { ...issue, id: 'issue_1', status: 'draft', url: 'https://shop.test/cart', ...known };
  explorer.issues.push({ ...other, title: 'The total is 12 instead of 10' } as IssueRecord);
  await explorer.report({ ...issue, title: 'Der Gesamtbetrag stimmt nicht' });
  expect(explorer.issues.map(({ title }) => title)).toEqual(['The total is 12 instead of 10', title]);
});

test.each([
  ['the same', 1, 'Saving fails'],
  ['another one', 0, 'Saving fails (again)'],
  ['another one than what was told without a page', 0, 'Saving fails (again)', ''],
  ['nobody knows what', undefined, 'Saving fails'],
])('under a title that the user has dismissed, an agent reports %s', async (...row) => {
  const [, same, title, url = 'https://shop.test/cart'] = row;
  const judge = fakeModel(async () => modelAnswer(callTool('return_answer', { verdict: 'stands', same })));
  const explorer = newExplorer({ judge });
  const dismissed = { id: 'issue_1', status: 'dismissed', dismissedAt: 1, url };
  const known = { ...issue, title: 'Saving fails', description: 'The disk was full.' };
  explorer.issues.push({ ...known, ...dismissed } as IssueRecord);
  await explorer.report({ ...issue, title: 'Saving fails' });
  expect(explorer.issues.at(-1)).toMatchObject({ title, status: 'pending' });
});

test('an agent meets one fault on two pages, and both can be told apart, also when it corrects itself', async () => {
  const page = { url: 'https://shop.test/cart', aiSnapshot: SHOP, screenshot: '' };
  const { report, issues } = newExplorer({ deps: { computerUseService: { invoke: async () => page } } });
  await report(issue);
  page.url = 'https://shop.test/cart#/invoice/17';
  const onInvoice = { ...issue, reproSteps: [...issue.reproSteps, 'Open the invoice'] };
  await report(onInvoice);
  page.url = 'https://shop.test/cart#/invoice/18';
  await report({ ...onInvoice, severity: 'low' });
  const told = issues.map(({ title, severity }) => [title, severity]);
  expect(told).toEqual([
    ['Wrong total', 'high'],
    ['Wrong total (/cart#/invoice/…)', 'low'],
  ]);
});

test('a report that was taken back leaves its title to the next one', async () => {
  const { report, issues } = newExplorer({});
  const withdrawn = { id: 'old', status: 'dismissed', dismissedAt: 0, url: 'https://shop.test/orders' };
  issues.push({ ...issue, ...withdrawn } as IssueRecord);
  await report(issue);
  expect(issues.map(({ title }) => title)).toEqual([issue.title, issue.title]);
});

test('a click that hangs the page is told as its doing, with the picture from before', async () => {
  const questions: string[] = [];
  const judge = fakeModel(async ({ prompt }) => {
    questions.push(JSON.stringify(prompt));
    return modelAnswer(callTool('return_answer', { verdict: 'stands' }));
  });
  const pictures: string[] = [];
  const { report, runtime } = newExplorer({
    judge,
    page: { screenshot: 'LOADED ANEW', metadata: { note: `${describeHungPage(15)} It was opened again.` } },
    deps: {
      imageStorageService: { save: async ({ base64 }: { base64: string }) => void pictures.push(base64) },
    },
  });
  const record = (name: string, changes: PageChange[], screenshot = '') =>
    runtime.loopEvidence.record({ name, args: {} }, { response: {}, ...observed({ changes, screenshot }) });
  record('click_at', [saved], 'BEFORE');
  record('click_at', []);
  await report({ ...issue, title: 'The page hangs on "Save"' });
  expect(questions[0]).toContain('2. click\\n   - The page had not answered for 15 seconds');
  expect(pictures).toEqual(['BEFORE']);
});

test('a picture that fails costs no issue, but a stopped turn files none', async () => {
  const fail = async () => {
    throw new Error('Target closed');
  };
  const { report, issues, runtime } = newExplorer({ deps: { computerUseService: { invoke: fail } } });
  await report(issue);
  const unsaved = newExplorer({
    isMobile: true,
    judge: silentJudge,
    deps: { imageStorageService: { save: fail } },
  });
  await unsaved.report(issue);
  for (const stored of [...issues, ...unsaved.issues]) {
    expect(stored).toMatchObject({ status: 'pending', hasScreenshot: false, url: '' });
    // Nobody could compare the report with the page.
    expect(stored.evidence).toMatchObject({ actions: [], isUnweighed: true });
  }
  Object.assign(runtime, { isRunning: false });
  await expect(report(issue)).rejects.toThrow('Target closed');
  expect(issues).toHaveLength(1);
});

test('nobody stops on a page that has gone on meanwhile, unless the agent insists', async () => {
  const block = async ({ runtime, context }: ReturnType<typeof newExplorer>) => {
    const call = { name: 'exploration_blocked', args: { obstacle: 'The table is empty' } };
    return (await maybeRejectBlockedNegativeState(runtime, call, context))?.response;
  };
  expect(await block(newExplorer({}))).toBeUndefined();
  const late = newExplorer({
    page: { changes: [{ what: 'came', role: 'row', name: 'Brass lamp 3 49.00' }] },
  });
  expect(await block(late)).toMatchObject({
    status: 'block_rejected',
    instruction: expect.stringContaining('row "Brass lamp 3 49.00" appeared'),
  });
  expect(await block(late)).toBeUndefined();
});

test('a check for a message is made good by one that came and went', () => {
  const { runtime } = newExplorer({ actions: [save, did('wait_for_element', { pageSnapshot: TOAST })] });
  const conflict = { toolName: 'wait_for_element', error: 'Not found', at: 0 };
  const isCleared = (check: string, target?: string) =>
    verificationConflictClearedByTransientFeedback(runtime, { ...conflict, check, target });
  expect(isCleared('The confirmation toast shows')).toBe(true);
  expect(isCleared('The total is 42')).toBe(false);
  expect(isCleared('The message comes', 'Profile saved')).toBe(true);
  expect(isCleared('The message comes', 'Order confirmed')).toBe(false);
});

test('a defect on a phone that answers no more has the picture of the latest step', async () => {
  const pictures: string[] = [];
  const { runtime, report } = newExplorer({
    isMobile: true,
    deps: {
      chatRepo: { listMessages: async () => [{ id: 'm1', hasScreenshot: true }, { id: 'm2' }] },
      imageStorageService: {
        get: async ({ messageId }: { messageId: string }) => `of ${messageId}`,
        save: async ({ base64 }: { base64: string }) => void pictures.push(base64),
      },
    },
  });
  Object.assign(runtime.mobileActionExecutor!, { look: () => Promise.reject(new Error('device offline')) });
  expect(await report(issue)).toMatchObject({ status: 'reported' });
  expect(pictures).toEqual(['of m1']);
});

test('a check for what the click itself has shown for a second is made good by that', () => {
  const copy = did('click_at', { changes: [{ what: 'came', role: 'status', name: 'Link copied' }] });
  const { runtime } = newExplorer({ actions: [copy, did('wait_for_element', { error: 'Not found' })] });
  const conflict = { toolName: 'wait_for_element', error: 'Not found', at: 0, check: 'The link is copied' };
  const isCleared = (target: string) =>
    verificationConflictClearedByTransientFeedback(runtime, { ...conflict, target });
  expect([isCleared('copied'), isCleared('Link sent')]).toEqual([true, false]);
});
