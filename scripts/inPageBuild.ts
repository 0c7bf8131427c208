// Bundles the scripts that the browser service puts into the pages under test.
import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const engine = fileURLToPath(new URL('../packages/engine-core', import.meta.url));

export async function buildInPageScripts(): Promise<void> {
  const { build } = await import('vite');
  const results = await build({
    configFile: false,
    root: engine,
    logLevel: 'warn',
    publicDir: false,
    build: {
      write: false,
      target: 'chrome130',
      lib: { entry: 'src/inPage/index.ts', formats: ['iife'], name: 'inPage' },
    },
  });
  const [bundle] = [results].flat() as { output: { code: string }[] }[];
  // Several test runs may build at once: each reader must find a whole file.
  mkdirSync(join(engine, 'dist'), { recursive: true });
  const unfinished = join(engine, 'dist', `inPage.${process.pid}.js`);
  writeFileSync(unfinished, forNodesOfAnyWindow(bundle!.output[0]!.code));
  renameSync(unfinished, join(engine, 'dist', 'inPage.js'));
}

/**
 * Page builders make their elements in one window and put them into a frame. There they are no instances of the frame's own
 * classes, and the tools would take a page full of texts for an empty one.
 */
function forNodesOfAnyWindow(code: string): string {
  const kinds = [...new Set([...code.matchAll(/\binstanceof ([A-Z]\w+)/g)].map(([, kind]) => kind!))].join();
  return `((${kinds}) => {${code}})(...[${kinds}].map(${ofAnyWindow}))`;
}

/** Runs in the page. */
function ofAnyWindow(kind: typeof Node): typeof Node {
  const isNode = kind === Node || kind.prototype instanceof Node;
  if (!isNode || window === window.top) return kind;
  const isOther = (value: unknown): boolean => {
    if (typeof value !== 'object' || value === null || value instanceof Node) return false;
    for (let each = value; each; each = Object.getPrototypeOf(each))
      if (Object.getOwnPropertyDescriptor(each, Symbol.toStringTag)?.value === kind.name) return true;
    return false;
  };
  const hasInstance = (value: unknown) => value instanceof kind || isOther(value);
  return new Proxy(kind, {
    get: (target, key) => (key === Symbol.hasInstance ? hasInstance : Reflect.get(target, key)),
  });
}

export { buildInPageScripts as setup };
