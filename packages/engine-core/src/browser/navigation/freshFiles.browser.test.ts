/*
 * Checks what an agent still gets from earlier visits when a new turn begins: files that the
 * browser has kept, and the worker of a page. Small local servers give answers that tell where a
 * text came from, and `beginsTurn` marks the action that opens a turn.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';

const { openSession } = openAgentBrowser();

test('a new turn tests what the server has now, and a page opened again in the same turn may be a kept one', async () => {
  let version = 1;
  const server = createServer(({ url }, answer) => {
    // With a change date long past and no word on caching, the browser may reckon the files fresh
    // and reuse them without asking.
    answer.setHeader('last-modified', 'Tue, 01 Jan 2019 00:00:00 GMT');
    answer.setHeader('content-type', url === '/app.js' ? 'text/javascript' : 'text/html');
    const script = `document.body.append('and script ${version}')`;
    answer.end(url === '/app.js' ? script : `<body>Page ${version} <script src="/app.js"></script>`);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const { act } = openSession();
  const open = async (more: object) =>
    (await act('navigate', { url, fullSnapshot: true, ...more })).aiSnapshot;
  expect(await open({ beginsTurn: true })).toContain('Page 1 and script 1');
  version = 2;
  // The server is at version 2 by now, so this text can only come from the kept files.
  expect(await open({})).toContain('Page 1 and script 1');
  expect(await open({ beginsTurn: true })).toContain('Page 2 and script 2');
  server.close();
});

test('a page that stays open in the next turn keeps the worker that answers its requests', async () => {
  // `skipWaiting` and `clients.claim` let the worker take over the page that is already open.
  // Otherwise it would serve the page only after another load.
  const worker = `addEventListener('install', () => skipWaiting()); addEventListener('activate', event => event.waitUntil(clients.claim()));
    addEventListener('fetch', event => event.request.url.endsWith('/orders') && event.respondWith(new Response('12 orders')))`;
  const page = `<button onclick="fetch('/orders').then(async answer => { list.textContent = await answer.text() })">Load</button><p id="list">
    <script>navigator.serviceWorker.register('/worker.js'); navigator.serviceWorker.oncontrollerchange = () => { list.textContent = 'Ready' }</script>`;
  // The server itself has no orders: without the worker, the button would bring "No such page".
  const server = createServer(({ url }, answer) => {
    answer.setHeader('content-type', url === '/worker.js' ? 'text/javascript' : 'text/html');
    answer.end(url === '/worker.js' ? worker : url === '/' ? page : 'No such page');
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { act } = openSession();
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  await act('navigate', { url, beginsTurn: true });
  await act('wait_for_element', { textContent: 'Ready' });
  // This begins a turn without opening a page, so the worker has to survive it.
  await act('screenshot', { beginsTurn: true });
  expect((await act('click_at', { label: 'Load', fullSnapshot: true })).aiSnapshot).toContain('12 orders');
  server.close();
});
