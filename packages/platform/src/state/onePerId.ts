interface Held<Thing> {
  making: Promise<Thing>;
  made?: Thing;
}

/** Whoever asks while it is being made gets the same one. After a failure the next one who asks tries again. */
export class OnePerId<Thing> {
  readonly #held = new Map<string, Held<Thing>>();
  readonly #make: (id: string) => Promise<Thing>;

  constructor(make: (id: string) => Promise<Thing>) {
    this.#make = make;
  }

  get(id: string): Promise<Thing> {
    const known = this.#held.get(id);
    if (known) return known.making;
    const held: Held<Thing> = { making: this.#make(id) };
    this.#held.set(id, held);
    held.making.then(
      made => {
        held.made = made;
      },
      () => {
        // Another one may have taken its place.
        if (this.#held.get(id) === held) this.#held.delete(id);
      },
    );
    return held.making;
  }

  has(id: string): boolean {
    return this.#held.has(id);
  }

  /** Null until it is made. */
  made(id: string): Thing | null {
    return this.#held.get(id)?.made ?? null;
  }

  /** Gives back what was held. Who asks now gets a new one. */
  release(id: string): Promise<Thing> | undefined {
    const held = this.#held.get(id);
    this.#held.delete(id);
    return held?.making;
  }
}
