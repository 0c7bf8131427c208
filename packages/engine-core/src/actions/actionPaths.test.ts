/*
 * Sends single tool calls through an agent that stands on a fake browser and, in some tests, a
 * fake phone, and looks at both ends: the result that act hands back and the requests that reached
 * an executor. A refused call shows as an error result with no request behind it. The agent keeps
 * state between calls, such as a mail that is expected, an address opened on the phone or a
 * sign-in that was tried, so the order of the act calls within a test is part of what it checks.
 */
import { describe, expect, test, vi } from 'vitest';
import type { EnvState } from '../contracts/browserService.ts';
import type { IMobileActionExecutor } from '../contracts/loop.ts';
import { loginsNamedIn } from '../scope/ownLogins.ts';
import { fakeBrowser, startAgent } from './agent.fixture.ts';
import { observed } from './observed.fixture.ts';

/**
 * Given as session config by the tests about mails. Typing its canonicalEmail or the unique-email
 * placeholder marks the testing address as written, and without that mark no screen makes the
 * agent expect a mail.
 */
const TESTING_EMAIL = {
  testingEmailPolicy: {
    enabled: true,
    canonicalEmail: 'qa+1@inbox.test',
    inboxEmail: 'qa@inbox.test',
    canCheckInbox: true,
    source: 'environment',
  },
} as const;

test('what an action showed reaches the model, the loop and the grading', async () => {
  const page: Partial<EnvState> = {
    aiSnapshot: '- main',
    snapshotKind: 'full',
    canvasDominant: true,
    metadata: {
      effectObserved: false,
      noObservedEffect: true,
      pageSettled: false,
    },
  };
  const { browser, requests } = fakeBrowser(page);
  const { act, paths } = startAgent({ browser, config: { extensionPath: '/extension' } });
  // The blanks around the intent are there to be trimmed: the supervisor entry below has it
  // without them.
  const result = await act('click_at', { x: 500, y: 300, intent: ' Open the cart ', screen: 'Shop' });
  expect(result).toMatchObject({
    parts: [{ inlineData: { mimeType: 'image/png', data: 'cGljdHVyZQ==' } }],
    supervisorEntry: { action: 'click_at', intent: 'Open the cart', screen: 'Shop', target: '(500,300)' },
    observation: page,
  });
  // Compares the whole list of keys, so a field that newly slips into what the model reads fails
  // here, as does another order.
  expect(Object.keys(result.response)).toEqual(['url', 'status', 'pageSnapshot', 'note']);
  // False is the page's own pageSettled. Null would mean that no action has told yet.
  expect([paths.lastCanvasDominant, paths.lastNavigationSettled()]).toEqual([true, false]);
  expect(requests[0]?.config).toMatchObject({ unattendedRun: true, planStepText: 'Buy a mug.' });

  // With both a ref and a coordinate the ref names the target, and snapshotOnly leaves the picture
  // out of the result.
  const followed = await act('click_at', { ref: 'e5', x: 1 }, { snapshotOnly: true });
  expect(followed.supervisorEntry?.target).toBe('ref=e5');
  expect(followed.parts).toBeUndefined();
});

// The executor turns the rejected call into an error response, so act resolves instead of throwing
// and the model can try something else.
test('an ordinary failure comes back as a result, and the agent hears of it', async () => {
  const browser = { ...fakeBrowser().browser, invoke: () => Promise.reject(new Error('No such element')) };
  const { act, errors } = startAgent({ browser });
  expect((await act('click_at', { ref: 'e1' })).response).toMatchObject({
    status: 'error',
    error: 'No such element',
  });
  expect(errors).toEqual(['No such element']);
});

test('phone actions go to the phone, all others to the browser', async () => {
  const execute = vi.fn<IMobileActionExecutor['execute']>(async () => ({
    ...observed({}),
    response: { status: 'ok', pageSnapshot: 'Elements on screen:' },
  }));
  const { browser, requests } = fakeBrowser();
  const look = async () => ({ screenshot: '', url: '' });
  const { act } = startAgent({ browser, phone: { execute, look } });
  // The zero is on purpose: a check for truthy coordinates would lose it, and the target would not
  // read "(1,0)".
  const tapped = await act('mobile_tap', { x: 1, y: 0 });
  expect(tapped).toMatchObject({ supervisorEntry: { target: '(1,0)' }, observation: { url: '' } });
  await act('navigate', { url: 'https://shop.test' });
  // Proves the split from both sides: the phone got one call, and the browser saw the navigation
  // but not the tap.
  expect([execute.mock.calls.length, requests.map(({ action }) => action)]).toEqual([1, ['navigate']]);
});

