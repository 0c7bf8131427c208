// A screenshot travels from the host to the page, and back to the host with every model call that shows it. Each
// crossing costs time, so both sides keep the latest long texts under numbers, and the page sends the number of a text
// that the host has. The page decides what is kept and tells the host what is not.

/** A longer text is a recording or a document, which no model call repeats. */
const LONGEST = 4 * 1024 * 1024;

/** In characters: the latest screenshots of a few dozen agents. */
const PAGE_LIMIT = 32 * 1024 * 1024;
/** The page may be slow to say what it no longer keeps; until then, the host adds nothing of its own. */
const HOST_LIMIT = 2 * PAGE_LIMIT;

interface NumberedText {
  number: number;
  /** The other side has the text already. */
  known: boolean;
}

export class PageTexts {
  /** The least recently used come first. */
  #numbers = new Map<string, number>();
  #characters = 0;
  #lastNumber = 0;
  #dropped: number[] = [];

  /** Nothing for a text that is sent as it is. */
  numberFor(text: string): NumberedText | undefined {
    if (text.length > LONGEST) return undefined;
    const known = this.#numbers.get(text);
    const number = known ?? ++this.#lastNumber;
    if (known !== undefined) this.#remove(text);
    this.#add(number, text);
    return { number, known: known !== undefined };
  }

  keep(number: number, text: string): void {
    const earlier = this.#numbers.get(text);
    if (earlier !== undefined) this.#drop(earlier, text);
    this.#add(number, text);
  }

  /** What the host need not keep any longer; to be told with the next message. */
  takeDropped(): number[] {
    return this.#dropped.splice(0);
  }

  #add(number: number, text: string): void {
    this.#numbers.set(text, number);
    this.#characters += text.length;
    for (const [oldest, its] of this.#numbers) {
      if (this.#characters <= PAGE_LIMIT) break;
      this.#drop(its, oldest);
    }
  }

  #drop(number: number, text: string): void {
    this.#remove(text);
    this.#dropped.push(number);
  }

  #remove(text: string): void {
    this.#numbers.delete(text);
    this.#characters -= text.length;
  }
}

export class HostTexts {
  #texts = new Map<number, string>();
  #characters = 0;
  /** Goes downwards, so that it never meets the numbers of the page. */
  #lastNumber = 0;

  /** Nothing for a text that the page need not keep. */
  numberFor(text: string): NumberedText | undefined {
    if (text.length > LONGEST || this.#characters > HOST_LIMIT) return undefined;
    const number = --this.#lastNumber;
    this.keep(number, text);
    return { number, known: false };
  }

  keep(number: number, text: string): void {
    this.#texts.set(number, text);
    this.#characters += text.length;
  }

  find(number: number): string {
    const text = this.#texts.get(number);
    if (text === undefined) throw new Error(`The host has no text with the number ${number}`);
    return text;
  }

  drop(numbers: readonly number[]): void {
    for (const number of numbers) {
      this.#characters -= this.#texts.get(number)?.length ?? 0;
      this.#texts.delete(number);
    }
  }
}
