/*
 * Runs handleReportIssue against a runtime made of plain stubs and checks which claims are
 * refused, for which reason, and which are stored. newExplorer builds the world of a case from its
 * actions, clicks and page, and report sends one claim through that world; the arrays handed back
 * with it collect what was stored, posted and logged. The two tables belong together: the first
 * holds claims that must be refused, the second holds similar ones that must still get through.
 * The tests after them cover quotes, the stored record, failing pictures, blocked explorations and
 * cleared checks.
 */
import type { ChatMessage, ChatSession, IssueRecord } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import type { ClickTarget, EnvState } from '../contracts/browserService.ts';
import type { ClickRecord, EvidenceAction, ToolCallContext } from '../contracts/loop.ts';
import type { ExplorerRuntime } from './explorerRuntime.ts';
import {
  maybeRejectBlockedNegativeState,
  verificationConflictClearedByTransientFeedback,
} from './issueRejection.ts';
import { handleReportIssue } from './issues.ts';
import { ExplorerTurn } from './types.ts';

/**
 * The cases put this into the snapshot of a past action, never into the current page. It stands
 * for a message that was seen once and is gone when the issue is reported.
 */
const TOAST = '⚡ transient: "Saved successfully" (role=status, lasted 900ms)';
/**
 * The page of each case that brings no snapshot of its own. Its details decide outcomes: the table
 * has a row, which refutes "No rows in the table", while nothing follows the "Reviews" heading, so
 * an empty reviews list can be true. Three lamps with a total of 49.00 fit the default claim.
 */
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
/**
 * What a case passes in wins over the defaults. Actions without a timestamp all lie at 0, so only
 * their place in the list orders them.
 */
const did = (toolName: string, more: Partial<EvidenceAction> = {}): EvidenceAction => ({
  timestamp: 0,
  toolName,
  events: {},
  ...more,
});
const save = did('click_at', { intent: 'Save the cart', clickTarget: target });
/**
 * Lies 11 000 after the 0 of the click in `save`, so a list with both shows that the agent gave
 * the page time. The case refused as unconfirmed has only 2000 between its two actions.
 */
const waited = did('wait', { timestamp: 11_000 });

/**
 * A claim that passes all checks on the default page. Cases replace single fields, so a case with
 * only a new title still carries this description of the total and these steps.
 */
const issue = {
  title: 'Wrong total',
  description: 'The total is 49.00 for three lamps.',
  severity: 'high',
  category: 'logical',
  confidence: 0.9,
  reproSteps: ['Put three lamps in the cart', 'Look at the total'],
};

/**
 * An empty world is a desktop session with no actions and no clicks that looks at SHOP in a full
 * snapshot.
 */
interface World {
  actions?: EvidenceAction[];
  clicks?: ClickRecord[];
  page?: Partial<EnvState>;
  isMobile?: boolean;
  /**
   * Spread over the stub services last, so an entry replaces the whole service of that name and
   * not single methods of it.
   */
  deps?: object;
}

function newExplorer({ actions = [], clicks = [], page = {}, isMobile = false, deps }: World) {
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
  // The cast hides that only a few members exist. Code under test that starts to use another one
  // still compiles here and then meets undefined when the test runs.
  const runtime = {
    sessionId: 's1',
    isRunning: true,
    turn: new ExplorerTurn(),
    baseDeps: {
      issuesRepo: { upsert: async (stored: IssueRecord) => void issues.push(stored) },
      imageStorageService: { save: async () => ({ url: 'https://pictures.test/1' }) },
      computerUseService: { invoke: async () => shown },
      mobileMcpService: { takeScreenshot: async () => ({ base64: 'PHONE' }) },
      ...deps,
    },
    recentActionsSnapshot: () => actions,
    recentClickTargetsSnapshot: () => clicks,
    persistMessage: async (message: ChatMessage) => void messages.push(message),
    emit: () => true,
    // Keeps the text alone, so expectations on `logged` compare event names in their order and
    // ignore level, source and details.
    log: (_level: string, _source: string, text: string) => void logged.push(text),
  } as unknown as ExplorerRuntime;
  // The address matters to the login test below, whose claim names this same account.
  const config = {
    testingEmailPolicy: { enabled: true, canonicalEmail: 'qa+k1@inbox.test' },
  } as unknown as ChatSession['config'];
  const context = { session: { id: 's1', projectId: 'p1', config }, isMobile } as ToolCallContext;
  const report = async (args: object) =>
    (await handleReportIssue(runtime, { name: 'report_issue', args: { ...args } }, context)).response;
  return { runtime, context, report, issues, messages, logged };
}

