/*
 * Covers reports that something is missing, does nothing or shows the wrong text. Some tests feed
 * sentences to the text recognizers, others combine a claim with a list of actions or a page
 * snapshot and check whether the report is held back. `button` and `at` build the targets and
 * actions that most of them share. Many rows expect no refusal, because a rule that is too eager
 * would block real defects. The last test guards the running time of the text patterns.
 */
import { expect, test } from 'vitest';
import type { ClickTarget } from '../contracts/browserService.ts';
import type { ClickRecord, EvidenceAction } from '../contracts/loop.ts';
import { shouldRejectEmptyEvidenceIssueReport } from './issueEvidenceGate.ts';
import {
  describesAcceptedInvalidInputDefect,
  describesUnresponsiveControl,
  disabledControlPrerequisiteInstruction,
  findDisabledControlPrerequisiteAction,
  maybeRejectUnconfirmedDurableNegativeState,
  negativeStateClaimRecoveredInSnapshot,
  visibleQuoteMissingFromSnapshot,
} from './negativeStateEvidence.ts';

const button = (name: string, more: Partial<ClickTarget> = {}): ClickTarget => ({
  tag: 'button',
  role: '',
  text: name,
  accessibleName: name,
  disabled: false,
  ...more,
});
/**
 * Takes seconds and stores milliseconds, so times can be read directly against the ten second
 * stabilization period.
 */
const at = (seconds: number, toolName: string, more: Partial<EvidenceAction> = {}): EvidenceAction => ({
  timestamp: seconds * 1000,
  toolName,
  ...more,
});

// A rejection cancels the claim only where it concerns the same statement: the blank email in the
// second sentence does not undo the accepted password in the first. "Isn’t rejected properly" is
// itself a complaint about accepted input.
test.each([
  ['The form accepted an empty email field', true],
  ['Signup went through although the password was left blank', true],
  ['There is no validation for the e-mail', true],
  ['The form correctly rejected the invalid email', false],
  ['An empty password is accepted. The blank email is correctly rejected.', true],
  ['An empty value is accepted, it isn’t rejected properly', true],
  ['The list of documents is empty', false],
])('"%s" is about accepted input: %s', (text, accepted) => {
  expect(describesAcceptedInvalidInputDefect(text)).toBe(accepted);
});

const emptyList = 'The documents list is empty after saving';
/**
 * The intent contains "save", which makes this click a change at second 0. Content then has until
 * second 10 to appear.
 */
const save = at(0, 'click_at', { intent: 'Save the document' });
// A look at second 4 is too early and one at second 11 is enough, even though its intent mentions
// "save", because looking tools are never taken for changes. Hovering is no look, however late. A
// page error lifts the refusal, since the failure is then on record.
test.each([
  [emptyList, [save], true],
  [emptyList, [save, at(4, 'screenshot')], true],
  [emptyList, [save, at(11, 'wait_for_element', { intent: 'Confirm that the save shows' })], false],
  [emptyList, [save, at(11, 'hover_at')], true],
  [emptyList, [at(0, 'click_at', { intent: 'Open the menu' })], false],
  [emptyList, [save, at(1, 'screenshot', { events: { pageErrors: [{ name: 'E', message: 'x' }] } })], false],
  ['The list was empty for a brief moment but the files returned', [save], false],
  ['The total of the order is wrong', [save], false],
  ['', [save], false],
])('"%s" after %j is too early: %s', (claimText, evidenceActions, refused) => {
  const result = maybeRejectUnconfirmedDurableNegativeState({
    claimText,
    evidenceActions,
    terminalAction: 'block',
  });
  // An accepted report yields null, which the optional chaining turns into undefined.
  expect(result?.response.reason).toBe(refused ? 'negative_state_unconfirmed' : undefined);
  if (refused) expect(result?.response.status).toBe('block_rejected');
});

test('a click on a disabled control explains why nothing happened, unless the claim is about another', () => {
  const form = { unmetRequiredFields: ['Email', '', 'Name'].map(label => ({ label, name: '', type: '' })) };
  // All clicks have the same timestamp, so their place in the list is what tells earlier from
  // later.
  const click = (target: ClickTarget) => at(0, 'click_at', { clickTarget: target });
  const disabled = click(button('Save', { disabled: true, form }));
  const find = (claim: string, ...actions: EvidenceAction[]) =>
    findDisabledControlPrerequisiteAction(actions, claim);

  expect(find('Save button is unresponsive', disabled)).toBe(disabled);
  // A later click on another control does not replace the explanation for Save.
  expect(find('Save button is unresponsive', disabled, click(button('Help')))).toBe(disabled);
  expect(find('The total is wrong', disabled)).toBeNull();
  // The fields were filled in, and it still does nothing.
  expect(find('Save button is unresponsive', disabled, click(button('Save')))).toBeNull();
  // The claim names Help, so the disabled Save button explains nothing about it, although it was
  // clicked last.
  expect(find('Nothing happens on Help', click(button('Help')), disabled)).toBeNull();

  // The field with an empty label is left out of the list instead of leaving a gap between the
  // commas.
  expect(disabledControlPrerequisiteInstruction(disabled)).toContain(
    'broken. Unmet required field(s): Email, Name. Satisfy',
  );
  // Without an action there are no fields to name, and the instruction still has to be usable.
  expect(disabledControlPrerequisiteInstruction(null)).not.toContain('Unmet');
});

/**
 * "Total" and "42", like "Wel" and "come back", sit in separate nodes. A quote that runs across
 * them must still be found.
 */
