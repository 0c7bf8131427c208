/*
 * Follows a title through editing: typed, shown before it is saved, then confirmed, replaced or
 * taken back. The title prop changes only by a rerender, so whatever else the heading shows comes
 * from the component's own pending state.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { PageHeader } from './PageHeader.tsx';

const heading = () => page.getByRole('heading', { level: 1 });

/**
 * Opening the field selects the whole old title, so the keys replace it instead of adding to it.
 */
async function type(keys: string) {
  await heading().getByRole('button').click();
  await userEvent.keyboard(keys);
}

test('a new title shows at once and then gives way to whatever is saved', async () => {
  const onTitleEdit = vi.fn();
  const screen = await render(<PageHeader title="Login" onTitleEdit={onTitleEdit} />);

  await type('  Checkout {Enter}');
  expect(onTitleEdit.mock.calls).toEqual([['Checkout']]);
  await expect.element(heading()).toHaveTextContent('Checkout');
  await expect.element(heading().getByRole('button')).toHaveFocus();

  await screen.rerender(<PageHeader title="Another plan" onTitleEdit={onTitleEdit} />);
  await expect.element(heading()).toHaveTextContent('Another plan');
  // Going back to the first title must not bring Checkout back: the title in between has cleared
  // it.
  await screen.rerender(<PageHeader title="Login" onTitleEdit={onTitleEdit} />);
  await expect.element(heading()).toHaveTextContent('Login');
});

// In turn: the draft is dropped, equals the shown title once trimmed, or is empty once trimmed.
test.each(['Other{Escape}', '  Login  {Enter}', '   {Enter}'])('%s changes nothing', async keys => {
  const onTitleEdit = vi.fn();
  await render(<PageHeader title="Login" onTitleEdit={onTitleEdit} />);
  await type(keys);
  await expect.element(heading()).toHaveTextContent('Login');
  expect(onTitleEdit).not.toHaveBeenCalled();
});

test('a title that could not be saved is taken back', async () => {
  let refuse = () => {};
  const onTitleEdit = () =>
    new Promise((_, reject) => {
      // Keeps the rejection for later, so the unsaved title can be seen first.
      refuse = () => reject(new Error('Storage is full'));
    });
  await render(<PageHeader title="Login" onTitleEdit={onTitleEdit} />);
  await type('Checkout{Enter}');
  await expect.element(heading()).toHaveTextContent('Checkout');
  refuse();
  await expect.element(heading()).toHaveTextContent('Login');
});
