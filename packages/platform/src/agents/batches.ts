import { notBuilt } from '@zorvanta/shared-types';

/** Runs plans in turn or side by side, wherever the user goes meanwhile. `batchRunAtom` tells how far it is. */
export function startBatch(
  _projectId: string,
  _planIds: readonly string[],
  _mode: 'sequential' | 'parallel',
): void {
  notBuilt('startBatch');
}

/** Resolves when nothing runs any more. */
export function stopBatch(): Promise<void> {
  return notBuilt('stopBatch');
}
