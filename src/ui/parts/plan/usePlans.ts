import {
  appStore,
  hostFailureText,
  listedProjectsAtom,
  loadProjectTestPlansAction,
  testPlansAtom,
} from '@zorvanta/platform';
import type { TestPlanRecord } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { useEffect, useState } from 'react';

export interface ShownPlans {
  /** All of them. Absent until they were read once; a plan that is missing then was deleted. */
  plans?: readonly TestPlanRecord[];
  /** Why nothing is known of them, in words for the user. */
  failure?: string;
  reload: () => void;
}

/** The saved plans of a project. Once read, they follow what is done in this window, whatever fails. */
export function usePlans(projectId: string): ShownPlans {
  const listed = useAtomValue(testPlansAtom)[projectId];
  const isRead = useAtomValue(listedProjectsAtom).has(projectId);
  const [failure, setFailure] = useState<string>();
  const [attempts, setAttempts] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt reads anew.
  useEffect(() => {
    if (isRead) return;
    let isWanted = true;
    setFailure(undefined);
    appStore
      .set(loadProjectTestPlansAction, projectId)
      .catch((error: unknown) => isWanted && setFailure(hostFailureText(error)));
    return () => {
      isWanted = false;
    };
  }, [projectId, isRead, attempts]);
  return {
    plans: isRead ? listed : undefined,
    failure: isRead ? undefined : failure,
    reload: () => setAttempts(count => count + 1),
  };
}
