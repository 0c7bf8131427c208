// The tools for iOS run on Macs only, so what they print is recorded here.
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import {
  classifyDeviceInitError,
  deviceInitErrorUserMessage,
  type MobileSessionConfig,
} from '@zorvanta/engine-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { readElements } from '../../../packages/engine-core/src/actions/mobileElements.ts';
import { textInAnswer } from '../../../packages/engine-core/src/actions/mobileServerCalls.ts';
import { PhoneScreen } from '../../../packages/engine-core/src/actions/phoneScreen.ts';
import { createMobileMcpHandlers } from '../ipc/mobileMcp.ts';
import { createPhones } from './phones.ts';

const APP = 'com.stand.shop';
/**
 * Made while the module loads, since the recorded answers below already contain paths in it. It
 * holds the scripts, their answers, the diary and the simulator's data, and goes away after the
 * last test.
 */
const folder = mkdtempSync(join(tmpdir(), 'apple-'));
/**
 * The simulator's udid is part of the path. A folder elsewhere is refused as "no data container",
 * which a test further down checks.
 */
const container = join(folder, 'Devices', 'SIM-1', 'data', 'Containers', 'Data', 'Application', 'A1');

/** As much of a picture as anybody reads here. */
const PICTURE = Buffer.from('89504e470d0a1a0a0000000d4948445200000492000009e4', 'hex').toString('latin1');
/**
 * The envelope around the answers of mobilecli. json({}) is a success that tells nothing, unlike
 * an answer of undefined, which makes the command fail.
 */
const json = (data: unknown) => JSON.stringify({ status: 'ok', data });
/**
 * Both get the same state, so only isAvailable can keep SIM-2 out of the list that the last test
 * expects.
 */
const simulators = (state: string) =>
  JSON.stringify({
    devices: {
      'com.apple.CoreSimulator.SimRuntime.iOS-17-2': [
        { name: 'iPhone 15', udid: 'SIM-1', state, isAvailable: true },
        { name: 'iPhone 6', udid: 'SIM-2', state, isAvailable: false },
      ],
    },
  });
const iphone = (id: string) => ({ id, name: 'iPhone of Ann', version: '16.4', type: 'real' });

/** What each command prints; the others fail. */
const RECORDED: Record<string, string | undefined> = {
  'ios version': '{"version":"1.0.182"}',
  'ios list': '{"deviceList":["PHONE-A","PHONE-B"]}',
  'ios info': '{"DeviceName":"iPhone of Ann","ProductVersion":"16.4"}',
  'ios --udid': '{"DeviceName":"iPhone of Ann","ProductVersion":"16.4"}',
  // The device server asks for all kinds of phones, and the real one would leave a server of its own running.
  'adb devices': 'List of devices attached\n',
  'mobilecli --version': 'mobilecli version 1.0.0',
  'mobilecli devices --platform ios --type real': json({ devices: [iphone('PHONE-A'), iphone('PHONE-B')] }),
  'mobilecli devices --platform ios --type simulator': json({
    devices: [{ id: 'SIM-1', platform: 'ios', type: 'simulator', state: 'online' }],
  }),
  'mobilecli agent status': json({}),
  'mobilecli apps foreground': json({ packageName: APP }),
  'mobilecli apps': json({}),
  'mobilecli dump ui': json({ elements: [] }),
  'mobilecli io': json({}),
  'mobilecli device info': json({ device: { screenSize: { width: 390, height: 844, scale: 3 } } }),
  'mobilecli screenshot': PICTURE,
  'xcrun simctl list devices available --json': simulators('Booted'),
  'xcrun simctl terminate': '',
  'xcrun simctl spawn SIM-1 launchctl list': `12 0 UIKitApplication:com.apple.Maps[a1]\n13 0 UIKitApplication:${APP}[b2]\n`,
  [`xcrun simctl get_app_container SIM-1 ${APP} data`]: `${container}\n`,
};
/** One script plays all tools: they are started so often that anything else would take long. */
function record(changes: typeof RECORDED = {}, openApp = APP): void {
  // The shell takes the first pattern that fits. A changed command keeps its place among the
  // recorded ones, while a new one goes to the end, where a shorter pattern before it, such as
  // "mobilecli apps", would answer in its stead.
  const cases = Object.entries({ ...RECORDED, ...changes }).flatMap(([command, answer], index) => {
    // Without a case of its own, a command falls through to a shorter pattern or to "unknown
    // command" with exit code 1. An empty string instead succeeds and prints nothing.
    if (answer === undefined) return [];
    const file = join(folder, `answer-${index}`);
    // In latin1, each character of PICTURE becomes the byte again that it was read from. UTF-8
    // would write two bytes for some of them.
    writeFileSync(file, answer, 'latin1');
    // The quotes make the command literal, and the star behind them lets any further arguments
    // follow.
    return `"${command}"*) cat ${file};;`;
  });
  const iphone = fileURLToPath(new URL('../../../tests/stand/phone/iphone.mjs', import.meta.url));
  // The process behind "ios forward" gets the paths of these two files, so a later record() with
  // another openApp changes what lies there.
  writeFileSync(join(folder, 'picture'), PICTURE, 'latin1');
  writeFileSync(join(folder, 'app'), openApp);
  // The line begins with the bare name of the tool, by which one script can play all five. It goes
  // into the diary before the answer is chosen, so commands that fail are written down too, and a
  // missing line proves that nobody tried.
  const script = `#!/bin/sh
line="\${0##*/} $*"
echo "$line" >> ${folder}/diary.txt
case "$line" in
${cases.join('\n')}
"ios forward"*) exec '${process.execPath}' '${iphone}' "$2" "$5" ${folder}/picture ${folder}/diary.txt ${folder}/app;;
*) echo "unknown command" >&2; exit 1;;
esac`;
  for (const name of ['ios', 'xcrun', 'mobilecli', 'adb', 'plutil']) {
    writeFileSync(join(folder, name), script, { mode: 0o755 });
  }
}
/**
 * Nothing empties the diary between tests. Whoever expects an exact list, or none, relies on no
 * earlier test having caused such lines, so a new test that uninstalls or taps must mind its
 * place.
 */
