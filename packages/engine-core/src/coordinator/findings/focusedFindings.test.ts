/*
 * Drives `emitFocusedFindings` with agents that have already ended, and reads the card that it
 * puts into the chat. The tests go from the verdict on one task, through what a card tells of
 * signing in and of earlier turns, to the proposals that `completeCard` adds afterwards. Most of
 * them share `cardFor`, which builds a turn, emits the card and ends the turn before it reads the
 * latest card.
 */
import { expect, test, vi } from 'vitest';
import { callTool, newCoordinator } from '../coordinator.fixture.ts';
import { reportedIssue } from '../sending/child/child.fixture.ts';
import { type Ended, explorer, findingsIn, turnWith } from './card.fixture.ts';
import { emitFocusedFindings } from './focusedFindings.ts';
import { completeCard } from './suggestions.ts';

vi.spyOn(console, 'log').mockImplementation(() => {});

const draftTestCase = {
  title: 'Cart Discount',
  steps: [
    { type: 'action' as const, text: 'Add three lamps' },
    { type: 'verify' as const, text: 'The discount is shown' },
  ],
};
/**
 * No issue is filed along with it, so the finding on the card has to be made from this observation
 * alone.
 */
const malfunction = { control: 'Pay button', expectedOutcome: 'payment', observedOutcome: 'nothing' };

/**
 * The child under test goes in last, because the last child of the turn is the one handed over
 * with the task. Passing the same `chat` twice shows what one card leaves for the next.
 */
async function cardFor(child: Ended, chat = newCoordinator(), earlier: Ended[] = []) {
  const { turn, end } = await turnWith([...earlier, child], chat);
  const task = { title: 'Cart', text: 'Test the discount for three lamps' };
  await emitFocusedFindings(chat.runtime, chat.session, task, [...turn.childStates.values()].at(-1)!);
  await end();
  return findingsIn(chat).at(-1);
}

const WORDS = 'Cart works. Nothing else to tell.';

test.each([
  [explorer('Cart', { draftTestCase }), 'ship', 'clean', WORDS],
  [
    explorer('Cart', { issues: [reportedIssue('Typo')], draftTestCase }),
    'conditional_ship',
    'issues_found',
    `An issue was found: Typo. ${WORDS}`,
  ],
  [
    explorer('Cart', { observedControlMalfunctions: [malfunction], draftTestCase }),
    'conditional_ship',
    'issues_found',
    `An issue was found: "Pay button" does not work as it should (Cart). ${WORDS}`,
  ],
  [
    explorer('Cart', { reportedStatus: 'blocked', summary: 'A login is needed.', draftTestCase }),
    'inconclusive',
    'blocked',
    'Not finished: A login is needed.',
  ],
])('a focused task is judged by its own result', async (child, recommendation, status, rationale) => {
  expect(await cardFor(child)).toMatchObject({
    title: 'Cart',
    data: {
      tested_areas: [
        { name: 'Cart', draft_title: 'Cart Discount', status, draft_steps: draftTestCase.steps },
      ],
      verdict: { recommendation, rationale },
    },
  });
});

/**
 * The role on this step is the only sign of a login in its case, which names no deed of typing a
 * password.
 */
const login = { type: 'setup' as const, text: 'Log in', authRole: 'login' as const };

test.each([
  ['has typed a password', { deeds: ['enter credential (ann)', 'click_at Pay'] }, true],
  ['came into a browser that was signed in', { draftTestCase: { title: 'Pay', steps: [login] } }, true],
  ['needed no account', {}, false],
])('an agent that %s has tested what lies behind the login: %s', async (_, result, isSignedIn) => {
  const chat = newCoordinator();
  const card = await cardFor(explorer('Cart', result), chat);
  expect(card?.data.was_signed_in ?? false).toBe(isSignedIn);
  expect(chat.store.appMap?.surfaces).toMatchObject([{ name: 'Cart', auth_required: isSignedIn }]);
});

test('the next agent finds the browser signed in', async () => {
  const chat = newCoordinator();
  await cardFor(explorer('Cart', { deeds: ['enter credential (ann)', 'click_at Pay'] }), chat);
  // This agent is given no login of its own, so the flag can come only from what the first one
  // left in the chat.
  expect((await cardFor(explorer('Orders'), chat))?.data.was_signed_in).toBe(true);
});

test('what an earlier turn left without a card stands on it, too', async () => {
  const crash = reportedIssue('The search crashes', { severity: 'high' });
  // Nothing speaks against the cart itself, so the verdict below shows that the crash found by the
  // earlier agent counts in full.
  const search = explorer('Search', { issues: [crash] }, { isEarlier: true });
  expect((await cardFor(explorer('Cart'), newCoordinator(), [search]))?.data).toMatchObject({
    tested_areas: [{ name: 'Cart' }, { name: 'Search' }],
    verdict: { recommendation: 'do_not_ship' },
    reported_issues: [{ id: crash.id }],
  });
});

test('only proposals that the test bears out are offered, once the card is there', async () => {
  // The first, fifth and sixth survive. The dark mode is cited from nowhere in the task, draft or
  // coverage, while the quotation marks and full stop around "Four desk lamps" do no harm. A real
  // citation is not enough: the button cites a true step and is dropped all the same.
  const suggestions = [
    { type: 'test', text: 'Test the discount with an empty cart', citation: 'discount for three lamps' },
    { type: 'test', text: 'Test the dark mode of the settings', citation: 'dark mode toggle' },
    { type: 'test', text: 'Add a button that clears the cart', citation: 'Add three lamps' },
    { type: 'test', text: 'Run Cart Discount again', citation: 'Cart Discount' },
    { type: 'ask', text: 'Does the discount hold for four lamps?', citation: '"Four desk lamps."' },
    { type: 'test', text: 'Teste den Rabatt mit vier Lampen', citation: 'three lamps' },
    'nonsense',
  ];
  const shown: unknown[] = [];
  const question = (_: string, tool?: string) => {
    const { actionArgs } = chat.store.messages.at(-1)!;
    // Taken at the moment of the question, this later proves that the card was already there with
    // its verdict and without proposals.
    shown.push(actionArgs?.data);
    // Quick users decide at once.
    chat.store.messages.at(-1)!.actionArgs = { ...actionArgs, savedPlanIdsByIndex: { 0: 'p1' } };
    return callTool(tool ?? '', { suggestions });
  };
  const chat = newCoordinator({ question });
  const coverage = [
    { area: 'Cart', tested: ['Total'] },
    { area: 'Checkout', tested: ['Four desk lamps'] },
  ];
  const { turn, end } = await turnWith([explorer('Cart', { draftTestCase, coverage })], chat);
  const task = { title: 'Cart Discount', text: 'Test the discount for three lamps' };
  await emitFocusedFindings(chat.runtime, chat.session, task, [...turn.childStates.values()][0]!);
  await completeCard(chat.runtime, chat.session);
  await end();
  const [card, ...others] = findingsIn(chat);
  // No second card may appear, and the plan saved during the question must outlast the writing of
  // the proposals.
  expect([others, card?.savedPlanIdsByIndex]).toEqual([[], { 0: 'p1' }]);
  expect(shown).toMatchObject([{ suggestions: [], verdict: card?.data.verdict }]);
  expect(card?.data.suggestions).toEqual([
    { type: 'test', text: 'Test the discount with an empty cart' },
    { type: 'ask', text: 'Does the discount hold for four lamps?' },
    { type: 'test', text: 'Teste den Rabatt mit vier Lampen' },
  ]);
});
