import { notBuilt } from '@zorvanta/shared-types';
import type { ActionHandlers } from './action.ts';

export const draggingActions: ActionHandlers<'drag_and_drop'> = {
  drag_and_drop: async () => notBuilt('drag_and_drop'),
};
