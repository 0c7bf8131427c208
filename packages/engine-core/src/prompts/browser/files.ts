/*
 * Builds the prompt section on uploads, which ranks the user's own files above suggested ones and
 * lists the given sample paths.
 */
import type { SampleFile } from '../../contracts/files.ts';
import { section } from '../section.ts';

/** What an agent uploads, and where it finds that. */
export function buildUploadSection(samples: readonly Pick<SampleFile, 'absolutePath'>[]): string {
  const paths = samples.map(({ absolutePath }) => `  ${absolutePath}`);
  // Without samples the line that introduces them is dropped too, so it never announces an empty
  // list.
  return section(
    'FILES TO UPLOAD',
    "Take the user's own files where there are any, else the `suggestedFiles` of the clicked input. Never make up a path: if none is offered, say in your summary that you could not upload.",
    ...(paths.length > 0 ? ['These are here for tests:', ...paths] : []),
  );
}
