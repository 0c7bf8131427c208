/*
 * Enters the key of the stand through the page's own form and sets the scripted model's address as
 * base URL, so that requests meant for OpenAI reach the stand.
 */
import type { Page } from 'playwright-core';
import { type ScriptedModel, STAND_KEY } from '../stand/model/index.ts';

/** From wherever "Setup Access" is offered, and back there. */
export async function enterKey(page: Page, { baseURLs }: Pick<ScriptedModel, 'baseURLs'>): Promise<void> {
  await page.getByRole('button', { name: 'Setup Access' }).first().click();
  await page.getByRole('button', { name: 'Add OpenAI Key' }).click();
  await page.getByRole('textbox', { name: 'OpenAI API Key' }).fill(STAND_KEY);
  await page.getByRole('textbox', { name: 'OpenAI-compatible base URL' }).fill(baseURLs.openai);
  await page.getByRole('button', { name: 'Save Key' }).click();
  // The button vanishes with the form, so callers get the page back uncovered.
  await page.getByRole('button', { name: 'Save Key' }).waitFor({ state: 'detached' });
}
