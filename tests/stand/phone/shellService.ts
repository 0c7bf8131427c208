import type { Channel } from './adbTransport.ts';
import type { Reply } from './shell.ts';
import { readShellLine } from './shellWords.ts';

/** How the shell's newer protocol marks what it sends. */
const PACKET = { out: 1, error: 2, exit: 3 };

/** What a phone's shell is asked for by way of adb: "shell,v2,raw:input tap 1 1". Other services get no answer. */
export async function serveShell(
  service: string,
  channel: Channel,
  run: (words: string[]) => Promise<Reply>,
): Promise<void> {
  const [, kind, line] = /^(shell,v2[^:]*|shell|exec):(.+)$/s.exec(service) ?? [];
  if (!line) return;
  const newer = kind!.startsWith('shell,v2');
  const send = (type: number, data: string | Buffer) => {
    const bytes = Buffer.from(data as string);
    const header = Buffer.alloc(5);
    header[0] = type;
    header.writeUInt32LE(bytes.length, 1);
    return channel.write(newer ? Buffer.concat([header, bytes]) : bytes);
  };
  let exitCode = 0;
  for (const words of readShellLine(line)) {
    const reply = await run(words);
    if (reply.out?.length) await send(PACKET.out, reply.out);
    if (reply.error) await send(PACKET.error, reply.error);
    exitCode = reply.exitCode ?? 0;
  }
  if (newer) await send(PACKET.exit, Buffer.from([exitCode]));
}
