/*
 * Drives the real Select in a browser through a small parent that holds the value, since the
 * control shows a new choice only once its parent passes it back. One test chooses by pointer and
 * then by keyboard; the other starts from a value that no option has.
 */
import { useState } from 'react';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Select } from './Select.tsx';

const OPTIONS = [
  { value: 'quick', label: 'Quick', description: 'For simple pages' },
  { value: 'thorough', label: 'Thorough' },
];

function Example({ start }: { start: string }) {
  const [value, setValue] = useState(start);
  return <Select ariaLabel="Model" testId="model" options={OPTIONS} value={value} onChange={setValue} />;
}

test('by mouse and by typing', async () => {
  await render(<Example start="quick" />);
  const button = page.getByRole('combobox', { name: 'Model' });

  await button.click();
  await page.getByTestId('model-option-thorough').click();
  await expect.element(button).toHaveTextContent('Thorough');

  // Focus is still on the button after the choice, so Enter opens the list again, and the list
  // starts at the current choice. The typed q then has to move to Quick before Enter takes it.
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('option', { name: 'Thorough' })).toHaveFocus();
  await userEvent.keyboard('q{Enter}');
  await expect.element(button).toHaveTextContent('Quick');
});

test('a value without an option shows the placeholder, and nothing is checked', async () => {
  await render(<Example start="removed" />);
  const button = page.getByRole('combobox', { name: 'Model' });
  await expect.element(button).toHaveTextContent('Select…');
  await button.click();
  // Waits for the open list first: the check below does not retry, and with a closed list it would
  // pass without proving anything.
  await expect.element(page.getByRole('option', { name: /^Quick/ })).toBeVisible();
  expect(page.getByRole('option', { selected: true }).elements()).toEqual([]);
});
