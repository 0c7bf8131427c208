// Makes videos of still pictures, away from the thread that runs the agents and draws the screens. All recordings take
// turns: several encoders at once would keep every core of a small machine from the page.
import { bytesOf } from '@zorvanta/shared-types';
import type { RecordedVideo } from './videoRecorder.ts';
import { type EncodedFrame, writeWebm } from './webmFile.ts';

export type ToEncoder =
  /** `at` counts milliseconds from the recording's start; `picture` is a JPEG as base64. */
  { id: number; at: number; picture: string } | { id: number; at: number; isOver: true };

export interface FromEncoder {
  id: number;
  /** Absent when nothing was recorded. */
  video?: RecordedVideo;
}

const SHORTEST_PAUSE_MS = 200;
/** Players take a longer gap between two frames for the end. */
const LONGEST_GAP_MS = 1000;
/** To jump to any moment, a player decodes this many frames at most. */
const KEY_FRAME_EVERY = 50;
const CODEC = { name: 'vp09.00.51.08', inFile: 'V_VP9' };
/** Of 63, smaller is sharper. At a fixed bitrate text would stay blurred, since a page at rest gives one picture. */
const QUANTIZER = 44;

class Recording {
  readonly #frames: EncodedFrame[] = [];
  readonly #encoder: VideoEncoder;
  #size = { width: 0, height: 0 };
  #last: VideoFrame | undefined;
  /** Only the newest: one that comes while the encoder is busy takes the place of the one before. */
  waiting: { at: number; picture: string } | undefined;
  earliestNext = 0;

  constructor() {
    this.#encoder = new VideoEncoder({
      output: chunk => {
        const data = new Uint8Array(chunk.byteLength);
        chunk.copyTo(data);
        this.#frames.push({ at: chunk.timestamp / 1000, isKey: chunk.type === 'key', data });
      },
      error: error => console.warn('[VideoRecorder] The encoder failed:', error),
    });
  }

  async encodeWaiting(): Promise<void> {
    const { waiting } = this;
    if (!waiting) return;
    this.waiting = undefined;
    this.earliestNext = performance.now() + SHORTEST_PAUSE_MS;
    const image = await decode(waiting.picture);
    await this.#repeatLast(waiting.at);
    this.#last?.close();
    this.#last = image;
    // A page that opens late leaves no dark beginning.
    await this.#encode(this.#frames.length === 0 ? 0 : waiting.at);
  }

  async finish(end: number): Promise<RecordedVideo | undefined> {
    await this.encodeWaiting();
    if (!this.#last) return undefined;
    await this.#repeatLast(end);
    await this.#encode(end);
    const durationMs = this.#lastAt;
    const track = { codecId: CODEC.inFile, ...this.#size, durationMs, frames: this.#frames };
    return { blob: writeWebm(track), format: 'webm', durationMs };
  }

  close(): void {
    this.#last?.close();
    if (this.#encoder.state !== 'closed') this.#encoder.close();
  }

  get #lastAt(): number {
    return this.#frames.at(-1)?.at ?? -1;
  }

  async #repeatLast(until: number): Promise<void> {
    if (this.#frames.length === 0) return;
    while (this.#lastAt + LONGEST_GAP_MS < until) await this.#encode(this.#lastAt + LONGEST_GAP_MS);
  }

  async #encode(at: number): Promise<void> {
    const image = this.#last as VideoFrame;
    this.#fitEncoder(image);
    const count = this.#frames.length;
    const frame = new VideoFrame(image, { timestamp: Math.max(at, this.#lastAt + 1) * 1000 });
    const vp9 = { quantizer: QUANTIZER };
    this.#encoder.encode(frame, {
      keyFrame: count % KEY_FRAME_EVERY === 0,
      vp9,
    } as VideoEncoderEncodeOptions);
    frame.close();
    await this.#encoder.flush();
    if (this.#frames.length === count) throw new Error('The encoder gave no frame');
  }

  #fitEncoder({ displayWidth: width, displayHeight: height }: VideoFrame): void {
    if (width === this.#size.width && height === this.#size.height) return;
    this.#size = { width, height };
    const how = { bitrateMode: 'quantizer', latencyMode: 'realtime' } as const;
    this.#encoder.configure({ codec: CODEC.name, width, height, ...how });
  }
}

async function decode(picture: string): Promise<VideoFrame> {
  const decoder = new ImageDecoder({ data: bytesOf(picture), type: 'image/jpeg' });
  try {
    return (await decoder.decode()).image;
  } finally {
    decoder.close();
  }
}

// ---- All recordings

const recordings = new Map<number, Recording>();
let isEncoding = false;
let lastWork: Promise<void> = Promise.resolve();

self.onmessage = ({ data }: MessageEvent<ToEncoder>) => {
  if ('isOver' in data) {
    void inTurn(() => finish(data.id, data.at));
    return;
  }
  const recording = recordings.get(data.id) ?? new Recording();
  recordings.set(data.id, recording);
  recording.waiting = data;
  if (!isEncoding) void encodeAll();
};

function inTurn(work: () => Promise<void>): Promise<void> {
  lastWork = lastWork.then(work).catch(error => console.warn('[VideoRecorder]', error));
  return lastWork;
}

/** Whoever has waited longest comes first. */
async function encodeAll(): Promise<void> {
  isEncoding = true;
  for (;;) {
    const [next] = [...recordings.values()]
      .filter(({ waiting }) => waiting)
      .sort((one, other) => one.earliestNext - other.earliestNext);
    if (!next) break;
    const pause = next.earliestNext - performance.now();
    if (pause > 0) await new Promise(resolve => setTimeout(resolve, pause));
    await inTurn(() => next.encodeWaiting());
  }
  isEncoding = false;
}

async function finish(id: number, at: number): Promise<void> {
  const recording = recordings.get(id);
  recordings.delete(id);
  let video: RecordedVideo | undefined;
  try {
    video = await recording?.finish(at);
  } finally {
    recording?.close();
    self.postMessage({ id, video } satisfies FromEncoder);
  }
}
