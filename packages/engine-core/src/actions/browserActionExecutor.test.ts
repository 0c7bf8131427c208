/*
 * Exercises the executor against fake browsers and checks the several accounts it gives of one
 * action: the request that reaches the browser, the response for the model, the message for the
 * chat and the progress events. `openExecutor` wires these together, and its `execute` fills in
 * the session, project, config and turn, so that each test names only what matters to it. Calls
 * within a test share one executor, which matters where it remembers something from one call to
 * the next, such as replaced tokens or refused scripts.
 */
import { expect, test, vi } from 'vitest';
import type { EnvState, IComputerUseService } from '../contracts/browserService.ts';
import type { BrowserActionContext } from '../contracts/loop.ts';
import type { ActionProgress } from '../contracts/runtime.ts';
import { CANVAS_DISPATCH_CAVEAT } from './actionResponse.ts';
import { fakeBrowser } from './agent.fixture.ts';
import { BrowserActionExecutor } from './browserActionExecutor.ts';

const CONFIG = { model: 'test:model', screenWidth: 1280, screenHeight: 720 };

function openExecutor(browser: Partial<IComputerUseService>, save = vi.fn(async () => {})) {
  const progress: ActionProgress[] = [];
  // Drops the event name and keeps the action alone; the result is true for each event, since the
  // array is never empty after a push.
  const emit = (_: string, { action }: { action: ActionProgress }) => progress.push(action) > 0;
  const executor = new BrowserActionExecutor(browser as IComputerUseService, { emit } as never, { save });
  // `config` is split off from the context because the executor takes it as an argument of its
  // own. It is laid over `CONFIG`, while the other fields are laid over the turn's defaults.
  const execute = (
    name: string,
    args: Record<string, unknown> = {},
    { config = {}, ...context }: Partial<BrowserActionContext> & { config?: object } = {},
  ) =>
    executor.execute(
      'session-1',
      name,
      args,
      'project-1',
      { ...CONFIG, ...config },
      {
        stepIndex: 1,
        turnTimestamp: 1_750_000_000,
        ...context,
      },
    );
  return { execute, progress, save };
}

/**
 * The rejected promise is made when `invoke` is called, not before, so no rejection is left
 * without a handler while the test sets up.
 */
const failingWith = (error: unknown) => ({ invoke: () => Promise.reject(error) });

test('tokens reach the page and the record, while the call keeps them for the plan that is made from it', async () => {
  const { browser, requests } = fakeBrowser();
  const { execute } = openExecutor(browser);
  const args = { text: 'Ann{{unique}} {{timestamp}}' };
  const { message } = await execute('type_text_at', args);
  // `{{timestamp}}` becomes the turn's timestamp, 1750000000, and `{{unique}}` a run of lower-case
  // letters.
  expect(requests[0]?.args.text).toMatch(/^Ann[a-z]+ 1750000000$/);
  expect(message?.actionArgs?.text).toBe(requests[0]?.args.text);
  expect(args.text).toBe('Ann{{unique}} {{timestamp}}');

  // The agent looks for the text that it typed, under the name that it knows.
  await execute('wait_for_element', { textContent: args.text });
  // The second call passes the raw token text again and must get the very value typed by the
  // first, so a token is not drawn anew for each action.
  expect(requests[1]?.args.textContent).toBe(requests[0]?.args.text);

  const email = { value: '{{unique-email}}' };
  await execute('set_focused_input_value', email, { config: { userProvidedTestEmail: 'ann@inbox.test' } });
  expect(requests[2]?.args.value).toBe('ann@inbox.test');
  const awaited = { textContent: 'Mail sent to {{unique-email}}' };
  await execute('wait_for_element', awaited, { config: { userProvidedTestEmail: 'ann@inbox.test' } });
  // The e-mail token is also replaced in the middle of a longer text, not only where it is the
  // whole value.
  expect(requests[3]?.args.textContent).toBe('Mail sent to ann@inbox.test');
  // Without an address in the config the action is answered with an error before the browser is
  // asked, so the count stays at the four requests made above.
  expect((await execute('set_focused_input_value', email)).response.error).toContain('no testing e-mail');
  expect(requests, 'the token itself is never typed').toHaveLength(4);
});

// Each row gives the action, its arguments and the text shown while it runs. A timeout of 2.5 is
// added to the intent, one of 0 is not, and `seconds` means nothing to a click.
test.each([
  ['wait', { seconds: 3 }, 'Waiting (3s)'],
  ['wait', { seconds: 3, intent: 'Give it 5 seconds' }, 'Give it 5 seconds'],
  [
    'wait_for_element',
    { timeoutSeconds: 2.5, intent: 'Look for the total' },
    'Look for the total (up to 2.5s)',
  ],
  ['wait_for_element', { timeoutSeconds: 0, intent: 'Look for the total' }, 'Look for the total'],
  ['click_at', { seconds: 3, intent: 'Open the cart' }, 'Open the cart'],
])('%s %o is shown as "%s"', async (name, args, shown) => {
  const { execute, progress } = openExecutor(fakeBrowser().browser);
  const { message } = await execute(name, args);
  expect(progress.map(({ intent, status }) => [intent, status])).toEqual([
    [shown, 'started'],
    [shown, 'completed'],
  ]);
  // The recorded step text goes without the added time: `Waiting (3s)` is stored as `Waiting`.
  expect(message?.actionArgs?.stepText).toBe('intent' in args ? args.intent : 'Waiting');
});

