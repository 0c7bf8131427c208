import { useState } from 'react';

export type PlanSortMode = 'activity' | 'manual';

const keyOf = (projectId: string) => `dashboard:planSort:${projectId}`;

/** Each project keeps its own. */
export function usePlanSortMode(projectId: string): [PlanSortMode, (mode: PlanSortMode) => void] {
  const [mode, setMode] = useState<PlanSortMode>(() =>
    localStorage.getItem(keyOf(projectId)) === 'manual' ? 'manual' : 'activity',
  );
  const choose = (next: PlanSortMode) => {
    setMode(next);
    try {
      localStorage.setItem(keyOf(projectId), next);
    } catch {
      // A full storage takes the choice along with the page.
    }
  };
  return [mode, choose];
}
