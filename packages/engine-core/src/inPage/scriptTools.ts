// Makes plain text of whatever a script returns: pages hold elements, functions, circles, and more than anyone reads.

export type ScriptReport = { value: string; thrown?: undefined } | { value?: undefined; thrown: string };

/** What lies beyond so many characters is left out. */
const READABLE_LENGTH = 10_000;
const DEEPEST = 12;

/** Some pages replace it, and it would then write whatever they like. */
const { stringify } = JSON;

export const scriptTools = {
  async reportOn(script: () => Promise<unknown>): Promise<ScriptReport> {
    try {
      return { value: scriptTools.describeValue(await script()) };
    } catch (thrown) {
      return describeThrown(thrown);
    }
  },

  /** The same without waiting. Nothing for a script whose result is still to come. */
  reportAtOnce(script: () => unknown): ScriptReport | undefined {
    try {
      const value = script();
      return value instanceof Promise ? undefined : { value: scriptTools.describeValue(value) };
    } catch (thrown) {
      return describeThrown(thrown);
    }
  },

  /** Indented JSON; "undefined" for nothing. */
  describeValue(value: unknown): string {
    return value === undefined ? 'undefined' : stringify(new PlainCopy().of(value), null, 2);
  },
};

const describeThrown = (thrown: unknown): ScriptReport => ({
  thrown: thrown instanceof Error ? describeError(thrown) : scriptTools.describeValue(thrown),
});

const describeError = ({ name, message }: Error): string => `${name}: ${message}`;

type Parts = Record<string, unknown>;

/** One copy of one result: it knows how much there is already. */
class PlainCopy {
  private length = 0;
  /** The objects that hold the current one. */
  private readonly around: object[] = [];

  of(value: unknown): unknown {
    const copy = value !== null && typeof value === 'object' ? this.ofObject(value) : plainOf(value);
    this.length += typeof copy === 'string' ? copy.length : 1;
    return copy;
  }

  private ofObject(value: object): unknown {
    if (this.around.includes(value)) return '[circular]';
    if (this.around.length >= DEEPEST) return '…';
    this.around.push(value);
    try {
      return this.ofParts(value);
    } catch (error) {
      return `[unreadable: ${error}]`;
    } finally {
      this.around.pop();
    }
  }

  private ofParts(value: object): unknown {
    if (value === globalThis) return '[window]';
    if (value instanceof Node) return describeNode(value);
    if (value instanceof Error) return describeError(value);
    if (Symbol.iterator in value) return this.ofList(value as Iterable<unknown>);
    const { toJSON } = value as Parts;
    if (typeof toJSON === 'function') return this.of(toJSON.call(value));
    const copy: Parts = {};
    for (const name of Object.keys(value)) {
      const part = (value as Parts)[name];
      if (part !== undefined) copy[name] = this.of(part);
      if (this.length > READABLE_LENGTH) break;
    }
    return copy;
  }

  private ofList(items: Iterable<unknown>): unknown[] {
    const copies: unknown[] = [];
    for (const item of items) {
      copies.push(this.of(item));
      if (this.length > READABLE_LENGTH) break;
    }
    return copies;
  }
}

/** Of a value without parts. */
function plainOf(value: unknown): unknown {
  switch (typeof value) {
    case 'string':
      return value.slice(0, READABLE_LENGTH);
    case 'number':
      return Number.isFinite(value) ? value : String(value);
    case 'bigint':
      return `${value}n`;
    case 'function':
      return `[function ${value.name || 'without a name'}, not called]`;
    case 'undefined':
    case 'symbol':
      return `[${String(value)}]`;
    default:
      return value;
  }
}

/** The element's own tag, and how its text begins. */
function describeNode(node: Node): string {
  const text = (node.textContent ?? '').slice(0, 500).replace(/\s+/g, ' ').trim().slice(0, 80);
  if (!(node instanceof Element)) return `${node.nodeName} ${text}`.trim();
  const isSecret = node.matches('input[type=password]');
  const attributes = [...node.attributes]
    .filter(({ name }) => !(isSecret && name === 'value'))
    .map(({ name, value }) => ` ${name}="${value.slice(0, 100)}"`);
  return `<${node.localName}${attributes.join('')}> ${text}`.trim();
}
