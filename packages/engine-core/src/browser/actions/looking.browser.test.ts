/*
 * Checks when `screenshot` gives an agent the outline of the page and when it leaves it out, and
 * which sizes `switch_layout` accepts. All tests share one session, so the page and its size carry
 * over from one to the next.
 */
import { expect, test } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';

const { openSession } = openAgentBrowser();
const { act } = openSession();

const intent = 'Look at the page';

test('tells an agent only what is new, but never leaves out what only the runtime has seen', async () => {
  await act('navigate', { url: '/obstacles/toast', intent });
  const unchanged = await act('screenshot', { intent });
  expect([unchanged.aiSnapshot, unchanged.snapshotKind]).toEqual([undefined, undefined]);

  const rename = `document.querySelector('h1').textContent = 'Renamed'`;
  // The heading changes only after 1800 ms, which is why the looks below are repeated until it
  // shows.
  await act('run_js', { code: `setTimeout(() => { ${rename} }, 1800)`, intent });
  // The runtime looks without an intent, for instance when a turn begins with an agent that knows nothing yet.
  const looks = async () => (await act('screenshot')).aiSnapshot;
  await expect.poll(looks, { timeout: 5000 }).toMatch(/"Renamed"[\s\S]*"Save settings"/);
  // The looks without an intent have seen the new heading, but the agent has not, so its first
  // look must still bring it and only the second may stay empty.
  expect((await act('screenshot', { intent })).aiSnapshot).toContain('"Renamed"');
  expect((await act('screenshot', { intent })).aiSnapshot).toBeUndefined();
});

// The order counts: 9999 x 1 is brought to 3840 x 200, and the size that is refused after it
// leaves the page just so.
test.each([
  [{ width: 390, height: 844 }, '390 x 844', {}],
  [{ width: 9999, height: 1 }, '3840 x 200', { note: expect.stringContaining('3840 x 200') }],
  [{ width: 'wide', height: 600 }, '3840 x 200', { error: expect.stringContaining('wide x 600 is no size') }],
])('gives the page the size %o', async (size, shown, answer) => {
  expect((await act('switch_layout', size as never)).metadata).toMatchObject(answer);
  const { metadata } = await act('run_js', { code: `innerWidth + ' x ' + innerHeight` });
  expect(metadata?.jsResult?.value).toContain(shown);
});
