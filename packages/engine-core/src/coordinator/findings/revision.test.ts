/*
 * Runs two turns on one chat and compares the findings cards they leave in its store. The first
 * turn has explorers, presents a card and ends; the second usually has no children, so its card
 * must be derived from the stored one and not from new results. User decisions are written into
 * the store between the turns, which is why the first must have presented and ended before the
 * second is built on the same chat.
 */
import { expect, test, vi } from 'vitest';
import { issueFromCard } from '../../issues/issueFromCard.ts';
import { reportedIssue } from '../sending/child/child.fixture.ts';
import { allFine, type Ended, explorer, findingsIn, savedPlan, turnWith } from './card.fixture.ts';

vi.spyOn(console, 'log').mockImplementation(() => {});

const typo = reportedIssue('Typo in the footer');
const wrongTotal = reportedIssue('The total is wrong', { severity: 'high' });
const step = (text: string, more = {}) => ({ type: 'action' as const, text, ...more });

test('a changed plan gets a new card, and everything else on it stands', async () => {
  // Only the stored step has these files. The second turn's steps omit them, so they can reach the
  // new card only by being carried over.
  const fileAssets = [{ storedPath: '/kept/list.csv', originalName: 'list.csv' }];
  const { chat, end, present } = await turnWith([
    explorer('Cart', {
      issues: [wrongTotal, typo],
      draftTestCase: { steps: [step('Open the cart'), step('Upload the list', { fileAssets })] },
    }),
    explorer('Search', { draftTestCase: { steps: [step('Search for a lamp')] } }),
  ]);
  await present(allFine('Cart', 'Search'));
  await end();
  const shown = chat.store.messages.find(({ actionArgs }) => actionArgs?.type === 'findings');
  Object.assign(shown!.actionArgs!, {
    issueDecisions: { [wrongTotal.id]: 'confirmed', [typo.id]: 'dismissed' },
    savedPlanIdsByIndex: { 0: 'plan-cart', 1: 'plan-search' },
  });
  // The store holds live objects, so without a deep copy a later change to the old card would
  // change the expected value too.
  const before = structuredClone(shown);

  const next = await turnWith([], chat);
  const steps = [{ text: 'Open the cart' }, { text: 'Upload the list' }, { text: 'Read the total' }];
  await next.present({
    ...allFine('Cart'),
    tested_areas: [{ name: 'Cart', status: 'clean', draft_steps: steps }],
  });
  const [earlier, revised, ...more] = findingsIn(chat);
  expect(more).toEqual([]);
  expect(earlier).toEqual(before?.actionArgs);
  // Arrays must match in length here, so the single entry also proves that the dismissed typo is
  // gone. Search keeps its plan id because its area is still the same object at index 1.
  expect(revised).toMatchObject({
    issueDecisions: { [wrongTotal.id]: 'confirmed' },
    savedPlanIdsByIndex: { 1: 'plan-search' },
    data: { reported_issues: [{ id: wrongTotal.id, carriedForward: true }] },
  });
  // One issue is still confirmed, so not all are dismissed and the verdict passes through
  // unchanged.
  expect(revised?.data.verdict).toEqual(earlier?.data.verdict);
  // Cart was claimed clean this time but stays issues_found: a claim contributes steps, not
  // results.
  expect(revised?.data.tested_areas).toMatchObject([
    { name: 'Cart', status: 'issues_found', draft_steps: [{}, { fileAssets }, { text: 'Read the total' }] },
    { name: 'Search', status: 'clean', draft_steps: [{}] },
  ]);
  await next.end();
});

test('a plan that is changed after a re-test does not bring a better verdict', async () => {
  const { chat, end, present } = await turnWith([explorer('Cart', { issues: [typo] })]);
  await present(allFine('Cart'));
  await end();
  // The re-test was answered in words, so its result waits for a card.
  const next = await turnWith([explorer('Footer', {}, { isEarlier: true })], chat);
  const draft_steps = [step('Open the cart')];
  await next.present({ tested_areas: [{ name: 'Cart', draft_steps }], verdict: { recommendation: 'ship' } });
  expect(findingsIn(chat).map(({ data }) => data.verdict.recommendation)).toEqual([
    'conditional_ship',
    'conditional_ship',
  ]);
  await next.end();
});

test('a plan is changed after another chat has found a blocker, and the new card tells of it', async () => {
  const { chat, end, present } = await turnWith([explorer('Cart')]);
  await present(allFine('Cart'));
  await end();
  const place = { projectId: 'p1', sessionId: 'other' };
  // Stored under the same project but another session, so the issue is on no card of this chat.
  chat.store.issues.set(wrongTotal.id, issueFromCard(wrongTotal, place));
  const next = await turnWith([], chat);
  const draft_steps = [step('Open the cart')];
  await next.present({ tested_areas: [{ name: 'Cart', draft_steps }], verdict: { recommendation: 'ship' } });
  await next.end();
  expect(findingsIn(chat).map(({ data }) => data.verdict.recommendation)).toEqual([
    'ship',
    'conditional_ship',
  ]);
  expect(findingsIn(chat)[1]?.data.reported_issues).toMatchObject([{ title: wrongTotal.title }]);
});

const looped = { status: 'blocked', blockKind: 'loop', summary: 'Went in circles.' } as const;

/**
 * Spread after allFine, this replaces the whole verdict. A concern of "None." must not count as
 * one, or dismissing the issues would end in conditional_ship and not in ship.
 */
const because = (rationale: string, other_concerns?: string) => ({
  verdict: { recommendation: 'do_not_ship', rationale, not_tested: [], other_concerns },
});

// Each row gives the title, the first turn's children, the recommendation expected on the second
// card and, optionally, claims for the first.
test.each<[string, Ended[], string, object?]>([
  ['says so', [explorer('Cart', { issues: [wrongTotal] })], 'ship'],
  [
    'does not hold it back for one of them',
    [explorer('Cart', { issues: [typo] })],
    'ship',
    because(typo.title),
  ],
  [
    'knows that there was nothing else',
    [explorer('Cart', { issues: [typo] })],
    'ship',
    because('It is a shame.', 'None.'),
  ],
  [
    'still has what else the lead agent has said',
    [explorer('Cart', { issues: [wrongTotal] })],
    'conditional_ship',
    because('It is broken.', 'Every page takes ten seconds.'),
  ],
  [
    'still has the reason that the lead agent gave in place of the issues',
    [explorer('Cart', { issues: [typo] })],
    'do_not_ship',
    because('Nobody can pay.'),
  ],
  ['still knows that nothing could be tested', [explorer('Cart', looped)], 'inconclusive'],
  [
    'still knows of a saved plan that failed',
    [explorer('Cart', { issues: [typo] }), savedPlan('Checkout', 'failed')],
    'conditional_ship',
  ],
])('once all issues are dismissed, the next card %s', async (_, children, recommendation, claims) => {
  const { chat, end, present } = await turnWith(children);
  await present({ ...allFine('Cart'), ...claims });
  await end();
  const [shown] = findingsIn(chat);
  const issues = shown?.data.reported_issues ?? [];
  // The next turn sees these decisions only if findingsIn returns the stored card itself and not a
  // copy.
  shown!.issueDecisions = Object.fromEntries(issues.map(({ id }) => [id, 'dismissed']));
  const next = await turnWith([], chat);
  await next.present(allFine('Cart'));
  expect(findingsIn(chat).at(-1)?.data).toMatchObject({ reported_issues: [], verdict: { recommendation } });
  await next.end();
});
