/*
 * Follows a project from its first task through a sign-in with a stored account and a change of
 * model to its deletion, and then looks for anything left behind. `signingIn` scripts the model,
 * while `records` searches the window's storage and `traces` the host's files for the same marks.
 * Both searches have to find something before the deletion, or their empty results afterwards
 * would prove nothing.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import {
  callTool,
  demoScenario,
  lastToolResult,
  offersTool,
  type Scenario,
  startScriptedModel,
} from '../stand/model/index.ts';
import { DEMO_ACCOUNT, startSite } from '../stand/site/index.ts';
import { accessibilityFaults } from './accessibilityFaults.ts';
import { enterKey } from './modelKey.ts';
import { until } from './openedWindow.ts';
import { startHost } from './runningHost.ts';

/** Where the window keeps anything of the project. */
async function records(page: Page, marks: readonly string[]): Promise<string[]> {
  // The callback runs inside the page and cannot see variables out here, so the marks are handed
  // over as an argument.
  return page.evaluate(async marks => {
    const done = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve, reject) => {
        request.onsuccess = () => resolve(request.result);
        request.onerror = () => reject(request.error);
      });
    const { storageBuckets } = navigator as never as {
      storageBuckets: { open(name: string): Promise<{ indexedDB: IDBFactory }> };
    };
    // Key and value are searched as one text, so a mark in either is enough.
    const found = Object.keys(localStorage).filter(key =>
      marks.some(mark => (key + localStorage[key]).includes(mark)),
    );
    // A storage bucket has an `indexedDB` of its own, apart from the default one, so both are
    // walked through.
    for (const factory of [indexedDB, (await storageBuckets.open('safety-copy')).indexedDB]) {
      for (const { name = '' } of await factory.databases()) {
        const database = await done(factory.open(name));
        for (const store of database.objectStoreNames) {
          // A store counts once however many of its records match, and is reported as
          // `database/store`.
          const all = await done(database.transaction(store).objectStore(store).getAll());
          if (marks.some(mark => JSON.stringify(all).includes(mark))) found.push(`${name}/${store}`);
        }
        // A connection left open would hold up the app when it wants to delete or upgrade this
        // database.
        database.close();
      }
    }
    return found;
  }, marks);
}

/** Files of the host that tell anything of the project, by their names or by what they say. */
async function traces(userData: string, marks: readonly string[]): Promise<string[]> {
  // Names are cut to what follows the directory: with `/tmp/u`, the file `/tmp/u/a/b.txt` becomes
  // `a/b.txt`.
  const entries = await readdir(userData, { recursive: true, withFileTypes: true });
  const files = entries
    .filter(entry => entry.isFile())
    .map(entry => join(entry.parentPath, entry.name).slice(userData.length + 1))
    // The window's own databases, which Chromium tidies when it likes.
    .filter(name => !name.startsWith('Chromium'));
  const found = await Promise.all(
    files.map(async name => {
      // Latin-1 gives every byte a character, so binary files can be searched for plain ASCII
      // marks too. A file that cannot be read, perhaps because it has just gone, is still judged
      // by its name.
      const text = name + (await readFile(join(userData, name), 'latin1').catch(() => ''));
      return marks.some(mark => text.includes(mark));
    }),
  );
  // `Promise.all` keeps the order of its input, so the index of a file is also that of its answer.
  return files.filter((_name, index) => found[index]);
}

/** Signs in with the account that the project has, and then does what the demo does. */
function signingIn(url: string): Scenario {
  const intent = 'Sign in';
  const steps = [
    callTool('navigate', { url: `${url}/sign-in`, intent }),
    callTool('type_text_at', { label: 'E-mail', text: DEMO_ACCOUNT.email, intent }),
    callTool('type_project_credential_at', { credentialName: 'buyer', intent }),
    callTool('click_at', { label: 'Sign in', intent }),
  ];
  // Counts the steps handed out, across all conversations that offer the credential tool. Beyond
  // the fourth it just keeps growing, and `demoScenario` answers.
  let done = 0;
  return conversation => {
    if (!offersTool('type_project_credential_at')(conversation)) return demoScenario(conversation);
    const { status } = (lastToolResult(conversation)?.result ?? {}) as { status?: string };
    if (status !== 'observation_required') return steps[done++] ?? demoScenario(conversation);
    // The step was held back until an observation is logged, so it is taken back and given again.
    // If step 2 was refused, `done` falls from 2 to 1, and the next answer after the observation
    // is step 2 once more.
    done--;
    return callTool('log_observation', { decision: 'none' });
  };
}

