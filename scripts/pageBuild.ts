// Builds what browsers load: the application's page, the script that runs before it, and the one for pages under test.
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { loadBundler } from './bundler.ts';
import { buildInPageScripts } from './inPageBuild.ts';

const projectFolder = fileURLToPath(new URL('..', import.meta.url));
/** Holds the time at which the last build began. */
const stamp = join(projectFolder, 'dist', '.page-built');
const SOURCES = [
  // Without the packages' own folders: builds and tests put results there, which must not call for the next build.
  ...['engine-core', 'platform', 'shared-types'].flatMap(name => [
    `packages/${name}/package.json`,
    `packages/${name}/src`,
  ]),
  'packages/tsconfig.json',
  'src/preload',
  'src/shared',
  'src/shell',
  'src/ui',
  'vite.config.ts',
  'scripts/inPageBuild.ts',
  'scripts/pageBuild.ts',
  'package-lock.json',
];

/** The newest change below a path; a folder's own time tells of files that were removed. */
function newestChange(path: string): number {
  const stat = statSync(path);
  if (!stat.isDirectory()) return stat.mtimeMs;
  const inside = readdirSync(path)
    // No page holds a test.
    .filter(name => !/\.(?:test|fixture)\.tsx?$/.test(name))
    .map(name => newestChange(join(path, name)));
  return Math.max(stat.mtimeMs, ...inside);
}

export function lastBuild(): number {
  try {
    return Number(readFileSync(stamp, 'utf8'));
  } catch {
    return 0;
  }
}

/** Builds the application's page unless the last build is newer than everything it was made of. */
export async function buildPageIfChanged(): Promise<void> {
  const changed = Math.max(...SOURCES.map(source => newestChange(join(projectFolder, source))));
  if (lastBuild() > changed) return;
  // What is saved during the build belongs to the next one.
  const started = Date.now();
  await forUsers(buildPage);
  writeFileSync(stamp, String(started));
}

/** Tests set another environment, in which the page would get the slow development version of React, and keep it. */
export async function forUsers(build: () => Promise<void>): Promise<void> {
  const { NODE_ENV } = process.env;
  process.env.NODE_ENV = 'production';
  try {
    await build();
  } finally {
    if (NODE_ENV === undefined) delete process.env.NODE_ENV;
    else process.env.NODE_ENV = NODE_ENV;
  }
}

async function buildPage(): Promise<void> {
  const { build } = await loadBundler();
  await Promise.all([
    buildInPageScripts(),
    build({
      configFile: join(projectFolder, 'vite.config.ts'),
      root: join(projectFolder, 'src/ui'),
      logLevel: 'warn',
    }),
    build({
      configFile: false,
      root: projectFolder,
      logLevel: 'warn',
      publicDir: false,
      build: {
        outDir: 'dist',
        emptyOutDir: false,
        target: 'chrome130',
        lib: {
          entry: 'src/preload/page.ts',
          formats: ['iife'],
          name: 'preload',
          fileName: () => 'preload.js',
        },
      },
    }),
  ]);
}
