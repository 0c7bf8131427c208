import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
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
afterEach(async () => {
  for (const child of started.splice(0)) child.kill('SIGKILL');
  await rm(userData, { recursive: true });
});

/** Says what it became and which later starts it hears of; ends 300 ms after it was told to. */
const APPLICATION = `
  const { claimInstance } = await import(${JSON.stringify(import.meta.resolve('./instance.ts'))});
  const [userData, name] = process.argv.slice(1);
  const onLaterStart = ([name]) => process.send({ heard: name });
  const instance = await claimInstance({ userData, commandLine: [name], onLaterStart });
  process.send({ became: instance ? 'application' : 'later start' });
  process.on('message', () => {
    instance.retire();
    process.send({ retired: true });
    setTimeout(() => process.exit(), 300);
  });
  if (!instance) process.exit();
`;

function start(name = '') {
  const child = spawn(process.execPath, ['--input-type=module', '-e', APPLICATION, userData, name], {
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  });
  started.push(child);
  const heard: string[] = [];
  const became = new Promise<string>(resolve => {
    child.on('message', (message: { became?: string; heard?: string }) => {
      if (message.became) resolve(message.became);
      if (message.heard) heard.push(message.heard);
    });
  });
  return { child, became, heard };
}

it('lets one of many simultaneous starts be the application, also after it was killed', async () => {
  for (let round = 0; round < 2; round++) {
    const names = Array.from({ length: 6 }, (_, number) => `start ${number}`);
    const starts = names.map(start);
    const became = await Promise.all(starts.map(({ became }) => became));
    expect(became.filter(role => role === 'application')).toHaveLength(1);

    const first = became.indexOf('application');
    const others = names.filter((_, number) => number !== first);
    await expect.poll(() => starts[first].heard.toSorted()).toEqual(others);
    starts[first].child.kill('SIGKILL');
    await once(starts[first].child, 'exit');
  }
  expect(await readdir(userData)).toEqual(['Instance']);
}, 30_000);

it('lets a start during the end of the application wait and then take its place', async () => {
  const old = start();
  const oldEnd = once(old.child, 'exit');
  await old.became;
  old.child.send('retire');
  await once(old.child, 'message');
  const next = start('next');
  expect(await next.became).toBe('application');
  // Its place is free a moment before the process has ended.
  expect(await oldEnd).toEqual([0, null]);
  expect(old.heard).toEqual([]);
}, 30_000);

it('is not disturbed by messages that no start would send', async () => {
  const onLaterStart = vi.fn();
  await claimInstance({ userData, commandLine: [], onLaterStart });
  const [socketName] = await readdir(join(userData, 'Instance'));
  const address = join(userData, 'Instance', socketName);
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
    socket.end(message);
    socket.resume();
    await new Promise(resolve => socket.on('close', resolve));
  }
  const broken = connect(address, () => broken.write('["never ended', () => broken.destroy()));
  const mute = connect(address);

  expect(await claimInstance({ userData, commandLine: ['a', 'ü'], onLaterStart })).toBe(undefined);
  expect(onLaterStart.mock.calls).toEqual([[['a', 'ü']]]);
  mute.destroy();
});

it('says that it cannot write into the folder for its data', async () => {
  await writeFile(join(userData, 'file'), '');
  const claim = claimInstance({ userData: join(userData, 'file'), commandLine: [], onLaterStart: () => {} });
  await expect(claim).rejects.toThrow(`${userData}/file and cannot write there (EEXIST)`);
});

it('starts where no socket can be made', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const tooLong = join(userData, 'x'.repeat(120));
  expect(await claimInstance({ userData: tooLong, commandLine: [], onLaterStart: () => {} })).toBeDefined();
  expect(warn).toHaveBeenCalledOnce();
});
