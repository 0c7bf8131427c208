import { rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { TestPlanV2Run } from '@zorvanta/shared-types';
import type { Locator, Page } from 'playwright-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import { callTool, startScriptedModel } from '../stand/model/index.ts';
import { json, startStandService } from '../stand/service/index.ts';
import { startSite } from '../stand/site/index.ts';
import { accessibilityFaults } from './accessibilityFaults.ts';
import { enterKey } from './modelKey.ts';
import { connect, pageOf, portFileOf, removeUserData, temporaryUserData } from './openedWindow.ts';
import { type HostProcess, launchHost } from './runningHost.ts';

/**
 * Old on purpose and good enough for records whose age does not matter. The run that has to count
 * as current gets its own times.
 */
const times = { createdAt: 1, updatedAt: 1 };
const PROJECT = { ...times, id: 'p1', name: 'Lamp shop', defaultUrl: 'https://shop.test' };
const ACTION = { type: 'action', text: 'Put the lamp into the cart' };
const labelIn = (projectId: string) => ({ ...times, id: 'l1', projectId, name: 'known', color: '#4ade80' });

/**
 * Prepares the service with Anna's project and label and returns the means to open and close the
 * application. The environment is stubbed here, before open is called, because launchHost copies
 * process.env when it spawns the host.
 */
async function startWithService() {
  const service = await startStandService();
  const userData = await temporaryUserData();
  // Registered before any host is launched. Vitest runs these callbacks in reverse, so the hosts
  // are killed before their folder is removed.
  onTestFinished(async () => {
    await removeUserData(userData);
    await service.close();
  });
  // There is no keyring here.
  vi.stubEnv('ZORVANTA_PASSWORD_STORE_BASIC', 'true');
  vi.stubEnv('ZORVANTA_WEB_API_URL', service.url);
  const anna = service.accounts.named('Anna');
  service.records.put(anna, 'projects', PROJECT);
  service.records.put(anna, 'labels', labelIn('p1'));
  // Emptied so that the tests count only what comes after this preparation.
  service.records.changes.length = 0;

  const hosts: HostProcess[] = [];
  const open = async (...parameters: string[]): Promise<Page> => {
    // The port file of an earlier start would otherwise be there before the new host has written
    // its own, and could lead to a port nobody listens on.
    await rm(portFileOf(userData), { force: true });
    hosts.push(launchHost(userData, ...parameters));
    const page = await pageOf(await connect(userData));
    await page.setViewportSize({ width: 1440, height: 900 });
    return page;
  };
  const close = async () => {
    // Needs an earlier open. Waiting for the end keeps two hosts from working on the same folder
    // when the test opens the next one.
    hosts.at(-1)!.process.kill('SIGTERM');
    await hosts.at(-1)!.ended;
  };
  /** As the browser does when the service's own page sends the user back. */
  const followLink = async (name: string) => {
    // This is a second start on the same user data, which has to end by itself with code 0 while
    // the first window stays open. It is not added to hosts, so close still ends the first one.
    expect(await launchHost(userData, service.accounts.linkFor(service.accounts.named(name))).ended).toBe(0);
  };
  return { service, open, close, followLink, printed: () => hosts.map(host => host.output()).join('') };
}

/**
 * Only the hash changes, '/settings' becoming '#/settings', so the page stays loaded and keeps its
 * state.
 */
const goTo = (page: Page, path: string) => page.evaluate(hash => location.assign(hash), `#${path}`);

async function addLabel(page: Page, name: string): Promise<void> {
  await page.getByRole('textbox', { name: 'New label' }).fill(name);
  await page.keyboard.press('Enter');
  // The delete button shows that the label is in the list. It has to appear even while the service
  // cannot be reached.
  await page.getByRole('button', { name: `Delete label "${name}"` }).waitFor();
}

test('a link signs in, and what is changed without the service arrives once, in the name of who has changed it', async () => {
  const { service, open, close, followLink, printed } = await startWithService();
  const { accounts, records } = service;
  // A change is text of the form "who how what", where what ends with the record's id. For a label
  // the id is replaced by its name, which gives "Anna PUT urgent". Changes to other records find
  // no label and end in a blank, so they would still spoil the comparison.
  const arrived = () =>
    records.changes.map(change => {
      const [who, how, what = ''] = change.split(' ');
      const { name } =
        records.all<{ id: string; name: string }>('labels').find(({ id }) => what.endsWith(id)) ?? {};
      return [who, how, name].join(' ');
    });

  let page = await open();
  await page.getByRole('button', { name: 'Log in', exact: true }).click();
  expect(await accessibilityFaults(page)).toEqual([]);
  await followLink('Anna');
  await page.getByRole('button', { name: 'Sign in' }).click();
  await page.getByRole('link', { name: 'Lamp shop' }).waitFor();

  await goTo(page, '/projects/p1/settings');
  await page.getByRole('button', { name: 'Delete label "known"' }).waitFor();
  // From here each request fails, so the new label can only wait on this machine, and it has to
  // outlast the close below.
  service.disturb = () => Promise.reject(new Error('There is no network'));
  await addLabel(page, 'urgent');
  await close();
  // Revoked while the application is closed: the next start has to renew its access before it can
  // deliver, and the count of renewals below must be exactly one.
  accounts.revoke();
  service.disturb = () => undefined;
  page = await open();
  await expect.poll(arrived).toEqual(['Anna PUT urgent']);
  expect(accounts.renewals).toBe(1);

  // Whoever signs in next has nothing to do with what still waits.
  service.disturb = ({ method }) => (method === 'PUT' ? json({}, 503) : undefined);
  // Only PUT is answered with 503. Reading and signing in go on working, so the window can change
  // users while this label still waits.
  await goTo(page, '/projects/p1/settings');
  await addLabel(page, 'later');
  await followLink('Cleo');
  await page.getByRole('button', { name: 'Sign in' }).click();
  await page.getByText('This project is not among yours').waitFor();
  // The service takes changes again while Cleo is signed in. That the list still holds one entry
  // afterwards shows that Anna's label was not sent in Cleo's name.
  service.disturb = () => undefined;
  await goTo(page, '/');
  await page.getByRole('textbox', { name: 'Enter a URL to start testing.' }).waitFor();
  expect(await page.getByText('Lamp shop').count()).toBe(0);
  expect(arrived()).toHaveLength(1);
  await followLink('Anna');
  await page.getByRole('button', { name: 'Sign in' }).click();
  // The waiting label goes out only now, with Anna signed in again and under her name.
  await expect.poll(arrived).toEqual(['Anna PUT urgent', 'Anna PUT later']);

  await page.getByRole('link', { name: 'Lamp shop' }).click();
  await page.getByRole('button', { name: 'anna@shop.test' }).click();
  await page.getByRole('menuitem', { name: 'Sign out' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Sign out' }).click();
  await page.getByRole('button', { name: 'Log in', exact: true }).waitFor();
  await close();
  // Covers the output of both starts, since printed joins all hosts that open has launched.
  expect(accounts.isToldIn(printed())).toBe(false);
  expect(arrived()).toHaveLength(2);
});

test('a teammate’s project offers what its owner shares, and is refused while somebody runs a plan in it', async () => {
  const { service, open } = await startWithService();
  const { accounts, records } = service;
  const [anna, cleo] = [accounts.named('Anna'), accounts.named('Cleo')];
  const plan = { ...times, id: 'plan', projectId: 'p1', title: 'Buy a lamp', steps: [ACTION] };
  const other = { ...plan, id: 'other' };
  // Nobody would wait for an old one.
  const now = { createdAt: Date.now(), updatedAt: Date.now() };
  // The run belongs to the other plan, not to the one Ben will start: a single running plan makes
  // the whole project busy.
  const run = { ...now, id: 'run', projectId: 'p1', testPlanId: other.id, sessionId: 'c', status: 'running' };
  const site = await startSite();
  // The same project id again, now shared with the organization and pointing at the local site
  // that the agent will visit.
  records.put(anna, 'projects', { ...PROJECT, defaultUrl: site.url, orgShared: true });
  records.put(anna, 'test-plans', plan);
  records.put(anna, 'test-plans', other);
  records.put(anna, 'test-plan-runs', run);
  // Cleo does not share this one, so Ben must be turned away from every address below it.
  records.put(cleo, 'projects', { ...PROJECT, id: 'p2', name: 'Elsewhere' });
  // Each answer asks for another screenshot, so Ben's run does not finish before the test stops
  // it.
  const model = await startScriptedModel({ scenario: () => callTool('screenshot', { intent: 'Look' }) });
  onTestFinished(async () => {
    await Promise.all([model.close(), site.close()]);
  });

  // The link may be what starts the application.
  const page = await open(accounts.linkFor(accounts.named('Ben')));
  await page.getByRole('button', { name: 'Sign in' }).click();
  await page.getByRole('link', { name: 'Lamp shop' }).click();
  await page.getByText('Shared · org').waitFor();
  await goTo(page, '/projects/p1/settings');
  await page.getByText('Your organization shares this project with you.').waitFor();
  // These paths open different screens, and each has to refuse the foreign project and offer a way
  // back.
  for (const path of ['settings', 'v2', 'test-plans-v2/plan']) {
    await goTo(page, `/projects/p2/${path}`);
    await page.getByText('This project is not among yours').waitFor();
    await page.getByRole('link', { name: 'All projects' }).first().click();
    await page.getByRole('link', { name: 'Lamp shop' }).waitFor();
  }

  await goTo(page, '/projects/p1/test-plans-v2/plan');
  await enterKey(page, model);
  await page.getByRole('button', { name: 'Run', exact: true }).click();
  await page.getByText('a run in progress, started by Anna').first().waitFor();
  const runsOfBen = () => records.changes.filter(change => change.startsWith('Ben PUT test-plan-runs'));
  // Looked at after the refusal is shown, so an empty list means that the click has written no
  // run.
  expect(runsOfBen()).toEqual([]);
  // Ending Anna's run frees the project, and the same button now has to write exactly one run for
  // Ben.
  records.put(anna, 'test-plan-runs', { ...run, status: 'passed' });
  await page.getByRole('button', { name: 'Run', exact: true }).click();
  await expect.poll(runsOfBen).toHaveLength(1);
  // The agent has seen a page and asks what to do next.
  await expect.poll(() => model.requests.length, { timeout: 60_000 }).toBeGreaterThan(3);
  await page.getByTestId('stop-run-header').click();
  // Only two runs exist by now, so the one that is not Anna's is Ben's.
  const ofBen = () => records.all<TestPlanV2Run>('test-plan-runs').find(({ id }) => id !== 'run');
  // Messages without a picture add an empty list and drop out. A missing run or message list gives
  // an empty result, so polling can go on.
  const pictures = () => ofBen()?.messages?.flatMap(({ screenshotUrl }) => screenshotUrl ?? []) ?? [];
  await expect.poll(pictures).toContainEqual(expect.stringMatching(/^https:\/\/pictures\.test\//));
  const reports = () => service.reports.received.map(({ path, sender }) => `${sender} ${path}`);
  await expect.poll(reports).toContain('Ben /api/analytics/ingest');
});

test('what others have tested shows its pictures and its recording, which only the service has', async () => {
  const { service, open } = await startWithService();
  const { accounts, records, reports } = service;
  const anna = accounts.named('Anna');
  const pixel = 'R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';
  reports.pictures.set('cart', new Uint8Array(Buffer.from(pixel, 'base64')));
  reports.pictures.set('film', new Uint8Array(Buffer.from('\x1aE\xdf\xa3', 'latin1')));
  const ofProject = { ...times, projectId: 'p1' };
  const screenshotUrl = `${service.url}/pictures/cart`;
  const look = { id: 'look', role: 'system', actionName: 'screenshot', timestamp: 1, screenshotUrl };
  records.put(anna, 'test-plans', { ...ofProject, id: 'plan', title: 'Buy a lamp', steps: [ACTION] });
  // The session id belongs to no session on this machine, so the pictures can come only from the
  // service. The message and the step result both name step 1, which ties the picture to that
  // step.
  records.put(anna, 'test-plan-runs', {
    ...{ ...ofProject, id: 'run', testPlanId: 'plan', sessionId: 'elsewhere', status: 'failed' },
    stepResults: [{ stepIndex: 1, status: 'failed', note: 'The cart is empty.' }],
    messages: [
      { id: 'begin', role: 'user', text: 'Run test plan', timestamp: 0 },
      { ...look, actionArgs: { planStepIndex: 1 } },
    ],
    videoUrl: `${service.url}/pictures/film`,
  });
  records.put(anna, 'issues', {
    ...{ ...ofProject, id: 'issue', status: 'confirmed', title: 'The cart stays empty', severity: 'high' },
    ...{ description: 'Nothing is in it.', category: 'functional', confidence: 1, reproSteps: [] },
    ...{ hasScreenshot: true, screenshotUrl, detectedAt: 1, detectedInSessionId: 'elsewhere' },
  });

  const page = await open(accounts.linkFor(anna));
  await page.getByRole('button', { name: 'Sign in' }).click();
  await page.getByRole('link', { name: 'Lamp shop' }).waitFor();
  // An image that has not loaded, or failed to, has a natural width of 0. The stored picture is
  // one pixel wide, so 1 proves that it came through.
  const isShown = (picture: Locator) =>
    expect.poll(() => picture.evaluate((shown: HTMLImageElement) => shown.naturalWidth)).toBe(1);
  await goTo(page, '/projects/p1/test-plans-v2/plan/history/run');
  await isShown(page.getByRole('img', { name: 'The page at this step' }));
  await page.getByRole('button', { name: 'Watch the recording' }).click();
  // Being attached is enough: the stored recording is only four bytes long, and what counts is
  // that it has become a blob address.
  await page.locator('video[src^=blob]').waitFor({ state: 'attached' });
  await page.keyboard.press('Escape');
  await goTo(page, '/projects/p1/issues/issue');
  await isShown(page.getByRole('button', { name: 'View screenshot' }).locator('img'));
});

/** Where all that leaves this machine has to pass, the window's requests and the host's. */
async function startProxy(): Promise<string[]> {
  const asked: string[] = [];
  // Plain HTTP requests arrive here with their address, HTTPS ones as CONNECT below. Both are
  // noted and then dropped.
  const proxy = createServer(({ url = '' }, response) => {
    asked.push(url);
    response.destroy();
  });
  proxy.on('connect', ({ url = '' }, socket) => {
    asked.push(url);
    socket.destroy();
  });
  // Port 0 lets the system choose a free one, which can be read only once the server listens.
  await new Promise<void>(resolve => proxy.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void proxy.close());
  const { port } = proxy.address() as AddressInfo;
  // Has to happen before the host is launched, which takes over the environment at its start.
  for (const name of ['http_proxy', 'https_proxy']) vi.stubEnv(name, `http://127.0.0.1:${port}`);
  // The test itself looks into the window.
  vi.stubEnv('no_proxy', '127.0.0.1');
  return asked;
}

test('without a web service there is nothing to sign in to, and nobody is asked anything', async () => {
  vi.stubEnv('ZORVANTA_WEB_API_URL', '');
  const asked = await startProxy();
  const userData = await temporaryUserData();
  onTestFinished(() => removeUserData(userData));
  const host = launchHost(userData);
  const page = await pageOf(await connect(userData));
  await page.getByRole('textbox', { name: 'Enter a URL to start testing.' }).waitFor();
  await goTo(page, '/settings');
  await page.getByRole('heading', { name: 'Storage' }).waitFor();
  expect(await page.getByText(/log in|sign out|sync/i).count()).toBe(0);
  // The queue for unsent changes must not even be created when there is nowhere to send them.
  const databases = await page.evaluate(() => indexedDB.databases());
  expect(databases.map(({ name }) => name)).not.toContain('zorvanta-sync-queue');
  host.process.kill('SIGTERM');
  // Waiting for the end lets requests made while closing count as well.
  await host.ended;
  expect(asked).toEqual([]);
});
