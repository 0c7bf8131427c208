import { once } from 'node:events';
import { createServer, type Server } from 'node:https';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';
import { makeCertificate } from './certificate.fixture.ts';
import { startTestSite, type TestSite } from './site.fixture.ts';

const { openSession, service } = openAgentBrowser({
  patience: { page: 5000, startPage: 5000, server: 8000 },
});
let site: TestSite;
beforeAll(async () => {
  site = await startTestSite();
});
afterAll(() => site.close());

test('every address gives a page, or tells why there is none', async () => {
  const { act } = openSession();
  await act('navigate', { url: site.url });
  const cases: [address: string, expected: object][] = [
    [
      'moved',
      {
        pageSettled: true,
        navigateMeta: {
          finalUrl: `${site.url}/next`,
          redirectChain: ['moved', 'moved-again'].map(path => `${site.url}/${path}`),
        },
      },
    ],
    ['picture-hangs', { pageSettled: true }],
    ['moves-on', { navigateMeta: { finalUrl: `${site.url}/next` } }],
    ['gone', { note: expect.stringContaining('HTTP status 404') }],
    ['nothing', { error: expect.stringContaining('HTTP status 204') }],
    ['file', { elementType: 'download', downloadFilename: 'a.csv', downloadUrl: `${site.url}/file` }],
    ['loop', { error: expect.stringContaining('redirects without end') }],
    ['fails-silently', { error: expect.stringContaining('HTTP status 500') }],
    ['javascript:alert(1)', { error: expect.stringContaining('run_js') }],
    ['mailto:someone@shop.example', { error: expect.stringContaining('mailto:') }],
    ['a shop', { error: expect.stringContaining('not an address') }],
    [`127.0.0.1:${site.port}/next`, { navigateMeta: { requestedUrl: `${site.url}/next` } }],
  ];
  for (const [address, expected] of cases) {
    const url = /^[a-z-]+$/.test(address) ? `${site.url}/${address}` : address;
    const { metadata } = await act('navigate', { url });
    expect.soft(metadata, address).toMatchObject(expected);
  }
});

test('the address of the open page loads it again, also one that names a part of it', async () => {
  const { act, sessionId } = openSession();
  const url = `${site.url}/next#part`;
  await act('navigate', { url });
  await service.evaluate(sessionId, "document.body.textContent = 'Entered before'");
  expect((await act('navigate', { url })).aiSnapshot).not.toContain('Entered before');
  expect(await service.evaluate(sessionId, 'document.body.textContent')).not.toContain('Entered before');
});

test.each(['go_back', 'click_at'] as const)(
  'by %s an agent comes back to a page as it was left',
  async way => {
    const { act, sessionId } = openSession();
    await act('navigate', { url: site.url });
    // Its certificate is judged, and those of the pages after it are not.
    const embed = `document.body.innerHTML = '<iframe src="https://partner.invalid"></iframe>'`;
    await service.evaluate(sessionId, embed);
    await act('navigate', { url: `${site.url}/offer` });
    await act('click_at', { label: '1 row' });
    await act('click_at', { label: 'On' });
    const start = performance.now();
    const { aiSnapshot, domChanges, metadata } = await act(way, { label: 'Back' });
    expect(metadata?.events).toEqual({});
    expect([aiSnapshot, domChanges]).toEqual([
      expect.stringContaining('2 rows'),
      expect.stringContaining(`navigated to ${site.url}/offer`),
    ]);
    // Nothing tells the driver that such a page is ready.
    expect(performance.now() - start).toBeLessThan(4500);
  },
);

test('who comes back to a page finds what is in its frames', async () => {
  const { act } = openSession();
  await act('navigate', { url: `${site.url}/framed` });
  await act('click_at', { label: 'On' });
  expect((await act('go_back')).aiSnapshot).toContain('heading "Next"');
});

test('an agent hears whether the page was loaded anew', async () => {
  const { act, sessionId } = openSession();
  await act('navigate', { url: `${site.url}/next#one` });
  await service.evaluate(sessionId, "document.body.textContent = 'Entered before'");
  const url = `${site.url}/next#two`;
  const moved = await act('navigate', { url });
  const loaded = await act('navigate', { url });
  const heard = [moved, loaded].map(({ metadata }) => metadata?.navigateMeta?.staysLoaded);
  expect(heard).toEqual([true, undefined]);
  expect(await service.evaluate(sessionId, 'document.body.textContent')).not.toContain('Entered before');
});