const page = `- heading "Checkout" [level=1] [ref=e1]
- text: Total
- strong: "42"
- generic: Wel
- generic: come back
- status: Спасибо за заказ`;
// Null means that the quote is not held against the report: it is on the page, perhaps with other
// punctuation or cut off by dots, or it is said to be expected, absent, in a toast or the name of
// a link. In the last row the apostrophe of "doesn't" must not be read as an opening quotation
// mark.
test.each([
  ["The page shows 'Order confirmed, thank you'", ['Order confirmed, thank you']],
  ['The page shows "Total 42" and reads "Welcome back"', null],
  ['The page shows "No orders"', ['No orders']],
  ['The status reads `Спасибо, за заказ`', null],
  ['The heading shows "Check..."', null],
  ["The toast shows 'Saved'", null],
  ["It should show 'Saved'", null],
  ["'Saved' is not shown", null],
  ["The link 'report.pdf' is visible", null],
  ["It doesn't work, but 'Paid' is shown", ['Paid']],
])('of the quotes in "%s" the page lacks %j', (description, missing) => {
  const found = visibleQuoteMissingFromSnapshot({ title: 'Wrong text', description }, page, 'full');
  // Turns a list from the table into the result object and leaves null as it is.
  expect(found).toEqual(missing && { missing });
});

// The quote is absent in all three cases, but an incremental snapshot, one with a single short
// text and none at all are too little to prove it.
test('a page that is not fully known refutes no quote', () => {
  const claim = { title: "The page shows 'Order confirmed'" };
  expect(visibleQuoteMissingFromSnapshot(claim, page, 'incremental')).toBeNull();
  expect(visibleQuoteMissingFromSnapshot(claim, '- text: Loading', 'full')).toBeNull();
  expect(visibleQuoteMissingFromSnapshot(claim, undefined, 'full')).toBeNull();
});

test('an issue needs steps, an error or clicks on a dead control', () => {
  const affordance = { inlineHandler: false, frameworkHandler: 'react', directListener: null } as const;
  // A div is not interactive by its tag, so the framework handler is what marks it as a control.
  const target = button('Save', { tag: 'div', affordance: { ...affordance, cursorPointer: true } });
  const click: ClickRecord = { toolName: 'click_at', clickTarget: target, noObservedEffect: true };
  const isRefused = (change: Partial<Parameters<typeof shouldRejectEmptyEvidenceIssueReport>[0]>) =>
    shouldRejectEmptyEvidenceIssueReport({
      category: 'logical',
      reproSteps: [],
      evidenceActions: [],
      ...change,
    });
  const dead = { text: 'The Save button is unresponsive', clickTargets: [click, click, click] };

  expect(isRefused({})).toBe(true);
  expect(isRefused({ reproSteps: [' ', 7] })).toBe(true);
  expect(isRefused({ reproSteps: ['Click Save'] })).toBe(false);
  expect(isRefused({ category: 'ux' })).toBe(false);
  const write = { method: 'POST', url: '/save', durationMs: 1 };
  // No click target is given: a failed write counts wherever it came from.
  const failed = at(0, 'click_at', { events: { recentWrites: [{ ...write, status: 500 }] } });
  expect(isRefused({ evidenceActions: [failed] })).toBe(false);

  expect(isRefused(dead)).toBe(false);
  expect(isRefused({ ...dead, text: 'Something is odd' })).toBe(true);
  expect(isRefused({ ...dead, clickTargets: [click, click, { ...click, committedWrite: true }] })).toBe(true);
  expect(isRefused({ ...dead, clickTargets: [click, click, { ...click, canvasDominant: true }] })).toBe(true);
  const saved = at(0, 'click_at', {
    clickTarget: target,
    events: { recentWrites: [{ ...write, status: 201 }] },
  });
  // The server accepted a write from the same control, so the control is not dead even though the
  // page showed no effect.
  expect(isRefused({ ...dead, evidenceActions: [saved] })).toBe(true);
});

// The first row uses a typographic apostrophe, which has to be understood like a plain one.
test.each([
  ['Clicking the icon doesn’t do anything', true],
  ['The Save button has no effect', true],
  ['The tab is not clickable', true],
  ['The total is wrong', false],
])('"%s" is about a dead control: %s', (text, dead) => {
  expect(describesUnresponsiveControl(text)).toBe(dead);
});

// Patterns that backtrack can take quadratic time or worse on repetitive text. Each snippet
// repeats something that a pattern may start on again and again, such as an opening quote or a
// negation without its ending.
test('long texts are judged at once', () => {
  const texts = [
    'a',
    '"',
    "'",
    '[',
    'No ',
    'no the new ',
    'Aa ',
    'aa ',
    'not ',
    '. ',
    '- cell "a',
    'a.',
    'the field ',
  ];
  const start = performance.now();
  for (const text of texts) {
    // Brings each text to about 60,000 characters; `repeat` drops the fraction when the length
    // does not divide evenly.
    const long = text.repeat(60_000 / text.length);
    const claim = { title: 'No documents', description: long };
    describesAcceptedInvalidInputDefect(long);
    describesUnresponsiveControl(long);
    // The same long text serves as claim and as page, so both sides of the comparison are put
    // under load.
    visibleQuoteMissingFromSnapshot(claim, long, 'full');
    findDisabledControlPrerequisiteAction([], long);
    negativeStateClaimRecoveredInSnapshot(claim, long);
  }
  // One limit for all 65 calls together, five for each of the 13 texts. The results are ignored,
  // as only the time matters here.
  expect(performance.now() - start).toBeLessThan(5000);
});
