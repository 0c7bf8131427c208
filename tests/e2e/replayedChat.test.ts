/*
 * Plays recorded agent work in the application's own window and checks what a user sees of it, at
 * two window sizes and across reloads. The page is built once into a temporary folder that the
 * tests share, while each test opens its own window with fresh user data. Accessibility is checked
 * at several states along the way, because a fault in a passing state would not show at the end.
 */
import { rm } from 'node:fs/promises';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { accessibilityFaults } from './accessibilityFaults.ts';
import { buildReplayPage, openReplayWindow } from './replayWindow.ts';

let pageFolder: string;

beforeAll(async () => {
  pageFolder = await buildReplayPage();
});

afterAll(() => rm(pageFolder, { recursive: true, force: true }));

async function enterAddress(page: Page): Promise<void> {
  await page.getByRole('textbox', { name: 'Enter a URL to start testing.' }).fill('shop.example.com');
  expect(await accessibilityFaults(page)).toEqual([]);
  await page.getByRole('button', { name: 'Continue' }).click();
  await page.getByRole('heading', { name: 'How would you like to start?' }).waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
}

test.each([
  { width: 1440, height: 900 },
  { width: 390, height: 844 },
])('a new project is explored, its pictures can be seen, and it stops: $width wide', async size => {
  const page = await openReplayWindow(pageFolder);
  await page.setViewportSize(size);
  await enterAddress(page);
  await page.getByRole('button', { name: 'Auto-discover' }).click();

  // The pattern takes "1 action" as well as "12 actions", so the click does not depend on how far
  // the recording has played by then.
  await page
    .getByRole('button', { name: /^\d+ actions?$/ })
    .first()
    .click();
  await page.getByRole('button', { name: 'Open the checkout' }).click();
  const gallery = page.getByRole('dialog');
  await gallery.getByRole('img').first().waitFor();
  await page.keyboard.press('Escape');
  await gallery.waitFor({ state: 'detached' });

  await page.getByRole('button', { name: 'Stop' }).click();
  // The order matters, since count() does not wait: a zero means something only once nothing is
  // working any more.
  await page.getByText('is working').waitFor({ state: 'detached' });
  // The recording ends with this heading.
  expect(await page.getByRole('heading', { name: 'Checkout' }).count()).toBe(0);
  expect(await accessibilityFaults(page)).toEqual([]);
});

test('a task is sent once, and a reload neither sends it again nor hides that it cut the agent off', async () => {
  const page = await openReplayWindow(pageFolder);
  await enterAddress(page);
  await page.getByRole('button', { name: 'Specific task' }).click();
  await page.getByRole('textbox', { name: 'Task' }).fill('Test everything');
  await page.getByRole('button', { name: 'Start testing' }).click();
  await page.getByRole('note').getByText('step limit reached').waitFor();
  await page.getByRole('button', { name: 'Open the shop' }).click();
  await page.getByRole('dialog').waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);

  // Locators search anew at each use, so these two stay valid across the reloads below.
  const turns = page.getByRole('feed').getByRole('article');
  const cutOff = page.getByText('the window was closed or reloaded');
  await page.reload();
  await turns.getByText('Test everything').waitFor();
  // The first task had already ended at its step limit, so this reload cut nothing off.
  expect(await cutOff.count()).toBe(0);

  await page.getByRole('textbox', { name: 'Message' }).fill('Look at the search');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Open the shop' }).last().waitFor();
  await page.reload();
  await cutOff.waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  await page.getByRole('button', { name: 'Run again' }).click();
  await page.getByText('is working').waitFor();
  // One article each for the first task, the message and its repetition. A task sent again by a
  // reload would add another.
  await expect.poll(() => turns.count()).toBe(3);
});
