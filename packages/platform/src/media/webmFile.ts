// Writes a WebM file with one video track. With all frames at hand, the file says from the start how long it is and where
// its key frames lie, so a player can jump to any moment.

export interface EncodedFrame {
  /** Milliseconds since the video's start. */
  at: number;
  isKey: boolean;
  data: Uint8Array<ArrayBuffer>;
}

export interface VideoTrack {
  /** As Matroska names it: "V_VP9". */
  codecId: string;
  width: number;
  height: number;
  durationMs: number;
  frames: readonly EncodedFrame[];
}

type Pieces = readonly Uint8Array<ArrayBuffer>[];

/** Blocks count their time from their cluster's, in 16 bits. */
const LONGEST_CLUSTER_MS = 30_000;
const TRACK = uint(1);

export function writeWebm({ codecId, width, height, durationMs, frames }: VideoTrack): Blob {
  const header = element(0x1a45dfa3, [
    ...element(0x4286, [uint(1)]),
    ...element(0x42f7, [uint(1)]),
    ...element(0x42f2, [uint(4)]),
    ...element(0x42f3, [uint(8)]),
    ...element(0x4282, [text('webm')]),
    ...element(0x4287, [uint(4)]),
    ...element(0x4285, [uint(2)]),
  ]);
  const info = element(0x1549a966, [
    ...element(0x2ad7b1, [uint(1_000_000)]), // nanoseconds in a unit of time
    ...element(0x4489, [float(durationMs)]),
    ...element(0x4d80, [text('Zorvanta')]),
    ...element(0x5741, [text('Zorvanta')]),
  ]);
  const video = element(0xe0, [...element(0xb0, [uint(width)]), ...element(0xba, [uint(height)])]);
  const track = element(0xae, [
    ...element(0xd7, [TRACK]),
    ...element(0x73c5, [TRACK]),
    ...element(0x83, [uint(1)]),
    ...element(0x86, [text(codecId)]),
    ...video,
  ]);
  const head = [...info, ...element(0x1654ae6b, track)];
  const groups = clustersOf(frames);
  const clusters = groups.map(writeCluster);
  // Numbers have a fixed length, so an index of the same length tells where the first cluster begins.
  const start = sizeOf(head) + sizeOf(writeCues(groups, clusters, 0));
  const segment = [...head, ...writeCues(groups, clusters, start), ...clusters.flat()];
  return new Blob([...header, ...element(0x18538067, segment)], { type: 'video/webm' });
}

/** Each key frame begins one. */
function clustersOf(frames: readonly EncodedFrame[]): EncodedFrame[][] {
  const clusters: EncodedFrame[][] = [];
  for (const frame of frames) {
    const current = clusters.at(-1);
    if (!current?.[0] || frame.isKey || frame.at - current[0].at > LONGEST_CLUSTER_MS) clusters.push([frame]);
    else current.push(frame);
  }
  return clusters;
}

function writeCluster(frames: EncodedFrame[]): Pieces {
  const start = frames[0]?.at ?? 0;
  const blocks = frames.flatMap(({ at, isKey, data }) => {
    const place = new DataView(new ArrayBuffer(4));
    place.setUint8(0, 0x81); // the track
    place.setInt16(1, at - start);
    place.setUint8(3, isKey ? 0x80 : 0);
    return element(0xa3, [new Uint8Array(place.buffer), data]);
  });
  return element(0x1f43b675, [...element(0xe7, [uint(start)]), ...blocks]);
}

function writeCues(groups: EncodedFrame[][], clusters: Pieces[], start: number): Pieces {
  let position = start;
  const points = groups.flatMap(([first], index) => {
    const place = [...element(0xf7, [TRACK]), ...element(0xf1, [uint(position)])];
    position += sizeOf(clusters[index] ?? []);
    return first?.isKey ? element(0xbb, [...element(0xb3, [uint(first.at)]), ...element(0xb7, place)]) : [];
  });
  return element(0x1c53bb6b, points);
}

// ---- The binary format

function element(id: number, content: Pieces): Pieces {
  const idBytes = Math.ceil((32 - Math.clz32(id)) / 8);
  const start = new DataView(new ArrayBuffer(idBytes + 8));
  for (let byte = 0; byte < idBytes; byte++) start.setUint8(byte, id >>> (8 * (idBytes - 1 - byte)));
  start.setBigUint64(idBytes, BigInt(sizeOf(content)) | (1n << 56n));
  return [new Uint8Array(start.buffer), ...content];
}

const sizeOf = (pieces: Pieces): number => pieces.reduce((size, piece) => size + piece.length, 0);

function uint(value: number): Uint8Array<ArrayBuffer> {
  const bytes = new DataView(new ArrayBuffer(8));
  bytes.setBigUint64(0, BigInt(value));
  return new Uint8Array(bytes.buffer);
}

function float(value: number): Uint8Array<ArrayBuffer> {
  const bytes = new DataView(new ArrayBuffer(8));
  bytes.setFloat64(0, value);
  return new Uint8Array(bytes.buffer);
}

const text = (value: string): Uint8Array<ArrayBuffer> => new TextEncoder().encode(value);
