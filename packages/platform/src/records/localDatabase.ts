// Nothing here but its tests calls `openLocalDatabase`, which is for whoever needs the bare database.
import type { DatabaseShape } from './connection.ts';
import { deleteDatabase, openDatabase } from './database.ts';
import { nameIn, otherPlaces, ownName } from './owners.ts';
import { RecordStore } from './recordStore.ts';

const LOCAL_DATABASE = 'zorvanta-desktop-tovel';

/** The only copy of the user's chats; without a web service, of everything else as well. */
export const LocalDatabase = {
  get name() {
    return ownName(LOCAL_DATABASE);
  },
  version: 8,
  // In the order in which they are copied: what people made by hand comes first.
  stores: {
    projects: { keyPath: 'id', indexes: ['updatedAt'] },
    testPlansV2: { keyPath: 'id', indexes: ['projectId', 'createdAt', 'updatedAt'] },
    issues: { keyPath: 'id', indexes: ['projectId', 'status', 'createdAt'] },
    labels: { keyPath: 'id', indexes: ['projectId'] },
    projectMemoryItems: { keyPath: 'id', indexes: ['projectId', 'updatedAt', 'kind'] },
    testPlanV2Runs: { keyPath: 'id', indexes: ['testPlanId', 'projectId', 'createdAt'] },
    chatRuns: { keyPath: 'id', indexes: ['sessionId', 'projectId', 'createdAt', 'updatedAt'] },
    chatSessions: { keyPath: 'id', indexes: ['projectId', 'updatedAt'] },
    // One message id may exist in two sessions.
    chatMessages: { keyPath: ['sessionId', 'id'], indexes: ['sessionId', 'timestamp'] },
  },
} satisfies DatabaseShape;

/**
 * What agents learned about a project, when no web service keeps it. A database of its own, so that the one above
 * keeps the form that every release knows.
 */
export const LocalKnowledgeDatabase = {
  get name() {
    return ownName('zorvanta-local-knowledge');
  },
  version: 1,
  stores: {
    credentials: { keyPath: 'id', indexes: ['projectId'] },
    appMap: { keyPath: 'id', indexes: ['projectId'] },
    journal: { keyPath: 'id', indexes: ['projectId'] },
  },
} satisfies DatabaseShape;

/** What the user has begun and not finished: drafts, and messages on their way to an agent. */
export const UnfinishedDatabase = {
  get name() {
    return ownName('zorvanta-unfinished');
  },
  version: 1,
  stores: { records: { keyPath: ['kind', 'id'], indexes: [] } },
} satisfies DatabaseShape;

export function openLocalDatabase(): Promise<IDBDatabase> {
  return openDatabase(LocalDatabase);
}

export async function deleteLocalDatabase(): Promise<void> {
  const databases = [LocalDatabase, LocalKnowledgeDatabase, UnfinishedDatabase];
  await Promise.all(databases.map(({ name }) => deleteDatabase(name)));
}

/**
 * For the end of a sign-in. What somebody made here before there was a web service lies nowhere else, and stays. With one,
 * only chats are kept here.
 */
export async function deleteAccountRecords(accountProjects: readonly string[]): Promise<void> {
  const store = (name: string) => new RecordStore<{ id: string; projectId: string }>(LocalDatabase, name);
  const stored = (await store('projects').list()).map(({ id }) => id);
  const ownProjects = new Set(stored.filter(id => !accountProjects.includes(id)));
  if (ownProjects.size === 0) return deleteLocalDatabase();
  for (const { id, projectId } of await store('chatSessions').list()) {
    if (ownProjects.has(projectId)) continue;
    await store('chatMessages').deleteBy('sessionId', id);
    await store('chatSessions').delete(id);
  }
  await deleteDatabase(UnfinishedDatabase.name);
}

/** Whether anybody else who uses this machine has chats in a project, and with them pictures and recordings. */
export async function othersHaveChats(projectId: string): Promise<boolean> {
  const chatsIn = (place: string) =>
    new RecordStore({ ...LocalDatabase, name: nameIn(place, LOCAL_DATABASE) }, 'chatSessions');
  const places = await otherPlaces();
  const counts = await Promise.all(places.map(place => chatsIn(place).countBy('projectId', projectId)));
  return counts.some(count => count > 0);
}

/** What the screens keep for their next start. */
export function clearCachedLocalStorage(): void {
  for (const key of Object.keys(localStorage)) {
    if (key.startsWith('zorvanta:') || key.startsWith('cache:')) localStorage.removeItem(key);
  }
}
