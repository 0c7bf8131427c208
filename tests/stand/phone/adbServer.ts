import { createConnection } from 'node:net';

/** Asks an adb server as `adb` does; undefined when none runs there. Some requests get no answer. */
export function askAdbServer(port: number, request: string): Promise<string | undefined> {
  return new Promise(resolve => {
    let answer = '';
    const socket = createConnection({ port, host: '127.0.0.1' });
    socket.on('connect', () => {
      const length = Buffer.byteLength(request).toString(16).padStart(4, '0');
      socket.write(length + request);
    });
    socket.on('data', data => {
      answer += data;
    });
    socket.on('error', () => resolve(undefined));
    socket.on('close', () => resolve(answer));
  });
}

/** The state that it lists a device with; undefined when it does not. */
export async function stateOf(port: number, serial: string): Promise<string | undefined> {
  // "OKAY", the length in four digits, then the list.
  const devices = (await askAdbServer(port, 'host:devices'))?.slice(8).split('\n') ?? [];
  return devices.map(line => line.split('\t')).find(([name]) => name === serial)?.[1];
}
