// The binary form of Chromium's debugging messages: the few parts of CBOR that Chromium knows. A long text costs a
// fraction of what it costs as JSON, and bytes need no Base64.

/** Every list and record lies in an envelope: a mark, and the length of the content in four bytes. */
const ENVELOPE = Buffer.from([0xd8, 0x18, 0x5a]);
export const ENVELOPE_SIZE = ENVELOPE.length + 4;

const UNSIGNED = 0;
const NEGATIVE = 1;
const BYTES = 2;
const TEXT = 3;

const FALSE = 0xf4;
const TRUE = 0xf5;
const NULL = 0xf6;
const DOUBLE = 0xfb;
const BINARY = 0xd6;
const LIST = 0x9f;
const RECORD = 0xbf;
const END = 0xff;

/** The length of a whole message, which its first bytes tell. */
export function messageSize(start: Buffer): number {
  return ENVELOPE_SIZE + start.readUInt32BE(ENVELOPE.length);
}

/** Leaves out undefined members, as JSON does. */
export function encode(value: unknown): Buffer {
  const parts: Uint8Array[] = [];
  write(value, parts);
  return Buffer.concat(parts);
}

function write(value: unknown, parts: Uint8Array[]): void {
  if (typeof value === 'string') {
    const text = Buffer.from(value);
    parts.push(head(TEXT, text.length), text);
  } else if (typeof value === 'number') {
    parts.push(number(value));
  } else if (typeof value !== 'object' || value === null) {
    parts.push(Uint8Array.of(value === true ? TRUE : value === false ? FALSE : NULL));
  } else if (value instanceof Uint8Array) {
    parts.push(Uint8Array.of(BINARY), head(BYTES, value.length), value);
  } else {
    const content: Uint8Array[] = [Uint8Array.of(Array.isArray(value) ? LIST : RECORD)];
    for (const [key, part] of Object.entries(value)) {
      if (part === undefined) continue;
      if (!Array.isArray(value)) write(key, content);
      write(part, content);
    }
    content.push(Uint8Array.of(END));
    const size = Buffer.alloc(4);
    size.writeUInt32BE(content.reduce((sum, { length }) => sum + length, 0));
    parts.push(ENVELOPE, size, ...content);
  }
}

function number(value: number): Uint8Array {
  if (Number.isInteger(value) && Math.abs(value) < 2 ** 31) {
    return value < 0 ? head(NEGATIVE, -1 - value) : head(UNSIGNED, value);
  }
  const double = Buffer.alloc(9, DOUBLE);
  double.writeDoubleBE(value, 1);
  return double;
}

/** The kind, and a number that is mostly a length, in as few bytes as it needs. */
function head(kind: number, value: number): Uint8Array {
  const first = kind << 5;
  if (value < 24) return Uint8Array.of(first | value);
  if (value < 0x100) return Uint8Array.of(first | 24, value);
  if (value < 0x10000) return Uint8Array.of(first | 25, value >> 8, value);
  return Uint8Array.of(first | 26, value >> 24, value >> 16, value >> 8, value);
}

export function decode(message: Buffer): unknown {
  return new Reader(message).read();
}

class Reader {
  #bytes: Buffer;
  #at = 0;

  constructor(bytes: Buffer) {
    this.#bytes = bytes;
  }

  read(): unknown {
    const first = this.#next();
    switch (first) {
      case ENVELOPE[0]:
        this.#take(ENVELOPE_SIZE - 1);
        return this.read();
      case RECORD:
        return this.#record();
      case LIST:
        return this.#list();
      case TRUE:
        return true;
      case FALSE:
        return false;
      case NULL:
        return null;
      case DOUBLE:
        return this.#take(8).readDoubleBE();
      case BINARY:
        return this.#take(this.#number(this.#next()));
    }
    const value = this.#number(first);
    switch (first >> 5) {
      case UNSIGNED:
        return value;
      case NEGATIVE:
        return -1 - value;
      case TEXT:
        return this.#take(value).toString();
      case BYTES:
        // Texts with other letters than ASCII come so.
        return this.#take(value).toString('utf16le');
    }
    throw new Error(`Chromium sent a value of an unknown kind: ${first}`);
  }

  #record(): Record<string, unknown> {
    const record: Record<string, unknown> = {};
    while (!this.#ends()) {
      const key = this.read() as string;
      record[key] = this.read();
    }
    return record;
  }

  #list(): unknown[] {
    const list: unknown[] = [];
    while (!this.#ends()) list.push(this.read());
    return list;
  }

  #ends(): boolean {
    if (this.#bytes[this.#at] !== END) return false;
    this.#at++;
    return true;
  }

  #number(first: number): number {
    const short = first & 31;
    return short < 24 ? short : this.#take(2 ** (short - 24)).readUIntBE(0, 2 ** (short - 24));
  }

  #next(): number {
    return this.#take(1)[0]!;
  }

  #take(length: number): Buffer {
    const start = this.#at;
    this.#at += length;
    if (this.#at > this.#bytes.length) throw new Error('A message of Chromium ends too early');
    return this.#bytes.subarray(start, this.#at);
  }
}
