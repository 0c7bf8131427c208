/*
 * Lets an agent leave the app under test in many ways and checks whether it is brought back, let
 * through or stopped. One local server plays all sites, since another host name makes it another
 * site for the browser. Each test opens its own session with the start address and permissions it
 * is about, acts, and then compares the address and the notes that the agent gets. The judges are
 * set on the service that all tests share.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';
import type { EnvState } from '../../contracts/browserService.ts';
import { startTestSite, type TestSite } from './site.fixture.ts';

const { openSession, service } = openAgentBrowser();
let site: TestSite;
/** The same server under other names, which for a browser are other sites. */
const elsewhere = (host: string, path = '/next') => `http://${host}:${site.port}${path}`;
const linkTo = (url: string) => `${site.url}/links?to=${encodeURIComponent(url)}`;
/**
 * The address to return to ties this sign-in to the app. The same path without it is just another
 * outside page.
 */
const signInFor = (app: string) => `/login?redirect_uri=${encodeURIComponent(app)}`;

beforeAll(async () => {
  site = await startTestSite();
});
afterAll(() => site.close());
// A judge left in place would also answer the questions of the next test.
afterEach(() => {
  service.setBoundaryJudge();
  service.setExternalLoginNecessityJudge();
});

test('an agent that leaves the app is brought back, whichever way it left', async () => {
  const { act } = openSession({ initialUrl: site.url });
  const outside = elsewhere('localhost');
  const start = linkTo(outside);
  // These are functions, so that each way is taken only when its turn comes in the loop.
  const ways: Record<string, () => Promise<EnvState>> = {
    'by a link': () => act('click_at', { label: 'Go' }),
    'in a new tab': () => act('click_at', { label: 'Open' }),
    'by its own address': () => act('navigate', { url: outside }),
    'by a redirect': () =>
      act('navigate', { url: `${site.url}/redirects?to=${encodeURIComponent(outside)}` }),
    'to a local file': () => act('navigate', { url: 'file:///etc/hostname' }),
  };
  await act('navigate', { url: start });
  // Each way starts from the page to which the one before was brought back. The soft checks let
  // the remaining ways run even if one fails, and `way` names the one that did.
  for (const [way, leave] of Object.entries(ways)) {
    const { url, metadata } = await leave();
    expect.soft(url, way).toBe(start);
    expect.soft(metadata, way).toMatchObject({
      note: expect.stringContaining('outside the environment under test'),
      crossEnvironmentContainment: { status: 'contained', targetOrigin: site.url },
    });
    // The link that opens a tab must not leave a second one behind either.
    expect.soft(metadata?.tabCount, way).toBeUndefined();
  }

  // This page moves on by itself, which may happen after `navigate` has answered. The wait is one
  // more action after which the place is checked.
  await act('navigate', { url: `${site.url}/goes?to=${encodeURIComponent(outside)}` });
  expect((await act('wait', { seconds: 1 })).url).toContain(site.url);
});

test('a sign-out that ends on another site shows once the page is opened again, as the agent hears', async () => {
  // The server signs the visitor out before it redirects. By the time the agent is brought back,
  // the page that still says "Hello Dana" is out of date.
  let visitor = 'Dana';
  const app = createServer(({ url }, answer) => {
    if (url === '/out') visitor = 'stranger';
    if (url === '/out') answer.writeHead(302, { location: elsewhere('localhost') }).end();
    else
      answer
        .setHeader('content-type', 'text/html')
        .end(`<h1>Hello ${visitor}</h1><a href="/out">Log out</a>`);
  }).listen(0, '127.0.0.1');
  await once(app, 'listening');
  const url = `http://127.0.0.1:${(app.address() as AddressInfo).port}/`;
  const { act } = openSession({ initialUrl: url });
  await act('screenshot');
  const { metadata } = await act('click_at', { label: 'Log out' });
  // The note has to warn of the old page, or the agent could report a sign-out that does not work.
  expect(metadata?.note).toMatch(
    /went back to \S+ That page is shown as it was before.*open its address again/,
  );
  expect((await act('navigate', { url, fullSnapshot: true })).aiSnapshot).toContain('Hello stranger');
  app.close();
});

