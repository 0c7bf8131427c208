import type { PlanStep } from '@zorvanta/shared-types';

/** How many steps at the beginning only see to it that somebody is signed in. The others are counted from there. */
export function countSignInSetup(steps: readonly PlanStep[]): number {
  const end = steps.findIndex(({ type }) => type !== 'setup');
  const setup = end < 0 ? steps : steps.slice(0, end);
  return setup.some(({ authRole }) => authRole) ? setup.length : 0;
}
