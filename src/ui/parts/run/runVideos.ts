import type { ChatMessage } from '@zorvanta/shared-types';

/** A run is recorded under the message that began it. */
export const runVideosOf = (planTitle: string) => ({
  idOf: ({ role, id }: ChatMessage) => (role === 'user' ? id : undefined),
  labelOf: () => planTitle || 'Run Recording',
});