const diary = () => readFileSync(join(folder, 'diary.txt'), 'utf8').split('\n');

/**
 * One object serves all tests, so it has to work again after the phones.end() that follows each of
 * them.
 */
const phones = createPhones({
  getProjectCredentialSecret: async () => '',
  listProjectSecrets: async () => [],
});
const initialize = createMobileMcpHandlers(async () => phones)['mobile-session:initialize'];
/**
 * What a test passes in config comes last and may replace the defaults.
 */
const prepare = (sessionId: string, config: Partial<MobileSessionConfig>) =>
  Promise.resolve(initialize({ sessionId, deviceType: 'ios', ...config }));

/** The way to all iPhones, which the user has to open. */
let tunnel: Server;
/**
 * The port is fixed. If it is taken, the promise rejects and beforeAll fails, rather than each
 * iPhone test by itself.
 */
const openTunnel = () =>
  new Promise<void>((resolve, reject) => {
    tunnel = createServer(socket => socket.end());
    tunnel.once('error', reject).listen(60105, '127.0.0.1', resolve);
  });

beforeAll(async () => {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  // The folder comes first, so the scripts win over real tools of the same names. The rest of PATH
  // has to stay, for the scripts call cat.
  vi.stubEnv('PATH', [folder, process.env.PATH].join(delimiter));
  // findAndroidTool searches a kit before PATH, so a real one on this computer could bring its own
  // adb in place of the script.
  for (const name of ['ANDROID_HOME', 'ANDROID_SDK_ROOT', 'HOME']) vi.stubEnv(name, '');
  vi.stubEnv('ZORVANTA_MOBILECLI', join(folder, 'mobilecli'));
  await openTunnel();
});
// A test that calls record() rewrites the scripts in place, so the next one needs the usual
// answers back.
beforeEach(() => record());
afterEach(() => phones.end());
afterAll(() => {
  tunnel.close();
  rmSync(folder, { recursive: true });
});

// An empty "ios forward" still takes effect, since the recorded cases stand before the script's
// own case for that command: it ends at once and nothing is forwarded.
test.each<[string, typeof RECORDED, string]>([
  ['go-ios is missing', { 'ios version': undefined }, 'go-ios'],
  ['the phone is not there', { 'mobilecli devices --platform ios --type real': json({}) }, 'tap "Trust"'],
  ['the phone does not answer', { 'ios forward': '' }, "WebDriverAgent isn't ready"],
])('the user is told what to do when %s', async (_, changes, advice) => {
  record(changes);
  // A start that succeeds becomes an error as well, whose words hold none of the advice, so the
  // test fails then too.
  const { message } = await prepare('s1', { deviceMode: 'device', deviceUdid: 'PHONE-A' }).then(
    () => new Error('It started.'),
    error => error as Error,
  );
  // Only the text of the error is classified, so the words that a failure is thrown with decide
  // which advice the user gets.
  expect(deviceInitErrorUserMessage(classifyDeviceInitError(message)!)).toContain(advice);
});

