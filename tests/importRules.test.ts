/*
 * Holds the folders to their order of dependence by reading source text, without running it. The
 * import checks take the specifiers out of comment-free code, turn them into project paths, and
 * compare these with tables or follow them from file to file. Breaches are collected in lists, so
 * a failing test names the files concerned. Made-up samples go through some of the same functions
 * to prove that a breach would be noticed.
 */
import { dirname, join } from 'node:path/posix';
import { expect, test } from 'vitest';
import { allFilesIn, readSource, sourceFilesIn, withoutComments } from './sourceCode.ts';

/**
 * Which folder may import which. ARCHITECTURE.md tells why; a folder may always import itself.
 */
const MAY_IMPORT: Record<string, string[]> = {
  'packages/shared-types': [],
  'packages/engine-core': ['packages/shared-types'],
  'src/shared': ['packages/shared-types', 'packages/engine-core'],
  'packages/platform': ['packages/shared-types', 'packages/engine-core', 'src/shared'],
  'src/ui': ['packages/shared-types', 'packages/engine-core', 'src/shared', 'packages/platform'],
  'src/preload': ['packages/shared-types', 'src/shared', 'src/shell/wire.ts', 'src/shell/longTexts.ts'],
  'src/shell': ['src/shared'],
  'src/main': ['packages/shared-types', 'packages/engine-core', 'src/shared', 'src/shell', 'package.json'],
};

/**
 * The keys decide what is searched as well: a new folder stays outside these rules until it has an
 * entry.
 */
const folders = Object.keys(MAY_IMPORT);
const sourceFiles = folders.flatMap(sourceFilesIn);

/** `@zorvanta/engine-core` and `../shared/port.ts` both become a path below the project's folder. */
function importedPath(file: string, specifier: string): string | undefined {
  if (specifier.startsWith('.')) return join(dirname(file), specifier);
  const [, name, rest] = /^@zorvanta\/([^/]+)(\/.*)?$/.exec(specifier) ?? [];
  if (!name) return undefined;
  return (name === 'shared' ? 'src/shared' : `packages/${name}`) + (rest ?? '');
}

/** A package by its name alone is the list of what it hands out. */
const importedFile = (file: string, specifier: string): string | undefined =>
  importedPath(file, specifier)?.replace(/^packages\/[^/]+$/, '$&/src/index.ts');

const ENGINE = 'packages/engine-core/src';
/** What these parts of the engine may import of it. What a text says depends on nothing that agents do. */
const ENGINE_LAYERS: Record<string, string[]> = {
  reading: [],
  grading: ['reading', 'llm', 'contracts', 'errors', 'ground'],
};

test.each(Object.entries(ENGINE_LAYERS))('%s imports of the engine only [%s]', (layer, parts) => {
  // A layer may always import itself. For reading, whose list is empty, only its own folder and
  // the shared types remain.
  const allowed = ['packages/shared-types', ...[layer, ...parts].map(part => `${ENGINE}/${part}`)];
  const found = sourceFiles
    .filter(file => isInside(file, `${ENGINE}/${layer}`))
    .flatMap(file => specifiersIn(readCode(file)).map(specifier => importedPath(file, specifier)))
    .filter(path => path && !allowed.some(folder => isInside(path, folder)));
  expect(found).toEqual([]);
});

/** The parts of an agent, lower ones first. Types may come from anywhere. */
const AGENT_LAYERS: Record<string, string[]> = {
  runner: 'planRun.ts runRecord.ts evidence steps verdicts end start chat dispatch.ts runnerRuntime.ts'.split(
    ' ',
  ),
};

test.each(Object.entries(AGENT_LAYERS))('the parts of the %s stand on each other', (agent, layers) => {
  const home = `${ENGINE}/${agent}`;
  // The index is the height in the list, and -1 stands for anything outside it, so imports from
  // elsewhere never count as higher. A name with .ts means that one file, a name without it a
  // folder.
  const layerOf = (path: string) => layers.findIndex(layer => isInside(path, `${home}/${layer}`));
  const found = sourceFiles
    .filter(file => layerOf(file) >= 0)
    .flatMap(file => {
      // The s flag lets the pattern run over several lines up to the semicolon, so long type
      // imports go as a whole.
      const code = readCode(file).replace(/^import type .*?;$/gms, '');
      const higher = specifiersIn(code).filter(
        specifier => layerOf(importedPath(file, specifier) ?? '') > layerOf(file),
      );
      return higher.map(specifier => `${file} imports ${specifier}`);
    });
  expect(found).toEqual([]);
});

