/*
 * Lists the paths of bundled files that an agent can upload during tests.
 */
import type { SampleFile } from '../../contracts/services.ts';
import { section } from '../section.ts';

/** Empty without files. */
export function buildSampleFilesSection(files: readonly Pick<SampleFile, 'absolutePath'>[]): string {
  // Returns early, so that no heading announces files that do not exist.
  if (files.length === 0) return '';
  return section(
    'SAMPLE FILES',
    'Pre-bundled sample files available for file upload testing:',
    ...files.map(({ absolutePath }) => `  ${absolutePath}`),
    'Use these paths with upload_file when testing file uploads.',
    'User-provided file paths always take priority over sample files.',
  );
}