// Columns are the subject, the expected reason, the fields that replace those of `issue`, and the
// world. The first two rows show that order counts: title and page are the same, but a click at 0
// and a screenshot at 2000 turn negative_state_recovered into negative_state_unconfirmed, because
// an earlier check answers before the page is searched for the content.
test.each<[string, string, object, World]>([
  ['missing or empty content', 'negative_state_recovered', { title: 'No rows in the table' }, {}],
  [
    'only be there a moment later',
    'negative_state_unconfirmed',
    { title: 'No rows in the table' },
    { actions: [save, did('screenshot', { timestamp: 2000 })] },
  ],
  [
    'a message that did come',
    'observed_transient_feedback',
    { title: 'No confirmation message after saving' },
    { actions: [save, did('screenshot', { pageSnapshot: TOAST })] },
  ],
  [
    'an answer that nobody waited for',
    'insufficient_evidence',
    { title: 'Nothing happens on Save' },
    { actions: [save] },
  ],
  [
    'a control that the click never reached',
    'click_missed',
    { title: 'Nothing happens on Save' },
    { actions: [did('click_at', { error: 'button "Save" lies under a dialog' }), waited] },
  ],
  [
    'a control that did respond',
    'control_responded',
    { title: 'Nothing happens on Save' },
    {
      actions: [save, waited],
      clicks: [{ toolName: 'click_at', clickTarget: target, newTexts: ['All changes saved'] }],
    },
  ],
  [
    'a message that came at once',
    'control_responded',
    { title: 'No confirmation after saving' },
    { clicks: [{ toolName: 'click_at', clickTarget: target, newTexts: ['Profile saved'] }] },
  ],
  [
    'an error message that did come',
    'control_responded',
    { title: 'No validation error for an empty e-mail' },
    { clicks: [{ toolName: 'click_at', clickTarget: target, newTexts: ['Email is required'] }] },
  ],
  [
    'a form that the browser kept back',
    'form_not_sent',
    { title: 'Save accepts an empty e-mail' },
    {
      clicks: [
        {
          toolName: 'click_at',
          clickTarget: {
            ...target,
            form: {
              unmetRequiredFields: [{ label: 'E-mail', name: 'mail', type: 'email' }],
              isHeldBack: true,
            },
          },
        },
      ],
    },
  ],
  [
    'a disabled button',
    'disabled_control_prerequisite',
    { title: 'Save does nothing', description: 'The button does not respond.' },
    { actions: [{ ...save, clickTarget: { ...target, disabled: true } }, waited] },
  ],
  ['nothing at all', 'empty_evidence_bundle', { reproSteps: [' '] }, {}],
  [
    'the limits of testing',
    'automation_only',
    { title: 'Automated verification failed to capture the toast' },
    {},
  ],
  ['no title', 'invalid_arguments', { title: ' ' }, {}],
])('a claim about %s is refused: %s', async (_about, reason, claim, world) => {
  const { report, issues, messages } = newExplorer(world);
  // The reason has to match exactly. The instruction only needs three word characters in a row, so
  // its wording can change without touching this table.
  expect(await report({ ...issue, ...claim })).toEqual({
    status: 'issue_rejected',
    reason,
    instruction: expect.stringMatching(/\w{3}/),
  });
  // A refusal must leave no trace: neither a stored record nor a chat message.
  expect([issues, messages]).toEqual([[], []]);
});

/**
 * Differs from the usual click in the flag alone. Both cases that use it are filed, which shows
 * that a disabled button among the actions is not enough for a refusal; the claim has to be about
 * that.
 */
const disabled = did('click_at', { clickTarget: { ...target, disabled: true } });
/**
 * A click that visibly brought something. The claims filed with it are not refuted by that: one
 * misses an e-mail, one quotes the answer itself and calls it untrue, one is about a different
 * button.
 */
const answered: ClickRecord = {
  toolName: 'click_at',
  clickTarget: target,
  newTexts: ['Cart saved', 'Close'],
};
/**
 * A write that came back with status 500. It lets "shows no response" through with no wait and no
 * steps, whereas "Nothing happens on Save" after a bare click is refused for want of evidence.
 */
