import { atom } from 'jotai';
import { startingTestPlanIdsAtom } from '../store/runs.ts';
import { turnsUnderWayAtom } from './turnsUnderWay.ts';

/** Whether an agent works in any window: a restart of the application would end it. */
export const areAgentsAtWorkAtom = atom(
  get => get(startingTestPlanIdsAtom).size > 0 || Object.keys(get(turnsUnderWayAtom)).length > 0,
);