test('with two iPhones, each session taps its own', async () => {
  const sessions = { s1: 'PHONE-A', s2: 'PHONE-B' };
  for (const [session, deviceUdid] of Object.entries(sessions)) {
    const { screenSize, initWarnings } = await prepare(session, { deviceMode: 'device', deviceUdid });
    expect({ screenSize, initWarnings }).toEqual({
      screenSize: { width: 390, height: 844 },
      initWarnings: [],
    });
  }
  const tap = (session: string, x: number) =>
    phones.agents.callTool(session, 'mobile_click_on_screen_at_coordinates', { x, y: 1 });
  // The calls are made together, yet the diary has to show them in the order in which they were
  // made, across both phones.
  await Promise.all([tap('s1', 10), tap('s2', 20), tap('s1', 30)]);
  // These lines are no commands: the process behind "ios forward" has the path of the diary and
  // writes them itself.
  expect(diary().filter(line => line.includes('tapped'))).toEqual([
    'PHONE-A is tapped at 10,1',
    'PHONE-B is tapped at 20,1',
    'PHONE-A is tapped at 30,1',
  ]);
}, 60_000);

/** The file of this app, as the tool of Macs reads it. */
const holding = (name: string) => ({ 'plutil -extract CFBundleIdentifier': `<string>${name}</string>` });

test('a simulator starts with an empty app, or goes on with the open one', async () => {
  mkdirSync(join(container, 'Documents'), { recursive: true });
  const config = { simulatorUdid: 'SIM-1', appIdentifier: APP };
  // With no file given, a fresh start means that the container is emptied but stays: the folder
  // itself exists afterwards, its Documents do not.
  const fresh = await prepare('s1', { ...config, shouldReinstallApp: true });
  expect(fresh).toMatchObject({ appLaunched: true, initWarnings: [] });
  expect([container, join(container, 'Documents')].map(existsSync)).toEqual([true, false]);
  expect(diary()).toContain(`mobilecli apps launch ${APP} --device SIM-1`);
  // The recorded foreground app is already the wanted one, so nothing has to be launched.
  expect(await prepare('s2', config)).toMatchObject({ appLaunched: false, initWarnings: [] });

  const appPath = join(folder, 'Shop.app');
  // Without the recursive option this throws if a folder exists, so it also relies on the first
  // session having deleted Documents.
  for (const path of [appPath, join(container, 'Documents')]) mkdirSync(path);
  // The file answers com.stand.mug where com.stand.shop is asked for, so the session must fail
  // before it installs anything.
  record(holding('com.stand.mug'));
  await expect(prepare('s3', { ...config, appPath })).rejects.toThrow('holds the app com.stand.mug');
  record(holding(APP));
  await prepare('s3', { ...config, appPath });
  const install = `mobilecli apps install ${appPath} --device SIM-1`;
  expect(diary(), 'a new build is not judged by the old one').toContain(install);
  // Without shouldReinstallApp, a new build goes over the old one and the stored data survives.
  expect(existsSync(join(container, 'Documents'))).toBe(true);
});

// The same app is open as in the test before, where a session without beginsAnew left it running.
test('an open app is started anew where a plan begins', async () => {
  expect(await prepare('s1', { simulatorUdid: 'SIM-1', appIdentifier: APP, beginsAnew: true })).toMatchObject(
    {
      appLaunched: true,
    },
  );
  // A line such as "mobilecli apps launch com.stand.shop --device SIM-1" gives "launch", and other
  // lines give nothing. Only the last two count, since earlier tests have left orders of their
  // own.
  const orders = diary().flatMap(line => /^mobilecli apps (terminate|launch)/.exec(line)?.[1] ?? []);
  expect(orders.slice(-2)).toEqual(['terminate', 'launch']);
});

