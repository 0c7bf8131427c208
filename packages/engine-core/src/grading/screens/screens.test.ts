/*
 * Feeds small hand-written screens, page outlines and check texts to the grading functions and
 * pins the exact reason or structure that comes back. Most cases are table rows, so a new one
 * needs only its input and the expected reason string. Screen inventories are built by hand for
 * the comparisons, while the routing cases start from one shared page outline that is also read
 * into an inventory here. The last two tests cover what follows when the DOM does not settle a
 * step: one look at a picture for several steps, and a tally of outcomes for each surface.
 */
import { expect, test } from 'vitest';
import type { AssertionKind, GroundedStateFacts } from '../../contracts/grading.ts';
import {
  checkTextAssertsCount,
  checkTextAssertsModification,
  compareDifferential,
  deriveDifferentialTarget,
  parseCountTarget,
} from './changes.ts';
import { buildVerifierEscalation, groupCandidatesBySnapshot } from './escalation.ts';
import { evaluateFineTuneTrigger, foldFineTuneOutcome, newFineTuneMetric } from './extractorMetric.ts';
import { extractStateFromAriaSnapshot, routeDomVerify } from './outlineFacts.ts';
import { comparePresence } from './presence.ts';

/**
 * Objects and labels stay empty, so each outcome in the tables that use this rests on text and
 * counts alone.
 */
const screen = (text: string[], counts: Record<string, number> = {}): GroundedStateFacts => ({
  objects: [],
  text,
  labels: [],
  counts,
});

// A target has to stand together in one text entry: "Items" and "3" as separate entries are only
// ambiguous, and "12 of 50" does not show "12.50". Words match whole, so "Saved" is no "Save". A
// message that the shirt was removed does not show the shirt, unless another entry does or the
// target is such a message itself. Blank or error screens give "empty_extraction" instead of
// "target_absent", because they say nothing about the target.
test.each([
  [['Items: 3'], '3 items', 'all_target_tokens_matched'],
  [['Items', '3'], '3 items', 'ambiguous_partial_match'],
  [['Saved draft'], 'Save', 'target_absent'],
  [['12 of 50 orders'], '12.50', 'target_absent'],
  [['Total 1.234,50 €'], '€1,234.50', 'all_target_tokens_matched'],
  [['Кофе и чай'], 'кофе', 'all_target_tokens_matched'],
  [['日本語のテキスト'], '日本語', 'all_target_tokens_matched'],
  [['Due on 05/12/2025'], '12/05/2025', 'target_absent'],
  [['Blue shirt was removed from your cart'], 'Blue shirt', 'target_absent'],
  [['Blue shirt was removed', 'Blue shirt'], 'Blue shirt', 'all_target_tokens_matched'],
  [['The user was deleted'], 'The user was deleted', 'all_target_tokens_matched'],
  [['Something went wrong'], 'Blue shirt', 'empty_extraction'],
  [[' '], 'Blue shirt', 'empty_extraction'],
  [['Blue shirt'], 'is shown', 'no_target_tokens'],
])('on a screen with %j, %j: %s', (text, target, reason) => {
  expect(comparePresence(screen(text), target).reason).toBe(reason);
});

// A count needs one exact number of things. Bounds ("at least 3"), two different numbers, a number
// that points at a step and an amount of money give undefined, while the same number said twice is
// still one count.
test.each([
  ['There are 2 buttons in the dialog', { count: 2, kindTokens: ['buttons'] }],
  ['The number of orders changes to 4', { count: 4, kindTokens: ['orders'] }],
  ['Exactly 3 sticky notes, 3 in all', { count: 3, kindTokens: ['sticky', 'notes'] }],
  ['Rows: 3', { count: 3, kindTokens: ['rows'] }],
  ['There are at least 3 rows', undefined],
  ['3 rows turn into 4 rows', undefined],
  ['Step 3 lists the orders', undefined],
  ['There is a total of €50', undefined],
])('%s: counts %j', (check, target) => {
  expect(parseCountTarget(check)).toEqual(target);
});

test('a check is told apart by its words', () => {
  const checks = ['There are 3 shapes', 'There are shape-3 items', 'The name now reads Ann', 'They become 3'];
  // `map` also passes the index as a second argument, so an optional second parameter on either
  // function would change these results.
  expect(checks.map(checkTextAssertsCount)).toEqual([true, false, false, false]);
  expect(checks.map(checkTextAssertsModification)).toEqual([false, false, true, false]);
  const criteria = [
    { check: 'The list grew', strict: true },
    { check: 'There are 4 rows', strict: true },
  ];
  // The count target comes from the criterion that counts, although another stands before it and
  // the step's own text holds a 4 too. For absence the first criterion is expected.
  const step = { text: 'Add row 4', criteria };
  expect(deriveDifferentialTarget(step, 'count')).toBe('There are 4 rows');
  expect(deriveDifferentialTarget(step, 'absence')).toBe('The list grew');
});

