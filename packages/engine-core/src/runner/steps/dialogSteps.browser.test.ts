/*
 * Opens real dialogs through clicks in one browser session and checks what the parser makes of the
 * notes that come back.
 */
import { expect, test } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';
import { dialogsIn } from './dialogSteps.ts';

const stand = openAgentBrowser();

test('the answers that the browser gives are read from its notes', async () => {
  const { act } = stand.openSession();
  await act('navigate', { url: '/obstacles/dialogs' });
  const answered = async (label: string, dialogAnswer?: string) =>
    dialogsIn((await act('click_at', { label, dialogAnswer })).metadata?.note);
  expect(await answered('Say hello')).toMatchObject([{ kind: 'alert', answer: 'accepted' }]);
  expect(await answered('Delete everything')).toMatchObject([{ kind: 'confirm', answer: 'accepted' }]);
  expect(await answered('Delete everything', 'cancel')).toMatchObject([{ answer: 'cancelled' }]);
  // The written text is joined to the question, so it is searched for within the whole.
  const [prompt] = await answered('Rename', 'Plan B');
  expect(prompt).toMatchObject({ kind: 'prompt', text: expect.stringContaining('Plan B') });
  // A note counts only at the start of a line, so quoted words yield nothing.
  expect(dialogsIn('He said: The page showed an alert dialog: "x". It was accepted.')).toEqual([]);
});
