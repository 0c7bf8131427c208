/*
 * Recorded turns that present what testing has found, from an ordinary findings card to an almost
 * empty one, one without data and a very large one, followed by smaller cards and a drafted test
 * plan. `findings` wraps the data of a card in its event. The issues and tested areas are
 * constants that several turns combine in different ways, so a change to one of them shows in each
 * turn that uses it.
 */
import type { FindingsCheckpointData, FindingsIssue, TestedArea } from '@zorvanta/engine-core';
import type { RecordedEvent, RecordedTurn } from './recordedTurns.ts';

/**
 * The data is required here and checked against its type. BROKEN has none, which is why it writes
 * its event out in full instead of calling this.
 */
const findings = (title: string, data: FindingsCheckpointData) =>
  ({
    kind: 'message',
    role: 'model',
    text: title,
    actionName: 'present_checkpoint',
    actionArgs: { type: 'findings', title, data },
  }) satisfies RecordedEvent;

/**
 * The type follows from the first word: "Check that 12 products are listed" becomes a verify step,
 * and "Click "Add to basket"" an action. The test is for the bare letters with a capital C, so a
 * step that began with "Checkout" would count as verify too.
 */
const steps = (...texts: string[]): TestedArea['draft_steps'] =>
  texts.map(text => ({ text, type: text.startsWith('Check') ? 'verify' : 'action' }));

/**
 * The one issue here with evidence: a write that was answered with status 500 and the console
 * error that goes with it. LARGE copies this issue by spreading it, so its copies share the same
 * evidence and step objects; changing one in place would change them all.
 */
const TOTAL: FindingsIssue = {
  id: 'issue_replay_total',
  title: 'The total ignores the voucher',
  description:
    'The voucher TEA10 is accepted and shown in the basket, but the total stays at 24.80 €. The order confirmation charges the full price as well.',
  severity: 'high',
  hasScreenshot: true,
  repro_steps: [
    'Open https://shop.test/products/sencha and put one pack into the basket',
    'Open the basket and enter the voucher TEA10',
    'Compare the total with the sum of the products less 10 %',
  ],
  evidence: {
    capturedAt: 0,
    actions: [
      {
        timestamp: 0,
        toolName: 'click_at',
        events: {
          recentWrites: [
            { method: 'POST', url: 'https://shop.test/api/basket/voucher', status: 500, durationMs: 120 },
          ],
          consoleErrors: [{ text: 'Uncaught (in promise) TypeError: total is undefined' }],
        },
      },
    ],
  },
};
/**
 * REPORTS sends this issue as a card of its own and adds `issueId` and `reproSteps` to the fields
 * it already has, so that event carries the id and the steps under two names each.
 */
const ZIP: FindingsIssue = {
  id: 'issue_replay_zip',
  title: 'The form takes a postcode of letters',
  description: 'The address form accepts "ABCDE" as a German postcode and goes on to the payment.',
  severity: 'medium',
  hasScreenshot: true,
  repro_steps: ['Open https://shop.test/checkout', 'Enter "ABCDE" as the postcode', 'Click "Continue"'],
};
/**
 * Differs from the other two in having no screenshot and in being carried forward. Together the
 * three cover high, medium and low severity.
 */
const FOOTER: FindingsIssue = {
  id: 'issue_replay_footer',
  title: 'The link "Imprint" in the footer leads nowhere',
  description: 'It opens a page that says "Not found".',
  severity: 'low',
  hasScreenshot: false,
  repro_steps: ['Open https://shop.test/', 'Click "Imprint" in the footer'],
  carriedForward: true,
};

/**
 * The last two of its five steps begin with "Check" and so become verify steps; the others are
 * actions. FINDINGS shows this area on its card, and REPORTS sends it as the result of a task.
 */
const GUEST: TestedArea = {
  name: 'Guest checkout',
  status: 'issues_found',
  draft_steps: steps(
    'Open https://shop.test/products/sencha',
    'Click "Add to basket"',
    'Enter the voucher TEA10 in the basket',
    'Check that the total is 10 % lower',
    'Check that the confirmation names the same total',
  ),
  coverage_not_tested: ['Payment by invoice'],
};
/**
 * Leaves `coverage_not_tested` out altogether, where GUEST lists something under it. It stands
 * beside GUEST in FINDINGS and alone in CLEAN.
 */
const SEARCH: TestedArea = {
  name: 'Search',
  status: 'clean',
  draft_steps: steps(
    'Open https://shop.test/',
    'Search for "green tea"',
    'Check that 12 products are listed',
  ),
};

/**
 * The fullest card of ordinary size: a verdict against shipping, an area with issues next to a
 * clean one, an area that was not tested, an issue of each severity used here and a suggestion. It
 * also says that the shop has a sign-in but that no credentials exist.
 */
export const FINDINGS: RecordedTurn = {
  word: 'findings',
  events: [
    findings('Checkout and search', {
      verdict: {
        recommendation: 'do_not_ship',
        rationale: 'A blocking issue was found: The total ignores the voucher.',
        not_tested: [{ area: 'Account', reason: 'The password of the test account was refused' }],
      },
      tested_areas: [GUEST, SEARCH],
      reported_issues: [TOTAL, ZIP, FOOTER],
      suggestions: [{ type: 'test', text: 'Test the voucher with two products in the basket' }],
      has_auth_surface: true,
      hasExistingCredentials: false,
    }),
  ],
};