/**
 * "Cart" is on both screens, so the second one is a readable page without the shirt and not an
 * empty one.
 */
const shirt = screen(['Blue shirt', 'Cart']);
const noShirt = screen(['Cart']);

// Absence needs the target before and a readable page without it after, so "Error 503" proves
// nothing. For a modification to "4 rows", counts of 3 then 4 pass, 4 then 4 are inconclusive
// because the value was there already, and 3 then 3 fail. A count is read from the after screen:
// "sticky notes" can answer for "notes", but "notes" cannot answer for "red notes", and two kinds
// of notes with 3 and 4 leave the question open.
test.each<[AssertionKind, string, GroundedStateFacts, GroundedStateFacts, string]>([
  ['absence', 'Blue shirt', shirt, noShirt, 'would_pass confirmed_absent'],
  ['absence', 'Blue shirt', shirt, shirt, 'would_fail target_still_present'],
  ['absence', 'Blue shirt', noShirt, noShirt, 'inconclusive cannot_establish_before_presence'],
  ['absence', 'Blue shirt', shirt, screen(['Error 503']), 'inconclusive after_unreadable'],
  ['modification', 'Blue shirt', noShirt, shirt, 'would_pass confirmed_value_change'],
  ['modification', 'Blue shirt', shirt, shirt, 'inconclusive no_change_detected'],
  ['modification', 'Blue shirt', noShirt, noShirt, 'would_fail new_value_absent'],
  [
    'modification',
    '4 rows',
    screen([], { row: 3 }),
    screen([], { row: 4 }),
    'would_pass confirmed_modification',
  ],
  [
    'modification',
    '4 rows',
    screen([], { row: 4 }),
    screen([], { row: 4 }),
    'inconclusive no_change_detected',
  ],
  [
    'modification',
    '4 rows',
    screen([], { row: 3 }),
    screen([], { row: 3 }),
    'would_fail after_count_mismatch',
  ],
  ['count', '3 notes', shirt, screen([], { 'sticky notes': 3 }), 'would_pass confirmed_count'],
  ['count', '3 red notes', shirt, screen([], { notes: 5 }), 'inconclusive after_count_unresolved'],
  [
    'count',
    '3 notes',
    shirt,
    screen([], { 'red notes': 3, 'blue notes': 4 }),
    'inconclusive after_count_unresolved',
  ],
])('%s of %s', (kind, target, before, after, outcome) => {
  // Both screens have the same type, so the compiler would not notice if before and after were
  // swapped.
  const { verdict, reason } = compareDifferential(before, after, target, kind);
  expect(`${verdict} ${reason}`).toBe(outcome);
});

/**
 * Holds the awkward cases on purpose: a cell without a name, a header row beside three body rows,
 * a dialog and a button that share a name, and a transient message that is no outline node.
 */
const PAGE = `- table "Orders":
  - row "Number":
    - cell
    - columnheader "Number"
  - row "1041"
  - row "1042"
  - row "1043"
- button "New order" [active]
- dialog "Export":
  - button "Export"
  - button "Cancel"
⚡ transient: "Saved" (role=status)`;

test('the inventory of an outline holds what people see, and counts only what stands together', () => {
  // The nameless cell and the transient "Saved" leave no trace. Text keeps repeats such as
  // "Export", while labels take the column header and the buttons but not the table, rows or
  // dialog. Only the three body rows are counted: the header row is not a fourth, and the buttons
  // get no count.
  expect(extractStateFromAriaSnapshot(PAGE)).toEqual({
    objects: [
      'table Orders',
      'row Number',
      'columnheader Number',
      'row 1041',
      'row 1042',
      'row 1043',
      'button New order',
      'dialog Export',
      'button Export',
      'button Cancel',
    ],
    text: ['Orders', 'Number', 'Number', '1041', '1042', '1043', 'New order', 'Export', 'Export', 'Cancel'],
    labels: ['Number', 'New order', 'Export', 'Cancel'],
    counts: { row: 3 },
  });
});

