import { notBuilt } from '@zorvanta/shared-types';
import type { ActionHandlers } from './action.ts';

export const tabActions: ActionHandlers<'switch_tab' | 'close_tab'> = {
  switch_tab: async () => notBuilt('switch_tab'),
  close_tab: async () => notBuilt('close_tab'),
};
