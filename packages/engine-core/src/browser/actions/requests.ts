import { notBuilt } from '@zorvanta/shared-types';
import type { ActionHandlers } from './action.ts';

export const requestActions: ActionHandlers<'http_request'> = {
  http_request: async () => notBuilt('http_request'),
};
