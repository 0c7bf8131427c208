import { notBuilt } from '@zorvanta/shared-types';
import type { ActionHandlers } from './action.ts';

export const lookingActions: ActionHandlers<
  'open_web_browser' | 'screenshot' | 'snapshot' | 'full_page_screenshot' | 'switch_layout'
> = {
  open_web_browser: async () => ({}),
  screenshot: async () => ({}),
  snapshot: async () => ({ fullOutline: true }),
  full_page_screenshot: async () => notBuilt('full_page_screenshot'),
  switch_layout: async () => notBuilt('switch_layout'),
};
