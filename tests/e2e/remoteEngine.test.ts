import type { TestPlanV2Run } from '@zorvanta/shared-types';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import type { EngineWork } from '../stand/service/engine.ts';
import { type RunningService, startStandService } from '../stand/service/index.ts';
import { openBrowser, serveWebPage } from './ordinaryBrowser.ts';

let service: RunningService;
let site: Awaited<ReturnType<typeof serveWebPage>>;

const times = { createdAt: 1, updatedAt: 1 };
const PASSWORD = 'lamp-4711';

beforeAll(async () => {
  service = await startStandService();
  const { accounts, records, sharedAccounts } = service;
  const anna = accounts.named('Anna');
  // The browser has to act as the member who owns the records below, or its pages would not show
  // them.
  accounts.browserMember = anna;
  const projectId = 'p1';
  records.put(anna, 'projects', {
    ...times,
    id: projectId,
    name: 'Lamp shop',
    defaultUrl: 'https://shop.test',
  });
  // Three places have to agree on the name "Admin": this pooled credential, the shared account
  // with the login, and the `credentialRole` of the first step.
  records.put(anna, 'credentials', {
    ...times,
    id: 'c1',
    projectId,
    name: 'Admin',
    secret: '',
    pooled: true,
  });
  sharedAccounts.accounts.push({ name: 'Admin', login: 'admin@shop.test', secret: PASSWORD });
  const steps = [
    { type: 'setup', text: 'Log in', authRole: 'login', credentialRole: 'Admin' },
    { type: 'action', text: 'Put the lamp into the cart' },
    { type: 'verify', text: 'Check that the cart lists it' },
  ];
  for (const title of ['Buy a lamp', 'Fail to buy a lamp']) {
    // The id is the first word of the title, "Buy" or "Fail", and the tests use it in addresses.
    // The second plan is the one they expect to fail.
    records.put(anna, 'test-plans', { ...times, id: title.split(' ')[0], projectId, title, steps });
  }
  // Needs the address of the service, which therefore starts first.
  site = await serveWebPage(service.url);
});

beforeEach(() => {
  // A browser that was closed in the middle of its work keeps the account for a quarter of an hour.
  for (const account of service.sharedAccounts.accounts) account.leaseId = undefined;
});

afterEach(() => {
  // Resets the hooks even after a test that failed halfway, whose reloads or slow steps would
  // otherwise carry over into the next one.
  service.engine.afterEvent = () => {};
  service.engine.stepMs = 30;
});

afterAll(async () => {
  // If `beforeAll` failed early, one or both of these were never assigned.
  await site?.close();
  await service?.close();
});

const runs = () => service.records.all<TestPlanV2Run>('test-plan-runs');

/**
 * Sorting makes the order irrelevant but keeps duplicates, so a message stored twice still shows
 * up as a difference.
 */
const idsOf = (messages: { id: string }[]) => messages.map(({ id }) => id).sort();

function storedMessages(page: Page, sessionId: string): Promise<{ id: string }[]> {
  return page.evaluate(
    id =>
      new Promise(resolve => {
        const opening = indexedDB.open('zorvanta-desktop-tovel');
        opening.onsuccess = () => {
          const database = opening.result;
          // Covers the compound keys that begin with this session. In IndexedDB an array sorts
          // after numbers, dates and strings, so `['s1', 7]` lies between `['s1']` and `['s1',
          // []]`, while `['s2', 1]` lies outside.
          const range = IDBKeyRange.bound([id], [id, []]);
          const reading = database.transaction('chatMessages').objectStore('chatMessages').getAll(range);
          reading.onsuccess = () => {
            database.close();
            resolve(reading.result);
          };
        };
      }),
    sessionId,
  );
}

