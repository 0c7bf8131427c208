import { notBuilt } from '@zorvanta/shared-types';
import type { ActionHandlers } from './action.ts';

export const navigatingActions: ActionHandlers<'navigate' | 'go_back' | 'go_forward'> = {
  async navigate({ session, args }) {
    await session.page.goto(String(args.url));
    return {};
  },
  go_back: async () => notBuilt('go_back'),
  go_forward: async () => notBuilt('go_forward'),
};
