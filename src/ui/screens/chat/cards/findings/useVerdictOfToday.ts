/*
 * Works out which verdict a findings card should show now. An effect has the last verdict of each
 * plan that had failed read into the store, and a derived atom watches the results. When each of
 * those plans passes or is gone, the verdict kept for that case replaces the first one.
 */
import type { FindingsVerdict } from '@zorvanta/engine-core';
import {
  appStore,
  findStandingFailure,
  lastVerdictOf,
  listedProjectsAtom,
  readLastVerdictAction,
  testPlansAtom,
} from '@zorvanta/platform';
import { atom, useAtomValue } from 'jotai';
import { useEffect, useMemo } from 'react';
import type { ShownFindings } from './cardData.ts';

/**
 * One shared array, because a new one in each render would run the effect and build the atom
 * again.
 */
const NONE: string[] = [];

/** A card stays, and plans that had failed before it may have passed since, or be gone. */
export function useVerdictOfToday(
  { verdict, failing_plans }: ShownFindings,
  projectId: string,
): FindingsVerdict | undefined {
  const { ids = NONE, home, once_they_pass } = failing_plans ?? {};
  useEffect(() => {
    for (const id of ids) void appStore.set(readLastVerdictAction, id);
  }, [ids]);
  const areSettledAtom = useMemo(
    () =>
      atom(get => {
        const plans = get(testPlansAtom)[projectId] ?? [];
        const areListed = get(listedProjectsAtom).has(projectId);
        // Absence proves nothing until the project counts as listed.
        const isGone = (planId: string) => areListed && !plans.some(({ id }) => id === planId);
        const doesPass = (id: string) =>
          get(lastVerdictOf(id)).judged?.length && !findStandingFailure(get, id, home);
        return ids.every(id => isGone(id) || doesPass(id));
      }),
    [ids, home, projectId],
  );
  const areSettled = useAtomValue(areSettledAtom);
  // `every` is true for an empty list, so the length needs its own test.
  if (!areSettled || !once_they_pass || ids.length === 0) return verdict;
  const rationale = `${once_they_pass.rationale} The saved plans that had failed before speak against a release no more.`;
  return { ...once_they_pass, rationale };
}