test('in an ordinary browser agents answer, run a plan and run a batch', async () => {
  const { told, openPage } = await openBrowser();
  const page = await openPage(`${site.url}/#/projects/p1/v2`);
  await page.getByRole('textbox', { name: 'Message' }).fill('Look at the search');
  await page.keyboard.press('Enter');
  await page.getByText('The search works.').first().waitFor();
  // The whole list is compared, and the later parts go on from `slice(1)` and `slice(2)`. One
  // announcement too many would fail the test.
  await expect.poll(() => told).toEqual(['Agent Finished']);
  await expect.poll(() => service.sharedAccounts.leased).toEqual([]);
  await page.getByText('About: search').first().waitFor();
  expect(await page.getByRole('article').getByText('Look at the search').count()).toBe(1);
  await page.getByRole('textbox', { name: 'Message' }).fill('Test localhost:3000');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Download Desktop' }).waitFor();

  await page.goto(`${site.url}/#/projects/p1/test-plans-v2/Buy`);
  await page.getByRole('button', { name: 'Run', exact: true }).click();
  await page.getByText('All steps work as described.').first().waitFor();
  await expect.poll(() => told.slice(1)).toEqual(['Test passed ✓']);
  await expect.poll(() => service.sharedAccounts.leased).toEqual([]);

  await page.goto(`${site.url}/#/projects/p1/test-plans-v2`);
  // The number is that of the project's plans, so this label holds as long as no test before it
  // adds another.
  await page.getByText('Run (2)').click();
  await expect.poll(() => told.slice(2)).toEqual(['Batch complete: 1/2 passed']);
  await page.getByText('Fail to buy a lamp').first().click();
  await page.getByText('1 of 3 steps failed.').first().waitFor();
  await page.getByRole('button', { name: 'Run', exact: true }).waitFor();
  await expect.poll(() => service.sharedAccounts.leased).toEqual([]);
  const reports = () => JSON.stringify(service.reports.received);
  // Waits until the use of the credential has been reported. Only then does the missing password
  // below mean anything.
  await expect.poll(reports).toContain('type_project_credential_at');
  expect(reports()).not.toContain(PASSWORD);
});

/** Reloads the page when the engine has told so many events from now on, and lets it go on then. */
function reloadAfter(page: Page, count: number): void {
  let told = 0;
  // Replaces the hook of an earlier call and starts counting from zero. The comparison is for
  // equality, so the page reloads once and not at each later event.
  service.engine.afterEvent = async () => {
    if (++told === count) await page.reload();
  };
}

/**
 * To be called once the engine has the session, since the result is taken for granted.
 */
const workFor = (sessionId: string) =>
  [...service.engine.sessions.values()].find(({ request }) => request.sessionId === sessionId)!;

/**
 * Frames without a message are dropped.
 */
const saidBy = ({ frames }: EngineWork) =>
  frames.flatMap(({ message }) => (message ? [message as { id: string }] : []));

test('a page that is reloaded at any place of a run tells all of it, and once', async () => {
  const { told, openPage } = await openBrowser();
  const page = await openPage(`${site.url}/#/projects/p1/test-plans-v2/Buy`);
  for (let place = 1; place <= 10; place++) {
    const before = runs().length;
    // Emptied in place, because the browser's side goes on adding to this same array.
    told.length = 0;
    reloadAfter(page, place);
    await page.getByRole('button', { name: 'Run', exact: true }).click();
    // Earlier rounds and tests have left runs behind, so the new one is recognised by the count
    // growing by one.
    await expect.poll(() => runs().length).toBe(before + 1);
    const { id, sessionId } = runs().at(-1)!;
    const work = workFor(sessionId);
    await expect.poll(() => told, { message: `reloaded after event ${place}` }).toEqual(['Test passed ✓']);
    await expect.poll(() => service.sharedAccounts.leased).toEqual([]);
    await page.getByRole('button', { name: 'Run', exact: true }).waitFor();
    expect(idsOf(await storedMessages(page, sessionId))).toEqual(idsOf(saidBy(work)));
    // Looked up again by its id, as the record read above dates from the start of the run.
    expect(runs().find(run => run.id === id)?.status).toBe('passed');
    // Checked once more at the end, so that a second announcement arriving in the meantime is
    // noticed.
    expect(told).toHaveLength(1);
  }
}, 240_000);

