import { checksum } from '../reading/quickHash.ts';

const LEAST_PLACES = 1024;
/** Places beside each other are looked through quickly, even when hardly any is free. */
const FULLEST = 0.9;

/**
 * Which texts were there before. An agent reads a hundred thousand lines in a long run, so each takes only a few bytes, and
 * none keeps the outline in memory that it is a part of. One in tens of thousands passes for another.
 */
export class SeenTexts {
  /** Checksums, each in the first free place behind its own; 0 where there is none. */
  #places = new Int32Array(LEAST_PLACES);
  #count = 0;

  /** Tells whether it is new. */
  add(text: string): boolean {
    const isNew = this.#put(checksum(text) || 1);
    if (isNew) this.#count += 1;
    if (this.#count > FULLEST * this.#places.length) this.#grow();
    return isNew;
  }

  clear(): void {
    this.#places = new Int32Array(LEAST_PLACES);
    this.#count = 0;
  }

  #put(sum: number): boolean {
    const places = this.#places;
    const last = places.length - 1;
    // Texts that are nearly the same have checksums side by side. This spreads them.
    let place = Math.imul(sum, 0x9e3779b1) >>> Math.clz32(last);
    while (places[place] !== 0 && places[place] !== sum) place = (place + 1) & last;
    if (places[place] === sum) return false;
    places[place] = sum;
    return true;
  }

  #grow(): void {
    const before = this.#places;
    this.#places = new Int32Array(2 * before.length);
    for (const sum of before) if (sum !== 0) this.#put(sum);
  }
}
