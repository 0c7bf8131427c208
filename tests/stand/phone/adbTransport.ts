import { randomBytes } from 'node:crypto';
import type { Socket } from 'node:net';

/** Both sides say "no checksums" with this version. */
const VERSION = 0x01000001;
const MOST_AT_ONCE = 256 * 1024;
const HEADER = 24;
/** The first kind of AUTH: bytes to sign. */
const TOKEN = 1;

/** What a service of the phone has in hand: the other end is a process on the tester's machine. */
export interface Channel {
  /** Resolves once the other end has taken it; what nobody takes any more is dropped. */
  write(data: Buffer): Promise<void>;
  /** The next bytes from the other end; undefined when there will be none. */
  read(): Promise<Buffer | undefined>;
}

type Service = (name: string, channel: Channel) => Promise<void>;

interface Stream {
  theirs: number;
  arrived: Buffer[];
  ended: boolean;
  wakeReader(): void;
  taken(): void;
}

/** The device's end of one connection with an adb server. */
export function serveAdb(
  socket: Socket,
  { banner, authorized, service }: { banner: string; authorized: boolean; service: Service },
): void {
  const streams = new Map<number, Stream>();
  let lastStream = 0;
  let received: Buffer = Buffer.alloc(0);
  socket.setNoDelay(true);

  socket.on('data', chunk => {
    received = Buffer.concat([received, chunk]);
    while (received.length >= HEADER) {
      const end = HEADER + received.readUInt32LE(12);
      if (received.length < end) return;
      const packet = received.subarray(0, end);
      received = received.subarray(end);
      take(
        packet.toString('latin1', 0, 4),
        packet.readUInt32LE(4),
        packet.readUInt32LE(8),
        packet.subarray(HEADER),
      );
    }
  });
  socket.on('error', () => {});
  socket.on('close', () => {
    for (const id of [...streams.keys()]) end(id);
  });

  function take(command: string, first: number, second: number, data: Buffer): void {
    const stream = streams.get(second);
    if (command === 'CNXN' && authorized) send('CNXN', VERSION, MOST_AT_ONCE, Buffer.from(banner));
    // Nobody ever confirms the key on this phone's screen, whichever is offered.
    else if (command === 'CNXN' || command === 'AUTH') {
      if (command === 'CNXN' || first === 2) send('AUTH', TOKEN, 0, randomBytes(20));
    } else if (command === 'OPEN') open(first, data.toString().replace(/\0$/, ''));
    else if (command === 'WRTE' && stream) {
      stream.arrived.push(data);
      stream.wakeReader();
      send('OKAY', second, first);
    } else if (command === 'OKAY') stream?.taken();
    else if (command === 'CLSE') end(second);
  }

  function open(theirs: number, name: string): void {
    const ours = ++lastStream;
    const stream: Stream = { theirs, arrived: [], ended: false, wakeReader() {}, taken() {} };
    streams.set(ours, stream);
    send('OKAY', ours, theirs);
    const channel: Channel = {
      async write(data) {
        for (let from = 0; from < data.length && !stream.ended; from += MOST_AT_ONCE) {
          const taken = new Promise<void>(resolve => {
            stream.taken = resolve;
          });
          send('WRTE', ours, theirs, data.subarray(from, from + MOST_AT_ONCE));
          await taken;
        }
      },
      async read() {
        while (!stream.arrived.length && !stream.ended) {
          await new Promise<void>(resolve => {
            stream.wakeReader = resolve;
          });
        }
        return stream.arrived.shift();
      },
    };
    service(name, channel)
      .catch(error => stream.ended || console.error(`The stand's phone failed at "${name}":`, error))
      .finally(() => {
        if (stream.ended) return;
        end(ours);
        send('CLSE', ours, theirs);
      });
  }

  function end(id: number): void {
    const stream = streams.get(id);
    if (!stream) return;
    streams.delete(id);
    stream.ended = true;
    stream.wakeReader();
    stream.taken();
  }

  function send(command: string, first: number, second: number, data: Buffer = Buffer.alloc(0)): void {
    if (socket.destroyed) return;
    const header = Buffer.alloc(HEADER);
    header.write(command, 'latin1');
    header.writeUInt32LE(first, 4);
    header.writeUInt32LE(second, 8);
    header.writeUInt32LE(data.length, 12);
    header.writeUInt32LE((header.readUInt32LE(0) ^ 0xffffffff) >>> 0, 20);
    socket.write(Buffer.concat([header, data]));
  }
}
