/*
 * Runs getProductInfo against a local server that answers from a map and notes each requested
 * path. The cache lives in the module, so one test takes its steps in order and passes the time in
 * as a number.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getProductInfo } from './productInfo.ts';

let server: Server;
let base = '';
const answers = new Map<string, string>();
const asked: string[] = [];

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  server = createServer(({ url = '' }, response) => {
    asked.push(url);
    const body = answers.get(url);
    response.writeHead(body === undefined ? 404 : 200).end(body ?? 'Not found');
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterEach(() => void server.close());

test('what can be read is kept for an hour, and nothing is fetched that no setting names', async () => {
  expect(await getProductInfo()).toBeNull();
  const pages = { landingPage: `${base}/`, description: `${base}/readme` };
  expect(await getProductInfo(pages, 0)).toBeNull();

  const page =
    '<style>p{}</style><SCRIPT src="a">if (a < b) {}</SCRIPT><!-- <b> --><p>Tests\n apps &amp; pages</p>';
  answers.set('/', page);
  const text = `## Zorvanta landing page (${base}/)\n\nTests apps & pages`;
  expect(await getProductInfo(pages, 1)).toBe(text);
  // Two requests at time 0 and two at time 1. The failed round stored nothing, so it did not hold
  // back the second.
  expect(asked).toHaveLength(4);

  answers.set('/readme', 'x'.repeat(9000));
  expect(await getProductInfo(pages, 3_600_000)).toBe(text);
  expect(asked).toHaveLength(4);
  // The text stored at time 1 expires at 3,600,001, and a cache is used only while its expiry is
  // later than now.
  const both = await getProductInfo(pages, 3_600_001);
  expect(both).toContain(`${text}\n\n## Zorvanta product description`);
  expect(both?.match(/x{8000,}/)?.[0]).toHaveLength(8000);
});
