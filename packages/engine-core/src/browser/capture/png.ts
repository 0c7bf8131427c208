// Reads and writes the PNG pictures that the browser takes: 8 bits a channel, with or without transparency.
import { promisify } from 'node:util';
import { crc32, deflate } from 'node:zlib';
import { decode } from 'fast-png';

export interface Picture {
  width: number;
  height: number;
  /** Bytes for each pixel. */
  channels: 3 | 4;
  /** Row after row. */
  pixels: Buffer;
}

const SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex');
const RGB = 2;
const RGBA = 6;

export function readPng(file: Buffer): Picture {
  const { width, height, channels, depth, palette, data } = decode(file);
  if (depth !== 8 || palette || (channels !== 3 && channels !== 4))
    throw new Error('The browser gave a picture in an unknown form');
  return { width, height, channels, pixels: Buffer.from(data.buffer, data.byteOffset, data.byteLength) };
}

/** The package that reads them takes three times as long to write one. */
export async function writePng({ width, height, channels, pixels }: Picture): Promise<Buffer> {
  const stride = width * channels;
  const filtered = Buffer.alloc((stride + 1) * height);
  for (let row = 0; row < height; row += 1) {
    const to = row * (stride + 1);
    // Rows of a page are often alike, so the difference to the row above is mostly zero.
    filtered[to] = 2;
    for (let column = 0; column < stride; column += 1) {
      const from = row * stride + column;
      filtered[to + 1 + column] = pixels[from]! - (row > 0 ? pixels[from - stride]! : 0);
    }
  }
  const head = Buffer.alloc(13);
  head.writeUInt32BE(width, 0);
  head.writeUInt32BE(height, 4);
  head.set([8, channels === 3 ? RGB : RGBA], 8);
  const data = await promisify(deflate)(filtered, { level: 3 });
  return Buffer.concat([SIGNATURE, chunk('IHDR', head), chunk('IDAT', data), chunk('IEND', Buffer.alloc(0))]);
}

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data]);
  const length = Buffer.alloc(4);
  length.writeUInt32BE(data.length);
  const sum = Buffer.alloc(4);
  sum.writeUInt32BE(crc32(body));
  return Buffer.concat([length, body, sum]);
}