test('a phone opens only addresses that the user has named, and gets a stored password for none but the app’s', async () => {
  const execute = vi.fn<IMobileActionExecutor['execute']>(async () => ({
    ...observed({}),
    response: { status: 'ok' },
  }));
  const phone = { execute, look: async () => ({ screenshot: '', url: '' }) };
  const { act, host } = startAgent({ browser: fakeBrowser().browser, phone });
  // The two lists differ so that the test can tell them apart: help.test may be opened, but a
  // password belongs to shop.test alone.
  host.readUserPlaces = async () => ({ hosts: ['help.test'], files: [], secretHosts: ['shop.test'] });
  const type = () => act('mobile_type_credential', { credentialName: 'Shop' });
  // The order matters. The unnamed address is refused, the app's own scheme passes, and the first
  // typing passes because no web address is open. Opening help.test is remembered, so the second
  // typing is refused, until launching the app clears that memory for the third.
  const answers = [
    await act('mobile_open_url', { url: 'https://evil.test/login' }),
    await act('mobile_open_url', { url: 'shop://cart' }),
    await type(),
    await act('mobile_open_url', { url: 'https://help.test' }),
    await type(),
    await act('mobile_launch_app', { packageName: 'test.shop' }),
    await type(),
  ];
  expect(answers.map(({ response }) => response.status)).toEqual([
    ...['error', 'ok', 'ok'],
    ...['ok', 'error', 'ok', 'ok'],
  ]);
  // Seven calls less the two refused ones: a refusal must not reach the phone.
  expect(execute).toHaveBeenCalledTimes(5);
});

// Either the project's own check or a login in secretHosts is enough. An app that the device does
// not report is let through, as there is nothing to compare.
test.each([
  ['com.shop', [], 'ok'],
  ['com.other', [], 'error'],
  ['com.other', ['the login of the phone app com.other'], 'ok'],
  // Some phones do not tell.
  [undefined, [], 'ok'],
])(
  'a stored password for com.shop, typed into %s, where the user has allowed %j: %s',
  async (app, secretHosts, status) => {
    const execute = vi.fn<IMobileActionExecutor['execute']>(async () => ({
      ...observed({}),
      response: { status: 'ok' },
    }));
    const phone = { execute, look: async () => ({ screenshot: '', url: '' }) };
    const { act, host } = startAgent({ browser: fakeBrowser().browser, phone });
    host.readUserPlaces = async () => ({ hosts: [], files: [], secretHosts });
    const baseDeps = {
      authorship: {
        isOwnPhoneApp: async (_projectId: string, identifier: string) => identifier === 'com.shop',
      },
      mobileMcpService: { getActiveDevice: async () => ({ deviceId: 'R5', app }) },
    };
    // The field is readonly for the compiler, so it is set through Object.assign, before the first
    // call reads it.
    Object.assign(host, { baseDeps });
    const { response } = await act('mobile_type_credential', { credentialName: 'dana' });
    expect([response.status, execute.mock.calls.length]).toEqual([status, status === 'ok' ? 1 : 0]);
    // Takes the question out of the refusal, from "Are" to the question mark. A call that went
    // through has no error text and so yields no question.
    const question = /"(Are .*?\?)"/.exec(String(response.error))?.[1] ?? '';
    // The question must name the login in the very form that loginsNamedIn reads. Reword one
    // without the other and the user's consent to it could no longer be recognised.
    expect(loginsNamedIn(question)).toEqual(status === 'ok' ? [] : [`the login of the phone app ${app}`]);
  },
);

// Hosts from mails are appended to both lists behind the user's own, which must stay as they were.
test('where the app’s own mail leads belongs to the test like what the user has named for it', async () => {
  const { browser, requests } = fakeBrowser();
  const { act, host } = startAgent({ browser });
  host.readUserPlaces = async () => ({
    hosts: ['pay.test', 'api.test'],
    hostsAskedFor: ['api.test'],
    files: [],
  });
  // The mail has to be there before the navigation, since the places are put together anew for the
  // call that needs them.
  host.emailState._fetchedEmailTexts.push('Confirm: https://accounts.shop.test/c/4711');
  await act('navigate', { url: 'https://accounts.shop.test/c/4711' });
  expect(requests[0]?.config.userPlaces).toMatchObject({
    hosts: ['pay.test', 'api.test', 'accounts.shop.test'],
    hostsAskedFor: ['api.test', 'accounts.shop.test'],
  });
});