/**
 * The opposite of FINDINGS. Issues, suggestions and the two fields about signing in are absent and
 * not merely empty, while `not_tested` is there as an empty list. Whatever draws the card has to
 * cope with both.
 */
export const CLEAN: RecordedTurn = {
  word: 'clean',
  events: [
    findings('Search', {
      verdict: {
        recommendation: 'ship',
        rationale: 'Child testing completed without reported issues.',
        not_tested: [],
      },
      tested_areas: [SEARCH],
    }),
  ],
};

/** Nobody can draw this one. */
export const BROKEN: RecordedTurn = {
  word: 'broken',
  events: [
    {
      kind: 'message',
      role: 'model',
      text: 'Findings without a verdict',
      actionName: 'present_checkpoint',
      actionArgs: { type: 'findings' },
    },
  ],
};

/** The small cards. */
export const REPORTS: RecordedTurn = {
  word: 'report',
  events: [
    { kind: 'message', role: 'system', text: 'Chat context summarized', actionName: 'context_summarized' },
    {
      kind: 'message',
      role: 'model',
      text: 'The shop asks whether the visitor is a human. Open it yourself once, then write "continue".',
      actionName: 'exploration_blocked',
      actionArgs: {
        obstacle: 'A check for robots covers the page',
        attempted: 'Opening https://shop.test/ three times',
        question:
          'The shop asks whether the visitor is a human. Open it yourself once, then write "continue".',
      },
    },
    {
      kind: 'message',
      role: 'model',
      text: '',
      actionName: 'report_issue',
      actionArgs: { ...ZIP, issueId: ZIP.id, reproSteps: ZIP.repro_steps, confidence: 0.9 },
    },
    {
      kind: 'message',
      role: 'model',
      text: 'Voucher',
      actionName: 'task_result',
      actionArgs: { status: 'completed', tested_area: GUEST, reported_issues: [TOTAL, FOOTER] },
    },
  ],
};

/**
 * Fills the large card with running text and with one address that has no space to break at. LARGE
 * puts the whole of it into the rationale and into the description of every fifth issue, 6 of the
 * 30. The titles of those 6 take the first 160 characters, which end just as the address begins.
 * Each copied issue gets an id with its index, since the three originals are repeated ten times
 * and would otherwise share theirs. Of the 60 steps on that card, 15 are checks: those whose index
 * leaves 3 when divided by 4.
 */
const LONG_WORDS =
  'After the basket was changed in a second window, the first one still shows the old number of products, and "Place the order" sends the old list. The address https://shop.test/basket?session=5f0c1e7a9b2d4c6e8f1a3b5c7d9e0f2a4b6c8d0e2f4a6b8c&utm_source=newsletter-december does the same. Nobody is told that something has changed, neither before the payment nor after it, and the mail with the confirmation lists what was in the basket at first.';

/** As large as such a card gets. */
export const LARGE: RecordedTurn = {
  word: 'large',
  events: [
    findings('The whole shop', {
      verdict: {
        recommendation: 'conditional_ship',
        rationale: `30 issues were found. Not everything could be tested. ${LONG_WORDS}`,
        not_tested: Array.from({ length: 6 }, (_, index) => ({
          area: `Area ${index + 1} of the shop’s back office`,
          reason: 'Deferred by prioritization — not run in this pass.',
        })),
      },
      tested_areas: [
        {
          name: 'The whole way from the newsletter’s landing page to the confirmation of the order, with every kind of payment',
          status: 'issues_found',
          draft_steps: steps(
            ...Array.from({ length: 60 }, (_, index) =>
              index % 4 === 3
                ? `Check that product ${index} is listed`
                : `Put product ${index} into the basket`,
            ),
          ),
          coverage_not_tested: ['Payment by invoice', 'Delivery abroad'],
        },
      ],
      reported_issues: Array.from({ length: 30 }, (_, index) => ({
        ...[TOTAL, ZIP, FOOTER][index % 3]!,
        id: `issue_replay_${index}`,
        ...(index % 5 === 0 && { title: `${index}: ${LONG_WORDS.slice(0, 160)}`, description: LONG_WORDS }),
      })),
    }),
  ],
};

/** A plan that an agent has made of its work. */
export const DRAFT: RecordedTurn = {
  word: 'draft',
  events: [
    {
      kind: 'message',
      role: 'model',
      text: 'A guest can buy tea without an account. I made a test plan of it.',
      actionName: 'assistant_v2_report',
      actionArgs: {
        status: 'ok',
        draftTestCase: {
          title: 'Guest checkout',
          steps: [
            { type: 'setup', text: 'Open https://shop.test/' },
            ...['Sencha', 'Assam', 'Rooibos'].map(tea => ({
              type: 'action',
              text: `Put ${tea} into the basket`,
            })),
            {
              type: 'verify',
              text: 'Verify the basket',
              criteria: [
                { check: 'It lists three teas', strict: true },
                { check: 'The total is right', expectedValue: '€24.50', strict: true },
                { check: 'A hint about free delivery appears', strict: false },
              ],
            },
            { type: 'action', text: 'Click [Checkout]' },
            { type: 'action', text: 'Place the order' },
          ],
        },
      },
    },
  ],
};
