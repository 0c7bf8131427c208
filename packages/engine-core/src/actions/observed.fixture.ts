import type { EnvState } from '../contracts/browserService.ts';
import type { ActionExecution } from '../contracts/loop.ts';

/** For the result of an action that has left the app like this. */
export const observed = (page: Partial<EnvState>): Pick<ActionExecution, 'observation'> => ({
  observation: { screenshot: '', url: '', ...page },
});
