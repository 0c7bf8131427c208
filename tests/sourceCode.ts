import { readdirSync, readFileSync } from 'node:fs';
import { resolve, sep } from 'node:path';
import { join } from 'node:path/posix';

const root = resolve(import.meta.dirname, '..');

/** With tests and their fixtures. Folders and files are named from the project's folder on. */
export const allFilesIn = (folder: string): string[] =>
  readdirSync(resolve(root, folder), { recursive: true, encoding: 'utf8' })
    .filter(name => /\.tsx?$/.test(name) && !name.includes('node_modules'))
    .map(name => join(folder, name.replaceAll(sep, '/')));

/** What the application is made of. */
export const sourceFilesIn = (folder: string): string[] =>
  allFilesIn(folder).filter(file => !/\.(?:test|fixture)\.tsx?$/.test(file));

export const readSource = (file: string): string => readFileSync(resolve(root, file), 'utf8');

export const withoutComments = (source: string): string =>
  source.replace(/\/\*[\s\S]*?\*\/|(?<!:)\/\/.*$/gm, '');
