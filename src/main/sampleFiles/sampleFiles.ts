// Small files that come with the application, for upload fields of apps under test.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { SampleFile } from '@zorvanta/engine-core';

/** With the MIME types and file endings of the upload fields that each suits. */
const SAMPLE_FILES = [
  { name: 'sample.png', mimeTypes: ['image/png', 'image/*', '.png'] },
  { name: 'sample.jpg', mimeTypes: ['image/jpeg', 'image/jpg', 'image/*', '.jpg', '.jpeg'] },
  { name: 'sample.pdf', mimeTypes: ['application/pdf', '.pdf'] },
  { name: 'sample.txt', mimeTypes: ['text/plain', 'text/*', '.txt'] },
  { name: 'sample.json', mimeTypes: ['application/json', '.json'] },
  { name: 'sample.zip', mimeTypes: ['application/zip', 'application/x-zip-compressed', '.zip'] },
  { name: 'sample.svg', mimeTypes: ['image/svg+xml', 'image/*', '.svg'] },
];

export function getSampleFilesDir(): string {
  return fileURLToPath(new URL('../../../resources/sample-files', import.meta.url));
}

/** Those that are there. */
export function listSampleFiles(folder = getSampleFilesDir()): SampleFile[] {
  return SAMPLE_FILES.map(file => ({ ...file, absolutePath: join(folder, file.name) })).filter(file =>
    existsSync(file.absolutePath),
  );
}

/** The sample files that an upload field takes; `accept` is the field's attribute, and empty when it takes all. */
export function suggestSampleFiles(accept: string): string[] {
  const accepted = accept
    .toLowerCase()
    .split(',')
    .map(type => type.trim())
    .filter(type => type !== '');
  return listSampleFiles()
    .filter(({ mimeTypes }) => accepted.length === 0 || accepted.some(type => suits(mimeTypes, type)))
    .map(file => file.absolutePath);
}

function suits(mimeTypes: string[], accepted: string): boolean {
  if (accepted === '*/*') return true;
  // "application/*" takes every type of that group.
  if (accepted.endsWith('/*')) return mimeTypes.some(type => type.startsWith(accepted.slice(0, -1)));
  return mimeTypes.includes(accepted);
}
