export interface ImageFacts {
  /** Undefined when the data is no picture of a kind the services know. */
  mediaType?: 'image/png' | 'image/jpeg' | 'image/gif' | 'image/webp';
  width: number;
  height: number;
  /** False when the file ends before its own end mark. */
  complete: boolean;
  bytes: number;
}

/** Undefined when the text is not base64. */
export function readImage(base64: string): ImageFacts | undefined {
  if (base64 === '' || base64.length % 4 !== 0 || !/^[A-Za-z0-9+/]*={0,2}$/.test(base64)) return undefined;
  const data = Buffer.from(base64, 'base64');
  const begins = (bytes: string, at = 0) =>
    data.subarray(at, at + bytes.length).equals(Buffer.from(bytes, 'latin1'));
  const facts = { width: 0, height: 0, complete: data.length > 24, bytes: data.length };
  if (begins('\x89PNG\r\n\x1a\n')) {
    if (!facts.complete) return { ...facts, mediaType: 'image/png' };
    return {
      mediaType: 'image/png',
      width: data.readUInt32BE(16),
      height: data.readUInt32BE(20),
      complete: data.includes('IEND', data.length - 12, 'latin1'),
      bytes: data.length,
    };
  }
  if (begins('\xff\xd8\xff')) {
    const complete = data.lastIndexOf(Buffer.from([0xff, 0xd9])) > 2;
    return { ...facts, ...jpegSize(data), mediaType: 'image/jpeg', complete };
  }
  if (begins('GIF8')) return { ...facts, mediaType: 'image/gif' };
  if (begins('RIFF') && begins('WEBP', 8)) return { ...facts, mediaType: 'image/webp' };
  return { ...facts, complete: false };
}

/** The size stands in the frame header, behind segments that each tell their own length. */
function jpegSize(data: Buffer): { width: number; height: number } {
  let at = 2;
  while (at + 9 < data.length && data[at] === 0xff) {
    const marker = data[at + 1]!;
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (isFrame) return { height: data.readUInt16BE(at + 5), width: data.readUInt16BE(at + 7) };
    at += 2 + data.readUInt16BE(at + 2);
  }
  return { width: 0, height: 0 };
}
