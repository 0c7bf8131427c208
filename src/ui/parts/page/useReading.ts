import { canReadRecordsAtom, hostFailureText } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { useEffect, useState } from 'react';

interface Reading {
  isLoading: boolean;
  /** Why it failed, in words for the user. */
  failure?: string;
  reload: () => void;
}

/** Reads a project's records as their page opens. What is known from the last time can be shown meanwhile. */
export function useReading(projectId: string, read: (projectId: string) => Promise<unknown>): Reading {
  const canRead = useAtomValue(canReadRecordsAtom);
  const [ended, setEnded] = useState<{ projectId: string; failure?: string }>();
  const [attempts, setAttempts] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt reads anew.
  useEffect(() => {
    if (!canRead) return;
    let isWanted = true;
    const end = (failure?: string) => isWanted && setEnded({ projectId, failure });
    setEnded(undefined);
    read(projectId).then(
      () => end(),
      (error: unknown) => end(hostFailureText(error)),
    );
    return () => {
      isWanted = false;
    };
  }, [canRead, projectId, read, attempts]);
  // The window may be at another project by now.
  const isLoading = ended?.projectId !== projectId;
  return {
    isLoading,
    failure: isLoading ? undefined : ended.failure,
    reload: () => setAttempts(count => count + 1),
  };
}
