import { readdirSync, readFileSync } from 'node:fs';
import { resolve, sep } from 'node:path';
import { join } from 'node:path/posix';

const root = resolve(import.meta.dirname, '..');

/** What the application is made of, without its tests. Folders and files are named from the project's folder on. */
export const sourceFilesIn = (folder: string): string[] =>
  readdirSync(resolve(root, folder), { recursive: true, encoding: 'utf8' })
    .filter(
      name =>
        /\.tsx?$/.test(name) && !/\.(?:test|fixture)\.tsx?$/.test(name) && !name.includes('node_modules'),
    )
    .map(name => join(folder, name.replaceAll(sep, '/')));

export const readSource = (file: string): string => readFileSync(resolve(root, file), 'utf8');

export const withoutComments = (source: string): string =>
  source.replace(/\/\*[\s\S]*?\*\/|(?<!:)\/\/.*$/gm, '');
