/*
 * Finds out the package name of an Android app from its file. The zip is opened for its manifest
 * alone, whose binary chunks are then walked: the string pool is read into a list, and the first
 * element's attributes name their texts by index into it. The pool therefore has to come before
 * that element.
 */
import { unzipSync } from 'fflate';

const STRING_POOL = 0x0001;
const ELEMENT = 0x0102;
const IN_UTF8 = 0x100;

/** The package that an app's file installs; undefined when it is no such file. */
export function packageOf(apk: Buffer): string | undefined {
  try {
    const { 'AndroidManifest.xml': manifest } = unzipSync(apk, {
      filter: ({ name }) => name === 'AndroidManifest.xml',
    });
    // Without a manifest in the zip this throws, and the catch turns it into undefined, as with a
    // file that is no zip.
    return readPackage(Buffer.from(manifest!));
  } catch {
    return undefined;
  }
}

/** The manifest is compiled: texts first, then elements that name them by their number. */
function readPackage(manifest: Buffer): string | undefined {
  let texts: string[] = [];
  // Each chunk tells its own size at offset 4, which leads to the next one.
  for (let at = manifest.readUInt16LE(2); at < manifest.length; at += manifest.readUInt32LE(at + 4)) {
    const kind = manifest.readUInt16LE(at);
    if (kind === STRING_POOL) texts = readTexts(manifest.subarray(at));
    if (kind !== ELEMENT) continue;
    const element = at + manifest.readUInt16LE(at + 2);
    const [start, size, count] = [8, 10, 12].map(field => manifest.readUInt16LE(element + field));
    for (let index = 0; index < count!; index += 1) {
      // With a start of 20 and a size of 20, the attribute at index 1 lies 40 bytes behind
      // `element`.
      const attribute = element + start! + index * size!;
      if (texts[manifest.readUInt32LE(attribute + 4)] === 'package') {
        return texts[manifest.readUInt32LE(attribute + 8)];
      }
    }
    // Only the first element counts; the package is not looked for in those nested in it.
    return undefined;
  }
  return undefined;
}

function readTexts(pool: Buffer): string[] {
  const utf8 = (pool.readUInt32LE(16) & IN_UTF8) !== 0;
  const first = pool.readUInt32LE(20);
  return Array.from({ length: pool.readUInt32LE(8) }, (_, index) => {
    // Offsets in the table count from the start of the text data, not of the pool.
    const at = first + pool.readUInt32LE(pool.readUInt16LE(2) + 4 * index);
    // In UTF-8 the second byte is the length in bytes; in UTF-16 the first two bytes count units
    // of two bytes, so "package" takes 14.
    return utf8
      ? pool.toString('utf8', at + 2, at + 2 + pool[at + 1]!)
      : pool.toString('utf16le', at + 2, at + 2 + 2 * pool.readUInt16LE(at));
  });
}
