import { notBuilt } from '@zorvanta/shared-types';
import type { ActionHandlers } from './action.ts';

export const fieldActions: ActionHandlers<'type_text_at' | 'set_focused_input_value'> = {
  type_text_at: async () => notBuilt('type_text_at'),
  set_focused_input_value: async () => notBuilt('set_focused_input_value'),
};