type Imports = ReadonlyMap<string | undefined, readonly (string | undefined)[]>;

/**
 * Collects everything the file reaches and asks whether it reaches itself. A Set visits entries
 * added during its loop, so the search goes on until nothing new turns up, and it ends even on a
 * circle because known entries are not added twice.
 */
function isOnCircle(file: string, importsOf: Imports): boolean {
  const reached = new Set(importsOf.get(file));
  for (const path of reached) for (const next of importsOf.get(path) ?? []) reached.add(next);
  return reached.has(file);
}

test('no files import each other in a circle, not even for their types', () => {
  const files = folders.flatMap(allFilesIn);
  const importsOf: Imports = new Map(
    files.map(file => [file, specifiersIn(readCode(file)).map(specifier => importedFile(file, specifier))]),
  );
  expect(files.filter(file => isOnCircle(file, importsOf))).toEqual([]);
  // Here above leads into the circle of a and b without being on it: it reaches a, b and below,
  // but not itself.
  const samples: Imports = new Map(Object.entries({ above: ['a'], a: ['b'], b: ['a', 'below'], below: [] }));
  expect(['above', 'a', 'b', 'below'].filter(file => isOnCircle(file, samples))).toEqual(['a', 'b']);
});

/** Lower ones first. Types count as well, so that a newcomer can read the folders in this order. */
const READING_ORDERS: Record<string, string[]> = {
  'packages/platform/src':
    'bridge reports records services state signIn media projects llm chats runs remoteEngine agents lifeCycle index.ts'.split(
      ' ',
    ),
  'packages/platform/src/chats': 'messages turns titles sending tabs news onScreen'.split(' '),
  [`${ENGINE}/coordinator`]: [
    'patience.ts turnLine.ts childWork.ts turn.ts chatState.ts lead.ts project chat conversation',
    'hearing answers scoping sending resuming findings tools',
    'carryOut.ts welcome.ts turnFailure.ts turnLife.ts coordinatorRuntime.ts',
  ].flatMap(parts => parts.split(' ')),
};

test.each(Object.entries(READING_ORDERS))('the folders of %s stand on each other', (home, parts) => {
  const levelOf = (path: string) => parts.findIndex(part => isInside(path, `${home}/${part}`));
  const files = sourceFiles.filter(file => isInside(file, home));
  // Each file needs a place in the list, so a new folder has to be entered before this test
  // passes. Otherwise its level would be -1 and imports of it would never be noticed.
  expect(files.filter(file => levelOf(file) < 0)).toEqual([]);
  const found = files.flatMap(file =>
    specifiersIn(readCode(file))
      .filter(specifier => levelOf(importedPath(file, specifier) ?? '') > levelOf(file))
      .map(specifier => `${file} imports ${specifier}`),
  );
  expect(found).toEqual([]);
});

const readCode = (file: string) => withoutComments(readSource(file));

/**
 * The slash matters: without it, 'src/shared-other' would count as part of 'src/shared'.
 */
const isInside = (path: string, folder: string) => path === folder || path.startsWith(`${folder}/`);

/**
 * Finds static imports, imports for effect only, re-exports with from, and import() with a quoted
 * path.
 */
