/*
 * Holds small page outlines against sentences about their controls, first those that the page
 * contradicts, then those that it bears out or leaves in doubt. The last test sends such a
 * sentence through a whole report, to show what the contradiction does to a pass.
 */
import { expect, test } from 'vitest';
import { grade, insist, row, verify } from './reports.fixture.ts';
import { contradictingState } from './shownStates.ts';

const OFF = '- checkbox "Milk" [ref=e1]';
const ON = '- checkbox "Milk" [checked] [ref=e1]';
/**
 * Germany has no state of its own. It counts as not selected only because another option, France,
 * is marked as selected.
 */
const COUNTRIES = '- combobox "Country":\n  - option "France" [selected]\n  - option "Germany"';
const TABS = '- tab "Month"\n- tab "Week"';
/**
 * One name contains the other, so a check that names the draft button must not be held against the
 * disabled "Save".
 */
const SAVE = '- button "Save" [disabled]\n- button "Save as draft"';

test.each([
  [OFF, 'The box "Milk" is ticked', 'not on'],
  [ON, 'The box "Milk" isn’t ticked', 'on'],
  [OFF, 'Das Kästchen „Milk“ ist angehakt', 'not on'],
  [ON, 'La casilla "Milk" no está marcada', 'on'],
  [COUNTRIES, 'The country Germany is selected', 'not on'],
  [SAVE, '"Save" can be clicked now', 'disabled'],
])('%s contradicts: %s', (outline, check, state) => {
  // The leading " as " keeps the two apart: "as not on" does not match where "as on" is expected.
  expect(contradictingState(outline, check)).toMatch(new RegExp(` as ${state}$`));
});

test.each([
  [ON, 'The box "Milk" is ticked'],
  [OFF, 'When "Milk" is ticked, a field for the amount appears'],
  [OFF, 'A message says that "Milk" must be ticked'],
  [OFF, 'Milk can be selected'],
  [`${OFF}\n${ON}`, 'The box "Milk" is ticked'],
  [COUNTRIES, 'Germany is one of the countries that can be selected'],
  // A tab may show by its design alone that it is the chosen one.
  [TABS, 'The tab "Month" is selected'],
  [SAVE, 'The button "Save as draft" is enabled'],
  [SAVE, 'The button "Save" is enabled once a name is given'],
])('%s does not contradict: %s', (outline, check) => {
  // Undefined stands for two outcomes, that the page agrees and that nobody can tell.
  expect(contradictingState(outline, check)).toBeUndefined();
});

// The unticked box gets the pass sent back once; when the agent insists, the report is taken but
// the run fails.
test.each([
  ['- checkbox "Milk"\n- checkbox "Bread" [checked]', ['value_not_on_page', 'ok'], 'failed'],
  ['- checkbox "Milk" [checked]\n- checkbox "Bread"', ['ok'], 'passed'],
])('on %s, who passes "Milk" as ticked gets %j', async (list, expected, status) => {
  const pages = { '/': { outline: `- heading "All that I have to buy tomorrow"\n${list}` } };
  const steps = [verify({ check: 'The box "Milk" is ticked' })];
  const { run, answers } = await insist({ steps, pages }, [row(1, grade(1, 'It is'))]);
  expect(answers).toEqual(expected);
  expect(run.status).toBe(status);
});