const failing = { recentWrites: [{ method: 'POST', url: '/api/voucher', status: 500, durationMs: 4 }] };
// Guards against refusing too much, so many rows sit close to one in the table above. "Nothing
// happens on Save" with [save] alone is insufficient evidence, but with [save, waited, save] it is
// filed, since the wait counts even when another click follows it.
test.each<[string, object, World]>([
  ['a wrong total', {}, { actions: [save] }],
  [
    'a total that stays',
    { description: 'The total does not change with the quantity, though the page says it saved.' },
    { actions: [save, waited, did('screenshot', { pageSnapshot: TOAST })] },
  ],
  [
    'a dead button',
    {
      title: '"Save to wishlist" does nothing',
      description: 'No feedback appears and the wishlist is empty.',
    },
    {
      actions: [save, waited],
      clicks: [{ toolName: 'click_at', clickTarget: target }],
    },
  ],
  [
    'a dead button that was clicked once more after a while',
    { title: 'Nothing happens on Save' },
    { actions: [save, waited, save] },
  ],
  [
    'a failing request',
    { title: 'Voucher shows no response', reproSteps: [] },
    { actions: [did('click_at', { intent: 'Apply the voucher', events: failing })] },
  ],
  [
    'a list that stays empty',
    {
      title: 'Reviews list is empty',
      description: 'It shows no content, though the page counts "1 review".',
    },
    { actions: [did('navigate'), waited] },
  ],
  [
    'an accepted empty field',
    { title: 'Form accepts an empty email', description: 'No validation message appears.', reproSteps: [] },
    { actions: [save] },
  ],
  [
    'a missing error message',
    { title: 'No error message for a past date' },
    { actions: [save, waited, did('screenshot', { pageSnapshot: TOAST })] },
  ],
  [
    'a success message that is not true',
    { title: 'Name does not change, despite the success message' },
    { actions: [save, waited, did('screenshot', { pageSnapshot: TOAST })] },
  ],
  [
    'a confirmation by mail that never comes',
    { title: 'No confirmation e-mail after saving' },
    { actions: [save, waited], clicks: [answered] },
  ],
  [
    'an answer that is quoted and wrong',
    {
      title: 'Save has no effect',
      description: 'The page says "Cart saved", but it is empty after a reload.',
    },
    { actions: [save, waited], clicks: [answered] },
  ],
  [
    'a dead icon that goes by another name than on the page',
    { title: 'The X button is unresponsive', description: 'The "Save" dialog stays open.' },
    {
      actions: [save, waited],
      clicks: [answered, { toolName: 'click_at', clickTarget: { ...target, accessibleName: 'Close' } }],
    },
  ],
  [
    'a button that stays disabled for no reason',
    { title: 'Nothing happens on Save: it stays disabled with all fields filled in' },
    { actions: [disabled, waited] },
  ],
  [
    'a fault elsewhere after a click on a disabled button',
    { title: 'Total does not change with the quantity' },
    { actions: [disabled, did('type_text_at'), waited] },
  ],
  [
    'a page that is not there',
    { title: 'The link leads to a 404 error' },
    { page: { aiSnapshot: '- heading "Page not found"' } },
  ],
  ['a missing error page', { title: 'Unknown products give an empty page instead of a 404 error' }, {}],
  ['a fault of an app about automation', { title: 'Automation sends no notification' }, {}],
])('%s is filed', async (_about, claim, world) => {
  const { report, issues } = newExplorer(world);
  // The id is made while filing, so the expected one is read from the stored record. This also
  // proves that the agent is told the id under which the issue was saved.
  expect(await report({ ...issue, ...claim })).toEqual({ status: 'reported', issueId: issues[0]?.id });
});

test('an account that nobody created explains a failed login', async () => {
  const { report } = newExplorer({});
  // Holds the canonical address from the config in newExplorer; that match is what makes the
  // missing account the agent's own doing and not a defect.
  const claim = { ...issue, title: 'Login fails', description: 'qa+k1@inbox.test: account not found' };
  expect(await report(claim)).toMatchObject({ reason: 'fabricated_login_identity' });
});