test('another host of the app belongs to the test once it is opened by the address that the user has written', async () => {
  // Browsers look for names under `localhost` on the machine itself, so these hosts need no setup.
  const at = (name: string, path = '/') => elsewhere(`${name}.kite.localhost`, path);
  const leadingTo = (url: string) => `/redirects?to=${encodeURIComponent(url)}`;
  const [shop, admin, docs, staging] = [at('www'), at('admin'), at('docs'), at('staging')];
  const hosts = [admin, staging].map(url => new URL(url).host);
  const { act } = openSession({ initialUrl: shop, userPlaces: { hosts, hostsAskedFor: hosts, files: [] } });
  await act('screenshot');
  const opened: string[] = [];
  // The order matters: `admin` is first reached by a redirect and only then by its own address.
  for (const url of [docs, at('www', leadingTo(admin)), admin, shop, staging])
    opened.push((await act('navigate', { url })).url);
  // `docs` was not named by the user, so the agent ends at the shop. The redirect to `admin` ends
  // there too, though the user named that host, and only opening it directly lets it in. `staging`
  // stays out even so, although it is in the same lists as `admin`.
  expect(opened).toEqual([shop, shop, admin, shop, shop]);
  // Once `admin` is let in, a redirect from it may lead on to a host that nobody has named.
  const moved = at('www.admin');
  expect((await act('navigate', { url: at('admin', leadingTo(moved)) })).url).toBe(moved);
});

test('pages to which the start address leads belong to the app, and so do those that the task names', async () => {
  const home = elsewhere('localhost');
  const redirected = openSession({ initialUrl: `${site.url}/redirects?to=${encodeURIComponent(home)}` });
  expect((await redirected.act('screenshot')).url).toBe(home);
  // Another path than the one reached by the redirect: the whole site now belongs to the app, not
  // just that page.
  expect((await redirected.act('navigate', { url: elsewhere('localhost', '/') })).url).toBe(
    elsewhere('localhost', '/'),
  );

  const scripted = openSession({ initialUrl: `${site.url}/goes?to=${encodeURIComponent(home)}` });
  await scripted.act('screenshot');
  // Here a script moves the page, so the new address may show only after the first action.
  expect((await scripted.act('wait', { seconds: 1 })).url).toBe(home);

  // The page leaves after 700 ms, when the first action may already be over. Scrolling must not
  // end the arrival, or the move would count as leaving the app.
  const slow = openSession({ initialUrl: `${site.url}/goes?after=700&to=${encodeURIComponent(home)}` });
  await slow.act('scroll_document', { direction: 'down' });
  expect((await slow.act('wait', { seconds: 1 })).url, 'after a look further down').toBe(home);

  // With this permission the same address needs no tie to the start page.
  const outward = openSession({ initialUrl: site.url, allowExternalNavigation: true });
  expect((await outward.act('navigate', { url: home })).url).toBe(home);
});

test('a judge decides once about another host of the same product', async () => {
  const asked: string[] = [];
  service.setBoundaryJudge(async ({ destUrl }) => {
    asked.push(destUrl);
    return { relation: 'same_environment', confidence: 0.9, reason: 'its dashboard' };
  });
  const { act } = openSession({ initialUrl: elsewhere('www.acme.localhost') });
  const dashboard = elsewhere('app.acme.localhost');
  // The dashboard is opened twice, with the app in between, to see whether the first answer still
  // holds.
  for (const url of [dashboard, elsewhere('www.acme.localhost'), dashboard]) {
    expect((await act('navigate', { url })).url).toBe(url);
  }
  // One question for two visits, and it holds only the origin, without the path `/next`.
  expect(asked).toEqual([new URL(dashboard).origin]);
});

