/*
 * Checks the linter at two levels. Whole plans go through `lintTestPlan`, once with every kind of
 * defect at the same time and once with none. Single sentences go through `isUploadStep`, which
 * guesses from wording in several languages whether a step puts in a file; the upload defect rests
 * on that guess.
 */
import { expect, test } from 'vitest';
import { isUploadStep, lintTestPlan } from './planLint.ts';
import type { PlanStep } from './records/plans.ts';

const file = { storedPath: 'cv.pdf', originalName: 'cv.pdf' };

test('a plan that would fail before its first step says why', () => {
  // Only the second step is at fault: its `r2Url` is empty, while the letter has one. The last
  // step mentions an upload but is of type `verify`, which puts in nothing.
  const steps: PlanStep[] = [
    { type: 'setup', text: 'Open the account page' },
    { type: 'action', text: 'Upload the CV', fileAssets: [{ ...file, r2Url: '' }] },
    { type: 'action', text: 'Upload the letter', fileAssets: [{ ...file, r2Url: 'https://files.test/1' }] },
    { type: 'verify', text: 'The upload is listed' },
  ];
  // Neither address will do: `about:blank` parses but is not http, and `shop.test` has no scheme.
  const violations = lintTestPlan(
    { steps, config: { initialUrl: 'about:blank' } },
    { targetRequiresAuth: true, projectInitialUrl: 'shop.test' },
  );
  expect(violations.map(({ code, stepIndex }) => [code, stepIndex])).toEqual([
    ['upload_step_missing_durable_asset', 1],
    ['auth_target_missing_signin_step', undefined],
    ['initial_url_unresolved', undefined],
  ]);
  // The message counts steps from 1, so index 1 reads as step 2.
  expect(violations[0]?.message).toContain('Step 2 ("Upload the CV")');
});

test.each<PlanStep>([
  { type: 'setup', text: 'Open the shop as Anna', authRole: 'login' },
  { type: 'setup', text: 'Log-in with the stored credential' },
])('a sound plan that signs in with "$text" has no defects', step => {
  const options = { targetRequiresAuth: true, projectInitialUrl: 'https://shop.test' };
  expect(lintTestPlan({ steps: [step] }, options)).toEqual([]);
});

// In the rows with `false` the upload is a place, a control, something already done or something
// ruled out.
test.each([
  ['Upload the CV', true],
  ['Upload "cv.pdf" without a cover letter', true],
  ['Choose "cv.pdf" and upload it', true],
  ['Click Browse to upload the CV', true],
  ['Drag photo.png onto the upload area', true],
  ['Lade den Lebenslauf hoch', true],
  ['Das Foto auswählen und hochladen', true],
  ['Téléversez la facture', true],
  ['Sube el archivo factura.pdf', true],
  ['Delete "invoice.pdf" from the upload list', false],
  ['Open the upload page and download template.csv', false],
  ['Click "Upload" without choosing a file', false],
  ['Klicke auf Hochladen', false],
  ['Continue without choosing a file to upload', false],
  ['Try to upload without a file', false],
  ['Wait for the upload of photo.png to finish', false],
  ['Open the uploaded CV', false],
  ['Öffne das hochgeladene Foto', false],
  ['Sube hasta el principio de la página', false],
])('"%s" puts in a file: %s', (text, expected) => {
  expect(isUploadStep({ type: 'action', text })).toBe(expected);
});