test('so does a chat, and a batch', async () => {
  const { told, openPage } = await openBrowser();
  const page = await openPage(`${site.url}/#/projects/p1/v2`);
  for (const place of [1, 2, 9, 24]) {
    told.length = 0;
    reloadAfter(page, place);
    // The number tells the questions apart. A text search also matches parts, so "number 2" would
    // fit "number 24" as well; 24 comes last and is not there yet when 2 is looked for.
    const text = `Look at the search, number ${place}`;
    await page.getByRole('textbox', { name: 'Message' }).fill(text);
    await page.keyboard.press('Enter');
    await expect.poll(() => told, { message: `reloaded after event ${place}` }).toEqual(['Agent Finished']);
    await page.getByRole('article').getByText(text).waitFor();
    // A `Map` keeps the order of insertion, so the last session is the newest.
    const work = [...service.engine.sessions.values()].at(-1)!;
    const stored = await storedMessages(page, String(work.request.sessionId));
    expect(idsOf(stored)).toEqual(idsOf(saidBy(work)));
  }

  await page.goto(`${site.url}/#/projects/p1/test-plans-v2`);
  for (const place of [3, 20]) {
    told.length = 0;
    reloadAfter(page, place);
    await page.getByText('Run (2)').click();
    await expect.poll(() => told).toEqual(['Batch complete: 1/2 passed']);
    // The next round needs the button back and the account free.
    await page.getByText('Run (2)').waitFor();
    await expect.poll(() => service.sharedAccounts.leased).toEqual([]);
  }
}, 240_000);

test('a message reaches the chat although its page is loaded anew before the disk has taken it', async () => {
  const { openPage } = await openBrowser();
  const page = await openPage(`${site.url}/#/projects/p1/v2`);
  const message = page.getByRole('textbox', { name: 'Message' });
  await message.waitFor();
  const other = await openPage(`${site.url}/#/projects/new`);
  // As long as it writes, nobody else can.
  await other.evaluate(
    () =>
      new Promise<void>(resolve => {
        const opening = indexedDB.open('zorvanta-unfinished');
        opening.onsuccess = () => {
          const records = opening.result.transaction('records', 'readwrite').objectStore('records');
          // A transaction ends when no request is pending. Each answer therefore asks the next
          // question, and this read-write transaction keeps other writers of the store waiting.
          // The promise resolves at the first answer, when the lock is surely held; resolving
          // again has no effect.
          const goOn = () => {
            records.count().onsuccess = goOn;
            resolve();
          };
          records.count().onsuccess = goOn;
        };
      }),
  );
  await message.fill('Look at the search in haste');
  await page.keyboard.press('Enter');
  // Returns as soon as the new document is committed, without waiting for it to load.
  await page.reload({ waitUntil: 'commit' });
  // Closing the page ends its endless transaction and lets the waiting writes through. Done before
  // the reload, this would let the message reach the disk in time.
  await other.close();
  await page.getByRole('article').getByText('Look at the search in haste').waitFor();
  await page.getByText('The search works.').first().waitFor();
  await expect.poll(() => service.sharedAccounts.leased).toEqual([]);
});

test('the first look around begins although its page is loaded anew before the engine has heard of it', async () => {
  const { openPage } = await openBrowser();
  const page = await openPage(`${site.url}/#/projects/new`);
  service.disturb = async ({ method, path }) => {
    if (method !== 'POST' || path !== '/api/engine/session') return undefined;
    // The hook takes itself out before the reload, or the session request of the reloaded page
    // would be caught as well.
    service.disturb = () => undefined;
    await page.reload();
    throw new Error('Nobody waits for the answer');
  };
  await page.getByRole('textbox', { name: 'Enter a URL to start testing.' }).fill('https://example.com');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Auto-discover' }).click();
  await page.getByRole('heading', { name: 'Checkout' }).first().waitFor();
  // A second request would mean that the look around was started twice.
  expect(service.requests.filter(request => request.endsWith('/bootstrap'))).toHaveLength(1);
});

