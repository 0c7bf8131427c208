// Builds what the window loads: the page, and the script that runs before it.
import { fileURLToPath } from 'node:url';
import { build } from 'vite';

const root = fileURLToPath(new URL('../../', import.meta.url));

export async function buildPage(): Promise<void> {
  // A build that a test starts would else take React's development form, twice as large and slower.
  const { NODE_ENV } = process.env;
  process.env.NODE_ENV = 'production';
  try {
    await Promise.all([buildUi(), buildEarlyScript()]);
  } finally {
    if (NODE_ENV === undefined) delete process.env.NODE_ENV;
    else process.env.NODE_ENV = NODE_ENV;
  }
}

function buildUi() {
  return build({ configFile: `${root}vite.config.ts`, root: `${root}src/ui`, logLevel: 'warn' });
}

function buildEarlyScript() {
  return build({
    configFile: false,
    root,
    logLevel: 'warn',
    publicDir: false,
    build: {
      outDir: 'dist',
      emptyOutDir: false,
      target: 'chrome130',
      lib: { entry: 'src/preload/page.ts', formats: ['iife'], name: 'preload', fileName: () => 'preload.js' },
    },
  });
}