test('a site that cannot be reached fails in words that do not sound like the user’s own stop', async () => {
  const { act } = openSession();
  for (const [url, error] of [
    // Some name servers take longer to say no than the browser waits.
    [
      'http://nowhere.invalid/orders/cancelled',
      /page\.goto: (?:net::ERR_NAME_NOT_RESOLVED|Timeout)[\s\S]*http:\/\/nowhere\.invalid\//,
    ],
    [`${site.url}/breaks-off?aborted`, /page\.goto: net::ERR_EMPTY_RESPONSE at http:\/\/127/],
  ] as const) {
    const failure: Error = await act('navigate', { url }).then(
      () => expect.fail(),
      reason => reason,
    );
    expect(failure.message).toMatch(error);
    expect(failure.message).not.toMatch(/aborted|cancelled/i);
  }
  expect((await act('navigate', { url: site.url })).aiSnapshot).toContain('Home');
});

test.each(['fetches', 'draws-late', 'pretends-to-fetch', 'asks-to-wait', 'starts', 'comes-to-life'])(
  'a new page is shown with what belongs in it: /%s',
  async path => {
    const url = `${site.url}/${path}`;
    expect((await openSession().act('navigate', { url })).aiSnapshot).toContain('Orders');
    // A session may also begin there.
    expect((await openSession({ initialUrl: url }).act('screenshot')).aiSnapshot).toContain('Orders');
  },
);

test('history has ends, and the blank page before the first one is none of it', async () => {
  const { act } = openSession();
  await act('navigate', { url: site.url });
  const atStart = await act('go_back');
  expect(atStart).toMatchObject({
    url: `${site.url}/`,
    metadata: { note: expect.stringContaining('no page to go back to') },
  });
  await act('navigate', { url: `${site.url}/next` });
  expect((await act('go_back')).url).toBe(`${site.url}/`);
  expect((await act('go_forward')).url).toBe(`${site.url}/next`);
  expect((await act('go_forward')).metadata?.note).toContain('no page to go forward to');
});

describe.concurrent('servers that take too long', () => {
  test('half a page is shown after its time', async () => {
    const { act } = openSession();
    const state = await act('navigate', { url: `${site.url}/half` });
    expect(state.aiSnapshot).toContain('Half');
    expect(state.metadata?.pageSettled).toBe(false);
  });

  test('without an answer the agent keeps its page and can go on', async () => {
    const { act } = openSession();
    await act('navigate', { url: site.url });
    const state = await act('navigate', { url: `${site.url}/hangs` });
    expect(state.url).toBe(`${site.url}/`);
    expect(state.metadata).toMatchObject({
      pageSettled: false,
      error: expect.stringContaining('did not open'),
    });
    expect((await act('navigate', { url: `${site.url}/next` })).aiSnapshot).toContain('Next');
  });

  test('a form that was sent is not called back while its server thinks', async () => {
    const { act } = openSession();
    await act('navigate', { url: `${site.url}/orders` });
    expect((await act('click_at', { label: 'thinks' })).aiSnapshot).toContain('Ordered');
    await act('go_back');
    const { metadata, url } = await act('click_at', { label: 'hangs' });
    expect([url, metadata?.note]).toEqual([`${site.url}/orders`, expect.stringContaining('not answered')]);
    expect((await act('screenshot')).aiSnapshot).toContain('hangs');
  });

  test('without any page to go on with the driver’s own error comes through', async () => {
    const { act } = openSession();
    await expect(act('navigate', { url: `${site.url}/hangs` })).rejects.toThrow(
      /^page\.goto: Timeout \d+ms exceeded at \S+\/hangs$/,
    );
  });

  test('a page that reloads without end can be left', async () => {
    const { act } = openSession();
    await act('navigate', { url: `${site.url}/reloads` });
    expect((await act('navigate', { url: `${site.url}/next` })).aiSnapshot).toContain('Next');
  });

  test('the start page gets a second chance', async () => {
    const milestones: string[] = [];
    const { act, sessionId } = openSession({ initialUrl: `${site.url}/hangs-once` });
    service.setStartupNavigateReporter((id, milestone) => id === sessionId && milestones.push(milestone));
    expect((await act('screenshot')).aiSnapshot).toContain('At last');
    expect(milestones).toEqual([
      'goto_start',
      'goto_done',
      'slow_site_retry',
      'goto_start',
      'goto_done',
      'first_screenshot_start',
      'first_screenshot_done',
    ]);
  });
});

