/*
 * Checks who may close a dialog and in which order. The modal keeps no state, so most tests hold
 * it open and count the requests that reach a mock; the last one uses a stateful wrapper to see it
 * really disappear. Toasts and selects are rendered along with it because they draw outside the
 * panel or compete for the same keys.
 */
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import './base.css';
import { Modal } from './Modal.tsx';
import { Select } from './Select.tsx';
import { ToastList } from './ToastList.tsx';

/**
 * Measured from the top left corner of the clicked element, which puts the click near the edge of
 * the page and outside the centred panel.
 */
const BESIDE = { position: { x: 5, y: 5 } };

test('closes by Escape, beside the panel and with its button, but not by a click inside', async () => {
  const onClose = vi.fn();
  await render(
    <Modal open onClose={onClose} showClose title="Remove the key?">
      <p>It stays valid.</p>
    </Modal>,
  );
  const dialog = page.getByRole('dialog', { name: 'Remove the key?' });

  await page.getByText('It stays valid.').click();
  // Near the corner of the panel itself, away from its text: this still counts as inside.
  await dialog.click({ position: { x: 8, y: 8 } });
  expect(onClose).toHaveBeenCalledTimes(0);

  // The mock leaves the dialog open, so the same one can be closed in three ways and the count
  // rises by one each time.
  await userEvent.keyboard('{Escape}');
  expect(onClose).toHaveBeenCalledTimes(1);
  await userEvent.click(document.body, BESIDE);
  expect(onClose).toHaveBeenCalledTimes(2);
  await page.getByRole('button', { name: 'Close' }).click();
  expect(onClose).toHaveBeenCalledTimes(3);
});

test('without onClose only its content can close it', async () => {
  await render(
    <Modal open showClose title="Working">
      <button type="button">Stop</button>
    </Modal>,
  );
  await userEvent.keyboard('{Escape}');
  await userEvent.click(document.body, BESIDE);
  await expect.element(page.getByRole('dialog')).toBeVisible();
  // Asking for the close button is not enough; without a handler it is left out.
  expect(page.getByRole('button', { name: 'Close' }).query()).toBeNull();
});

test('a toast can be dismissed while the dialog stays', async () => {
  const onClose = vi.fn();
  const onRemove = vi.fn();
  await render(
    <>
      <Modal open onClose={onClose} title="Keys">
        Two keys.
      </Modal>
      <ToastList
        toasts={[{ id: 'saved', kind: 'success', message: 'Saved', durationMs: 0 }]}
        onRemove={onRemove}
      />
    </>,
  );
  // The toast lies outside the panel, so this click could pass for one beside it and close the
  // dialog.
  await page.getByRole('button', { name: 'Dismiss' }).click();
  expect(onRemove).toHaveBeenCalledWith('saved');
  expect(onClose).not.toHaveBeenCalled();
});

/**
 * Owns the open state, as a real caller does; with a fixed value the second Escape could not
 * remove the dialog.
 */
function DialogWithSelect() {
  const [open, setOpen] = useState(true);
  return (
    <Modal open={open} onClose={() => setOpen(false)} title="Model">
      <Select ariaLabel="Model" options={[{ value: 'quick', label: 'Quick' }]} value="quick" />
    </Modal>
  );
}

test('Escape closes the open list of a select before its dialog', async () => {
  await render(<DialogWithSelect />);
  await page.getByRole('combobox', { name: 'Model' }).click();
  await expect.element(page.getByRole('option', { name: 'Quick' })).toBeVisible();

  await userEvent.keyboard('{Escape}');
  // Waits until the list is gone, so that the next Escape is meant for the dialog.
  await expect.element(page.getByRole('option')).not.toBeInTheDocument();
  await expect.element(page.getByRole('dialog')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});