test('an action waits for the writes of the last one, and tells the user when that takes long', async () => {
  const drain = {
    drained: true,
    pendingAtStart: 2,
    pendingAtEnd: 0,
    oldestAgeMs: null,
    timedOut: false,
    aborted: false,
  };
  const waitForWritesDrained = vi.fn();
  const { execute, progress } = openExecutor({ ...fakeBrowser().browser, waitForWritesDrained });
  const statuses = async (config?: object) => {
    // Emptied in place, because `emit` holds on to this very array; a new one would stay empty.
    progress.length = 0;
    await execute('click_at', {}, { config });
    return progress.map(({ status }) => status);
  };
  // The two values sit on either side of the limit: a wait of 100 ms passes in silence, and one of
  // 101 ms adds the `draining` event.
  waitForWritesDrained.mockResolvedValue({ ...drain, waitedMs: 100 });
  expect(await statuses()).toEqual(['started', 'completed']);
  waitForWritesDrained.mockResolvedValue({ ...drain, waitedMs: 101 });
  expect(await statuses()).toEqual(['started', 'draining', 'completed']);
  expect(progress[1]).toMatchObject({ waitedMs: 101, pendingCount: 2 });
  expect(waitForWritesDrained).toHaveBeenCalledTimes(2);
  await statuses({ drainEnabled: false });
  // Still two calls: with `drainEnabled` false the writes are not waited for at all.
  expect(waitForWritesDrained).toHaveBeenCalledTimes(2);
});

test('an ordinary failure is a result that the model can read, and a step of the chat', async () => {
  // A plain `Error` carries no telling name, so its class is found from the words
  // `Input.dispatchMouseEvent`, and that class in turn replaces the driver's message.
  const { execute, progress } = openExecutor(failingWith(new Error('Input.dispatchMouseEvent: x is NaN')));
  const { response, message, observation } = await execute('click_at', { x: 5, credentialName: 'Shop' });
  const error = 'Invalid coordinates for click_at: browser received non-finite or out-of-range coordinates';
  const errorClass = 'PlaywrightInvalidMouseEventError';
  // An exact match, so the driver's own words must not show up in any further field.
  expect(response).toEqual({ url: '', status: 'error', error, errorClass });
  expect(observation).toEqual({ screenshot: '', url: '' });
  expect(message).toMatchObject({
    text: `Clicking failed: ${error}`,
    actionArgs: { x: 5, credentialName: '[REDACTED]', status: 'error', error, errorClass },
  });
  expect(progress.at(-1)).toMatchObject({ status: 'error', error, errorClass });
});

// The errors arrive as plain ones with the class name inside the message, so they must be
// recognised by their text.
test.each([
  'CloudflareBlockError: shop.test is behind Cloudflare',
  'CredentialRejectedError: The credentials provided for shop.test were rejected ("no")',
  'CaptchaBlockError: shop.test is gated by a reCAPTCHA',
  'ThirdPartyIdpLoginError: Reached an external login at id.test but',
  'BrowserUnobservableError: The browser showed no new frame for 3 consecutive screenshots',
])('a page that lets no test in ends the turn, also when the error came as text: %s', async text => {
  const { execute, progress } = openExecutor(failingWith(new Error(`Error invoking remote method: ${text}`)));
  // Cuts off the class name, the colon and the space: the first row leaves `shop.test is behind
  // Cloudflare`, which the thrown message must contain.
  await expect(execute('click_at')).rejects.toThrow(text.slice(text.indexOf(':') + 2));
  // Neither `completed` nor `error` follows, unlike after an ordinary failure, which ends with an
  // `error` event.
  expect(progress.map(({ status }) => status)).toEqual(['started']);
});

test('an agent may not sign itself in by a script, and its second clear attempt ends the turn', async () => {
  const { browser, requests } = fakeBrowser();
  const { execute } = openExecutor(browser);
  // The host named in the final error, shop.test, matches the one in this url.
  const config = { initialUrl: 'https://shop.test/start' };
  const run = (code: string, more = {}) => execute('run_js', { code }, { config: { ...config, ...more } });
  const refused = { status: 'error', errorClass: 'AuthStateMutationRefusedError' };
  // Nobody can tell what these write, so they are refused, but they prove nothing against the agent.
  for (let attempt = 0; attempt < 3; attempt += 1)
    expect((await run('localStorage.setItem(key, 1)')).response).toMatchObject(refused);

  // The key is a literal here, so this is the first attempt that counts, and it is still answered
  // with a plain refusal.
  expect((await run('localStorage.setItem("userRole", "admin")')).response).toMatchObject(refused);
  // The same script now throws instead of returning a response. The text says 2 attempts after
  // five refused runs, which proves that the three with an unknown key were not counted.
  await expect(run('localStorage.setItem("userRole", "admin")')).rejects.toMatchObject({
    name: 'CredentialRejectedError',
    host: 'shop.test',
    message: expect.stringContaining('state on shop.test (2 attempts)'),
  });
  // All refusals come before the browser is reached; only the run with `allowAuthStateMutation`
  // gets through.
  expect(requests).toHaveLength(0);
  await run('localStorage.setItem("userRole", "admin")', { allowAuthStateMutation: true });
  expect(requests).toHaveLength(1);
});