const specifiersIn = (source: string): string[] =>
  [...source.matchAll(/(?:\bfrom|\bimport|\bimport\()\s*['"]([^'"]+)['"]/g)].map(match => match[1]);

/**
 * The file has to lie in a folder of MAY_IMPORT, or there is no list to spread and the call
 * throws.
 */
function breaches(file: string, source: string): string[] {
  const home = folders.find(folder => isInside(file, folder)) as string;
  const allowed = [home, ...MAY_IMPORT[home]];
  return specifiersIn(source)
    .filter(specifier => {
      const path = importedPath(file, specifier);
      return path !== undefined && !allowed.some(folder => isInside(path, folder));
    })
    .map(specifier => `${file} imports ${specifier}`);
}

test('every import keeps to the architecture', () => {
  const found = sourceFiles.flatMap(file => breaches(file, readCode(file)));
  expect(found).toEqual([]);
});

test('the window opens without waiting for the agent engine', () => {
  // Starts at the window and grows while the loop runs, so every project file that it loads at
  // once, directly or through others, is visited once.
  const loaded = new Set(['src/main/window.ts']);
  const found: string[] = [];
  for (const file of loaded) {
    // Types are gone by then, and `import()` loads later.
    const code = readCode(file).replace(/^import type .*?;$|\bimport\(/gms, '');
    for (const specifier of specifiersIn(code)) {
      const path = importedFile(file, specifier) ?? '';
      // An import of the engine is noted but not followed, since one is enough to make the window
      // wait.
      if (isInside(path, 'packages/engine-core')) found.push(`${file} imports ${specifier}`);
      else if (sourceFiles.includes(path)) loaded.add(path);
    }
  }
  // The one permitted exception. The exact list fails both when another import joins it and when
  // this one goes.
  expect(found).toEqual(['src/main/ipc/extension.ts imports @zorvanta/engine-core/extensionFolder']);
});

/** Lower layers first. Screens link to each other through `routePaths.ts`. */
const PAGE_LAYERS = ['src/ui/kit', 'src/ui/parts', 'src/ui/screens', 'src/ui/shell'];

/**
 * Expects a file from one of the layers. Elsewhere the layer would be -1, and the slice below
 * would forbid all four.
 */
function layerBreaches(file: string, source: string): string[] {
  const layer = PAGE_LAYERS.findIndex(folder => isInside(file, folder));
  // The design pages show other screens with samples.
  const isScreen = PAGE_LAYERS[layer] === 'src/ui/screens' && !isInside(file, 'src/ui/screens/design');
  // The first four parts name the screen: 'src/ui/screens/chat/a.ts' belongs to
  // 'src/ui/screens/chat'.
  const screen = file.split('/').slice(0, 4).join('/');
  return specifiersIn(source)
    .map(specifier => importedPath(file, specifier))
    .filter(path => path !== undefined)
    .filter(path => {
      // The kit is stricter than its place in the list: it may import nothing of the project but
      // itself, not even the shared packages.
      if (PAGE_LAYERS[layer] === 'src/ui/kit' && !isInside(path, 'src/ui/kit')) return true;
      if (isScreen && isInside(path, 'src/ui/screens')) return !isInside(path, screen);
      // Whatever comes later in the list is forbidden. A file in parts, at index 1, may import
      // neither screens nor the shell.
      return PAGE_LAYERS.slice(layer + 1).some(folder => isInside(path, folder));
    })
    .map(path => `${file} imports ${path}`);
}

test('the layers of the page stand on each other, and no screen on another', () => {
  const files = sourceFiles.filter(file => PAGE_LAYERS.some(folder => isInside(file, folder)));
  expect(files.flatMap(file => layerBreaches(file, readCode(file)))).toEqual([]);
  // The path becomes 'src/ui/screens/start/StartPage.tsx', which lies outside the chat screen and
  // so makes one breach.
  expect(layerBreaches('src/ui/screens/chat/a.ts', "import '../start/StartPage.tsx';")).toHaveLength(1);
  expect(layerBreaches('src/ui/kit/a.ts', "import { atom } from '@zorvanta/platform';")).toHaveLength(1);
});

test('a breach is seen, whatever form the import has', () => {
  expect(
    breaches('packages/shared-types/src/a.ts', "import type { B } from '@zorvanta/engine-core';"),
  ).toHaveLength(1);
  // The path becomes 'src/ui/main.tsx', which is not in the list of src/main, so loading it later
  // is a breach too.
  expect(breaches('src/main/main.ts', "await import('../ui/main.tsx')")).toHaveLength(1);
  expect(breaches('src/main/main.ts', "import '@zorvanta/platform';")).toHaveLength(1);
  expect(breaches('src/main/main.ts', "import { x } from '@zorvanta/engine-core';")).toEqual([]);
});

test('the bridge object is read in one folder only', () => {
  // The preload folder is left out along with the bridge folder. The pattern also takes optional
  // chaining, such as window?.desktopAPI.
  const readers = sourceFiles.filter(
    file =>
      !isInside(file, 'src/preload') &&
      !isInside(file, 'packages/platform/src/bridge') &&
      /\b(?:window|globalThis|self)\s*(?:\?\.|\.)\s*desktopAPI\b/.test(readCode(file)),
  );
  expect(readers).toEqual([]);
});
