/// <reference types="vite/client" />
import type { FromEncoder, RecordedVideo, ToEncoder } from './encoderMessages.ts';

/** Makes a video of the pictures that an agent's browser shows. The encoder works in a thread of its own. */
export class VideoRecorder {
  readonly #id = ++lastId;
  readonly #startedAt = performance.now();

  get elapsedMs(): number {
    return Math.round(performance.now() - this.#startedAt);
  }

  /** `picture` is a JPEG or PNG as base64. */
  addFrame(picture: string): void {
    void send({ id: this.#id, at: this.elapsedMs, picture });
  }

  /** Nothing when there was no picture, or when they could not be encoded. */
  stop(): Promise<RecordedVideo | undefined> {
    return this.#ask({ isOver: true });
  }

  /** What `stop` would answer now. The recording goes on. */
  soFar(): Promise<RecordedVideo | undefined> {
    return this.#ask({ isOver: false });
  }

  async #ask({ isOver }: { isOver: boolean }): Promise<RecordedVideo | undefined> {
    const question = ++lastQuestion;
    const at = this.elapsedMs;
    const answer = new Promise<FromEncoder>(resolve => answers.set(question, resolve));
    if (!(await send({ id: this.#id, at, question, isOver }))) return undefined;
    return (await answer).video;
  }
}

let lastId = 0;
let lastQuestion = 0;
const answers = new Map<number, (answer: FromEncoder) => void>();

let encoder: Promise<Worker | undefined> | undefined;

async function startEncoder(): Promise<Worker | undefined> {
  try {
    // Inline, since the window loads no scripts but those of its page.
    const { default: EncoderWorker } = await import('./videoEncoder.worker.ts?worker&inline');
    const worker: Worker = new EncoderWorker();
    worker.onmessage = ({ data }: MessageEvent<FromEncoder>) => {
      answers.get(data.question)?.(data);
      answers.delete(data.question);
    };
    return worker;
  } catch (error) {
    console.warn('[VideoRecorder] Recording disabled:', error);
    return undefined;
  }
}

/** False when nothing can be recorded here. */
async function send(message: ToEncoder): Promise<boolean> {
  encoder ??= startEncoder();
  const worker = await encoder;
  worker?.postMessage(message);
  return worker !== undefined;
}