test('a start address whose certificate is refused is tested without HTTPS, and stays reachable', async () => {
  // The same machine by an address that nobody takes for it.
  const host = '[::ffff:7f00:1]';
  const url = `https://${host}:${site.port}/next`;
  const { act, sessionId } = openSession({ initialUrl: url });
  const state = await act('navigate', { url });
  expect(state.aiSnapshot).toContain('Next');
  expect(state.metadata?.note).toContain('certificate issue (ERR_CERT_AUTHORITY_INVALID)');
  const [notice] = await service.getSessionNotices(sessionId);
  const fallbackUrl = url.replace('https', 'http');
  expect(notice?.details).toMatchObject({ originalUrl: url, fallbackUrl, host });
});

test('on one’s own machine no certificate is refused first', async () => {
  const url = `https://127.0.0.1:${site.port}/next`;
  const { act, sessionId } = openSession({ initialUrl: url });
  expect(await act('screenshot')).toMatchObject({ url, aiSnapshot: expect.stringContaining('Next') });
  expect(await service.getSessionNotices(sessionId)).toEqual([]);
});

test('certificates of one’s own machine are accepted, also for what the page loads, and no others', async () => {
  const visited: string[] = [];
  const [app, api] = Array.from({ length: 2 }, () =>
    createServer(makeCertificate(), ({ headers, url }, response) => {
      visited.push(`https://${headers.host}${url}`);
      response.writeHead(200, { 'content-type': 'text/html', 'access-control-allow-origin': '*' });
      response.end(
        `<h1>Orders</h1><a href="${partner}">Partner</a> <a href="/next">Next</a>
        <script>fetch('${urlOf(api!)}/').then(() => document.body.append('Loaded'))</script>`,
      );
    }).listen(0),
  );
  const urlOf = (server: Server) => `https://localhost:${(server.address() as AddressInfo).port}`;
  await Promise.all([once(app!, 'listening'), once(api!, 'listening')]);
  // The same machine by an address that nobody takes for it.
  const partner = `${urlOf(api!).replace('localhost', '[::ffff:7f00:1]')}/partner`;
  const { act } = openSession({ initialUrl: urlOf(app!) });
  expect((await act('screenshot')).aiSnapshot).toMatch(/Orders[\s\S]*Loaded/);
  await act('click_at', { label: 'Partner' });
  expect(visited).not.toContain(partner);
  await act('navigate', { url: urlOf(app!) });
  expect((await act('click_at', { label: 'Next' })).aiSnapshot).toMatch(/Orders[\s\S]*Loaded/);
  const withoutHttps = openSession({ initialUrl: `${site.url}/asks-its-api` });
  expect((await withoutHttps.act('screenshot')).aiSnapshot).toContain('Loaded');
  for (const server of [app!, api!]) server.close();
});

test('a large file that a page sends holds up no other agent', async () => {
  const [sender, other] = [openSession(), openSession()];
  for (const { act } of [sender, other]) await act('navigate', { url: `${site.url}/next` });
  const makeForm = `document.body.innerHTML = '<form method=post enctype=multipart/form-data><input type=file name=f><button>Send</button></form>';
    const files = new DataTransfer();
    files.items.add(new File([new Uint8Array(1e8)], 'film'));
    document.querySelector('input').files = files.files`;
  await service.evaluate(sender.sessionId, makeForm);
  const sent = sender.act('click_at', { label: 'Send' });
  await service.evaluate(sender.sessionId, '1').catch(() => {}); // The page may be gone already.
  const start = performance.now();
  await other.act('screenshot');
  expect(performance.now() - start).toBeLessThan(6000);
  await sent;
});

test('a start address that leads nowhere says so in plain words', async () => {
  const { act } = openSession({ initialUrl: 'https://shop.nowhere.invalid' });
  await expect(act('screenshot')).rejects.toMatchObject({
    name: 'PreflightError',
    reason: 'dns_failed',
    message: expect.stringContaining('DNS could not resolve shop.nowhere.invalid'),
  });
});
