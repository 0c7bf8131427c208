/*
 * Fills a folder with small files whose names and contents are fixed, so that each call writes the
 * same set. The pictures are drawn and encoded once, when the module loads; writing then only goes
 * through the finished table. Files of the same name are overwritten, and others in the folder
 * stay.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { encode as encodePng } from 'fast-png';
import { encode as encodeJpeg } from 'jpeg-js';

type Color = [red: number, green: number, blue: number];

const WHITE: Color = [255, 255, 255];

/** Written by code, because some of these names cannot be checked out on every system. */
const SAMPLE_FILES: Record<string, string | Uint8Array> = {
  '###drafts/first.txt': 'x\n',
  'archive/backup.old.txt': 'b\n',
  'archive/backup.tar.gz': 'b\n',
  'archive/other.txt': 'b\n',
  'budget-2019.csv': 'a,b\n',
  'c+++ course/lesson 1.txt': 'x\n',
  'empty.log': '',
  'letters/1 < 2 & 3 > 2.txt': 'h\n',
  'letters/a <b>bold<i> plan.txt': 'h',
  'letters/anna.txt': 'Dear Anna\n',
  'letters/boris.txt': 'Dear Boris\n',
  'letters/reply #2.txt': 'Liebe Eva\n',
  'letters/письмо.txt': 'ok\n',
  'photos/field.jpg': encodeJpeg(fade(400, 300, [0, 128, 0], [255, 255, 0]), 90).data,
  'photos/sky.png': encodePng(fade(400, 300, [0, 0, 255], WHITE)),
  'photos/sunset.png': encodePng(fade(300, 300, [255, 0, 0], WHITE)),
  'projects/garden/plan.txt': 't\n',
  'projects/todo.txt': 't\n',
  'reading.md': '# Reading list\n',
  'settings.json': '{"a":1}\n',
};

export function writeSampleFiles(folder: string): void {
  // No file in the table lies in this folder, so it would not come into being by itself.
  mkdirSync(join(folder, 'empty'), { recursive: true });
  for (const [name, content] of Object.entries(SAMPLE_FILES)) {
    const path = join(folder, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
  }
}

/** A picture that goes from one colour at the top to another at the bottom. */
function fade(width: number, height: number, top: Color, bottom: Color) {
  const data = new Uint8Array(width * height * 4);
  for (let pixel = 0; pixel < width * height; pixel++) {
    // The row's share of the way down: with a height of 300, row 0 gives 0 and row 299 gives 1.
    // The height must be at least 2, or this divides by zero.
    const way = Math.floor(pixel / width) / (height - 1);
    const color = top.map((value, index) => Math.round(value + (bottom[index] - value) * way));
    // Four bytes a pixel, the last one full opacity.
    data.set([...color, 255], pixel * 4);
  }
  return { width, height, data, channels: 4 };
}
