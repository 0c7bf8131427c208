/*
 * Checks how the window and the processes behind it begin and end: on a normal close, a failed
 * build, a reload, a hard kill and a crowded machine. The process checks search for the user data
 * folder of a start, which its processes carry in their arguments, so an empty list means that no
 * such process is left. Two further tests look at the built page instead, and one of them reads
 * dist/ui from the disk.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { readdirSync, readFileSync, utimesSync } from 'node:fs';
import type {} from '@zorvanta/platform';
import { expect, onTestFinished, test } from 'vitest';
import { buildPageIfChanged, lastBuild } from '../../scripts/pageBuild.ts';
import { removeUserData, temporaryUserData, until } from './openedWindow.ts';
import { startHost } from './runningHost.ts';

/**
 * Sees only processes that have the text on their command line. `ps` runs without a shell and does
 * not get the text as an argument, so the search never finds itself.
 */
const processesWith = (text: string) =>
  execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' })
    .split('\n')
    .filter(line => line.includes(text));

test('the window asks for an address to test, and closing it ends the host', async () => {
  const { page, userData, ended } = await startHost();
  await page.getByRole('heading', { name: 'Enter a URL to start testing.' }).waitFor();
  expect(await page.title()).toBe('Zorvanta');
  // The user's work is not to be cleared when the disk fills up.
  expect(await page.evaluate(() => navigator.storage.persisted())).toBe(true);

  await page.close();
  // `ended` gives the exit code. The processes are looked at once, without polling, so Chromium
  // has to be gone by the time the host ends.
  expect(await ended).toBe(0);
  expect(processesWith(userData)).toEqual([]);
});

/** What only agents use. These words of it stand in the built files as well. */
const MODEL_LIBRARIES = /AI_APICallError|\$ZodType/;

test('the first page waits for no library that only agents use', () => {
  const built = new URL('../../dist/ui/', import.meta.url);
  const read = (name: string) => readFileSync(new URL(name, built), 'utf8');
  // Takes the scripts that index.html names itself. A tag with src="./assets/a.js" gives
  // './assets/a.js', the same spelling as in the list below, which the comparison at the end
  // depends on.
  const first = [...read('index.html').matchAll(/src="([^"]+\.js)"/g)].map(([, name]) => name!);
  const withLibraries = readdirSync(new URL('assets/', built))
    .map(name => `./assets/${name}`)
    .filter(name => name.endsWith('.js') && MODEL_LIBRARIES.test(read(name)));
  // Guards the next check: if the words no longer stood in any built file, that check would pass
  // without having compared anything.
  expect(withLibraries).not.toEqual([]);
  expect(first.filter(name => withLibraries.includes(name))).toEqual([]);
});

test('the first build of all is not repeated because it has made a folder for its results', async () => {
  const before = lastBuild();
  const now = new Date();
  // Gives the folder a new modification time, just as creating a subfolder in it would, while no
  // source changes.
  utimesSync(new URL('../../packages/engine-core', import.meta.url), now, now);
  await buildPageIfChanged();
  expect(lastBuild()).toBe(before);
});

test('when the page cannot be built, its window closes and the terminal says why', async () => {
  const userData = await temporaryUserData();
  onTestFinished(() => removeUserData(userData));
  // The address is absolute, so the script can import it from any working directory, and
  // JSON.stringify makes it a quoted string literal.
  const inHost = (file: string) => JSON.stringify(import.meta.resolve(`../../src/${file}`));
  const script = `
    import { runApplication } from ${inHost('main/application.ts')};
    import { ShellError } from ${inHost('shell/shell.ts')};
    await runApplication(async () => { throw new ShellError('The bundler is blocked.') });
  `;
  // The failing build is handed to `runApplication` as its argument, so nothing on the disk has to
  // be broken for this test.
  const { status, stderr } = spawnSync(process.execPath, ['--input-type=module', '--eval', script], {
    encoding: 'utf8',
    env: { ...process.env, DISPLAY: '', WAYLAND_DISPLAY: '', ZORVANTA_TEST_USER_DATA: userData },
  });
  // All of stderr is compared, so a stack trace around the message would fail the test too.
  expect([status, stderr.trim()]).toEqual([1, 'The bundler is blocked.']);
  expect(processesWith(userData)).toEqual([]);
});

test('the browsers of a page that is reloaded close with it', async () => {
  const { page } = await startHost();
  await page.getByRole('heading').waitFor();
  const config = { model: 'test:model', screenWidth: 1280, screenHeight: 720 };
  const request = { sessionId: 'chat:child', action: 'screenshot', args: {}, config } as const;
  await page.evaluate(request => window.desktopAPI!.computerUse.invoke(request), request);
  // Evaluates 'true' in the browser of that session. A rejection is turned into false inside the
  // page, so a closed browser reads as not open.
  const isOpen = () =>
    page.evaluate(() => window.desktopAPI!.computerUse.evaluate('chat:child', 'true').catch(() => false));
  expect(await isOpen()).toBe(true);
  await page.reload();
  // `until` stops at the first truthy value, hence the negation.
  await until(async () => !(await isOpen()));
});

test('a host that is killed hard leaves no Chromium behind', async () => {
  const { process: host, page, userData } = await startHost();
  await page.getByRole('heading').waitFor();
  expect(processesWith(userData)).not.toEqual([]);

  host.kill('SIGKILL');
  // A killed host cannot clean up, so Chromium has to notice and go by itself, which takes a
  // moment and needs polling.
  await until(async () => processesWith(userData).length === 0);
});

// On a busy machine, Chromium answers late and in another order than on an idle one.
test('the window opens on a busy machine too', async () => {
  // Eight starts at once make the load themselves, and a single one that fails rejects the whole
  // test.
  const hosts = await Promise.all(Array.from({ length: 8 }, startHost));
  for (const { page } of hosts) await page.getByRole('heading').waitFor();
});
