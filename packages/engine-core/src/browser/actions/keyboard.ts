import { notBuilt } from '@zorvanta/shared-types';
import type { ActionHandlers } from './action.ts';

export const keyboardActions: ActionHandlers<'key_combination'> = {
  key_combination: async () => notBuilt('key_combination'),
};
