// A device server that fails in the middle of a call, played by a small program.
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { MobileServer } from './mobileServer.ts';
import { createPhones } from './phones.ts';

/**
 * The process number keeps runs at the same time from sharing a script or a diary.
 */
const script = join(tmpdir(), `device-server-${process.pid}.mjs`);
/**
 * The output of the program carries its answers, so what it did is told through this file.
 */
const diary = `${script}.txt`;

/** Writes down its process and each call, and meets with the trouble at the first one. */
const PROGRAM = `
import { appendFileSync, readFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
const write = line => appendFileSync(process.env.DIARY, line + '\\n');
const answer = (id, result) => console.log(JSON.stringify({ jsonrpc: '2.0', id, result }));
const trouble = { dies: () => process.exit(), hangs() {}, 'talks nonsense': () => console.log('Warning: low') };
write('started ' + process.pid);
createInterface({ input: process.stdin }).on('line', line => {
  const { id, method, params } = JSON.parse(line);
  if (method === 'initialize' && process.env.TROUBLE !== 'never starts') {
    const { protocolVersion } = params;
    answer(id, { protocolVersion, capabilities: {}, serverInfo: { name: 'test', version: '1' } });
  }
  if (method !== 'tools/call') return;
  const isFirst = !readFileSync(process.env.DIARY, 'utf8').includes('called');
  write('called ' + params.name);
  if (isFirst) trouble[process.env.TROUBLE]();
  else answer(id, { content: [{ type: 'text', text: '720x1520' }] });
});`;

beforeAll(() => {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  writeFileSync(script, PROGRAM);
  vi.stubEnv('DIARY', diary);
});
// The program makes trouble only while the diary holds no call. An old diary would let the next
// test pass without any.
afterEach(() => rmSync(diary));
afterAll(() => rmSync(script));

const startPhones = (callLimitMs?: number) => {
  const server = new MobileServer({ script, callLimitMs });
  const phones = createPhones(
    { getProjectCredentialSecret: async () => '', listProjectSecrets: async () => [] },
    server,
  );
  // No platform is given, so calls go to the device server without the steps for Android, such as
  // changing settings.
  phones.agents.setDevice('s1', 'emulator-5554');
  return phones;
};
/**
 * For "called", the line "called mobile_get_screen_size" gives "mobile_get_screen_size".
 */
const entries = (kind: string) =>
  readFileSync(diary, 'utf8')
    .split('\n')
    .flatMap(line => (line.startsWith(`${kind} `) ? [line.slice(kind.length + 1)] : []));
/**
 * Signal 0 reaches nobody and only asks whether the process exists; kill throws if it does not.
 */
const isRunning = (pid: string) => {
  try {
    return process.kill(Number(pid), 0);
  } catch {
    return false;
  }
};

test.each(['dies', 'hangs', 'talks nonsense'])(
  'when the device server %s, another one takes its place, and only looks are repeated',
  async trouble => {
    vi.stubEnv('TROUBLE', trouble);
    const phones = startPhones(1000);
    // A tap is not among the tools that can be repeated, so the loss is reported and the diary
    // shows a single call.
    const tap = phones.agents.callTool('s1', 'mobile_click_on_screen_at_coordinates', { x: 1, y: 1 });
    await expect(tap).rejects.toThrow('may not have been done');
    expect(entries('called')).toHaveLength(1);

    // Without its diary the program takes the next call for the first and meets the trouble again,
    // this time during a look.
    rmSync(diary);
    expect(await phones.agents.getScreenSize('s1')).toEqual({ width: 720, height: 1520 });
    // The first call was lost and the second, to another server, brought the size.
    expect(entries('called')).toEqual(['mobile_get_screen_size', 'mobile_get_screen_size']);
    await phones.end();
    // Covers the server that failed as well as its successor: a hanging one has to be ended, not
    // just left.
    expect(entries('started').filter(isRunning)).toEqual([]);
  },
);

test('whoever quits while the device server starts leaves none behind', async () => {
  vi.stubEnv('TROUBLE', 'never starts');
  const phones = startPhones();
  // The error becomes a value at once, so the rejection is handled even if it comes before anybody
  // awaits it.
  const outcome = phones.agents.takeScreenshot('s1').catch(error => error);
  // Quitting earlier would prove nothing, as there would be no process yet to leave behind.
  await vi.waitFor(() => expect(entries('started')).toHaveLength(1), 15_000);
  await phones.end();
  expect(await outcome).toBeInstanceOf(Error);
  expect(entries('started').filter(isRunning)).toEqual([]);
});

test('whoever quits in the middle of a call leaves no device server behind', async () => {
  vi.stubEnv('TROUBLE', 'hangs');
  const phones = startPhones();
  // The first call hangs in the server while the second waits for its turn, so the diary shows
  // just one.
  const calls = ['first', 'waiting'].map(() => phones.agents.takeScreenshot('s1'));
  const outcomes = Promise.allSettled(calls);
  await vi.waitFor(() => expect(entries('called')).toHaveLength(1), 15_000);
  await phones.end();
  expect((await outcomes).map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  // Ending has to reject the waiting call too. If it went ahead once the first was gone, it would
  // start a second server.
  expect(entries('started')).toHaveLength(1);
  expect(entries('started').filter(isRunning)).toEqual([]);
});
