// How fast the window opens, how fast it talks to its host, and what the host costs while nothing happens.
import { execFileSync, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { lastBuild } from '../scripts/pageBuild.ts';
import { hasDisplay, startShell } from '../src/shell/app.ts';
import { findChromium } from '../src/shell/findChromium.mjs';
import {
  connect,
  debuggingPort,
  pageOf,
  portFileOf,
  removeUserData,
  temporaryUserData,
  until,
} from '../tests/e2e/openedWindow.ts';
import { median, type Report } from './figure.ts';

const projectFile = (name: string) => fileURLToPath(new URL(`../${name}`, import.meta.url));

export async function measure(report: Report): Promise<void> {
  await measureStart(report);
  await measureMessages(report);
}

async function measureStart(report: Report): Promise<void> {
  // Each peer keeps a profile of its own through all runs, so from its second start on it opens a
  // profile that is already made.
  const [ours, bare] = await Promise.all([temporaryUserData(), temporaryUserData()]);
  const starts: number[] = [];
  const bareStarts: number[] = [];
  const memory: number[] = [];
  // The first start of each makes its profile and does not count. Nor does one that builds the page, because somebody has
  // changed a source: it takes longer, and its host keeps the builder's memory.
  for (let run = 0; starts.length < 7; run++) {
    // Read before the start and compared after it: a changed value means that this run built the
    // page.
    const built = lastBuild();
    const host = await timeStart(
      ours,
      process.execPath,
      [projectFile('scripts/run.mjs'), 'start'],
      'Enter a URL',
    );
    const chromium = await timeStart(bare, findChromium() as string, bareWindow(bare), 'bare');
    // The loop counts kept starts, not runs, so a skipped run is made up for by another one. Seven
    // kept starts take at least eight runs. Both peers are dropped together, which keeps their
    // medians over the same runs.
    if (run === 0 || lastBuild() !== built) continue;
    starts.push(host.time);
    memory.push(host.memory);
    bareStarts.push(chromium.time);
  }
  const value = median(starts);
  const against = median(bareStarts);
  // The goal moves with the machine: where the bare window takes 400 ms, ours may take 600 ms.
  report({
    name: 'start of the window',
    value,
    unit: 'ms',
    goal: 1.5 * against,
    against,
    ratio: value / against,
  });
  report({ name: 'memory of the idle host', value: median(memory), unit: 'MB', goal: 150 });
  await Promise.all([removeUserData(ours), removeUserData(bare)]);
}

function bareWindow(userData: string): string[] {
  // Port 0 lets Chromium choose a free port, which timeStart then looks up from the user data
  // folder. The page's text has to contain the word that timeStart waits for. As root, Chromium
  // refuses to start with its sandbox.
  return [
    `--user-data-dir=${join(userData, 'Chromium')}`,
    '--remote-debugging-port=0',
    '--no-first-run',
    '--no-default-browser-check',
    '--window-size=1200,800',
    '--app=data:text/html,<title>bare</title><p>bare',
    ...(hasDisplay() ? [] : ['--headless']),
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
  ];
}

/** Starts a program and waits until its window shows the text; both peers are watched in the same way. */
async function timeStart(userData: string, program: string, parameters: string[], text: string) {
  // A port file left by the run before would be read at once and lead to a port where nobody
  // listens any more.
  await rm(portFileOf(userData), { force: true });
  const start = performance.now();
  const child = spawn(program, parameters, {
    stdio: 'ignore',
    env: { ...process.env, HOST_CDP_PORT: '0', ZORVANTA_TEST_USER_DATA: userData },
  });
  // Listened for from the beginning, since an exit that comes before the listener would leave the
  // wait below hanging.
  const ended = new Promise(resolve => child.on('exit', resolve));
  const port = await debuggingPort(userData, 2);
  await untilShown(port, text);
  const time = performance.now() - start;
  // The time is already taken, so this second does not count in it; it lets the program settle
  // before its memory is read.
  await new Promise(resolve => setTimeout(resolve, 1000));
  // Resident memory of the started process alone, without its children. The division takes ps's
  // kilobytes to megabytes: 153,600 become 150.
  const memory =
    Number(execFileSync('ps', ['-o', 'rss=', '-p', `${child.pid}`], { encoding: 'utf8' })) / 1024;
  child.kill();
  // The next run opens the same profile, so this process has to be gone first.
  await ended;
  return { time, memory };
}

async function untilShown(port: string, text: string): Promise<void> {
  const address = await until(
    async () => {
      // Asked again until a page is listed: early on there may be none, and the list can hold
      // targets of other types.
      const targets = await fetch(`http://127.0.0.1:${port}/json/list`).then(answer => answer.json());
      return targets.find((target: { type: string }) => target.type === 'page')
        ?.webSocketDebuggerUrl as string;
    },
    30_000,
    2,
  );
  // Sending on a socket that is still connecting throws, hence the wait for its opening.
  const socket = new WebSocket(address);
  await new Promise(resolve => socket.addEventListener('open', resolve));
  // JSON.stringify makes the text a quoted literal within the expression. The body may not exist
  // yet, and the double negation turns that into false.
  const expression = `!!document.body?.innerText.includes(${JSON.stringify(text)})`;
  await until(
    async () => {
      socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params: { expression } }));
      // One request is under way at a time and no events are switched on, so the next message is
      // the answer, and the same id can serve each time. It cannot arrive before the listener is
      // there, because messages are delivered only after the running code has given way.
      const answer = await new Promise<MessageEvent>(resolve =>
        socket.addEventListener('message', resolve, { once: true }),
      );
      return JSON.parse(answer.data).result?.result?.value === true;
    },
    30_000,
    2,
  );
  socket.close();
}

async function measureMessages(report: Report): Promise<void> {
  const userData = await temporaryUserData();
  // A screenshot is a text of this kind.
  const megabyte = randomBytes(750_000).toString('base64');
  const shell = startShell({ userData, headless: !hasDisplay(), debuggingPort: '0' });
  await shell.openWindow({
    page: projectFile('dist/ui'),
    earlyScript: await readFile(projectFile('dist/preload.js'), 'utf8'),
    // Both answers are ready in memory, so the figures hold the way to the host and back and no
    // reading of a file.
    answer: async channel => (channel === 'file-read:image' ? megabyte : '0.1.0'),
    openOutside: () => {},
  });
  const page = await pageOf(await connect(userData));
  const times = await page.evaluate(async () => {
    // Gives one mean per run: ten requests that take 6 ms together count as 0.6 ms each. The
    // requests follow one another and never overlap.
    const time = async (runs: number, repeats: number, action: () => Promise<unknown>) => {
      const results: number[] = [];
      for (let run = 0; run < runs; run++) {
        const start = performance.now();
        // The page's clock is too coarse for a single short request.
        for (let repeat = 0; repeat < repeats; repeat++) await action();
        results.push((performance.now() - start) / repeats);
      }
      return results;
    };
    const { app, fileRead } = window.desktopAPI!;
    return {
      small: await time(50, 10, () => app.getVersion()),
      megabyte: await time(30, 1, () => fileRead.readImage('screenshot.png')),
    };
  });
  report({ name: 'small request and its answer', value: median(times.small), unit: 'ms', goal: 1 });
  report({ name: '1 MB of text to the page', value: median(times.megabyte), unit: 'ms', goal: 25 });
  // The shell ends first, since it uses the folder that is removed next.
  await shell.end();
  await removeUserData(userData);
}
