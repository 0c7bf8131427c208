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
  writeFileSync(unfinished, bundle!.output[0]!.code);
  renameSync(unfinished, join(engine, 'dist', 'inPage.js'));
}

export { buildInPageScripts as setup };
