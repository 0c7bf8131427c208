/*
 * Tests that one application holds a user-data folder and that later starts reach it. Where
 * separate processes matter, child processes claim the folder and report over the IPC channel what
 * they became and which starts they heard of; the remaining tests claim it within the test
 * process. All share one temporary folder per test, and the children are killed before it is
 * removed.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readdirSync, rmSync } from 'node:fs';
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { claimInstance } from './instance.ts';

let userData: string;
const started: ChildProcess[] = [];
beforeEach(async () => {
  userData = await mkdtemp(join(tmpdir(), 'instance-'));
});
// Emptying the list with splice keeps the next test from killing these children again.
afterEach(async () => {
  for (const child of started.splice(0)) child.kill('SIGKILL');
  await rm(userData, { recursive: true });
});

/** Says what it became and which later starts it hears of; ends 300 ms after it was told to. */
const APPLICATION = `
  const { claimInstance } = await import(${JSON.stringify(import.meta.resolve('./instance.ts'))});
  const [userData, name, platform] = process.argv.slice(1);
  const onLaterStart = ([name]) => process.send({ heard: name });
  const instance = await claimInstance({ userData, commandLine: [name], onLaterStart }, platform);
  process.send({ became: instance ? 'application' : 'later start' });
  process.on('message', () => {
    instance.retire();
    process.send({ retired: true });
    setTimeout(() => process.exit(), 300);
  });
  if (!instance) process.exit();
`;

/**
 * The child works in the user-data folder, so that a pipe's name, which is a plain file name
 * outside Windows, creates its file where removePipe looks.
 */
function start(platform: string, name = '') {
  const child = spawn(
    process.execPath,
    ['--input-type=module', '-e', APPLICATION, userData, name, platform],
    {
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
      cwd: userData,
    },
  );
  started.push(child);
  const heard: string[] = [];
  const became = new Promise<string>(resolve => {
    child.on('message', (message: { became?: string; heard?: string }) => {
      if (message.became) resolve(message.became);
      if (message.became === 'application') child.once('exit', removePipe);
      if (message.heard) heard.push(message.heard);
    });
  });
  return { child, became, heard };
}

/** Windows removes a pipe with its process. On other systems its name is that of a file in the working folder. */
function removePipe() {
  // The last application may end after its folder is gone.
  if (!existsSync(userData)) return;
  const pipes = readdirSync(userData).filter(name => name.includes('pipe'));
  for (const pipe of pipes) rmSync(join(userData, pipe));
}

/** Only Windows has no sockets with a path. */
const PLACES = process.platform === 'win32' ? ['win32'] : ['linux', 'win32'];

it.each(PLACES)(
  '%s: of many simultaneous starts one is the application, also after a kill',
  async platform => {
    // The second round starts on what the killed application left behind. For sockets that is a
    // file that refuses connections, which a new start has to clear away before it can take the
    // place.
    for (let round = 0; round < 2; round++) {
      const names = Array.from({ length: 6 }, (_, number) => `start ${number}`);
      const starts = names.map(name => start(platform, name));
      const became = await Promise.all(starts.map(({ became }) => became));
      expect(became.filter(role => role === 'application')).toHaveLength(1);

      const first = became.indexOf('application');
      const others = names.filter((_, number) => number !== first);
      // A child's report of its role and the application's reports of what it heard come over
      // different channels, in no fixed order, hence the polling and the sorting.
      await expect.poll(() => starts[first].heard.toSorted()).toEqual(others);
      starts[first].child.kill('SIGKILL');
      // The next round must not begin while the killed process can still hold the place.
      await once(starts[first].child, 'exit');
    }
    // No Start- folder may remain: the winner's was moved to the shared place, and the others
    // deleted theirs.
    expect(await readdir(userData)).toEqual(platform === 'win32' ? ['Pipe'] : ['Instance']);
  },
  30_000,
);

it.each(PLACES)(
  '%s: a start during the end of the application waits and takes its place',
  async platform => {
    const old = start(platform);
    // Listening begins before the child is told to retire, so its exit cannot be missed while the
    // test waits for other things.
    const oldEnd = once(old.child, 'exit');
    await old.became;
    old.child.send('retire');
    // Waits for the confirmation; a start made earlier could still be accepted by the old
    // application and end.
    await once(old.child, 'message');
    const next = start(platform, 'next');
    expect(await next.became).toBe('application');
    // Its place is free a moment before the process has ended.
    expect(await oldEnd).toEqual([0, null]);
    // The waiting start connected to the retired application, but its command line must not be
    // delivered there.
    expect(old.heard).toEqual([]);
  },
  30_000,
);

it('is not disturbed by messages that no start would send', async () => {
  const onLaterStart = vi.fn();
  await claimInstance({ userData, commandLine: [], onLaterStart });
  // The socket is named after the random end of its Start- folder, so the name has to be looked
  // up.
  const [socketName] = await readdir(join(userData, 'Instance'));
  const address = join(userData, 'Instance', socketName);
  // In turn: nothing, broken JSON, JSON that is no array, arrays with parts that are no strings,
  // and a text beyond the limit of 2,000,000 characters.
  for (const message of [
    '',
    'no JSON',
    'null',
    '{"length":1}',
    '[1]',
    '[["zorvanta://"]]',
    'x'.repeat(3e6),
  ]) {
    const socket = connect(address).on('error', () => {});
    socket.write(`${message}\n`);
    // Unless the incoming side is read, the end of the connection goes unnoticed and close may
    // never come.
    socket.resume();
    await new Promise(resolve => socket.on('close', resolve));
  }
  // One connection breaks off in the middle of a message and one stays open without a word;
  // neither may hold up the real start below.
  const broken = connect(address, () => broken.write('["never ended', () => broken.destroy()));
  const mute = connect(address);

  // JSON escapes the line break within the argument, so it does not end the message early.
  const commandLine = ['two\nlines', 'ü'];
  expect(await claimInstance({ userData, commandLine, onLaterStart })).toBe(undefined);
  expect(onLaterStart.mock.calls).toEqual([[commandLine]]);
  mute.destroy();
});

it('says that it cannot write into the folder for its data', async () => {
  // A file stands where the folder should be, so creating the folder fails with EEXIST.
  await writeFile(join(userData, 'file'), '');
  const claim = claimInstance({ userData: join(userData, 'file'), commandLine: [], onLaterStart: () => {} });
  await expect(claim).rejects.toThrow(`${userData}/file and cannot write there (EEXIST)`);
});

it('starts where no socket can be made', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  // The folder itself can be created, but a socket path of this length exceeds what the system
  // allows. The claim then warns and still gives an instance.
  const tooLong = join(userData, 'x'.repeat(120));
  expect(await claimInstance({ userData: tooLong, commandLine: [], onLaterStart: () => {} })).toBeDefined();
  expect(warn).toHaveBeenCalledOnce();
});
