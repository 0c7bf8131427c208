/*
 * Runs pieces of code through run_js in a browser and compares the text that comes back. Two
 * tables pair code with its expected value or error, and the remaining tests cover scripts that
 * hang, leave the page or tamper with its JSON. The patience set for this file is the limit that
 * the error of a hanging script names.
 */
import { expect, test } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';

const stand = openAgentBrowser({ patience: { script: 4000 } });

test('a script answers with whatever it returns, in readable form', async () => {
  const { act } = stand.openSession();
  await act('navigate', { url: '/obstacles/toast' });
  const run = async (code: string) => (await act('run_js', { code })).metadata;

  // Values are JSON text indented by two spaces, so strings keep their quotes. { a: 1 } must come
  // back as an object, which shows that code is tried as an expression before it is tried as
  // statements.
  const results: [code: string, value: string][] = [
    ['document.title.length > 0;', 'true'],
    ['{ a: 1 }', '{\n  "a": 1\n}'],
    ['await Promise.resolve("late")', '"late"'],
    ['const one = 1; return one + 1;', '2'],
    ['const one = 1;', 'undefined'],
    ['// what it is called\ndocument.querySelector("button").textContent', '"Save settings"'],
    ['document.querySelector("button")', '"<button data-toast=\\"2500\\"> Save settings"'],
    ['[10n, NaN, null, undefined, () => 1].map(String).length', '5'],
    ['[10n, NaN, null]', '[\n  "10n",\n  "NaN",\n  null\n]'],
    ['new Map([["a", new Set([1])]])', '[\n  [\n    "a",\n    [\n      1\n    ]\n  ]\n]'],
    ['function named() {}', '"[function named, not called]"'],
    ['const a = {}; a.self = a; return a', '{\n  "self": "[circular]"\n}'],
    ['new Date(0)', '"1970-01-01T00:00:00.000Z"'],
  ];
  for (const [code, value] of results) expect(await run(code), code).toMatchObject({ jsResult: { value } });

  // These results are too long, too many or too entangled to be written out. The text must stay
  // within 5000 characters, and be marked as cut exactly when it fills them.
  for (const code of ['"x".repeat(6000)', 'Array.from({ length: 1e7 }, (_, i) => i)', 'window']) {
    const { value, truncated } = (await run(code))!.jsResult!;
    expect(value.length).toBeLessThanOrEqual(5000);
    expect(truncated, code).toBe(value.length === 5000);
  }

  // The code that begins with 1) fits the brackets that an expression is wrapped in, and its
  // middle part must not run. The one with 4000 spaces is a single character over the limit.
  const failures: [code: string, error: RegExp][] = [
    ['null.x', /TypeError: Cannot read properties of null/],
    ['throw { code: 7 }', /"code": 7/],
    ['let = ;', /SyntaxError.*|has an error/],
    ['1), (document.title = "run unseen"), (1', /has an error, and nothing was run/],
    [`1${' '.repeat(4000)}`, /4001 characters/],
    ['document.title = \'[project credential "dana"]\'', /name of a stored secret/],
  ];
  for (const [code, error] of failures)
    expect(await run(code), code).toMatchObject({ error: expect.stringMatching(error) });
});

test('a script that never ends is given up, and its page stays as it was', async () => {
  // The loop blocks the page while the promise merely waits, and both must be given up. The value
  // on window would be lost in a reload, so reading it back proves that the page is still the
  // same.
  const giveUp = async (code: string) => {
    const { act } = stand.openSession();
    await act('navigate', { url: '/obstacles/toast' });
    await act('run_js', { code: 'window.kept = "as it was"' });
    const { metadata } = await act('run_js', { code });
    expect(metadata?.error).toMatch(/did not end within 4 seconds/);
    expect((await act('run_js', { code: 'kept' })).metadata?.jsResult?.value).toBe('"as it was"');
  };
  await Promise.all(['for (;;);', 'new Promise(() => {})'].map(giveUp));
});

test('a script that leaves the page is no failure', async () => {
  const { act } = stand.openSession();
  await act('navigate', { url: '/obstacles/toast' });
  // The promise never settles, so only leaving the page can end this script.
  const left = await act('run_js', { code: "location.href = '/about'; await new Promise(() => {})" });
  expect(left.metadata).toMatchObject({ jsResult: { value: 'undefined' } });
  expect(left.url).toMatch(/\/about$/);
});

test('a page that has replaced JSON does not write the answer', async () => {
  const { act } = stand.openSession();
  await act('navigate', { url: '/obstacles/toast' });
  // The replacement stays in the page for the next call, where an answer written with it would
  // read {}.
  await act('run_js', { code: "JSON.stringify = () => '{}'" });
  const { metadata } = await act('run_js', { code: '({ total: 78 })' });
  expect(metadata?.jsResult?.value).toBe('{\n  "total": 78\n}');
});