test('what a closed window leaves at work, another one that was open all the time tells to its end', async () => {
  const { told, openPage } = await openBrowser();
  const plan = `${site.url}/#/projects/p1/test-plans-v2/Buy`;
  const other = await openPage(plan);
  const run = (page: Page) => page.getByRole('button', { name: 'Run', exact: true });
  // This window has to be ready before the run begins, as it is the one that tells of the end.
  await run(other).waitFor();
  const page = await openPage(plan);
  let events = 0;
  service.engine.afterEvent = async () => {
    // At the fifth event the run is under way and not yet over, so the window closes in the middle
    // of it.
    if (++events === 5) await page.close();
  };
  await run(page).click();
  await expect.poll(() => page.isClosed()).toBe(true);
  await expect.poll(() => told).toEqual(['Test passed ✓']);
  await run(other).waitFor();
  await other.getByText('Run test plan').waitFor();
  // A batch that needs the account meanwhile would be refused.
  await expect.poll(() => service.sharedAccounts.leased).toEqual([]);

  const list = await openPage(`${site.url}/#/projects/p1/test-plans-v2`);
  // The counter has already passed 5, and without the reset the comparison would never hold again.
  events = 0;
  service.engine.afterEvent = async () => {
    if (++events === 5) await list.close();
  };
  await list.getByText('Run (2)').click();
  await expect.poll(() => told.slice(1)).toEqual(['Batch complete: 1/2 passed']);
  await expect.poll(() => service.sharedAccounts.leased).toEqual([]);

  // Whoever comes while it runs has nothing to tell of it.
  events = 0;
  service.engine.afterEvent = async () => {
    if (++events === 5) await openPage(plan);
  };
  await other.goto(`${site.url}/#/projects/p1/test-plans-v2`);
  await other.getByText('Run (2)').click();
  await expect.poll(() => told.length).toBeGreaterThan(2);
  // Gives the window that came late time to announce the same batch. Without the pause, a second
  // entry could arrive after the check.
  await other.waitForTimeout(3000);
  expect(told.slice(2)).toEqual(['Batch complete: 1/2 passed']);
});

test('a second window shows what the first one runs, and can stop it', async () => {
  const { told, openPage } = await openBrowser();
  const plan = `${site.url}/#/projects/p1/test-plans-v2/Buy`;
  const [first, second] = [await openPage(plan), await openPage(plan)];
  const run = (page: Page) => page.getByRole('button', { name: 'Run', exact: true });
  await run(second).waitFor();
  // Slow steps leave time to press the stop button in the other window while the run is still
  // going.
  service.engine.stepMs = 3000;
  await run(first).click();
  // One that is stopped before the engine has it never begins, and leaves no record.
  await expect.poll(() => runs().at(-1)?.status).toBe('running');
  await second.getByTestId('stop-run-header').click();
  // Back to the usual pace, so that what remains does not take seconds for each step.
  service.engine.stepMs = 30;
  await run(second).waitFor();
  await run(first).waitFor();
  await expect.poll(() => runs().at(-1)?.status).toBe('cancelled');
  await expect.poll(() => service.sharedAccounts.leased).toEqual([]);
  // Checked last, when the run is cancelled and the account is free: a run that was stopped is not
  // announced.
  expect(told).toHaveLength(0);
});

