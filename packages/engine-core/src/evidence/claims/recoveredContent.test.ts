/*
 * Pins down when a snapshot of the page refutes a claim that something is missing or empty. Each
 * case joins a title and a description with outline text and expects true if the page shows what
 * the claim misses, false if the claim may stand. The outlines below are shared by both tables of
 * cases, so a changed line in one of them can shift the meaning of several cases. The last test
 * checks by itself which terms are drawn from a claim.
 */
import { expect, test } from 'vitest';
import { extractExpectedRecoveryTerms, negativeStateClaimRecoveredInSnapshot } from './recoveredContent.ts';

/**
 * Put before the content of every case. Its button says "document" and one link leads to a PDF,
 * yet "Documents list is empty" with nothing else on the page must still pass: neither proves that
 * a document is listed.
 */
const menu = `- navigation "Main":
  - link "Invoices" [ref=e2]:
    - /url: /invoices
  - link "Terms" [ref=e3]:
    - /url: /files/terms.pdf
  - button "Add document" [ref=e4]`;
const filledTable = `- heading "Invoices" [level=1]
- table [ref=e5]:
  - row "Number Total":
    - columnheader "Number"
    - columnheader "Total"
  - row "INV-1 12.00":
    - cell "INV-1"
    - cell "12.00"`;
/**
 * The header row is a row too, so the mere presence of a row must not count as data. Only the
 * INV-1 row sets the filled table apart.
 */
const emptyTable = `- heading "Invoices" [level=1]
- table [ref=e5]:
  - row "Number Total":
    - columnheader "Number"
    - columnheader "Total"`;
/**
 * Answers claims that name the file, that say only "passport", or that speak of documents in
 * general.
 */
const upload = '- listitem: passport.pdf (120 KB)';

test.each([
  // The state was passing: the content is back.
  ['No documents shown', '', upload],
  ["The 'Invoice Summary' table is missing", '', '- table "Invoice Summary"'],
  [
    'Driver License missing',
    'After saving, the Driver License document disappeared.',
    '- cell "Driver License"',
  ],
  ['Uploaded file is gone', 'passport.pdf is missing from the documents list.', upload],
  ['Upload lost', 'There is no passport document after the upload.', upload],
  ['Invoices table is empty', "The 'Invoices' table has no rows after the save.", filledTable],
  ['No rows in the table', 'The table shows no data.', filledTable],
  ['Invoice Summary Table Missing After Save', '', '- region "Invoice Summary"'],
])('refuses "%s. %s"', (title, description, content) => {
  expect(negativeStateClaimRecoveredInSnapshot({ title, description }, `${menu}\n${content}`)).toBe(true);
});

// One thing found is not enough: with passport.pdf listed and visa.pdf absent, a claim that misses
// both still passes. The page's own "You have no documents" also outweighs a listed file.
test.each([
  // The page itself says so.
  [
    'Documents list is empty',
    "It stays empty after clicking 'Add document'.",
    '- paragraph: No documents yet',
  ],
  ['No documents shown', 'passport.pdf is missing.', `- paragraph: You have no documents\n${upload}`],
  ['Invoices table is empty', '', `${filledTable}\n- text: 0 results`],
  // Names of controls, headings and other things in the claim are no content.
  ['Documents list is empty', "It stays empty after clicking 'Add document'.", ''],
  [
    'Invoices table is empty',
    "The 'Invoices' table has no rows, though the page counts '3 invoices'.",
    `- text: 3 invoices\n${emptyTable}`,
  ],
  ["The 'Invoices' table is missing", '', '- heading "Invoices" [level=1]'],
  [
    'Reviews list shows no items',
    "The page shows '1 review' but the list below has no content.",
    '- text: ★ 4.0 · 1 review\n- heading "Reviews"',
  ],
  [
    'Reviews section is empty',
    "The 'Reviews' section has no items.",
    '- text: 2 reviews\n- listitem: Half shade\n- heading "Reviews"\n- contentinfo:\n  - listitem: Imprint',
  ],
  // Something else is there.
  ['Upload lost', "The document 'visa.pdf' is missing.", upload],
  ['Two files lost', "'passport.pdf' is missing and 'visa.pdf' is missing from the documents.", upload],
  ['Form comes back empty', "After an error the 'Message' field is empty.", '- textbox "Message" [ref=e9]'],
  ['Row without button', "No 'Add document' button in the second row of the table.", filledTable],
  ['Price missing', "'INV-1' is missing its currency in the table.", filledTable],
  [
    'Wrong total in the table',
    "The 'Total' does not change, no discount is applied to the data.",
    filledTable,
  ],
])('lets "%s. %s" pass', (title, description, content) => {
  expect(negativeStateClaimRecoveredInSnapshot({ title, description }, `${menu}\n${content}`)).toBe(false);
});

test('only what a claim misses is looked for', () => {
  // Terms come back in lower case and in the order of the claim. "Driver License" counts without
  // quotation marks, while 'Save', Billing Details and 'Files' only say when or where.
  expect(
    extractExpectedRecoveryTerms(
      "After 'Save' on Billing Details the 'Invoice Summary' table is missing, and no Driver License document is shown in 'Files'.",
    ),
  ).toEqual(['invoice summary', 'driver license']);
});
