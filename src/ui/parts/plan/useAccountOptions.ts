import type { PlanStep } from '@zorvanta/shared-types';
import { useEffect, useState } from 'react';
import { type AccountOptions, loadAccountOptions } from './accountOptions.ts';

export interface LoadedAccounts {
  resolveStep: AccountOptions['resolveStep'];
  /** After one was added. */
  reload: () => void;
}

/** Tells nothing until the accounts are known, and asks for them only when a step signs in. */
export function useAccountOptions(projectId: string, steps: readonly PlanStep[]): LoadedAccounts {
  const signsIn = steps.some(({ authRole }) => authRole === 'login');
  const [options, setOptions] = useState<AccountOptions>();
  const [version, setVersion] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each version is loaded anew.
  useEffect(() => {
    if (!signsIn) return;
    let isWanted = true;
    void loadAccountOptions(projectId).then(loaded => isWanted && setOptions(loaded));
    return () => {
      isWanted = false;
    };
  }, [projectId, signsIn, version]);
  return {
    resolveStep: step => options?.resolveStep(step),
    reload: () => setVersion(now => now + 1),
  };
}