test('an app whose file cannot be installed stays with all its data', async () => {
  mkdirSync(join(container, 'Documents'), { recursive: true });
  // This makes install, launch and terminate fail alike. The question for the foreground app has a
  // longer pattern of its own and still gets its answer.
  record({ 'mobilecli apps': undefined });
  const config = { simulatorUdid: 'SIM-1', appIdentifier: APP, appPath: '/broken.app' };
  // Emptying the app was asked for, but the installation has to succeed first. In the opposite
  // order, a broken file would cost the user the data.
  await expect(prepare('s1', { ...config, shouldReinstallApp: true })).rejects.toThrow('install');
  expect(existsSync(join(container, 'Documents'))).toBe(true);
  expect(diary().filter(line => line.includes('uninstall'))).toEqual([]);
});

test.each([
  ['an iPhone', { deviceMode: 'device', deviceUdid: 'PHONE-A' }],
  ['a simulator', { simulatorUdid: 'SIM-1' }],
] as const)('what was meant for one app of %s never reaches another', async (_, config) => {
  await prepare('s1', config);
  const call = (tool: string, args = {}) => phones.agents.callTool('s1', tool, args);
  const type = () => call('mobile_type_keys', { text: 'mug' });
  // Listing the elements ties what follows to the app that was seen. Typing is refused once
  // another one is in front.
  await call('mobile_list_elements_on_screen');
  await type();
  const letters = 'com.apple.mobilemail';
  // The open app changes in both places that tell it: the answer of mobilecli and the file for the
  // iPhone's process.
  record({ 'mobilecli apps foreground': json({ packageName: letters }) }, letters);
  await expect(type()).rejects.toThrow(`shows ${letters} by now`);
  const secret = { projectId: 'p1', credentialName: 'admin', app: APP, hosts: [] };
  // Listing again makes the other app the known one. Plain text may then go there, but the secret
  // is meant for APP and stays refused.
  await call('mobile_list_elements_on_screen');
  await expect(call('mobile_type_credential', secret)).rejects.toThrow('the secret was not stored');
  await type();
});

const PAGES = 'mobilecli webview list --device SIM-1';
/**
 * Called without addresses, it answers that there are no pages. That differs from undefined, where
 * the question itself fails and nothing is known.
 */
const showing = (...urls: string[]) => ({
  [PAGES]: json(urls.map((url, id) => ({ id, url, title: 'Log in' }))),
});
/**
 * Takes the place of the recorded list of processes, so that APP is no longer among them.
 */
const SYSTEM_PAGE = {
  'xcrun simctl spawn SIM-1 launchctl list': '14 0 UIKitApplication:com.apple.SafariViewService[c3]\n',
};

// An empty refusal means that the password may be typed. A text that was tapped needs an answer
// about the pages, a button does not; but where a foreign page is known to be open, another button
// is refused as well. The page at m.shop.test passes because hosts names shop.test.
test.each<[login: string, tapped: string, changes: typeof RECORDED, refusal: string]>([
  ['by a button, with no need to ask', 'Button', { [PAGES]: undefined }, ''],
  ['by a text, on a screen of the app', 'StaticText', showing(), ''],
  ['by a text, on a page within the app', 'StaticText', showing('capacitor://localhost/login'), ''],
  ['by a text, on a page that the user has named', 'StaticText', showing('https://m.shop.test/login'), ''],
  ['by a text, on a foreign page', 'StaticText', showing('https://evil.test/login'), 'evil.test'],
  [
    'by a text, on a page that iOS shows',
    'StaticText',
    { ...showing(), ...SYSTEM_PAGE },
    'nothing tells whose',
  ],
  ['by a text, without a debugger', 'StaticText', { [PAGES]: undefined }, 'nothing tells whose'],
  ['by another button, on a page that the app’s file names', 'Button Next', showing('https://id.test/'), ''],
  ['by another button, on a foreign page', 'Button Seller', showing('https://evil.test/'), 'evil.test'],
  ['by another button, without a debugger', 'Button Next', { [PAGES]: undefined }, ''],
])('a password on a simulator, where the login opens %s', async (_, tapped, changes, refusal) => {
  // "Button Next" gives the type Button and the label Next; "StaticText" alone gets the label "Log
  // in".
  const [type, label = 'Log in'] = tapped.split(' ');
  const rect = { x: 0, y: 0, width: 100, height: 40 };
  const bundle = join(folder, 'Installed.app');
  mkdirSync(bundle, { recursive: true });
  // The address lies between zero bytes, as texts do within a program. It is what lets id.test
  // pass, though hosts does not name it.
  writeFileSync(join(bundle, 'Shop'), '\0\xff\0https://id.test/sign\0');
  record({
    'mobilecli dump ui': json({ elements: [{ type, label, rect }] }),
    [`xcrun simctl get_app_container SIM-1 ${APP} app`]: `${bundle}\n`,
    ...changes,
  });
  await prepare('s1', { simulatorUdid: 'SIM-1', appIdentifier: APP, beginsAnew: true });
  const call = (tool: string, args: object) => phones.agents.callTool('s1', tool, { ...args });
  await call('mobile_list_elements_on_screen', { format: 'json' });
  // The point 9,9 lies within the rect of 100 by 40, so the tap hits the one element that was
  // listed before.
  await call('mobile_click_on_screen_at_coordinates', { x: 9, y: 9 });
  const secret = { projectId: 'p1', credentialName: 'admin', app: APP, hosts: ['shop.test'] };
  const answer = await call('mobile_type_credential', secret).then(() => '', String);
  // Every text contains an empty one, so this line proves nothing where no refusal is expected.
  // The next line does, as it demands that the call went through.
  expect(answer).toContain(refusal);
  expect(answer === '').toBe(refusal === '');
});

