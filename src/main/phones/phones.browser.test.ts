// What a session does on the stand's phone, through the real adb and the real device server.
import { rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { MobileMcpToolResult, MobileSessionConfig, ScreenElement } from '@zorvanta/engine-core';
import { afterAll, test as anyTest, beforeAll, expect, vi } from 'vitest';
import { hasAdb, SHOP_APP, type StandPhone, startStandPhone } from '../../../tests/stand/phone/index.ts';
import { createDeviceHandlers } from '../ipc/device.ts';
import { MobileServer } from './mobileServer.ts';
import { initializeSession } from './mobileSession.ts';
import { createPhones } from './phones.ts';

/**
 * The characters are chosen to be hard for a shell: hash, space, double quotes and percent. Later
 * tests look for the last word of it in answers and errors to find a leak, so whoever changes this
 * text must change those patterns too, or they match nothing whatever is told.
 */
const SECRET = '#1 "50%sale"';

const test = anyTest.skipIf(!hasAdb());

/**
 * Set in beforeAll, so it can be read in hooks, tests and helpers that run later, but not in the
 * tables of test.each, which are built while the tests are collected.
 */
let phone: StandPhone;
/**
 * The name "pin" gives six digits, and any other name gives SECRET. The second secret in the list
 * is an ordinary word on purpose: a later test expects it to stay readable on the page.
 */
const secrets = {
  getProjectCredentialSecret: async ({ name }: { name: string }) => (name === 'pin' ? '482913' : SECRET),
  listProjectSecrets: async () => [
    { name: 'admin', secret: SECRET },
    { name: 'dana', secret: 'manager' },
  ],
};
/**
 * All tests but the one with the hanging server share this object, and sessions keep their state
 * in it from test to test. So the order of the tests matters, and a test that leaves the shop goes
 * back to it at its end.
 */
const phones = createPhones(secrets);
const { agents } = phones;

beforeAll(async () => {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  // The phone is not running yet, so the first test has to start it.
  phone = await startStandPhone({ running: false, bootMs: 1000 });
  // The phones object exists already at this point, so these variables reach only what reads the
  // environment when it is used.
  for (const [name, value] of Object.entries(phone.environment)) vi.stubEnv(name, value);
});
afterAll(async () => {
  // Ended first, while the phone is still there to answer.
  await phones.end();
  await phone.end();
});

/**
 * The given config is spread last and so wins over the defaults. Calling it again for a session
 * that exists is normal here: it is how tests change the app or the options of a session.
 */
const prepare = (sessionId: string, config: Partial<MobileSessionConfig> = {}) =>
  initializeSession(phones, sessionId, {
    deviceType: 'android',
    deviceMode: 'avd',
    avdName: phone.avdName,
    appIdentifier: SHOP_APP,
    appLoadWaitSeconds: 0.5,
    ...config,
  });
/**
 * Parts are joined with a comma, and a part without text adds the word "false". Parsing the result
 * as JSON, as elements() does, therefore needs an answer of a single text part.
 */
const textOf = ({ content }: MobileMcpToolResult) => content.map(item => 'text' in item && item.text).join();
/**
 * Counts over everything the phone has received since its start. Tests therefore compare with an
 * earlier count, or tap at a point that no other test uses, such as 7 7 or 12 12.
 */
const received = (command: RegExp) => phone.commands.filter(({ text }) => command.test(text)).length;
const tap = (sessionId: string, x = 1, y = 1, signal?: AbortSignal) =>
  agents.callTool(sessionId, 'mobile_click_on_screen_at_coordinates', { x, y }, signal);

/**
 * This is a full look by the agent of s1, unlike glimpse() below. Several tests depend on the
 * difference: after this call the agent may act on what is in front now.
 */
const elements = async (): Promise<ScreenElement[]> =>
  JSON.parse(textOf(await agents.callTool('s1', 'mobile_list_elements_on_screen', { format: 'json' })));

/** Taps the field by what the phone lists, as an agent does. */
async function focus(name = 'Search the shop'): Promise<void> {
  // Aims at the middle: a field at x 40 that is 200 wide is tapped at 140. A name that is not
  // listed makes the test fail here.
  const { x, y, width, height } = (await elements()).find(({ label }) => label === name)!.rect!;
  await tap('s1', x + width / 2, y + height / 2);
}
/**
 * Reads the value from the page itself and not through the device server, so that what was typed
 * is checked by another way than it was sent.
 */
const typed = async (name = 'Search the shop') => (await phone.page()).getByLabel(name).inputValue();

test('two sessions start the virtual device once, and the second finds the app as the first has left it', async () => {
  // Both start at the same time while no device runs, so they meet in the middle of the same
  // start.
  const sessions = await Promise.all([prepare('s1', { shouldReinstallApp: true }), prepare('s2')]);
  expect(sessions[0]).toMatchObject({ screenSize: { width: 720, height: 1520 }, initWarnings: [] });
  // This many base64 characters are about 7,500 bytes, which an empty or broken picture would not
  // reach.
  expect(sessions[0]!.screenshot.base64.length).toBeGreaterThan(10_000);
  // The app is in front already, so it is not launched again.
  expect(await prepare('s2')).toMatchObject({ appLaunched: false, initWarnings: [] });
  expect(agents.getActiveDevice('s2')).toEqual({
    deviceId: phone.serial,
    avdName: phone.avdName,
    platform: 'android',
    app: SHOP_APP,
  });
});

test('texts arrive letter by letter as they are, in the place of what the field held', async () => {
  const type = (text: string) => agents.callTool('s1', 'mobile_type_keys', { text, replace: true });
  await focus();
  // The first text is full of what a shell would expand, quote or split. In the others, "#" could
  // begin a comment and "-" an option. Each one replaces the text before it, so one that was
  // merely appended would fail the comparison.
  for (const text of ['$HOME; `id` ~ \\ \'a\' "b" & 50%sale #5', '#shoes', '-5']) {
    await type(text);
    expect(await typed()).toBe(text);
  }
  // The refusal has to come before the first key. That "-5" is still there below shows that
  // neither the plain letters were typed nor the field emptied.
  await expect(type('Käse für Müller')).rejects.toThrow('no keys for "ä", "ü", so nothing was typed');
  expect(await typed()).toBe('-5');

  // While this lasts, the phone answers as if it did not know the command for pressing keys
  // together, so the field has to be emptied in some other way. The function that disturb returns
  // ends it.
  const olderAndroid = phone.disturb(/keycombination/, {
    answer: { text: 'Error: Unknown command: keycombination\n' },
  });
  await type('');
  olderAndroid();
  expect(await typed()).toBe('');

  await agents.callTool('s1', 'mobile_open_url', { url: `${phone.shopUrl}/contact` });
  await focus('Message');
  // The carriage return and the line feed must arrive as one line break, not two.
  await type('Dear shop,\r\nhello');
  expect(await typed('Message')).toBe('Dear shop,\nhello');
  await agents.callTool('s1', 'mobile_launch_app', { packageName: SHOP_APP });
});

/** The runtime looks by itself, and the agent aims at what it has seen before. */
const glimpse = () => agents.callTool('s1', 'mobile_list_elements_on_screen', { isGlimpse: true });

test('the keyboard takes no tap that was meant for the app', async () => {
  await elements();
  const page = await phone.page();
  const before = page.url();
  // The second field is fixed to the bottom edge, where the keyboard comes up over it as soon as
  // the first one has the focus.
  await page.evaluate(() => {
    document.body.innerHTML =
      '<input aria-label="Name"><input aria-label="Town" style="position: fixed; bottom: 9px; left: 9px">';
  });
  // Looked up once, before any keyboard is open, and used for both taps. The second tap thus aims
  // at a place that the keyboard covers by then.
  const places = Object.fromEntries((await elements()).map(({ label, rect }) => [label, rect!]));
  // As in a form that is filled in at one go.
  for (const [name, text] of Object.entries({ Name: 'Anna', Town: 'Bonn' })) {
    await tap('s1', places[name]!.x + 9, places[name]!.y + 9);
    await agents.callTool('s1', 'mobile_type_keys', { text, replace: true });
    await glimpse();
  }
  expect([await typed('Name'), await typed('Town')]).toEqual(['Anna', 'Bonn']);
  const findCovered = async () => (await elements()).flatMap(({ label, covered }) => (covered ? label : []));
  expect(await findCovered()).toEqual(['Town']);
  // On an open keyboard a swipe would write a word, so the keyboard has to be gone before the
  // finger moves. Afterwards nothing is covered.
  await agents.callTool('s1', 'mobile_swipe_on_screen', { direction: 'up' });
  expect(await findCovered(), 'it would take a swipe for a word').toEqual([]);
  await page.goto(before);
});

test('a swipe moves the screen as far as it says', async () => {
  const swipe = { direction: 'up', x: 360, y: 1000, distance: 400 };
  await agents.callTool('s1', 'mobile_swipe_on_screen', swipe);
  const page = await phone.page();
  // The phone's pixels are twice as small as the page's. A finger has to go some way before anything moves.
  await expect.poll(() => page.evaluate(() => scrollY)).toBeGreaterThan(170);
  // A distance of 400 on the phone is 200 on the page, so that is the most it may scroll. The
  // lower bound of 170 leaves room for the first stretch, in which nothing moves.
  expect(await page.evaluate(() => scrollY)).toBeLessThanOrEqual(200);
  await agents.callTool('s1', 'mobile_swipe_on_screen', { ...swipe, direction: 'down' });
  await expect.poll(() => page.evaluate(() => scrollY)).toBe(0);
});

test('a credential is typed by its name, into no field that shows it, and told to nobody', async () => {
  const credential = { projectId: 'p1', credentialName: 'admin' };
  const page = await phone.page();
  const home = page.url();
  await focus();
  // A failure becomes its text and a success stays an object, so one comparison checks both the
  // refusal and the field that stayed empty.
  const refusal = await agents.callTool('s1', 'mobile_type_credential', credential).catch(String);
  expect([refusal, await typed()]).toEqual([expect.stringContaining('is no password field'), '']);
  await page.goto(new URL('/sign-in', home).href);
  await focus('Password');
  await agents.callTool('s1', 'mobile_type_keys', { text: 'wrong' });
  const answer = await agents.callTool('s1', 'mobile_type_credential', credential);
  expect(await typed('Password'), 'the wrong one has gone').toBe(SECRET);
  await page.getByLabel('Password').evaluate(field => field.setAttribute('type', 'text')); // "Show password"
  // Asked by the other session, which did not type the password: what is hidden depends on the
  // phone's screen, not on who typed.
  const listing = await agents.callTool('s2', 'mobile_list_elements_on_screen', { format: 'json' });
  expect(textOf(listing)).toContain('"(the stored password, readable)"');

  // The command that is killed carries the secret, so an error that quoted it would give it away.
  // The check below goes over the answer, the error and the listing together.
  const refusing = phone.disturb(/input text/, { answer: { text: 'Killed', exitCode: 137 } });
  const failure = await agents.callTool('s1', 'mobile_type_credential', credential).catch(String);
  refusing();
  expect(JSON.stringify([answer, failure, listing])).not.toMatch(/sale/);

  const before = received(/input text \d$/);
  await agents.callTool('s1', 'mobile_type_credential', { ...credential, credentialName: 'pin' });
  // The pin has six digits, and each must come as a command of its own: the pattern matches a
  // single digit at the end of the line.
  expect(received(/input text \d$/) - before, 'fields for codes have one box for each digit').toBe(6);
});

test('a screen that shows a stored password is read without it, as pages are in browsers', async () => {
  await prepare('s1', { projectId: 'p1' });
  const page = await phone.page();
  await page.evaluate(
    text => document.body.prepend(text),
    `Your password is ${SECRET}. Your role is manager.`,
  );
  const list = () => agents.callTool('s1', 'mobile_list_elements_on_screen', { format: 'json' });
  const listing = textOf(await list());
  // With isAsLeft the page keeps the text that was put into it, and the credential named here may
  // now be shown as it is.
  await prepare('s1', { projectId: 'p1', spelledOutCredentials: ['admin'], isAsLeft: true });
  await page.evaluate(text => document.body.prepend(document.createElement('p'), text), SECRET);
  const sought = textOf(await list());
  // Removes the inserted texts before anything is compared, so that a failure does not leave them
  // to the next tests.
  await page.reload();
  // The listing is JSON, in which the quotes of the secret are escaped, so it is sought in its
  // escaped form.
  expect(sought, 'the plan asks for it').toContain(JSON.stringify(SECRET));
  // The secret gives way to a note that names its credential, while "manager" stays although it is
  // a stored secret too. Hiding such a common word would spoil ordinary text.
  expect(listing).toMatch(/Your password is \(the app shows the project credential admin .*role is manager/);
  expect(listing).not.toContain('sale');
});

test('a credential is not for what a link of the app has opened', async () => {
  const type = (place: object) =>
    agents
      .callTool('s1', 'mobile_type_credential', { projectId: 'p1', credentialName: 'admin', ...place })
      .then(() => 'typed', String);
  const place = { app: SHOP_APP, hosts: ['shop.test'] };
  await focus('Password');
  // The app's own screen is accepted with the given app and hosts. The next steps change one thing
  // at a time: first the page that is open, then the hosts, which are left out.
  expect(await type(place)).toBe('typed');
  // To the app, another host is somebody else's.
  const url = `${phone.shopUrl.replace('localhost', 'other.localhost')}/contact`;
  await agents.callTool('s1', 'mobile_open_url', { url });
  await focus('Message');
  expect(await type(place)).toContain('for which the secret was not stored');
  expect(await typed('Message')).toBe('');
  // Without hosts the place itself is no obstacle, and the refusal comes from the kind of field
  // instead.
  expect(await type({ app: SHOP_APP })).toContain('is no password field');
  await agents.callTool('s1', 'mobile_launch_app', { packageName: SHOP_APP });
});

test('what was meant for one app never reaches another that has come in front', async () => {
  await focus();
  const letter = `am start -a android.intent.action.VIEW -d ${phone.shopUrl}/contact`.split(' ');
  // Sent through adb directly, past the agents, as when something else on the phone opens another
  // app. The session does not learn of it from its own calls.
  await phones.adb.ask(phone.serial, letter, { limitMs: 5000 });
  const message = (await phone.page()).getByLabel('Message');
  await message.fill('Dear mother,');
  // A look by the runtime must not count as the agent's: the typing after it is still refused.
  // Only the full listing further down lets the same call through.
  await glimpse();
  const type = () => agents.callTool('s1', 'mobile_type_keys', { text: 'mug', replace: true });
  await expect(type()).rejects.toThrow('com.android.chrome by now');
  expect(await message.inputValue()).toBe('Dear mother,');
  await elements();
  await type();
  expect(await message.inputValue()).toBe('mug');
  await agents.callTool('s1', 'mobile_launch_app', { packageName: SHOP_APP });
});

test('a link into an app opens that app', async () => {
  await agents.callTool('s1', 'mobile_open_url', { url: `${phone.shopUrl}/contact` });
  expect(await phones.devices.getForegroundPackageName(phone.serial)).toBe('com.android.chrome');
  // A link with the app's own scheme goes to the shop, while the web address before it went to the
  // browser.
  await agents.callTool('s1', 'mobile_open_url', { url: 'shop://cart?item=3' });
  expect(await phones.devices.getForegroundPackageName(phone.serial)).toBe(SHOP_APP);
});

test('names of apps cannot carry commands to the phone', async () => {
  // In a shell the semicolon would end the first command and run the rest as a second one.
  const packageName = 'com.shop; reboot';
  await expect(agents.callTool('s1', 'mobile_launch_app', { packageName })).rejects.toThrow(
    'no name of an app',
  );
  await expect(phones.devices.clearAppData(phone.serial, packageName)).rejects.toThrow('no name of an app');
  expect(received(/reboot/)).toBe(0);
});

test('the size of the screen follows the phone when it is turned', async () => {
  await elements();
  await phone.rotate('landscape');
  // The places known to the agent are from before the turn, so the tap is refused until it has
  // listed the elements again.
  await expect(tap('s1'), 'everything stands elsewhere by now').rejects.toThrow('was turned');
  await elements();
  await tap('s1');
  // The picture is taken before the size is asked, in the same order as in initializeSession,
  // because it tells how the phone lies.
  await agents.takeScreenshot('s1');
  expect(await agents.getScreenSize('s1')).toEqual({ width: 1520, height: 720 });
  await phone.rotate('portrait');
  await agents.takeScreenshot('s1');
  expect(await agents.getScreenSize('s1')).toEqual({ width: 720, height: 1520 });
});

const MUG = 'com.stand.mug';
const isInstalled = async () => (await phones.devices.listInstalledApps(phone.serial)).includes(MUG);
/**
 * Android's answer to a build older than the installed one. Below it is given first only to
 * installs without -d, the flag that allows a downgrade, and then to every install.
 */
const ANOTHER_BUILD = 'Failure [INSTALL_FAILED_VERSION_DOWNGRADE: Downgrade detected]';

test('an app is installed from its file, and removed only if that brings it back', async () => {
  // The process id in the name keeps test runs at the same time from writing to the same file.
  const apkPath = join(tmpdir(), `mug-${process.pid}.apk`);
  writeFileSync(apkPath, Buffer.from(MUG_APP, 'base64'));
  expect(await isInstalled()).toBe(false);
  // As Android Studio builds it to run it.
  const text = 'Failure [INSTALL_FAILED_TEST_ONLY: installPackageLI]';
  // Matches only installs without -t, the flag that Android wants for test builds. The app gets
  // onto the phone only if the flag is there in the end.
  phone.disturb(/package install(?!.* -t )/, { answer: { text, exitCode: 1 } });
  const app = { apkPath, appIdentifier: MUG };
  expect((await prepare('s3', app)).initWarnings).toEqual([]);

  const installs = () => received(/package install/);
  const before = installs();
  await prepare('s3', app);
  expect(installs()).toBe(before);
  // The phone now reports another checksum for the installed file, so the file counts as a new
  // build and is installed once more. The call before it, with equal checksums, installed nothing.
  const older = phone.disturb(/^sha1sum/, { answer: { text: 'da39a3ee  base.apk\n' } });
  await prepare('s3', app);
  older();
  expect(installs(), 'a new build is not judged by the old one').toBe(before + 1);
  await agents.callTool('s3', 'mobile_press_button', { button: 'HOME' });
  const kept = await prepare('s3', { ...app, isAsLeft: true });
  expect([kept.appLaunched, installs()], 'the agent goes on where it stood').toEqual([false, before + 1]);

  const wrong = prepare('s3', { apkPath, appIdentifier: SHOP_APP });
  await expect(wrong, 'and no other app by that of the shop').rejects.toThrow(`holds the app ${MUG}`);
  const missing = prepare('s3', { ...app, apkPath: `${apkPath}.gone.apk` });
  await expect(missing, 'which is not one that was cut off').rejects.toThrow('APK file not found');

  const remove = (path?: string) => agents.callTool('s3', 'mobile_uninstall_app', { bundle_id: MUG, path });
  // Without a file the app could not be brought back, so it is not removed.
  await expect(remove()).rejects.toThrow('stays on the phone: the project has no file');
  await expect(
    agents.callTool('s3', 'mobile_uninstall_app', { bundle_id: SHOP_APP, path: apkPath }),
  ).rejects.toThrow(`holds the app ${MUG}, and not ${SHOP_APP}`);
  const newer = phone.disturb(/package install(?!.* -d )/, { answer: { text: ANOTHER_BUILD, exitCode: 1 } });
  await expect(remove(apkPath), 'an older build might not know its data').rejects.toThrow('newer');
  // A fresh start drops the app's data anyway, so here the older build may go in, which the
  // removal just before refused to risk.
  await prepare('s3', { ...app, shouldReinstallApp: true });
  newer();
  const refusing = phone.disturb(/package install/, { answer: { text: ANOTHER_BUILD, exitCode: 1 } });
  await expect(remove(apkPath)).rejects.toThrow('Remove that one by hand');
  await expect(prepare('s3', { ...app, shouldReinstallApp: true })).rejects.toThrow('the phone is as it was');
  refusing();
  // The one time is the reinstall that succeeded. The one that failed after it must find out that
  // the file is no use before it clears anything.
  expect(received(new RegExp(`pm clear ${MUG}`)), 'nothing was lost for a file that is no use').toBe(1);
  expect(await isInstalled()).toBe(true);

  await remove(apkPath);
  expect(await isInstalled()).toBe(false);
  await prepare('s3', app);

  // The same path now holds something that is no app. The removal has to read the file first, as
  // the app must still be installed at the end.
  writeFileSync(apkPath, 'no app');
  await expect(remove(apkPath)).rejects.toThrow('This file is no Android app');
  rmSync(apkPath);
  expect(await isInstalled()).toBe(true);
});

// The first screen is known by its activity alone. The second activity is shared by many pages of
// the settings, so there the fragment has to tell which page is open.
test.each([
  [
    'removes an app',
    'com.google.android.packageinstaller/com.android.packageinstaller.UninstallerActivity',
    '',
  ],
  [
    'deletes what one has stored',
    'com.android.settings/.SubSettings',
    'AppStorageSettings{8ad1 (5c) id=0x7f}',
  ],
])('no agent %s by hand', async (_, activity, fragment) => {
  const text = `  mCurrentFocus=Window{5f1c3a2 u0 ${activity}}\n`;
  const restore = [
    phone.disturb(/^dumpsys window/, { answer: { text } }),
    phone.disturb(/^dumpsys activity top/, { answer: { text: `  Added Fragments:\n    #0: ${fragment}\n` } }),
  ];
  const taps = received(/input tap 21 21/);
  await elements();
  await expect(tap('s1', 21, 21)).rejects.toThrow('only its owner may say so');
  // Going back stays allowed, so that an agent can leave such a screen.
  await agents.callTool('s1', 'mobile_press_button', { button: 'BACK' });
  for (const end of restore) end();
  expect(received(/input tap 21 21/)).toBe(taps);
  await prepare('s1');
});

test('nothing is tested where the app under test does not open', async () => {
  await expect(prepare('s3', { appIdentifier: 'com.nope' })).rejects.toThrow(
    'The app "com.nope" does not open on this phone',
  );
});

test('an agent is told why its taps may do nothing', async () => {
  const setting = ['settings', 'put', 'secure', 'touch_exploration_enabled'];
  await phones.adb.ask(phone.serial, [...setting, '1'], { limitMs: 5000 });
  const { initWarnings } = await prepare('s3');
  // Switched off before the check, so that a failure does not leave the screen reader on for later
  // tests.
  await phones.adb.ask(phone.serial, [...setting, '0'], { limitMs: 5000 });
  expect(initWarnings).toEqual([expect.stringContaining('screen reader')]);
});

test('an agent is told that the app has closed at its start', async () => {
  const isStarted = { text: `Starting: Intent { cmp=${SHOP_APP}/.MainActivity }\n` };
  // The phone claims to have started the app but starts nothing, which looks from outside like an
  // app that ended at once.
  const restore = phone.disturb(/^am start/, { answer: isStarted });
  const { initWarnings } = await prepare('s3', { shouldReinstallApp: true });
  restore();
  expect(initWarnings).toEqual([expect.stringContaining('closed by itself')]);
});

// The numbers are by how much the count of ends grows: first when asked with the app in sight,
// then when asked again as covered. For "somebody killed it", 0 and 1 mean that such an end counts
// only while the app is covered.
test.each([
  ['it crashed', 'reason=4 (APP CRASH(EXCEPTION)) subreason=0 (UNKNOWN) status=0', 0, 0],
  ['it gave up', 'reason=1 (EXIT_SELF) subreason=0 (UNKNOWN) status=10', 0, 0],
  ['it began anew by itself', 'reason=1 (EXIT_SELF) subreason=0 (UNKNOWN) status=0', 1, 1],
  ['it was updated', 'reason=16 (PACKAGE UPDATED) subreason=0 (UNKNOWN) status=0', 1, 1],
  ['somebody killed it', 'reason=2 (SIGNALED) subreason=0 (UNKNOWN) status=9', 0, 1],
])('the phone tells why an app has ended: %s', async (_, reason, others, othersWhileCovered) => {
  await prepare('s3', { shouldReinstallApp: true });
  // The answer is two words, the count of ends and the id of the process. Handing the id back as
  // known asks what became of that process.
  const ask = async (known?: string, isCovered = false) => {
    const question = { packageName: SHOP_APP, known, isCovered };
    return textOf(await agents.callTool('s3', 'mobile_follow_app', question)).split(' ');
  };
  const [ends, process] = await ask();
  await phone.crash(true);
  // The record bears the id of the process from before the crash, since the reason is looked up
  // for the one that has ended.
  const text = `  ApplicationExitInfo #0:\n   timestamp=2026-12-31 pid=${process} realUid=10123 user=0\n   process=${SHOP_APP} ${reason}\n`;
  const restore = phone.disturb(/exit-info/, { answer: { text } });
  const [endsNow, processNow] = await ask(process);
  // Asks about the same old process once more, so an end that counts is added a second time: hence
  // 1 and 1 for an app that began anew.
  const [endsThen] = await ask(process, true);
  restore();
  expect([Number(endsNow) - Number(ends), processNow !== process]).toEqual([others, true]);
  expect(Number(endsThen) - Number(endsNow)).toBe(othersWhileCovered);
});

test('each edition of the shop is an app of its own, which goes on where it was left', async () => {
  const total = async () =>
    (await phone.page())
      .getByText(/^Total/)
      .locator('..')
      .innerText();
  const edition = (letter: string) => prepare('s1', { appIdentifier: `com.stand.cart.${letter}` });
  await edition('b');
  expect(await total()).toContain('78.00');
  // Removing one product takes the total from 78.00 to 24.00. Finding 24.00 again, after the other
  // edition was in front and this one was ended, shows that its cart was kept.
  await (await phone.page()).getByRole('button', { name: 'Remove' }).first().click();
  await edition('a');
  expect(await total(), 'this one counts each product once').toContain('30.00');
  await agents.callTool('s1', 'mobile_terminate_app', { packageName: 'com.stand.cart.b' });
  await edition('b');
  expect(await total()).toContain('24.00');
  await prepare('s1');
});

test('the phone tells what is ticked and what cannot be used', async () => {
  const page = await phone.page();
  const before = page.url();
  await page.setContent(
    '<label><input type="checkbox" checked> Gift</label><button disabled>Pay &amp; go</button>',
  );
  const told = await elements();
  expect(told).toContainEqual(expect.objectContaining({ text: 'Gift', checked: true }));
  expect(told).toContainEqual(expect.objectContaining({ text: 'Pay & go', enabled: false }));
  await page.goto(before);
});

test('the phone tells whether the app in front forbids pictures', async () => {
  // Two windows, of which the focus line names the first. A flag on the window behind must not
  // count.
  const flags = (inFront: string, behind: string) =>
    `  Window #1 Window{b7 u0 ${SHOP_APP}/.Main}:\n    mAttrs={(0,0)(fillxfill) ty=BASE_APPLICATION\n      fl=SPLIT_TOUCH ${inFront}\n      pfl=USE_BLAST}\n  Window #0 Window{a1 u0 other/.Main}:\n      fl=${behind}\n  mCurrentFocus=Window{b7 u0 ${SHOP_APP}/.Main}\n`;
  const isUnpictured = async (inFront: string, behind: string) => {
    const restore = phone.disturb(/^dumpsys window/, { answer: { text: flags(inFront, behind) } });
    const shown = await elements();
    restore();
    return shown.every(({ unpictured }) => unpictured);
  };
  expect(await isUnpictured('SECURE', '')).toBe(true);
  expect(await isUnpictured('', 'SECURE')).toBe(false);
});

test('whoever sets up a project chooses among phones and apps, and tries them', async () => {
  const device = createDeviceHandlers(async () => phones, {
    // The chosen file lies inside the app's folder, and the handler has to answer with the folder.
    pickFile: async () => '/apps/Shop.app/Info.plist',
  });
  const deviceId = phone.serial;
  const shop = { deviceId, packageName: SHOP_APP };
  expect(await device['device:list']()).toContainEqual(
    expect.objectContaining({ id: deviceId, displayName: 'Stand Phone', status: 'device' }),
  );
  expect(await device['device:list-avds']()).toEqual([phone.avdName]);
  expect(await device['device:find-running-avd'](phone.avdName)).toBe(deviceId);
  expect(await device['device:find-running-avd']('Pixel')).toBeNull();
  expect(await device['device:pick-app']()).toBe('/apps/Shop.app');

  await device['device:launch-app'](shop);
  expect(await device['device:get-foreground-package'](deviceId)).toBe(SHOP_APP);
  const { base64 } = await device['device:take-screenshot'](deviceId, 'android', undefined);
  // Latin-1 keeps one character for each byte, so the dot stands for the first byte of the PNG
  // signature, which is no ASCII.
  expect(Buffer.from(base64, 'base64').toString('latin1')).toMatch(/^.PNG/);
  await device['device:stop-app'](shop);
  await expect(device['device:get-foreground-package'](deviceId)).rejects.toThrow('home screen');
  // Removing an app that is not there has to pass without an error.
  await device['device:uninstall-app']({ deviceId, packageName: 'com.never.there' });
});

test('an app whose data cannot be cleared is no fresh start', async () => {
  const refusing = phone.disturb(/pm clear/, { answer: { text: 'Failed\n' } });
  const { initWarnings } = await prepare('s3', { shouldReinstallApp: true });
  refusing();
  expect(initWarnings).toEqual(['App reset warning: Failed']);
});

test('after a stop, what waits for its turn never reaches the phone', async () => {
  // Keeps the device server busy with the first tap, so that the second is still waiting when the
  // stop comes.
  const slow = phone.disturb(/input tap 7 7/, { delayMs: 300, times: 1 });
  const stop = new AbortController();
  const [first, second] = [tap('s1', 7, 7), tap('s2', 8, 8, stop.signal)];
  stop.abort();
  await expect(second).rejects.toThrow('abort');
  // The stop belongs to the second call alone, and the first one runs to its end.
  await first;
  slow();
  expect([received(/input tap 7 7/), received(/input tap 8 8/)]).toEqual([1, 0]);
});

test('a picture that a busy phone fails to take is taken again', async () => {
  phone.disturb(/screencap/, { answer: { text: 'Killed' }, times: 1 });
  expect((await agents.takeScreenshot('s2')).base64).toBeTruthy();
});

test('an emulator that quits comes back, and no tap is sent twice', async () => {
  const before = phone.serial;
  await phone.quit();
  await expect(tap('s1', 11, 11)).rejects.toThrow('may not have been done');
  // The emulator is back under another serial by the time the tap is refused. The tap is reported
  // and not repeated, while the picture below can simply be taken on the new device.
  expect(phone.serial).not.toBe(before);
  expect(received(/input tap 11 11/)).toBe(0);
  expect((await agents.takeScreenshot('s2')).base64).toBeTruthy();
  expect(agents.getActiveDevice('s2').deviceId).toBe(phone.serial);
});

test('a device server that hangs is replaced, and a tap that may have arrived is not repeated', async () => {
  // A device server of its own with a limit of 6 seconds, so that the test need not wait out the
  // usual minute and the shared server is left alone.
  const impatient = createPhones(secrets, new MobileServer({ callLimitMs: 6000 }));
  impatient.agents.setDevice('s4', phone.serial, phone.avdName, 'android');
  // The phone receives the tap and then hangs, so from outside nobody can tell whether it was
  // done. A count of one shows that it was not sent again.
  const hanging = phone.disturb(/input tap 12 12/, { hang: 'after' });
  const point = { x: 12, y: 12 };
  await expect(
    impatient.agents.callTool('s4', 'mobile_click_on_screen_at_coordinates', point),
  ).rejects.toThrow('may not have been done');
  hanging();
  expect(received(/input tap 12 12/)).toBe(1);

  // This time it hangs before the command. A picture changes nothing on the phone, so it is asked
  // for again, on a connection opened anew after the first was given up.
  phone.disturb(/screencap/, { hang: 'before', times: 1 });
  expect((await impatient.agents.takeScreenshot('s4')).base64).toBeTruthy();
  await impatient.end();
});

/**
 * Declared after the test that uses it, which works because the test's body runs only once the
 * whole module has been loaded.
 */
const MUG_APP =
  'UEsDBBQAAgAIAAAAIQApRt7QcgAAAMQAAAATAAAAQW5kcm9pZE1hbmlmZXN0LnhtbG2NvQqDQBCEv/MKbYQQLFJYi5W1ryP5EfEnAeMb5r109hBi4S57Mzu3w3gSfoAjZxB6/lUe+FVTaGI+NNzp9bY8pSSM4hMdL+0zX2mpLt7Sq7Db70N8ZJEHInehDpmw7mU8U7s9zzTDKCTgDb18txPfBlBLAQIXAxQAAgAIAAAAIQApRt7QcgAAAMQAAAATAAAAAAAAAAAAIAC2gQAAAABBbmRyb2lkTWFuaWZlc3QueG1sUEsFBgAAAAABAAEAQQAAAKMAAAAAAA==';
