import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const projectFolder = fileURLToPath(new URL('..', import.meta.url));
/** Holds the time at which the last build began. */
const stamp = join(projectFolder, 'dist', '.page-built');
const SOURCES = [
  'packages',
  'src/preload',
  'src/shared',
  'src/shell',
  'src/ui',
  'vite.config.ts',
  'package-lock.json',
];

/** The newest change below a path; a folder's own time tells of files that were removed. */
function newestChange(path: string): number {
  const stat = statSync(path);
  if (!stat.isDirectory()) return stat.mtimeMs;
  const inside = readdirSync(path)
    .filter(name => name !== 'node_modules')
    .map(name => newestChange(join(path, name)));
  return Math.max(stat.mtimeMs, ...inside);
}

function lastBuild(): number {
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
  const { buildPage } = await import('../src/shell/buildPage.ts');
  await buildPage();
  writeFileSync(stamp, String(started));
}
