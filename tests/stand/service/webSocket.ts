// As much of a socket server as an engine needs that only talks: Node has a client of its own, and no server.
import { createHash } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import type { EngineListener } from './engine.ts';

/**
 * Fixed by the WebSocket standard: hashed together with the client's key, it gives the accept
 * header without which a client drops the connection.
 */
const PROTOCOL_KEY = '258EAFA5-E914-47DA-95CA-C5AB0DC85B11';
/**
 * The high bit marks a complete message in one frame; the low bits give its kind, 1 for text and 8
 * for close.
 */
const TEXT = 0x81;
const CLOSE = 0x88;

export function acceptSocket({ headers }: IncomingMessage, stream: Duplex): EngineListener {
  const accepted = createHash('sha1')
    .update(`${headers['sec-websocket-key']}${PROTOCOL_KEY}`)
    .digest('base64');
  const protocol = headers['sec-websocket-protocol'];
  const answer = [
    'HTTP/1.1 101 Switching Protocols',
    'Upgrade: websocket',
    'Connection: Upgrade',
    `Sec-WebSocket-Accept: ${accepted}`,
    ...(protocol ? [`Sec-WebSocket-Protocol: ${protocol}`] : []),
  ];
  stream.write(`${answer.join('\r\n')}\r\n\r\n`);
  // Without a listener, a connection reset would be thrown as an uncaught error and end the
  // process.
  stream.on('error', () => {});
  // A page sends nothing but its goodbye.
  stream.on('data', () => stream.end());
  return {
    tell: text => void stream.write(frameOf(TEXT, Buffer.from(text))),
    // The code goes as two bytes, high one first: 1000 becomes 3 and 232.
    close: code => void stream.end(frameOf(CLOSE, Buffer.from([code >> 8, code & 255]))),
    cut: () => void stream.destroy(),
    onGone: forget => void stream.on('close', forget),
  };
}

/**
 * Frames from a server are unmasked, so the data follows the head directly. 300 bytes of text get
 * a head of four: 0x81, 126, 1, 44.
 */
function frameOf(kind: number, data: Buffer): Buffer {
  const { length } = data;
  const head = Buffer.alloc(length < 126 ? 2 : length < 65_536 ? 4 : 10);
  head[0] = kind;
  if (length < 126) head[1] = length;
  else if (length < 65_536) {
    head[1] = 126;
    head.writeUInt16BE(length, 2);
  } else {
    head[1] = 127;
    head.writeBigUInt64BE(BigInt(length), 2);
  }
  return Buffer.concat([head, data]);
}
