import { notBuilt } from '@zorvanta/shared-types';
import type { ActionHandlers } from './action.ts';

export const waitingActions: ActionHandlers<'wait' | 'wait_for_element'> = {
  wait: async () => notBuilt('wait'),
  wait_for_element: async () => notBuilt('wait_for_element'),
};
