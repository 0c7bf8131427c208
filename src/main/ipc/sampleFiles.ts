import type { MemberHandlers } from '@zorvanta/shared/channels';
import { listSampleFiles } from '../sampleFiles/sampleFiles.ts';

export function createSampleFilesHandlers(): MemberHandlers<'sampleFiles'> {
  return { 'sample-files:list': () => listSampleFiles() };
}