test('agents sign in with a stored account and ask the chosen model, and nothing outlives the project', async () => {
  // Not every machine that runs tests has a keyring.
  vi.stubEnv('ZORVANTA_PASSWORD_STORE_BASIC', 'true');
  const site = await startSite();
  const model = await startScriptedModel({ scenario: signingIn(site.url) });
  onTestFinished(async () => void (await Promise.all([model.close(), site.close()])));
  const { page, userData } = await startHost();
  const openSettings = async () => {
    await page.getByRole('button', { name: 'Settings', exact: true }).click();
    await page.getByRole('menuitem', { name: 'Project settings' }).click();
  };
  await page.getByRole('textbox', { name: 'Enter a URL to start testing.' }).fill(site.url);
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Specific task' }).click();
  await page.getByRole('textbox', { name: 'Task' }).fill(`Test the account page of ${site.url}`);
  await page.getByRole('button', { name: 'Start testing' }).click();

  await openSettings();
  await page.getByRole('button', { name: 'Project credentials' }).click();
  await page.getByLabel('Login').fill(DEMO_ACCOUNT.email);
  await page.getByLabel('Password').fill(DEMO_ACCOUNT.password);
  // The script asks for the credential by this role.
  await page.getByLabel('Role (optional)').fill('buyer');
  await page.keyboard.press('Enter');
  await page.getByText(`Signs in as ${DEMO_ACCOUNT.email}`).waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  await page.getByRole('button', { name: 'Back' }).click();
  await enterKey(page, model);
  // A function, so that each poll sees the requests made since the last one.
  const told = () => JSON.stringify(model.requests.map(({ raw }) => raw));
  await expect.poll(told, { timeout: 60_000 }).toContain('Welcome, Ada');
  // Checked after the greeting has arrived: before the sign-in, a missing password would show
  // nothing.
  expect(told()).not.toContain(DEMO_ACCOUNT.password);
  // A question beside the work would still go to the model that does it.
  await page.getByRole('button', { name: 'Stop', exact: true }).click();

  await openSettings();
  await page.getByTestId('model-picker-select').click();
  await page.getByRole('option', { name: 'OpenAI-compatible' }).click();
  await page.getByRole('textbox', { name: 'OpenAI model name' }).fill('own-model');
  await page.getByTestId('assistant-settings-save').click();
  await page.getByText('Settings saved').waitFor();
  await page.getByRole('button', { name: 'Back' }).click();
  await page.getByRole('textbox', { name: 'Message' }).fill('What can you do?');
  await page.keyboard.press('Enter');
  // The name was first entered just now, so finding it among all requests means that a later one
  // used the new model.
  await expect.poll(told, { timeout: 60_000 }).toContain('own-model');
  await openSettings();

  // What agents would have stored.
  const projectId = /projects\/([^/]+)/.exec(page.url())![1]!;
  // The media are stored under the project's id, but the attachment only under the session's. That
  // is why its name and its content are among the marks.
  await page.evaluate(async id => {
    const { __zorvanta, desktopAPI: host } = window as never as {
      __zorvanta: { chatSessionId(): string };
      desktopAPI: import('@zorvanta/shared/channels').DesktopAPI;
    };
    const sessionId = __zorvanta.chatSessionId();
    const turn = { projectId: id, sessionId, turnId: 't1' };
    await host.videoStorage.save({ ...turn, format: 'webm', base64: 'AAAA' });
    await host.imageStorage.save({ ...turn, type: 'message', messageId: 'm1', base64: 'AAAA' });
    await host.imageStorage.save({ projectId: id, type: 'issue', issueId: 'i1', base64: 'AAAA' });
    await host.attachments.store(sessionId, {
      name: 'cv.txt',
      mimeType: 'text/plain',
      data: new TextEncoder().encode('curriculum'),
    });
  }, projectId);
  const marks = [projectId, 'curriculum', 'cv.txt', 'buyer'];
  expect((await traces(userData, marks)).length).toBeGreaterThanOrEqual(5);
  expect((await records(page, marks)).length).toBeGreaterThanOrEqual(5);

  await page.getByRole('button', { name: 'Delete project' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Delete', exact: true }).click();
  await page.getByRole('textbox', { name: 'Enter a URL to start testing.' }).waitFor();
  const left = async () => [...(await traces(userData, marks)), ...(await records(page, marks))];
  // Deletion may still be going on behind the start screen. A timeout is swallowed here so that
  // the next line fails instead and lists what is left.
  await until(async () => (await left()).length === 0, 10_000).catch(() => {});
  expect(await left()).toEqual([]);
});