test('an iPhone tells what is disabled, all kinds of fields, and what an app has drawn itself', async () => {
  await prepare('s1', { deviceMode: 'device', deviceUdid: 'PHONE-A' });
  const answer = await phones.agents.callTool('s1', 'mobile_list_elements_on_screen', {});
  const size = { width: 390, height: 844 };
  // The answer is read back into elements and then drawn as the snapshot for the model, so the
  // expected lines cover both steps.
  const elements = readElements(textInAnswer(answer)!);
  expect(new PhoneScreen().show({ elements, picture: '', size }).aiSnapshot!.split('\n')).toEqual([
    '- button "Pay" [disabled]',
    '- textbox "Note": Hi',
    '- button "Lamp €435.00"',
  ]);
});

test('an app is removed only if its file brings it back', async () => {
  const path = join(folder, 'Shop.app');
  // An earlier test may have made this folder already, hence the recursive option.
  mkdirSync(path, { recursive: true });
  // Without this file, validateAppFile takes the folder for no app.
  writeFileSync(join(path, 'Info.plist'), '');
  await prepare('s1', { simulatorUdid: 'SIM-1' });
  const remove = () => phones.agents.callTool('s1', 'mobile_uninstall_app', { bundle_id: APP, path });
  const removals = () => diary().filter(line => line.startsWith('mobilecli apps uninstall'));
  record(holding('com.stand.mug'));
  await expect(remove()).rejects.toThrow('holds the app com.stand.mug');
  // Both have to go: were only the longer command left out, the pattern "mobilecli apps" would
  // still answer the installation with success.
  record({ ...holding(APP), 'mobilecli apps install': undefined, 'mobilecli apps': undefined });
  await expect(remove()).rejects.toThrow('stays on the phone');
  // Neither the wrong file nor the failed installation may have led to an attempt to remove the
  // app.
  expect(removals()).toEqual([]);
  record(holding(APP));
  await remove();
  expect(removals()).toHaveLength(1);
});

test('only what belongs to the simulator is deleted', async () => {
  const mine = join(folder, 'my-documents');
  mkdirSync(join(mine, 'letters'), { recursive: true });
  for (const path of [mine, join(container, '..', '..', '..', '..', '..', '..', '..', 'my-documents')]) {
    record({ [`xcrun simctl get_app_container SIM-1 ${APP} data`]: path });
    await expect(phones.simulators.clearAppData('SIM-1', APP)).rejects.toThrow('no data container');
  }
  // The folder within would be gone if either call had emptied the place it was led to.
  expect(existsSync(join(mine, 'letters'))).toBe(true);
  // The other words of this error tell that the name was refused, and not the place of its data.
  await expect(
    phones.simulators.clearAppData('SIM-1', 'com.facebook.WebDriverAgentRunner.xctrunner'),
  ).rejects.toThrow('protected bundle');
});

test('lists show what can be chosen', async () => {
  // The runtime is made from the end of its key: "iOS-17-2" becomes "iOS 17.2".
  expect(await phones.simulators.listSimulators()).toEqual([
    { name: 'iPhone 15', udid: 'SIM-1', state: 'Booted', runtime: 'iOS 17.2' },
  ]);
  // The recorded "version" and "type" come back as osVersion and connectionType.
  expect(await phones.iphones.listRealDevices()).toContainEqual({
    udid: 'PHONE-B',
    name: 'iPhone of Ann',
    osVersion: '16.4',
    connectionType: 'real',
  });
});
