/*
 * Step texts in several languages and quotation styles go through quotedControlsForStep. The first
 * tables check what is demanded and what is forbidden; the later ones hand the same result on to
 * findNamedControl and unusedControls, so reading a step and matching the names used are tested
 * together.
 */
import { expect, test } from 'vitest';
import { findNamedControl, unusedControls } from './controlNames.ts';
import { quotedControlsForStep } from './stepControls.ts';

/** "?" marks a choice, "|" other names for the same. */
const demandsOf = (text: string): string[] =>
  quotedControlsForStep(text).expected.map(({ names, isChoice }) => names.join('|') + (isChoice ? '?' : ''));

// A row with a text alone demands nothing. In 'Click "Log in" or "Sign in"' only "or" stands
// between the names, so they share one entry; in 'Click "Search" or press Enter' the other way is
// not a quoted name, and "Search" is merely mentioned.
test.each<[text: string, ...demanded: string[]]>([
  [`Click the user's "Profile" menu`, 'Profile'],
  ['Click the search field and press "Enter"', 'Enter'],
  ['Type "lamp" into the "Search" field and press "Enter"', 'Enter'],
  ['Select "Germany" in “Country” and click ‘Continue’', 'Germany?', 'Continue'],
  ['Choose "2026-03-01" in the date picker'],
  ['Click "File" > "Export", then "PDF"', 'File', 'Export', 'PDF'],
  ['In the "Edit" dialog, click "Delete"', 'Delete'],
  ['Click Delete in the "Edit" dialog'],
  ['Click outside the "Edit" dialog'],
  ['Click "Add" on the "Lamp" card and wait for "Added"', 'Add'],
  [`Click the "Lamp" card's "Add" button`],
  ['Click the "×" button next to "Lamp"'],
  ['Click "Log in" or "Sign in"', 'Log in|Sign in'],
  ['Click "Search" or press Enter'],
  ['Press Enter or click "Search"'],
  ['Click "Save". If an error shows, click "Retry".', 'Save'],
  ['After you click "Save", click "Next"', 'Next'],
  ['Add "Lamp" to the cart'],
  ['Klicken Sie auf „Speichern“', 'Speichern'],
  ['Im Dialog "Bearbeiten" auf "Löschen" klicken', 'Löschen'],
  ['Cliquez sur « Valider » puis sur « Fermer »', 'Valider', 'Fermer'],
  ['「保存」をクリック'],
])('%s', (text, ...demanded) => {
  expect(demandsOf(text)).toEqual(demanded);
});

// Each name is judged by the words since the one before it: in the third row "not" stands before
// "Delete" and no longer counts for "Cancel".
test.each([
  ['Click "Continue" (NOT "Sign up")', 'Sign up'],
  ['Click “Save” instead of “Delete”', 'Delete'],
  ['Do not click "Delete", click "Cancel"', 'Delete'],
  ['Haz clic en "Guardar", no en "Borrar"', 'Borrar'],
])('%s warns of %s', (text, forbidden) => {
  expect(quotedControlsForStep(text).forbidden).toEqual([forbidden]);
});

// The forbidden name contains the wanted one, so the longer match has to win, while other words
// behind "Sign in" do no harm.
test.each([
  ['Sign in', 'expected'],
  ['Sign in to your account', 'expected'],
  ['Sign in with Google', 'forbidden'],
  ['Continue: sign in with Google now', 'forbidden'],
  ['Google', undefined],
])('where "Sign in" is wanted and "Sign in with Google" is not, "%s" is %s', (used, kind) => {
  const controls = quotedControlsForStep('Click "Sign in", not "Sign in with Google"');
  expect(findNamedControl(controls, used)?.kind).toBe(kind);
});

// An unused choice is let off when the step's other control was used, as "Express" is beside
// "Continue"; alone, it stays open after "Standard".
test.each([
  ['Click "Save" and then "Save and close"', ['Save'], ['Save and close']],
  ['Click "File" > "Export"', ['File menu', 'Export…'], []],
  ['Click "Terms" and "Privacy"', ['Terms & privacy'], []],
  ['Click "Log in", "Signup" and "E-mail"', ['Login', 'Sign up', 'Email'], []],
  ['Press "Ctrl+A"', ['Control+A'], []],
  ['Click the "Add" button', ['Address'], ['Add']],
  ['Select "Express" and click "Continue"', ['Continue'], []],
  ['Select "Express"', ['Standard'], ['Express']],
])('%s, after %j, leaves %j', (text, used, unused) => {
  const left = unusedControls(quotedControlsForStep(text), used);
  expect(left.flatMap(({ names }) => names)).toEqual(unused);
});
