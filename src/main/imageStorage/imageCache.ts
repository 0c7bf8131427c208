const DEFAULT_MAX_SIZE = 50 * 1024 * 1024;

/** The pictures that were used last, because the chat screens ask for the same ones again and again. */
export class ImageCache {
  readonly #maxSize: number;
  /** By path; the one that was not used for the longest time comes first. */
  readonly #images = new Map<string, Buffer>();
  #currentSize = 0;

  constructor(maxSize = DEFAULT_MAX_SIZE) {
    this.#maxSize = maxSize;
  }

  get(path: string): Buffer | undefined {
    const image = this.#images.get(path);
    if (image) {
      this.#images.delete(path);
      this.#images.set(path, image);
    }
    return image;
  }

  set(path: string, image: Buffer): void {
    this.delete(path);
    // One huge picture would push out all others.
    if (image.byteLength > this.#maxSize / 2) return;
    for (const oldest of this.#images.keys()) {
      if (this.#currentSize + image.byteLength <= this.#maxSize) break;
      this.delete(oldest);
    }
    this.#images.set(path, image);
    this.#currentSize += image.byteLength;
  }

  delete(path: string): void {
    this.#currentSize -= this.#images.get(path)?.byteLength ?? 0;
    this.#images.delete(path);
  }

  deleteByPrefix(prefix: string): void {
    for (const path of this.#images.keys()) {
      if (path.startsWith(prefix)) this.delete(path);
    }
  }
}
