// Commands that hold a secret. Everybody on this machine may read the command line of `adb`, so its server is asked without
// that program.
import { createConnection } from 'node:net';
import { type Adb, lostStateIn, PhoneUnreachableError } from './adb.ts';

const LIMIT_MS = 30_000;

/** Runs it on the phone. No error repeats it. */
export async function tellQuietly(
  adb: Adb,
  deviceId: string,
  [command, ...words]: readonly [command: string, ...words: string[]],
  signal?: AbortSignal,
): Promise<void> {
  const line = [command, ...words.map(word => `'${word.replaceAll("'", "'\\''")}'`)].join(' ');
  const ask = () => adb.use(() => askServer([`host:transport:${deviceId}`, `shell:${line}`], signal));
  const said = await ask().catch(async (error: NodeJS.ErrnoException) => {
    if (error.code !== 'ECONNREFUSED') throw error;
    // The program starts its server.
    await adb.listDevices(signal);
    return ask();
  });
  const [, refusal] = /^FAIL.{4}(.*)/s.exec(said) ?? [];
  const state = refusal && lostStateIn(`error: ${refusal}`);
  if (state) throw new PhoneUnreachableError(deviceId, state);
  if (refusal ?? /\b(?:error|exception|not found|can't find)\b/i.test(said)) {
    throw new Error(`The phone did not carry out "${command}".`);
  }
}

/** Each request follows once the one before was granted. Answers with all that came after that. */
async function askServer(requests: readonly string[], signal?: AbortSignal): Promise<string> {
  const limit = AbortSignal.timeout(LIMIT_MS);
  const socket = createConnection({
    ...serverAddress(),
    signal: signal ? AbortSignal.any([signal, limit]) : limit,
  });
  const left = [...requests];
  const sendNext = () => {
    const request = left.shift() ?? '';
    socket.write(Buffer.byteLength(request).toString(16).padStart(4, '0') + request);
  };
  sendNext();
  let said = '';
  for await (const part of socket.setEncoding('utf8')) {
    said += part;
    if (said !== 'OKAY' || left.length === 0) continue;
    said = '';
    sendNext();
  }
  return said.replace(/^OKAY/, '');
}

/** As the program itself finds it. */
function serverAddress(): { host: string; port: number } {
  const { ADB_SERVER_SOCKET = '', ANDROID_ADB_SERVER_PORT = '5037' } = process.env;
  const [, host, port] = /^tcp:(?:(.+):)?(\d+)$/.exec(ADB_SERVER_SOCKET) ?? [];
  return { host: host ?? '127.0.0.1', port: Number(port ?? ANDROID_ADB_SERVER_PORT) };
}