test('whoever writes the name of a password as a text gets the password typed, and only where it belongs', async () => {
  const execute = vi.fn<IMobileActionExecutor['execute']>(async () => ({
    ...observed({}),
    response: { status: 'ok' },
  }));
  const { browser, requests } = fakeBrowser();
  const phone = { execute, look: async () => ({ screenshot: '', url: '' }) };
  const { act, host } = startAgent({ browser, phone });
  // With an empty hosts list, the places that arrive below can come from secretHosts alone.
  const places = { hosts: [], files: [], secretHosts: ['shop.test'] };
  host.readUserPlaces = async () => places;
  const name = '[project credential "dana"]';
  await act('type_text_at', { text: name, label: 'Password' });
  await act('set_focused_input_value', { value: name });
  await act('mobile_type_text', { text: name, submit: true });
  // Both browser tools end up as the same credential action. The user's places travel along
  // because typing a secret is among the actions that get them.
  const typed = { action: 'type_project_credential_at', config: { userPlaces: places } };
  expect(requests).toMatchObject([
    { ...typed, args: { label: 'Password', credentialName: 'dana' } },
    { ...typed, args: { credentialName: 'dana' } },
  ]);
  // The sixth argument is the action context. The project and the config before it are skipped.
  const [, action, args, , , context] = execute.mock.calls[0]!;
  expect([action, args, context.secretHosts]).toEqual([
    'mobile_type_credential',
    { credentialName: 'dana', submit: true },
    ['shop.test'],
  ]);
});

describe('verification codes', () => {
  // The dash is deliberate: the mail below writes the same digits with a blank, and the two must
  // still match.
  const enter = { fieldPurpose: 'verification_code', text: '123-456' };

  // One agent goes through all stages, so each step builds on the state that the earlier ones
  // left.
  test('a code is typed only when a fetched mail or the user gave it', async () => {
    const { browser, requests } = fakeBrowser();
    const { act, host } = startAgent({ browser, config: TESTING_EMAIL });
    await act('type_text_at', enter);
    expect(requests, 'no mail is expected yet').toHaveLength(1);

    // The placeholder together with an intent to sign up sets all three flags. From here on a code
    // needs a source.
    await act('type_text_at', { text: '{{unique-email}}', intent: 'Sign up as a new customer' });
    expect(host.emailState).toMatchObject({
      _canonicalEmailWritten: true,
      _canonicalEmailUsedForSignup: true,
      _emailVerificationExpected: true,
    });
    const refused = await act('type_text_at', enter);
    expect(refused).toMatchObject({ isMetaTool: true, response: { status: 'error' } });
    expect(refused.response.error).toContain('no verification code has been retrieved');
    // Still two, the first code and the address: the refused code did not get to the browser.
    expect(requests).toHaveLength(2);

    // Three sources are tried in turn: the task text, a fetched mail and a later message of the
    // user, whose digits stand in pairs.
    Object.assign(host, { _currentTaskDescription: 'The code on my phone is 777888.' });
    await act('type_text_at', { ...enter, text: '777888' });
    host.emailState._fetchedEmailTexts.push('Your code: 123 456');
    await act('type_text_at', enter);
    host.readUserMessages = async () => ['The mail says 48 29 13'];
    await act('type_text_at', { ...enter, text: '482913' });
    // The first code, the address and one code from each of the three sources.
    expect(requests).toHaveLength(5);
    // "12345" is the beginning of the mailed 123456. A part of a code is no match, and the error
    // differs from the one for a code without any source.
    expect((await act('type_text_at', { ...enter, text: '12345' })).response.error).toContain(
      'does not match',
    );
  });

  test('a screen that asks for the inbox makes the agent expect a mail', async () => {
    const { browser } = fakeBrowser({ aiSnapshot: 'Check your inbox' });
    const { act, host, facts } = startAgent({ browser, config: TESTING_EMAIL });
    // Sent without arguments, which the agent must cope with as well.
    await act('click_at');
    expect(facts, 'nothing was sent to an inbox of ours').toEqual([]);
    // One call is enough: the address is noted before the action runs, and the screen that comes
    // back is read afterwards.
    await act('type_text_at', { text: '{{unique-email}}' });
    expect(host.emailState._emailVerificationExpected).toBe(true);
    expect(facts).toMatchObject([
      { kind: 'capability_required', data: { capability: 'email_verification' } },
    ]);
  });
});