// Each row changes one or two fields of a call that would otherwise find "Export". "5 rows" is
// derivable although the page has 3, since routing asks whether the DOM can answer and not what
// the answer is. "Order 1041" is not found, though "Orders" and "1041" both occur.
test.each<[Partial<Parameters<typeof routeDomVerify>[0]>, string]>([
  [{ afterSnapshot: '- main: Loading' }, 'no_dom_snapshot'],
  [{ canvas: true }, 'canvas_dominant'],
  [{ target: ' ' }, 'no_target'],
  [{ target: 'Blue shirt' }, 'target_not_in_dom'],
  [{ target: 'Order 1041' }, 'target_not_in_dom'],
  [{ target: 'New order' }, 'target_in_dom'],
  [{ assertionKind: 'count', target: 'At least 3 rows' }, 'count_target_unparseable'],
  [{ assertionKind: 'count', target: '2 buttons in the dialog' }, 'count_not_derivable'],
  [{ assertionKind: 'count', target: '5 rows' }, 'count_derivable'],
])('%j: %s', (change, reason) => {
  const routing = routeDomVerify({
    assertionKind: 'presence',
    target: 'Export',
    afterSnapshot: PAGE,
    ...change,
  });
  expect(routing.reason).toBe(reason);
  // The flag is expected only for "target_in_dom" and "count_derivable". Their negative forms have
  // the same endings, hence the extra test for "not_"; a new reason has to fit this naming.
  expect(routing.domResolvable).toBe(/_in_dom$|derivable$/.test(reason) && !reason.includes('not_'));
});

test('a change is compared with the page before it, if that shows the thing at all', () => {
  const route = (beforeSnapshot?: string) =>
    routeDomVerify({ assertionKind: 'absence', target: 'Export', afterSnapshot: PAGE, beforeSnapshot })
      .frames;
  // One changed row is enough to tell from the frame's text which page it was made of.
  const before = PAGE.replace('1043', '1044');
  expect(route(before)?.before?.text).toContain('1044');
  // No page, a page of a single button, and a full page that lacks the target: in each case the
  // after frame stands in for the before.
  for (const useless of [undefined, '- button "Export"', before.replaceAll('Export', 'Import')]) {
    expect(route(useless)?.before).toEqual(route()?.after);
  }
});

test('only a picture of the whole page is worth a look, and one look is enough for all its steps', () => {
  const step = { stepIndex: 2, reason: 'thin', assertionKind: 'presence' } as const;
  expect(buildVerifierEscalation({ ...step, captureMode: 'scroll_stitch' })).toEqual({
    event: 'verifier_escalated',
    ...step,
    captureMode: 'scroll_stitch',
    wouldNeedTier2: true,
  });
  // Without a capture mode the event says "unknown" and carries a floor, which the exact
  // comparison above rules out for a stitched page.
  expect(buildVerifierEscalation(step)).toMatchObject({ captureMode: 'unknown', floor: 'inconclusive' });

  const [one, two, three] = [{ stepIndex: 1 }, { stepIndex: 2 }, { stepIndex: 3 }];
  // Step 2 has no picture and must be reported as unresolved, while 1 and 3 share a group although
  // they are not neighbours.
  const pictures: Record<number, string> = { 1: 'a', 3: 'a' };
  expect(groupCandidatesBySnapshot([one, two, three], index => pictures[index])).toEqual({
    groups: [{ messageId: 'a', candidates: [one, three] }],
    unresolved: [two],
  });
});

test('a surface asks for a better reader only past the bar, and with enough samples', () => {
  const triggers = (abstain: number, inconclusive: number, agree: number) => {
    // A new metric for each call, since folding changes it in place and counts would otherwise
    // carry over.
    const metric = newFineTuneMetric();
    const fold = (times: number, outcome: Parameters<typeof foldFineTuneOutcome>[2]) => {
      for (let time = 0; time < times; time++) foldFineTuneOutcome(metric, 'canvas_dominant', outcome);
    };
    fold(abstain, 'extractor_abstain');
    fold(inconclusive, 'comparator_inconclusive');
    fold(agree, 'agree');
    // An outcome from the DOM must neither open a surface of its own nor count as a sample for the
    // canvas: with 49 canvas outcomes it would make 50.
    foldFineTuneOutcome(metric, 'dom_groundable', 'extractor_abstain');
    const { surfaces, anyWouldTrigger } = evaluateFineTuneTrigger(metric);
    expect(surfaces.map(({ surface }) => surface)).toEqual(['canvas']);
    return anyWouldTrigger;
  };
  // 49 samples are too few even if all abstain. With 50, 10 + 10 are 40 % and stay quiet, and 11 +
  // 10 are 42 % and trigger.
  expect(triggers(49, 0, 0)).toBe(false);
  expect(triggers(10, 10, 30)).toBe(false);
  expect(triggers(11, 10, 29)).toBe(true);
});