test('a window that is opened in the middle of a turn can stop it, and hears one whose window is closed to its end', async () => {
  const { told, openPage } = await openBrowser();
  const chat = `${site.url}/#/projects/p1/v2`;
  const first = await openPage(chat);
  // Sends the question from the first window and opens the second one afterwards, so the second
  // finds the turn already begun. It returns when that window shows both the question and a stop
  // button.
  const ask = async (text: string) => {
    await first.getByRole('textbox', { name: 'Message' }).fill(text);
    await first.keyboard.press('Enter');
    const second = await openPage(chat);
    await second.getByRole('article').getByText(text).first().waitFor();
    await second.getByRole('button', { name: 'Stop' }).waitFor();
    return second;
  };
  service.engine.stepMs = 1000;
  const stopping = await ask('Look at the search');
  // Taken before the stop, while this turn is surely the newest session.
  const work = [...service.engine.sessions.values()].at(-1)!;
  await stopping.getByRole('button', { name: 'Stop' }).click();
  await expect.poll(() => work.stopping).toBeUndefined();
  await first.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' });
  await stopping.close();

  const staying = await ask('Look at the search again');
  await staying.getByRole('button', { name: 'New chat' }).first().click();
  await staying.getByText('What are we testing?').waitFor();
  // Each window shows its own chat.
  expect(await first.getByRole('button', { name: 'Stop' }).isVisible()).toBe(true);
  // From here on `staying` is the only window left that can tell the end of the turn, although it
  // shows another chat.
  await first.close();
  await staying.getByText('About: search').first().click();
  await staying.getByText('The search works.').first().waitFor();
  await staying.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' });
  // One entry for two turns: the stopped one adds nothing, and the other is announced once.
  await expect.poll(() => told).toEqual(['Agent Finished']);
});

test('without a network, screens open that were never shown before', async () => {
  const { openPage } = await openBrowser();
  const page = await openPage(`${site.url}/#/projects/p1/v2`);
  // Holds the requests under way: added at the start, removed when they finish or fail.
  const loading = new Set<unknown>();
  page.on('request', request => loading.add(request));
  for (const end of ['requestfinished', 'requestfailed'] as const) {
    page.on(end as 'requestfinished', request => loading.delete(request));
  }
  // Counted from 0, so this is the 101st link. Without it, the set might be empty simply because
  // preloading had not begun.
  await page.locator('link[rel=modulepreload]').nth(100).waitFor({ state: 'attached' });
  await expect.poll(() => loading.size).toBe(0);
  await page.context().setOffline(true);
  // The address differs only after the `#`, so the document stays loaded, and the code of the new
  // screen has to be there already.
  await page.goto(`${site.url}/#/projects/new`);
  await page.getByRole('textbox', { name: 'Enter a URL to start testing.' }).fill('https://example.com');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Specific task' }).waitFor();
});

test('where the browser translates pages, lists tell how a run has ended all the same', async () => {
  const { told, openPage } = await openBrowser();
  // It has never run, so that nothing stands there from before.
  const title = `Fail to pay, ${Date.now()}`;
  const steps = [{ type: 'verify', text: 'Check that the order is paid' }];
  const plan = { ...times, id: title, projectId: 'p1', title, steps };
  // Stored before the page opens, so that the list has it from the start. It is also a third plan,
  // which is why the button is matched by a pattern below.
  service.records.put(service.accounts.named('Anna'), 'test-plans', plan);
  const page = await openPage(`${site.url}/#/projects/p1/test-plans-v2`);
  const row = page.getByRole('main').getByRole('listitem').filter({ hasText: title });
  await row.waitFor();
  await page.evaluate(() => {
    // Does what a translating browser does: each text node is swapped for a `font` element, and
    // the page's own code is left holding nodes that are no longer in the document.
    const translate = () => {
      const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
      const found: Text[] = [];
      // Collected first and replaced afterwards, as a walker whose current node has been removed
      // cannot find its way on.
      while (texts.nextNode()) found.push(texts.currentNode as Text);
      for (const text of found) {
        const { parentElement } = text;
        // Without the check for `font`, the observer would react to its own replacements and wrap
        // them again without end. Elements marked as not to be translated are left alone.
        if (!parentElement?.translate || parentElement.localName === 'font') continue;
        const translated = document.createElement('font');
        translated.textContent = text.data;
        text.replaceWith(translated);
      }
    };
    translate();
    new MutationObserver(translate).observe(document.body, { childList: true, subtree: true });
  });
  await page.getByRole('button', { name: /^Run \(/ }).click();
  await expect.poll(() => told).toHaveLength(1);
  await row.getByText('Test failed').waitFor();
});
