/*
 * Types into the dialog as a user would, on a started platform. The first attempt to store hangs
 * and then fails, the second one succeeds, and the same open dialog serves for both.
 */
import { appStore, credentialsAtom, getPlatform, startPlatform } from '@zorvanta/platform';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import '../../kit/base.css';
import { CredentialModal } from './CredentialModal.tsx';

test('an account is stored before anybody hears of it, and a failure takes nothing from the user', async () => {
  await startPlatform();
  const [onClose, onSaved] = [vi.fn(), vi.fn()];
  const page = await render(<CredentialModal projectId="p1" onClose={onClose} onSaved={onSaved} />);
  const login = page.getByRole('textbox', { name: 'Login' });
  const secret = page.getByRole('textbox', { name: 'Secret' });
  await userEvent.fill(login, ' anna ');
  await expect.element(page.getByRole('button', { name: 'Save' })).toBeDisabled();
  await userEvent.fill(secret, ' hunter2 ');

  // Stays open until the test rejects it, which holds the dialog in its saving state for as long
  // as the checks need.
  const storing = Promise.withResolvers<never>();
  const upsert = vi.spyOn(getPlatform().data.credentials, 'upsert').mockReturnValueOnce(storing.promise);
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('button', { name: 'Saving…' })).toBeVisible();
  // While saving, the dialog gets no `onClose`, so Escape has to leave it open.
  await userEvent.keyboard('{Escape}');
  await expect.poll(() => upsert.mock.calls.length).toBe(1);
  expect(onClose).not.toHaveBeenCalled();
  storing.reject(new Error('The disk is full'));
  await expect.element(page.getByText('The disk is full')).toBeVisible();
  await expect.element(secret).toHaveFocus();
  upsert.mockRestore();

  // The fields still hold what was typed, so Enter alone tries again. The blanks around both
  // values are gone from what is stored and reported.
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => onSaved.mock.calls).toEqual([[{ name: 'anna', secret: 'hunter2' }]]);
  expect(onClose).toHaveBeenCalledOnce();
  expect(appStore.get(credentialsAtom).p1?.map(({ name }) => name)).toEqual(['anna']);
});