test('without an account, an outside sign-in is left once and then ends the turn; the next turn finds the app', async () => {
  const { act } = openSession({ initialUrl: site.url });
  const start = linkTo(elsewhere('localhost', signInFor(site.url)));
  await act('navigate', { url: start });
  // The first time is only a warning: the agent is back on the page with the link and may go on
  // with something else.
  const warned = await act('click_at', { label: 'Go' });
  expect(warned.url).toBe(start);
  expect(warned.metadata?.note).toContain('no account');
  await expect(act('click_at', { label: 'Go' })).rejects.toMatchObject({
    name: 'ThirdPartyIdpLoginError',
    idpHost: `localhost:${site.port}`,
  });
  // The error has ended the turn, but the browser must not be left at the sign-in, where the next
  // turn would begin.
  expect((await act('screenshot')).url).toBe(start);
  // The sign-in of a site that has nothing to do with the app is only outside.
  await act('navigate', { url: linkTo(elsewhere('localhost', '/login')) });
  expect((await act('click_at', { label: 'Go' })).metadata?.crossEnvironmentContainment).toBeDefined();
});

test('with an account the agent may go through all pages of the sign-in, but no further', async () => {
  const { act } = openSession({ initialUrl: site.url, hasProvisionedLoginIdentity: true });
  const signIn = elsewhere('localhost', signInFor(site.url));
  await act('navigate', { url: linkTo(signIn) });
  expect((await act('click_at', { label: 'Go' })).url).toBe(signIn);
  // Nothing in this address speaks of a sign-in. It is let through because the agent is in the
  // middle of one on the same host.
  const code = elsewhere('localhost', '/next');
  expect((await act('navigate', { url: code })).url).toBe(code);
  await act('navigate', { url: site.url });
  // Being back in the app has ended the sign-in, so the address that was open to the agent a
  // moment ago now leads back to the start page.
  expect((await act('navigate', { url: code })).url).toBe(`${site.url}/`);
});

test('a sign-in that a judge calls incidental is left again, three times at most', async () => {
  const questions: object[] = [];
  service.setExternalLoginNecessityJudge(async question => {
    questions.push(question);
    return { necessity: 'incidental', confidence: 0.9, reason: 'a footer link' };
  });
  const { act } = openSession({ initialUrl: site.url, planStepText: 'Check the footer' });
  await act('navigate', { url: linkTo(elsewhere('localhost', signInFor(site.url))) });
  // The judge's answer turns what would be a warning and then an error into three returns without
  // one.
  for (let time = 1; time <= 3; time++) {
    const { metadata } = await act('click_at', { label: 'Go', intent: 'Follow the link' });
    expect(metadata?.incidentalExternalLogin).toMatchObject({
      externalHost: `localhost:${site.port}`,
      route: 'history_back',
    });
  }
  // The fourth time fails in spite of the judge, which keeps an agent from following the same link
  // forever.
  await expect(act('click_at', { label: 'Go' })).rejects.toThrow('Reached an external login');
  // Four clicks, one question: the answer is kept. The last action is told with the intent that
  // the agent gave for it.
  expect(questions).toEqual([
    {
      appOrigin: site.url,
      externalHost: `localhost:${site.port}`,
      stepText: 'Check the footer',
      lastAction: 'click_at: Follow the link',
    },
  ]);
});

test('an app that stands behind an outside sign-in cannot be tested without an account', async () => {
  const signIn = elsewhere('localhost', '/login');
  const { act } = openSession({ initialUrl: `${site.url}/redirects?to=${encodeURIComponent(signIn)}` });
  // The first action already meets the sign-in, and there is no page of the app to go back to.
  await expect(act('screenshot')).rejects.toThrow('Reached an external login');
});

test('a scope keeps typed addresses out, and lets the page’s own links through', async () => {
  const { act } = openSession({ initialUrl: site.url, browserNavigationScope: [`${site.url}/links`] });
  const blocked = await act('navigate', { url: `${site.url}/next` });
  // The start page stays open although it is not under `/links` itself: the scope is held against
  // addresses that the agent types.
  expect(blocked.url).toBe(`${site.url}/`);
  expect(blocked.metadata).toMatchObject({
    error: `${site.url}/next is outside this agent's scope (${site.url}/links) and was not opened.`,
    scopedNavigation: { status: 'blocked', targetUrl: `${site.url}/next`, reason: 'outside_scope' },
  });
  await act('navigate', { url: linkTo('/next') });
  // This is the address that was refused above, now reached by a click.
  expect((await act('click_at', { label: 'Go' })).url).toBe(`${site.url}/next`);
});
