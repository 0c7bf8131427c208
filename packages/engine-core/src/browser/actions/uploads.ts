import { notBuilt } from '@zorvanta/shared-types';
import type { ActionHandlers } from './action.ts';

export const uploadActions: ActionHandlers<'upload_file'> = {
  upload_file: async () => notBuilt('upload_file'),
};