test('a quote that is nowhere on the page is logged, and refused when that is switched on', async () => {
  // "Order confirmed" is not in SHOP. The claim has it in single quotes, and the instruction
  // checked below gives it back in double ones.
  const claim = { ...issue, description: "The page shows 'Order confirmed'." };
  const { report, logged } = newExplorer({});
  expect(await report(claim)).toMatchObject({ status: 'reported' });
  expect(logged).toEqual(['issue_quote_grounding:would_bounce']);

  // Takes effect on the explorer that already exists, because the setting is read anew for each
  // report.
  vi.stubEnv('ZORVANTA_VALUE_GROUNDING_ENFORCE', '1');
  expect(await report(claim)).toMatchObject({
    reason: 'visible_quote_unconfirmed',
    instruction: expect.stringContaining('the text "Order confirmed" is visible'),
  });
  const accepted = { status: 'reported' };
  // It was there a moment ago.
  const before = did('screenshot', { pageSnapshot: '⚡ transient: "Order confirmed" (role=status)' });
  expect(await newExplorer({ actions: [before] }).report(claim)).toMatchObject(accepted);
  // A partial snapshot cannot prove that a text is absent, so the check abstains and the issue is
  // filed although refusals are switched on.
  const partly = newExplorer({ page: { snapshotKind: 'incremental' } });
  expect(await partly.report(claim)).toMatchObject(accepted);
  expect(partly.logged).toEqual(['issue_quote_grounding:abstain']);
  // Text drawn on a canvas does not show up in an accessibility snapshot, so its absence there
  // proves nothing.
  expect(await newExplorer({ page: { canvasDominant: true } }).report(claim)).toMatchObject(accepted);
  // Enforcement is still on here, so this shows that switching the check off wins over it.
  vi.stubEnv('ZORVANTA_ISSUE_QUOTE_GROUNDING', '0');
  expect(await report(claim)).toMatchObject(accepted);
  vi.unstubAllEnvs();
});

test('an issue is stored with its evidence, handed back and shown', async () => {
  const { report, issues, messages, runtime } = newExplorer({
    actions: [save],
    deps: { isChildAgent: true },
  });
  // Out of range on purpose: 95 is stored as 1, the upper bound.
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
      evidence: { actions: [save] },
    },
  ]);
  // The same id and evidence have to turn up in three places: the record, the turn's list of
  // reported issues and the chat message.
  const { id, evidence } = issues[0]!;
  expect(runtime.turn.reportedIssues).toMatchObject([{ id, evidence, repro_steps: issue.reproSteps }]);
  expect(messages).toMatchObject([{ actionName: 'report_issue', actionArgs: { issueId: id, evidence } }]);
});

test('a picture that fails costs no issue, but a stopped turn files none', async () => {
  const fail = async () => {
    throw new Error('Target closed');
  };
  // With the browser call failing there is no page at all, so the checks that need one are passed
  // over and the issue is stored with an empty address.
  const { report, issues, runtime } = newExplorer({ deps: { computerUseService: { invoke: fail } } });
  await report(issue);
  // Here the photo itself succeeds and only storing it fails, which is a different path to the
  // same result.
  const unsaved = newExplorer({ isMobile: true, deps: { imageStorageService: { save: fail } } });
  await unsaved.report(issue);
  for (const stored of [...issues, ...unsaved.issues]) {
    expect(stored).toMatchObject({ status: 'pending', hasScreenshot: false, url: '' });
    // Without actions the key is left out altogether, not stored as an empty list.
    expect(stored).not.toHaveProperty('evidence');
  }
  // The same failure that was tolerated a moment ago now has to reach the caller, and the count
  // stays at the one issue filed before.
  Object.assign(runtime, { isRunning: false });
  await expect(report(issue)).rejects.toThrow('Target closed');
  expect(issues).toHaveLength(1);
});

test('nobody stops for content that may still come or is there', async () => {
  const block = async (obstacle: string, world: World) => {
    const { runtime, context } = newExplorer(world);
    const call = { name: 'exploration_blocked', args: { obstacle, attempted: "Click 'Save'" } };
    // Undefined means that the block was not refused and the agent may stop.
    return (await maybeRejectBlockedNegativeState(runtime, call, context))?.response.reason;
  };
  expect(await block('The table is empty', { actions: [save] })).toBe('negative_state_unconfirmed');
  expect(await block('The table is empty', {})).toBe('negative_state_recovered');
  expect(await block('The table is empty', { isMobile: true })).toBeUndefined();
  // A table without rows bears the obstacle out, so there is nothing to send the agent back for.
  expect(await block('The table is empty', { page: { aiSnapshot: '- table' } })).toBeUndefined();
  // Mentions the table, but what is lacking is a file to upload, and no amount of waiting would
  // bring that.
  expect(await block('No file was provided to upload into the table', { actions: [save] })).toBeUndefined();
});

test('a check for a message is made good by one that came and went', () => {
  const { runtime } = newExplorer({ actions: [save, did('wait_for_element', { pageSnapshot: TOAST })] });
  const conflict = { toolName: 'wait_for_element', error: 'Not found', at: 0 };
  const isCleared = (check: string) =>
    verificationConflictClearedByTransientFeedback(runtime, { ...conflict, check });
  expect(isCleared('The confirmation toast shows')).toBe(true);
  // The message came and went, yet it says nothing about a number, so this check stays failed.
  expect(isCleared('The total is 42')).toBe(false);
});
