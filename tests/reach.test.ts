import { expect, test } from 'vitest';
import { FLAG_REGISTRY_LIST } from '../packages/shared-types/src/index.ts';
import { readSource, sourceFilesIn, withoutComments } from './sourceCode.ts';

const DECLARATION =
  /^(?:export )?(?:default )?(?:declare )?(?:async )?(?:abstract )?(const|let|function\*?|class|interface|type|enum) (\w+)/;
const TRANSFER = /^(?:import|export)\s+(?:type\s+)?(?:['{*]|\w+\s+from\b|\w+,)/;

const wordsOf = (code: string): string[] => code.match(/[A-Za-z_$][\w$]*/g) ?? [];

/**
 * The exported functions, classes and values that nothing leads to from what runs by itself. Whoever has the name of
 * something uses it, wherever it was declared: a name that two things share may hide one, and none is ever listed wrongly.
 */
function unreached(sources: ReadonlyMap<string, string>): { file: string; name: string }[] {
  const reached = new Set<string>();
  const usedBy = new Map<string, Set<string>>();
  const use = (user: string, names: string[]) =>
    usedBy.set(user, new Set([...(usedBy.get(user) ?? []), ...names]));
  const exported: { file: string; name: string }[] = [];
  for (const [file, source] of sources) {
    // Everything is formatted, so what begins a line begins a statement.
    for (const statement of withoutComments(source).split(/\n(?=[A-Za-z@])/)) {
      if (TRANSFER.test(statement)) {
        for (const [, name, alias] of statement.matchAll(/(\w+) as (\w+)/g)) use(alias!, [name!]);
        continue;
      }
      const [start, kind, name] = DECLARATION.exec(statement) ?? [];
      if (!name) {
        for (const word of wordsOf(statement)) reached.add(word);
        continue;
      }
      use(name, wordsOf(statement.slice(start!.length)));
      const isValue = kind !== 'interface' && kind !== 'type';
      if (isValue && statement.startsWith('export ')) exported.push({ file, name });
    }
  }
  for (const name of reached) for (const used of usedBy.get(name) ?? []) reached.add(used);
  return exported.filter(({ name }) => !reached.has(name));
}

/** "Nothing here calls it" at the head of a file speaks for all of it; otherwise the head has to name what it means. */
function isForOthers(source: string, name: string): boolean {
  const head = /^(?:\/\/.*\n)*/.exec(source)![0];
  return (
    /Nothing here calls (?:it|them)\b/.test(head) ||
    (/Nothing here/.test(head) && head.includes(`\`${name}\``))
  );
}

const files = ['packages', 'src'].flatMap(sourceFilesIn).filter(file => !file.includes('/kit/overview/'));
const sources = new Map(files.map(file => [file, readSource(file)]));

test('the application uses what it is made of, or the head of the file tells that nothing here does', () => {
  const found = unreached(sources).filter(({ file, name }) => !isForOthers(sources.get(file)!, name));
  expect(found.map(({ file, name }) => `${file}: ${name}`)).toEqual([]);
});

test('what only unused code uses counts as unused', () => {
  const sources = new Map([
    ['main.ts', "import { used as other } from './a.ts';\n\nother();\n"],
    [
      'a.ts',
      'export const used = () => deep;\nconst deep = 1;\nexport function idle() {\n  return alsoIdle;\n}\n',
    ],
    ['b.ts', '// Nothing here calls `told`.\nexport const alsoIdle = 1;\nexport const told = 2;\n'],
  ]);
  expect(unreached(sources).map(({ name }) => name)).toEqual(['idle', 'alsoIdle', 'told']);
  expect(['alsoIdle', 'told'].map(name => isForOthers(sources.get('b.ts')!, name))).toEqual([false, true]);
});

test('the application reads every flag of its own, or the row of the flag tells that it does not', () => {
  // The table of flags itself names them as well.
  const readers = [...sources].filter(([file]) => !file.endsWith('/flagRows.ts'));
  const code = readers.map(([, source]) => source).join('\n');
  const own = FLAG_REGISTRY_LIST.filter(
    ({ status, surfaces, gates }) =>
      status === 'active' &&
      !surfaces.every(surface => surface.startsWith('web-')) &&
      !gates.includes('Not read in this application'),
  );
  const isRead = (key: string) => new RegExp(`${key}(?![A-Z_])`).test(code);
  expect(own.map(({ key }) => key).filter(key => !isRead(key))).toEqual([]);
});
