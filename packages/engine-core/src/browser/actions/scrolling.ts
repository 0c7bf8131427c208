import { notBuilt } from '@zorvanta/shared-types';
import type { ActionHandlers } from './action.ts';

export const scrollingActions: ActionHandlers<'scroll_document' | 'scroll_to_bottom' | 'scroll_at'> = {
  scroll_document: async () => notBuilt('scroll_document'),
  scroll_to_bottom: async () => notBuilt('scroll_to_bottom'),
  scroll_at: async () => notBuilt('scroll_at'),
};