test.each<[string, EnvState['metadata'], object]>([
  ['threw', { error: 'The script failed.' }, { runJsResultStatus: 'error', error: 'The script failed.' }],
  ['brought nothing', {}, { runJsResultStatus: 'empty' }],
  [
    'returned nothing',
    { jsResult: { value: 'undefined', truncated: false } },
    { runJsResultStatus: 'undefined_return' },
  ],
  [
    'returned a value',
    { jsResult: { value: '3', truncated: false } },
    { runJsResultStatus: 'success', runJsResult: { value: '3', truncated: false } },
  ],
])('a script that %s says so', async (_, metadata, expected) => {
  const { execute } = openExecutor(fakeBrowser({ metadata }).browser);
  const { response, message } = await execute('run_js', { code: 'count()' });
  // The status is `ok` even for the script that threw: it did run, and its error is the answer.
  // The failure shows in `runJsResultStatus` and `error`.
  expect(response).toMatchObject({ status: 'ok', ...expected });
  expect(response, 'the model reads the result once').not.toHaveProperty('jsResult');
  expect(message?.actionArgs).toMatchObject(expected);
});

test('a failure that leaves a page to look at informs the model, and counts as failed in the record', async () => {
  // Empty values on purpose: an empty `valueAfter` and a `fileCount` of 0 are facts that the model
  // is told, while an empty `tabUrls` is left out.
  const metadata = { error: 'Text "Total" not found', valueAfter: '', tabUrls: [], fileCount: 0 };
  const page = { metadata, aiSnapshot: '- main', domChanges: 'Scrolled', snapshotKind: 'full' as const };
  const { execute } = openExecutor(fakeBrowser(page).browser);
  const { response, message } = await execute('wait_for_element', { textContent: 'Total' });
  // An exact match, so it also proves that no `snapshotKind` is sent for a full outline, even when
  // page changes are joined to it.
  expect(response).toEqual({
    url: 'https://shop.test/',
    status: 'ok',
    pageSnapshot: '- main\n\nScrolled',
    valueAfter: '',
    error: metadata.error,
    fileCount: 0,
  });
  // The same outcome is `ok` for the model and `error` here: the wait took place and found
  // nothing, which the record counts as a failed step.
  expect(message).toMatchObject({
    actionArgs: { status: 'error', error: metadata.error },
    a11ySnapshotText: '- main\n\nScrolled',
    a11ySnapshotKind: 'full',
    hasScreenshot: true,
  });
});

test('an action that did not take place is no success', async () => {
  const { execute } = openExecutor(fakeBrowser({ metadata: { error: 'No control named "Sve"' } }).browser);
  // Unlike a failed wait, a click that found no control did not do what it was asked for, so its
  // error also sets the status that the model reads.
  expect((await execute('click_at', { label: 'Sve' })).response.status).toBe('error');
});

test('a click at a point of a canvas is no proof of its effect', async () => {
  const canvas = fakeBrowser({ canvasDominant: true, metadata: { note: 'Clicked.' } }).browser;
  const { execute } = openExecutor(canvas);
  const noteOf = async (args: object) => (await execute('click_at', { ...args })).response.note;
  // The caveat is added behind the browser's own note, not in its place. A click by label names a
  // control instead of a point, so its note stays as it was.
  expect(await noteOf({ x: 5, y: 5 })).toBe(`Clicked. ${CANVAS_DISPATCH_CAVEAT}`);
  expect(await noteOf({ label: 'Save' })).toBe('Clicked.');
});

test('a picture that cannot be stored costs the step nothing but the picture', async () => {
  const save = vi.fn(() => Promise.reject(new Error('disk full')));
  const { execute } = openExecutor(fakeBrowser().browser, save);
  const { response, message } = await execute('click_at');
  // The picture is stored under the id of the message, which ties the two together; as the save
  // fails, the message must say that it has none.
  expect(save).toHaveBeenCalledWith(expect.objectContaining({ type: 'message', messageId: message?.id }));
  expect([response.status, message?.hasScreenshot]).toEqual(['ok', false]);
});

test('a stop ends the wait for an action that hangs, and leaves no failure behind', async () => {
  const run = new AbortController();
  // This promise never settles, so nothing but the abort can end the wait.
  const { execute, progress } = openExecutor({ invoke: () => new Promise(() => {}) });
  const waiting = execute('wait', { seconds: 30 }, { signal: run.signal });
  await Promise.resolve();
  run.abort();
  await expect(waiting).rejects.toThrow('aborted');
  // `started` stays the last event: a stop by the user is thrown on to the caller and not shown as
  // a failed step.
  expect(progress.map(({ status }) => status)).toEqual(['started']);
});
