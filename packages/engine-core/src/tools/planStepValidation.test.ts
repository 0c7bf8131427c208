/*
 * Runs the step checks on drafted plans in their loosest form, with nulls, wrong types and blank
 * strings as a model may write them. The first two tables feed single sentences to the wording
 * test, and the third test shows which steps that wording test is applied to. The later table
 * covers structural faults, and the last test keeps both the answer and the pattern work small for
 * huge input.
 */
import { expect, test } from 'vitest';
import {
  buildInvalidDraftPlanInstruction,
  findCompoundStepIssues,
  isCompoundInteractionStep,
  validateDraftPlanSteps,
} from './planStepValidation.ts';

// Each sentence has a clause that begins with an action and a later one that begins with a click.
// "Set the price to 19.99. Click Save." becomes "Set the price to VAL. Click Save.", so only the
// point before the space splits it, and "Click Save." counts as the second action. The apostrophes
// in "Anna's" and "Bob's" follow a letter, so they open no quotation and the click between them
// stays visible.
test.each([
  'Enter the title and press Save',
  'Type Par into City and choose Paris and click Search',
  'Navigate to Cart and click Checkout',
  'Select size M. Click Add to cart.',
  'Set the price to 19.99. Click Save.',
  'Open the Kind list and choose Form, then click Save',
  'Open the editor, click the menu and choose Copy',
  'Open the list and click Delete',
  "Open Anna's profile, click Edit in Bob's row and confirm the dialog",
  'Click "Delete", confirm the dialog and click Save',
])('"%s" is more than one step', text => {
  expect(isCompoundInteractionStep(text)).toBe(true);
});

// These stay whole for different reasons: quoted labels are masked before the split, Enter belongs
// to the typing, choosing or confirming is not counted as a later click, and sign-in words excuse
// the whole text. In "Wait for the page to load, then click Next" the first clause is no listed
// action, so the click is the first one and nothing follows it.
test.each([
  'Enter email and password, then click Sign in',
  "Enter '{{unique-email}}' and the password, then click 'Sign in'",
  'Open the app and go to Settings',
  "Type 'lamp' into the search field and press Enter",
  'Type Par into Destination, then choose Paris from the suggestions',
  'Open the list and choose Form',
  'Scroll to the end of the list and click "Load more"',
  "Click the 'Kind' dropdown below the title, then select 'Form'",
  "Enter 'Par' and pick it from the list",
  'Type Rainy into Payee of the new row and choose Rainy Day under "Transfer To"',
  'Click the Save and Close button',
  'Click the button "Reset and sign in"',
  'Click the button Reset and sign in',
  'Click Refund & cancel order',
  'Click Log out and close',
  'Check the box Apply to all, close others',
  'Select the rows Open, Closed and Submit',
  'Drag the card and drop it on Done',
  "Click 'Save and continue'",
  'Click “Accept, then open the shop”',
  "Click 'Don't save, close'",
  'Type 24.60 into the amount of the new row and press Enter',
  'Type 1,299.00 and press Enter',
  'Enter www.example.com/shop and press Enter',
  'Select the red, green and blue tiles',
  'Navigate to https://shop.test/search?q=lamp&sort=price',
  'Set the period from Jan 1, 2025 to Jan 31, 2025',
  'Wait for the page to load, then click Next',
  'Click "Flute lesson" and confirm that it is deleted',
  'Click "Delete" and confirm',
  'Click Delete, then accept the browser dialog',
  "Click 'Delete' and cancel the confirmation",
  'Press the × of the lesson and confirm its deletion in the dialog',
  undefined,
])('"%s" is one step', text => {
  expect(isCompoundInteractionStep(text)).toBe(false);
});

// The same compound text stands in three steps, so only type and verbatimInput decide. The null
// entry must be passed over without throwing.
test('only actions in words of the agent are judged', () => {
  const text = 'Type the title and click Save';
  const steps = [
    { type: 'verify', text },
    { type: 'action', text, verbatimInput: 'My title' },
    { type: 'action', text },
    null,
  ];
  // Step 3 is array index 2 counted from 1. The array must match in length too, so the other
  // entries may raise nothing.
  expect(findCompoundStepIssues(steps)).toMatchObject([{ step: 3, type: 'action', text }]);
});

const criteria = [{ check: 'The total is $5', strict: true }];
// A wrong type ends the check of that step at once, so those rows expect one fault, while a valid
// type lets several add up. A null step is read as an empty object and therefore lacks its type.
test.each([
  [{ type: 'Verify', text: 'Look', criteria }, ['type "Verify" is not allowed']],
  [{ text: 'Look' }, ['type undefined is not allowed']],
  [null, ['type undefined is not allowed']],
  [{ type: 'action', text: ' ' }, ['step has no text']],
  [{ type: 'verify', text: 'Look', criteria: [{ check: '' }] }, ['verify step has no criteria']],
  [
    { type: 'verify', text: 'Look', credentialRole: 'admin' },
    ['verify step has no criteria', 'credentialRole requires authRole "login" on a setup step'],
  ],
  [{ type: 'setup', text: 'Sign in', credentialRole: 'admin', authRole: 'login' }, []],
  [{ type: 'verify', text: 'Look', criteria, credentialRole: ' ' }, []],
])('the faults of %j', (step, issues) => {
  // The valid setup step in front raises no issue itself and moves the tested one to number 2,
  // which proves the count from 1.
  const found = validateDraftPlanSteps([{ type: 'setup', text: 'Open the shop' }, step]);
  expect(found.map(({ issue }) => issue)).toEqual(issues);
  expect(found.every(issue => issue.step === 2)).toBe(true);
});

// The million-character type is quoted inside the issue and cut to 500 characters there. The
// second text is also about a million characters, of which 2000 are judged; it begins with an
// action, but no later clause begins with a click.
test('a huge value is not sent back to the model', () => {
  const issues = validateDraftPlanSteps([{ type: 'x'.repeat(1_000_000) }]);
  expect(buildInvalidDraftPlanInstruction(issues).length).toBeLessThan(2000);
  expect(isCompoundInteractionStep(`Drag ${'a and (" ='.repeat(100_000)}`)).toBe(false);
});
