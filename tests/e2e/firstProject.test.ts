/*
 * Creates a project and its chat by keyboard alone, then restarts on the same user data folder and
 * opens both again. Nothing is clicked in the first window, so each step of typing relies on the
 * page having put the focus in the right place. The accessibility check is repeated at every stage
 * of that first window. The first host must have ended before the second one starts.
 */
import { rm } from 'node:fs/promises';
import { expect, onTestFinished, test } from 'vitest';
import { accessibilityFaults } from './accessibilityFaults.ts';
import { connect, pageOf, portFileOf, removeUserData, temporaryUserData } from './openedWindow.ts';
import { launchHost } from './runningHost.ts';

async function openApplication(userData: string) {
  // A start before this one has left its port here.
  await rm(portFileOf(userData), { force: true });
  // The launch comes after the removal because a later one could delete the port file of the new
  // start, and `connect` would then wait in vain.
  const host = launchHost(userData);
  return { ...host, page: await pageOf(await connect(userData)) };
}

test('an address becomes a project with its chat, by keyboard alone, and is there after a restart', async () => {
  const userData = await temporaryUserData();
  onTestFinished(() => removeUserData(userData));
  const first = await openApplication(userData);
  const { keyboard } = first.page;

  await first.page.getByRole('textbox', { name: 'Enter a URL to start testing.' }).waitFor();
  expect(await accessibilityFaults(first.page)).toEqual([]);
  // Without a display Chromium has no keys and menus of its own, so only the page's refusal can be seen.
  const command = process.platform === 'darwin' ? 'metaKey' : 'ctrlKey';
  // `dispatchEvent` gives false when a listener has called preventDefault on a cancelable event,
  // and true when the event was left alone.
  const isLeftToChromium = await first.page.evaluate(
    modifier => [
      dispatchEvent(new KeyboardEvent('keydown', { key: 'w', [modifier]: true, cancelable: true })),
      document.body.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true })),
      document
        .querySelector('input')
        ?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true })),
    ],
    command,
  );
  // In order: the page refuses the shortcut with W and the context menu on its body, but lets a
  // text field keep its menu.
  expect(isLeftToChromium).toEqual([false, false, true]);
  // The address is refused at first. Backspace and 'm' then turn 'example.con' into 'example.com',
  // which works only if the refusal has kept both the text and the focus.
  await keyboard.type('example.con');
  await keyboard.press('Enter');
  await first.page.getByRole('alert').filter({ hasText: 'check the spelling' }).waitFor();
  await keyboard.press('Backspace');
  await keyboard.type('m');
  await keyboard.press('Enter');

  await first.page.getByRole('heading', { name: 'How would you like to start?' }).waitFor();
  expect(await accessibilityFaults(first.page)).toEqual([]);
  await keyboard.press('Tab');
  await keyboard.press('Enter');
  await keyboard.type('Buy a lamp');
  await keyboard.press('Control+Enter');

  // The task gives the chat its name when it is sent, for which there is no key yet.
  await first.page.getByTestId('sidebar-chat-item').filter({ hasText: 'New chat' }).waitFor();
  await first.page.getByText('Buy a lamp').waitFor();
  expect(await accessibilityFaults(first.page)).toEqual([]);
  // Closing the window ends the host. Without the wait, the next start could meet a host that is
  // still running on this folder, and end without opening a window.
  await first.page.close();
  await first.ended;

  const second = await openApplication(userData);
  await second.page.getByRole('link', { name: 'example' }).click();
  await second.page.getByTestId('sidebar-chat-item').filter({ hasText: 'New chat' }).click();
  await second.page.getByText('Buy a lamp').waitFor();
});
