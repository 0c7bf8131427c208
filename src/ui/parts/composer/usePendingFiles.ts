/*
 * Wraps an attach function so that the names of its files sit in state while the call runs and
 * leave it afterwards, whether the call resolves or rejects.
 */
import { useState } from 'react';

/** Names the files that are still being attached. */
export function usePendingFiles<Result>(
  attach: (files: File[]) => Promise<Result>,
): [names: readonly string[], attach: (files: File[]) => Promise<Result>] {
  const [names, setNames] = useState<readonly string[]>([]);
  const attachNamed = async (files: File[]) => {
    const added = files.map(file => file.name);
    setNames(pending => [...pending, ...added]);
    try {
      return await attach(files);
    } finally {
      setNames(pending => pending.filter(name => !added.includes(name)));
    }
  };
  return [names, attachNamed];
}
