/*
 * Answers both file-reading channels under the same access object, passing everything in a read
 * request except its path on as the range.
 */
import type { MemberHandlers } from '@zorvanta/shared/channels';
import { readLocalFile, readLocalImage } from '../fileRead/readLocalFile.ts';
import type { AgentFileAccess } from '../fileRead/refuseAgentFile.ts';

export function createFileReadHandlers(access: AgentFileAccess): MemberHandlers<'fileRead'> {
  return {
    'file-read:read': ({ path, ...range }) => readLocalFile(path, range, access),
    'file-read:image': ({ path }) => readLocalImage(path, access),
  };
}