// An address that the plan step names as the user's own does not count. An invented one counts in
// the browser but not on the phone, while the testing address counts on both.
test.each([
  ['type_text_at', 'ann@home.test', false],
  ['type_text_at', 'invented@example.com', true],
  ['type_text_at', 'qa+1@inbox.test', true],
  ['mobile_type_text', 'invented@example.com', false],
  ['mobile_type_text', 'qa+1@inbox.test', true],
])('%s of %s writes the testing address: %s', async (action, text, expected) => {
  const { act, host } = startAgent({ browser: fakeBrowser().browser, config: TESTING_EMAIL });
  // Names both addresses, so being named in the step does not by itself keep the testing address
  // from counting.
  host.currentPlanStepText = () => 'Sign up as ann@home.test, or else as qa+1@inbox.test.';
  await act(action, { text, intent: 'Enter the e-mail to sign up' });
  expect(host.emailState._canonicalEmailWritten).toBe(expected);
});

// The label decides here: the e-mail field is refused, while the search field of the same run is
// filled in.
test('a discovery run never fills in a sign-up form', async () => {
  const { browser, requests } = fakeBrowser();
  const { act } = startAgent({ browser, config: { isDiscoveryRun: true } });
  const refused = await act('type_text_at', { label: 'E-mail', text: 'someone@example.com' });
  expect(refused).toMatchObject({ isMetaTool: true, response: { status: 'error' } });
  await act('type_text_at', { label: 'Search', text: 'mug' });
  expect(requests.map(({ args }) => args.text)).toEqual(['mug']);
});

test('a refused action never reaches the page', async () => {
  const { browser, requests } = fakeBrowser();
  const { act, checkpoints } = startAgent({ browser, notesScreensDown: true });
  const statuses: unknown[] = [];
  // One click more than the checkpoint lets through in this setting: 26 arrive and one is refused.
  for (let clicks = 0; clicks < 27; clicks++) statuses.push((await act('click_at')).response.status);
  expect(statuses.filter(status => status !== 'ok')).toEqual(['observation_required']);
  expect(requests).toHaveLength(26);
  // Stands for a fresh look at the screen, after which actions pass again.
  checkpoints.markObservationCheckpoint();
  expect((await act('go_back')).response.status).toBe('ok');
});

// Both agents see the same signed-in page. What differs is whether something was typed before it
// was judged.
test('a page that is signed in before anyone tried to sign in is a wrong start', async () => {
  const signedIn = { aiSnapshot: 'button "Sign out"' };
  const config = { browserNavigationScope: ['/sign-in'] };
  const early = startAgent({ browser: fakeBrowser(signedIn).browser, config });
  await early.act('navigate', { url: 'https://shop.test/sign-in' });
  expect(early.facts).toMatchObject([{ kind: 'wrong_start_state' }]);

  const later = startAgent({ browser: fakeBrowser(signedIn).browser, config });
  // The page already looks signed in when this call returns, so the attempt has to be noted before
  // that same screen is judged.
  await later.act('type_text_at', { text: 'Ann' });
  await later.act('screenshot');
  expect(later.facts).toEqual([]);
});

test.each([
  [
    'another site with a sign-in',
    { originChanged: true, finalUrl: 'https://id.test/login?token=s3cret' },
    'authentication bridge',
  ],
  [
    'another site',
    { originChanged: true, finalUrl: 'https://other.test/' },
    'redirected cross-origin to https://other.test/',
  ],
  [
    'the same page without its query',
    { previousUrl: 'https://shop.test/a?token=s3cret' },
    'query parameters were dropped',
  ],
])(
  'a navigation to %s is explained to the model, and no secret of the address is logged',
  async (_, visit, note) => {
    const address = 'https://shop.test/a';
    // Describes a visit without surprises. Each row overrides just the fields that make its case,
    // such as an earlier address with a query that the final one lacks.
    const navigateMeta = {
      requestedUrl: address,
      finalUrl: address,
      originChanged: false,
      redirectChain: [],
      ...visit,
    };
    const { act, sinkEvents } = startAgent({ browser: fakeBrowser({ metadata: { navigateMeta } }).browser });
    expect((await act('navigate', { url: address })).response.navigateNote).toContain(note);
    // The token stands in the final address of one row and in the previous address of another, so
    // both ways into the log are covered.
    expect(JSON.stringify(sinkEvents)).not.toContain('s3cret');
  },
);

test('only a stored credential that the page took counts as a sign-in', async () => {
  const { browser, page } = fakeBrowser({ metadata: { valueMismatch: true } });
  const { act, typedValues } = startAgent({ browser });
  await act('type_project_credential_at', { credentialName: 'Shop' });
  expect(typedValues.hasTypedCredentialThisRun()).toBe(false);
  // The fake answers from this object, so changing it turns the next typing into one that the page
  // accepted.
  page.metadata = {};
  await act('type_project_credential_at', { credentialName: 'Shop' });
  expect(typedValues.hasTypedCredentialThisRun()).toBe(true);
});
