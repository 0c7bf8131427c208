import { resolveSavedPlanInitialUrl } from '@zorvanta/engine-core';
import type { SessionConfig, TestPlanRecord } from '@zorvanta/shared-types';
import { DESKTOP_ONLY, isOnOwnMachine } from '../chats/sending/obstacles.ts';

/** Refuses, in words for the user, what an engine elsewhere would look for on its own machine. */
export function demandReach({ initialUrl }: SessionConfig, plan?: TestPlanRecord): void {
  const addresses = [initialUrl, plan && resolveSavedPlanInitialUrl(initialUrl, plan)];
  if (addresses.some(isOnOwnMachine)) throw new Error(DESKTOP_ONLY);
}
