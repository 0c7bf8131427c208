import { readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { createRequire } from 'node:module';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { connect, pageOf, portFileOf, removeUserData, temporaryUserData } from './openedWindow.ts';
import { launchHost } from './runningHost.ts';

const axeScript = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

async function accessibilityFaults(page: Page): Promise<string[]> {
  // As an expression of the debugger: the page's own rules refuse foreign scripts.
  await page.evaluate(axeScript);
  return page.evaluate(async () => {
    const { violations } = await Reflect.get(window, 'axe').run();
    return violations.map(
      (fault: { id: string; nodes: { html: string }[] }) => `${fault.id}: ${fault.nodes[0]?.html}`,
    );
  });
}

async function openApplication(userData: string) {
  // A start before this one has left its port here.
  await rm(portFileOf(userData), { force: true });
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

  await first.page.getByRole('button', { name: 'Explore example' }).waitFor();
  await first.page.getByText('Buy a lamp').waitFor();
  expect(await accessibilityFaults(first.page)).toEqual([]);
  await first.page.close();
  await first.ended;

  const second = await openApplication(userData);
  await second.page.getByRole('link', { name: 'example' }).click();
  await second.page.getByRole('button', { name: 'Explore example' }).waitFor();
});
