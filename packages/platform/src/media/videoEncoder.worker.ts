// Makes videos of still pictures, away from the thread that runs the agents and draws the screens. All recordings take
// turns: several encoders at once would keep every core of a small machine from the page.
import { bytesOf, pictureTypeOf } from '@zorvanta/shared-types';
import type { FromEncoder, RecordedVideo, ToEncoder } from './encoderMessages.ts';
import { type EncodedFrame, writeWebm } from './webmFile.ts';

const SHORTEST_PAUSE_MS = 200;
/** So that an encoder that never catches up does not fill the memory. */
const MOST_WAITING = 50;
/** Players take a longer gap between two frames for the end. */
const LONGEST_GAP_MS = 1000;
/** To jump to any moment, a player decodes this many frames at most. */
const KEY_FRAME_EVERY = 50;
const CODEC = { name: 'vp09.00.51.08', inFile: 'V_VP9' };
/** Of 63, smaller is sharper. At a fixed bitrate text would stay blurred, since a page at rest gives one picture. */
const QUANTIZER = 44;

interface Picture {
  at: number;
  picture: string;
}

class Recording {
  readonly #frames: EncodedFrame[] = [];
  readonly #encoder: VideoEncoder;
  #size = { width: 0, height: 0 };
  #last: VideoFrame | undefined;
  /** Oldest first. */
  readonly #waiting: Picture[] = [];
  #takenAt = -Infinity;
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

  get isWaiting(): boolean {
    return this.#waiting.length > 0;
  }

  /** However late the encoder is, only pictures that were gone at once are left out. */
  add(picture: Picture): void {
    const waiting = this.#waiting;
    const before = waiting.at(-2)?.at ?? this.#takenAt;
    if (picture.at - before < SHORTEST_PAUSE_MS) waiting.pop();
    waiting.push(picture);
    if (waiting.length > MOST_WAITING) waiting.splice(briefestOf(waiting), 1);
  }

  async encodeNext(): Promise<void> {
    const next = this.#waiting.shift();
    if (!next) return;
    this.#takenAt = next.at;
    // The newest may be gone at once.
    this.earliestNext = performance.now() + (this.isWaiting ? 0 : SHORTEST_PAUSE_MS);
    const image = await decode(next.picture);
    if (!image) return;
    await this.#repeatLast(next.at);
    this.#last?.close();
    this.#last = image;
    // A page that opens late leaves no dark beginning.
    await this.#encode(this.#frames.length === 0 ? 0 : next.at);
  }

  async videoUntil(end: number): Promise<RecordedVideo | undefined> {
    while (this.isWaiting) await this.encodeNext();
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

/** The place of the picture that was shown for the shortest time. */
function briefestOf(pictures: readonly Picture[]): number {
  const times = pictures.slice(1).map(({ at }, place) => at - pictures[place]!.at);
  return times.indexOf(Math.min(...times));
}

/** Nothing for what is no picture. */
async function decode(picture: string): Promise<VideoFrame | undefined> {
  const decoder = new ImageDecoder({ data: bytesOf(picture), type: pictureTypeOf(picture) });
  try {
    return (await decoder.decode()).image;
  } catch (error) {
    console.warn('[VideoRecorder] A picture could not be read:', error);
    return undefined;
  } finally {
    decoder.close();
  }
}

// ---- All recordings

const recordings = new Map<number, Recording>();
let isEncoding = false;
let lastWork: Promise<void> = Promise.resolve();

self.onmessage = ({ data }: MessageEvent<ToEncoder>) => {
  if ('question' in data) {
    void inTurn(() => answer(data));
    return;
  }
  const recording = recordings.get(data.id) ?? new Recording();
  recordings.set(data.id, recording);
  recording.add(data);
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
      .filter(({ isWaiting }) => isWaiting)
      .sort((one, other) => one.earliestNext - other.earliestNext);
    if (!next) break;
    const pause = next.earliestNext - performance.now();
    if (pause > 0) await new Promise(resolve => setTimeout(resolve, pause));
    await inTurn(() => next.encodeNext());
  }
  isEncoding = false;
}

async function answer({ id, at, question, isOver }: Extract<ToEncoder, { question: number }>): Promise<void> {
  const recording = recordings.get(id);
  if (isOver) recordings.delete(id);
  let video: RecordedVideo | undefined;
  try {
    video = await recording?.videoUntil(at);
  } finally {
    if (isOver) recording?.close();
    self.postMessage({ question, video } satisfies FromEncoder);
  }
}
