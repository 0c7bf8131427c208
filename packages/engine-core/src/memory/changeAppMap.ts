import type { AppMap } from '@zorvanta/shared-types';
import type { AppMapRepo } from '../contracts/services.ts';
import { pause } from '../ground/abort.ts';
import { EMPTY_APP_MAP } from './appMap.ts';

/** The latest change of each project's map. */
const latest = new Map<string, Promise<unknown>>();
/** A store that never answers must not hold up everybody else for ever. */
const LONGEST_CHANGE_MS = 5000;

/**
 * Reads, changes and saves a project's map in one step: agents of several chats may learn about the same app at a time.
 * Nothing is saved when the change gives no map.
 */
export function changeAppMap(
  repo: Pick<AppMapRepo, 'get' | 'save'>,
  projectId: string,
  change: (map: AppMap) => AppMap | undefined,
): Promise<void> {
  const earlier = latest.get(projectId);
  const changed = (async () => {
    if (earlier) await Promise.race([earlier, pause(LONGEST_CHANGE_MS)]);
    const map = change((await repo.get(projectId)) ?? EMPTY_APP_MAP);
    if (map) await repo.save(projectId, map);
  })();
  const settled = changed
    .catch(() => {})
    .finally(() => {
      if (latest.get(projectId) === settled) latest.delete(projectId);
    });
  latest.set(projectId, settled);
  return changed;
}
