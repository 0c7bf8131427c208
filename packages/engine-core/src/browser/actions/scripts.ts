import { notBuilt } from '@zorvanta/shared-types';
import type { ActionHandlers } from './action.ts';

export const scriptActions: ActionHandlers<'run_js'> = {
  run_js: async () => notBuilt('run_js'),
};
