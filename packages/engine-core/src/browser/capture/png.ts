// Reads and writes the PNG pictures that the browser takes: 8 bits a channel, with or without transparency.
import { promisify } from 'node:util';
import { crc32, deflate, inflate } from 'node:zlib';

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

export async function readPng(file: Buffer): Promise<Picture> {
  const width = file.readUInt32BE(16);
  const height = file.readUInt32BE(20);
  const [depth, colours, , , interlaced] = file.subarray(24, 29);
  if (!file.subarray(0, 8).equals(SIGNATURE) || depth !== 8 || interlaced || ![RGB, RGBA].includes(colours!))
    throw new Error('The browser gave a picture in an unknown form');
  const data: Buffer[] = [];
  for (let at = 8; at < file.length; ) {
    const length = file.readUInt32BE(at);
    if (file.toString('latin1', at + 4, at + 8) === 'IDAT') data.push(file.subarray(at + 8, at + 8 + length));
    at += length + 12;
  }
  const channels = colours === RGB ? 3 : 4;
  const filtered = await promisify(inflate)(Buffer.concat(data));
  return { width, height, channels, pixels: unfilter(filtered, width * channels, height, channels) };
}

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

/** Each row begins with the way in which it refers to the pixels on its left and above it. */
function unfilter(filtered: Buffer, stride: number, height: number, channels: number): Buffer {
  const pixels = Buffer.alloc(stride * height);
  for (let row = 0; row < height; row += 1) {
    const filter = filtered[row * (stride + 1)];
    const source = row * (stride + 1) + 1;
    const target = row * stride;
    for (let column = 0; column < stride; column += 1) {
      const left = column >= channels ? pixels[target + column - channels]! : 0;
      const above = row > 0 ? pixels[target + column - stride]! : 0;
      const corner = row > 0 && column >= channels ? pixels[target + column - stride - channels]! : 0;
      pixels[target + column] = filtered[source + column]! + prediction(filter, left, above, corner);
    }
  }
  return pixels;
}

function prediction(filter: number | undefined, left: number, above: number, corner: number): number {
  if (filter === 1) return left;
  if (filter === 2) return above;
  if (filter === 3) return (left + above) >> 1;
  if (filter !== 4) return 0;
  const toLeft = Math.abs(above - corner);
  const toAbove = Math.abs(left - corner);
  const toCorner = Math.abs(left + above - 2 * corner);
  if (toLeft <= toAbove && toLeft <= toCorner) return left;
  return toAbove <= toCorner ? above : corner;
}
